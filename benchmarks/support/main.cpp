// The main program of all benchmarks. With --table it prints a line for each comparison with plain
// calls: its name, the ratio and the goal. It fails when a benchmark does.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstring>

namespace {

class Table : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context&) override {
        return true;
    }
    void ReportRuns(const std::vector<Run>& runs) override {
        for (const Run& run : runs) {
            if (run.error_occurred) {
                failed = true;
                printf("%-44s failed: %s\n", run.run_name.function_name.c_str(),
                       run.error_message.c_str());
            } else if (const auto ratio = run.counters.find("ratio"); ratio != run.counters.end()) {
                const auto goal = run.counters.find("goal");
                std::string name = run.run_name.function_name;
                if (!run.run_name.args.empty()) {
                    name += '/' + run.run_name.args;
                }
                printf("%-44s %5.2f %5.2f\n", name.c_str(), ratio->second.value,
                       goal != run.counters.end() ? goal->second.value : 0.9);
            }
        }
        fflush(stdout);
    }

    bool failed = false;
};

}  // namespace

int main(int argc, char** argv) {
    const bool wantTable = argc > 1 && strcmp(argv[1], "--table") == 0;
    if (wantTable) {
        argv[1] = argv[0];
        argc--;
        argv++;
    }
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv)) {
        return 1;
    }
    Table table;
    benchmark::RunSpecifiedBenchmarks(wantTable ? &table : nullptr);
    benchmark::Shutdown();
    return table.failed ? 1 : 0;
}
