// A cloud of 10 million points with colours in its native file, beside as many bytes moved in pieces. All files lie in
// the system's cache.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudData.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/platform/File.h"

namespace {

using kyl::Data::Cloud::GCloud;
using namespace kyl::IO;

constexpr std::size_t Count = 10'000'000;
constexpr std::size_t Size = Count * 16;

struct TempFile {
    std::string Path = (GetTempDir() / ("kyl_bench_clouds" + std::to_string(getpid()))).ToUtf8();
    ~TempFile() { RemoveFile(Path); }
};

const GCloud& Cloud() {
    static const GCloud cloud = [] {
        GCloud c(GCloud::RgbColor, 0, Count);
        float x = 0.0f;
        for (auto& point : c.GetSubsets()[0]->GetData().GetPoints()) point.x() = x += 0.001f;
        return c;
    }();
    return cloud;
}

void SaveCloud(benchmark::State& state) {
    const TempFile file;
    Cloud().GetLowerPoint();
    for (auto _ : state) {
        if (Cloud().SaveNSD(file.Path, nullptr) != 0) state.SkipWithError("can't be saved");
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * Size));
}

void LoadCloud(benchmark::State& state) {
    const TempFile file;
    Cloud().SaveNSD(file.Path, nullptr);
    for (auto _ : state) {
        GCloud cloud;
        cloud.LoadCloudNSD(file.Path, nullptr);
        if (cloud.GetNumber() != Count) state.SkipWithError("points are missing");
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * Size));
}

void SaveBytes(benchmark::State& state) {
    const TempFile file;
    const std::vector<char> piece(Size / 160);
    for (auto _ : state) {
        FileContainer plain(file.Path, EFileOpenMode::BinaryWrite);
        for (int i = 0; i < 160; ++i) plain.Write(piece.data(), 1, piece.size());
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * Size));
}

void LoadBytes(benchmark::State& state) {  // into memory that is in the processor's cache
    const TempFile file;
    Cloud().SaveNSD(file.Path, nullptr);
    std::vector<char> piece(Size / 160);
    for (auto _ : state) {
        FileContainer plain(file.Path, EFileOpenMode::BinaryRead);
        while (plain.Read(piece.data(), 1, piece.size()) == 1) {
        }
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * Size));
}

BENCHMARK(SaveCloud)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(SaveBytes)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(LoadCloud)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(LoadBytes)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
