// Compares a call of the library with the plain calls that it stands on.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

// Runs the two by turns, so that both meet the same machine, and reports their "ratio": 1 when the
// library is as fast, below 1 when it is slower. The time shown is the library's. A turn should
// take some microseconds at least.
template <typename Library, typename Plain>
void SideBySide(benchmark::State& state, const Library& library, const Plain& plain) {
    const auto time = [](const auto& work) {
        const auto start = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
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
    const auto median = ratios.begin() + static_cast<long>(ratios.size() / 2);
    std::nth_element(ratios.begin(), median, ratios.end());
    state.counters["ratio"] = *median;
}
