// A cloud of 10 million points with colours in its native file, beside as many bytes moved in pieces; and a million
// points in each text format, which is to be read at 100 MB/s or more. All files lie in the system's cache.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <string>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/io/cloud/NPY.h"
#include "kyl/io/line/ASC.h"
#include "kyl/io/scanner/TrajectoryCSV.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/platform/File.h"
#include "kyl/platform/table/TableSimple.h"

namespace {

using kyl::Data::Cloud::GCloud;
using namespace kyl::IO;

constexpr std::size_t Count = 10'000'000;
// Counts 16 bytes a point, 160 MB in all. The rates of the cloud and of the plain bytes both use
// this number, not the length of the file, so they can be compared directly.
constexpr std::size_t Size = Count * 16;

// Names a file by the process, so that two runs at the same time don't meet, and removes it at the
// end of the scope. Within one process every object has the same path: two alive at once would
// share a file, and the first to go would remove it for both.
struct TempFile {
    std::string Path = (GetTempDir() / ("kyl_bench_clouds" + std::to_string(getpid()))).ToUtf8();
    ~TempFile() { RemoveFile(Path); }
};

const GCloud& Cloud() {
    static const GCloud cloud = [] {
        GCloud c(GCloud::RgbColor, 0, Count);
        float x = 0.0f;
        // Adds to the running x and stores the sum in the point, so the points aren't all alike.
        for (auto& point : c.GetSubsets()[0]->GetData().GetPoints()) point.x() = x += 0.001f;
        return c;
    }();
    return cloud;
}

void SaveCloud(benchmark::State& state) {
    const TempFile file;
    // The first call of `Cloud` fills 10 million points. Calling it here keeps that out of the
    // first measured pass.
    Cloud().GetLowerPoint();
    for (auto _ : state) {
        if (Cloud().SaveNSD(file.Path, nullptr) != 0) state.SkipWithError("can't be saved");
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * Size));
}

void LoadCloud(benchmark::State& state) {
    const TempFile file;
    // Written before the loop, so that only the reading is measured.
    Cloud().SaveNSD(file.Path, nullptr);
    for (auto _ : state) {
        // A new cloud for each pass, so its memory is obtained and given back within the measured
        // time.
        GCloud cloud;
        cloud.LoadCloudNSD(file.Path, nullptr);
        if (cloud.GetNumber() != Count) state.SkipWithError("points are missing");
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * Size));
}

void SaveBytes(benchmark::State& state) {
    const TempFile file;
    // A piece has 1,000,000 bytes, and 160 of them make up `Size`. Changing one of the two 160s
    // alone would make the reported rate wrong.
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
    // The same small piece is filled again and again, so the loop doesn't pay for 160 MB of fresh
    // memory as `LoadCloud` does.
    std::vector<char> piece(Size / 160);
    for (auto _ : state) {
        FileContainer plain(file.Path, EFileOpenMode::BinaryRead);
        // Goes on while a whole piece is read; any other answer, as at the end of the file, ends
        // the pass.
        while (plain.Read(piece.data(), 1, piece.size()) == 1) {
        }
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * Size));
}

// ---- Text

constexpr int Side = 1000;

// The line's format takes up to x, y, z, an intensity, red, green and blue, in this order. Tells the file's size.
std::int64_t WriteText(const std::string& path, const char* header, const char* line) {
    FileContainer text(path, EFileOpenMode::TextWrite);
    text.PutString(header);
    for (int i = 0; i < Side * Side; ++i) {
        // The remainder gives the column and the whole division the row: i = 1001 is column 1 of
        // row 1, at x = y = -19.9629.
        const double x = i % Side * 0.0371 - 20.0, y = i / Side * 0.0371 - 20.0;
        // For i = 300 the last four values are -52, 44, 132 and 220. The intensities run from
        // -2047 to 0. A shorter format leaves the values at the end unused, which is how one call
        // serves all the formats.
        text.Print(line, x, y, std::sin(x) * std::cos(y), -(i * 7 % 2048), i % 256, i * 3 % 256, i * 5 % 256);
    }
    return text.GetFileSize();
}

// Writes the text once, then times `load` alone. `load` tells how many points it got, and 0 counts
// as a failure. The rate rests on the real size of the text, since its lines differ in length
// between formats.
void LoadText(benchmark::State& state, const char* header, const char* line, std::size_t (*load)(const std::string&)) {
    const TempFile file;
    const std::int64_t size = WriteText(file.Path, header, line);
    for (auto _ : state) {
        if (load(file.Path) == 0) state.SkipWithError("no points");
    }
    state.SetBytesProcessed(state.iterations() * size);
}

// Turns a loading method of the cloud into the plain function that `LoadText` takes. The arguments
// after the method follow the path: `With<&GCloud::LoadCloud3PI, nullptr, 1>` calls
// `LoadCloud3PI(path, nullptr, 1)`. The method's own result is dropped, so a failure shows only by
// a count of 0.
template <auto Read, auto... Arguments>
std::size_t With(const std::string& path) {
    GCloud cloud;
    (cloud.*Read)(path, Arguments...);
    return cloud.GetNumber();
}

template <unsigned MaxPoints>
std::size_t Detected(const std::string& path) {
    GCloud cloud;
    cloud.LoadCloudAscii(path, nullptr, MaxPoints, nullptr, 1);
    return cloud.GetNumber();
}

std::size_t Separated(const std::string& path) {
    GCloud cloud;
    // Names the columns and the separator, in the order in which `XyzIRgb` writes them, where
    // `Detected` passes neither.
    cloud.LoadCloudAscii(path, "XYZIRGB", " ", 0, 0, nullptr, 0);
    return cloud.GetNumber();
}

std::size_t Ptx(const std::string& path) {
    kyl::Collection::TableSimpleDOf<GCloud> clouds;
    // The file holds a single scan, so the first cloud has all the points.
    return GCloud::LoadCloudPtx(path, clouds, nullptr, 0, 1) == 0 ? clouds[0]->GetNumber() : 0;
}

std::size_t Pts(const std::string& path) {
    kyl::Collection::TableSimpleOf<GCloud>* clouds = nullptr;
    if (GCloud::LoadCloudPts(path, 0, clouds, nullptr, 0) != 0) return 0;
    // Must be read before the clouds are deleted.
    const std::size_t count = (*clouds)[0]->GetNumber();
    // Both the clouds and the table that the loader made are freed here; otherwise each pass would
    // leave a million points behind.
    clouds->DeleteAllAndClear();
    delete clouds;
    return count;
}

std::size_t Polyline(const std::string& path) { return Line::ASC::Load({path}).Output.size(); }

std::size_t Poses(const std::string& path) {
    return Scanner::TrajectoryCSV::Load({path}).Output.GetNumberOfDataPoint();
}

// Three columns by a million rows: a line of `Xyz` is read here as three heights of a grid and not
// as one point, so the file holds 3 million values.
constexpr auto EsriHeader = "ncols 3\nnrows 1000000\nxllcorner 0\nyllcorner 0\ncellsize 1\n";
// Each takes its values from the front of the list in `WriteText`, so a conversion can't be left
// out in the middle.
constexpr auto Xyz = "%f %f %f\n", XyzI = "%f %f %f %d\n", XyzIRgb = "%f %f %f %d %d %d %d\n";
// The first two numbers are the scan's columns and rows; their product must be the number of lines
// that `WriteText` puts out, `Side * Side`. The rest places the scanner at the origin, with axes
// and a matrix that change nothing.
constexpr auto PtxHeader = "1000\n1000\n0 0 0\n1 0 0\n0 1 0\n0 0 1\n1 0 0 0\n0 1 0 0\n0 0 1 0\n0 0 0 1\n";

// ---- Writing a scan with colours

const GCloud& Scan() {
    static kyl::Collection::TableSimpleDOf<GCloud> clouds;
    // A filled table means that an earlier call has loaded the scan.
    if (!clouds.empty()) return *clouds[0];
    const TempFile file;
    constexpr unsigned WithScanner = 1;
    // Goes through a file in order to get a cloud as a loader makes it, with a scanner and
    // colours.
    WriteText(file.Path, PtxHeader, XyzIRgb);
    GCloud::LoadCloudPtx(file.Path, clouds, nullptr, 0, WithScanner);
    return *clouds[0];
}

template <class Save>
void SaveText(benchmark::State& state, const Save& save) {
    // Has to come before `file`: the first call of `Scan` writes and removes a temporary file of
    // the same path.
    const GCloud& scan = Scan();
    const TempFile file;
    for (auto _ : state) {
        if (save(scan, file.Path) != 0) state.SkipWithError("can't be saved");
    }
    // Asks for the size after the loop, when the last pass has left its file, and takes it for
    // every pass.
    state.SetBytesProcessed(state.iterations() * std::int64_t(std::filesystem::file_size(file.Path)));
}

int SaveNpy(const GCloud& scan, const std::string& path) {
    // One record with default values for each point. They are made anew in each pass and so count
    // in the time.
    const std::vector<Cloud::NPY::PointRecord> records(scan.GetNumber());
    // The scan is constant and shared, so a copy is handed over. The exit code becomes a number
    // because `SaveText` takes 0 for success.
    return int(Cloud::NPY::Save({kyl::PointCloud(GCloud(scan)), path, records}));
}

// The saving call is written as an expression that uses `scan` and `path`, the parameters of the
// lambda. It is taken as variable arguments because its commas would otherwise split it.
#define KYL_MEASURE_SAVING(name, ...)                                                                          \
    BENCHMARK_CAPTURE(SaveText, name, [](const GCloud& scan, const std::string& path) { return __VA_ARGS__; }) \
        ->Unit(benchmark::kMillisecond)                                                                        \
        ->UseRealTime()
KYL_MEASURE_SAVING(Ascii, scan.SaveAscii(path, ' ', nullptr, 0, nullptr, 3));
KYL_MEASURE_SAVING(Ptx, scan.SavePtx(path, 0, nullptr));
KYL_MEASURE_SAVING(Pts, scan.SavePts(path, 0, nullptr));
KYL_MEASURE_SAVING(Dmis, scan.SaveDmis(path, "", 0, nullptr));
KYL_MEASURE_SAVING(Iges, scan.SaveIges(path, 2, nullptr));
KYL_MEASURE_SAVING(Npy, SaveNpy(scan, path));

BENCHMARK_CAPTURE(LoadText, AsciiPlain, "", Xyz, Detected<0>)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, AsciiColours, "", XyzIRgb, Detected<0>)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, AsciiSeparated, "", XyzIRgb, Separated)->Unit(benchmark::kMillisecond);
// Keeps up to 100,000 of the million points in the file.
BENCHMARK_CAPTURE(LoadText, AsciiThinnedToATenth, "", Xyz, Detected<100'000>)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, PtxIntensities, PtxHeader, XyzI, Ptx)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, PtxColours, PtxHeader, XyzIRgb, Ptx)->Unit(benchmark::kMillisecond);
// The line before the points gives their number and has to agree with `Side * Side`.
BENCHMARK_CAPTURE(LoadText, PtsColours, "1000000\n", XyzIRgb, Pts)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, 3PI, "", XyzI, With<&GCloud::LoadCloud3PI, nullptr, 1>)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, Raw, "", Xyz, With<&GCloud::LoadCloudRaw>)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, Esri, EsriHeader, Xyz, With<&GCloud::LoadCloudESRI, nullptr>)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, Cslm, "y x x\n", Xyz, With<&GCloud::LoadCloudCSLM, std::uint16_t(' '), nullptr>)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, Dmis, "TEXT/OUTFIL\n", "/ %11f,%11f,%11f, 0, 0, 1\n", With<&GCloud::LoadCloudDmis>)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadText, AscPolyline, "", Xyz, Polyline)->Unit(benchmark::kMillisecond);
// The values fall into the columns in the order of `WriteText`, so its y becomes the time and its
// intensity the whole part of z. For i = 300 the z is -52.250000 and qx is 0.000044.
BENCHMARK_CAPTURE(LoadText, TrajectoryCsv, "x,time,y,z,qw,qx,qy,qz\n",
                  "%f,%f,%f,%d.250000,0.398600,0.%06d,0.%06d,0.%06d\n", Poses)
    ->Unit(benchmark::kMillisecond);

// Real time, since waiting for the system isn't CPU time. The next line measures plain writing in
// the same way, for comparison.
BENCHMARK(SaveCloud)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(SaveBytes)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(LoadCloud)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(LoadBytes)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
