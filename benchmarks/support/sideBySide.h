// Compares calls of the library with the plain calls that they stand on.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

// What the comparison of one megabyte at a time should show; smaller pieces may take 0.9.
constexpr double largeGoal = 0.97;

inline double SecondsSince(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Runs the two by turns, so that both meet the same machine, and reports their "ratio": 1 when the
// library is as fast, below 1 when it is slower. The time shown is the library's. A turn should
// take some microseconds at least. Either may return false for a call that failed, or the seconds
// that count of its turn, 0 after a failure.
template <typename Library, typename Plain>
void SideBySide(benchmark::State& state, const Library& library, const Plain& plain,
                double goal = 0.9) {
    const auto time = [&](const auto& work) {
        const auto start = std::chrono::steady_clock::now();
        double seconds = 0;
        if constexpr (std::is_void_v<decltype(work())>) {
            work();
        } else {
            const auto result = work();
            if (!result) {
                state.SkipWithError("a call failed");
            }
            if constexpr (std::is_same_v<decltype(result), const double>) {
                seconds = result;
            }
        }
        return seconds != 0 ? seconds : SecondsSince(start);
    };
    std::vector<double> ratios;
    for (auto _ : state) {
        // Whoever comes second finds a warmer cache.
        const bool libraryFirst = ratios.size() % 2 == 0;
        double plainTime = libraryFirst ? 0 : time(plain);
        const double libraryTime = time(library);
        if (libraryFirst) {
            plainTime = time(plain);
        }
        state.SetIterationTime(libraryTime);
        ratios.push_back(plainTime / libraryTime);
    }
    if (ratios.empty()) {
        return;
    }
    const auto median = ratios.begin() + static_cast<long>(ratios.size() / 2);
    std::nth_element(ratios.begin(), median, ratios.end());
    state.counters["ratio"] = *median;
    state.counters["goal"] = goal;
}
