// A polyline of a million points: how long it takes to build it, to copy it, to store and read it, and to find its
// point nearest to another one.
#include <benchmark/benchmark.h>

#include <cmath>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/platform/File.h"

namespace {

using kyl::Algo::Projection::ProjectPointOnMultiline;
using kyl::Data::Line::GMultiLine;
using kyl::Data::Line::Multiline;
using kyl::Math::Algebra::GPointDouble;

GMultiLine Spiral() {
    GMultiLine line;
    for (int i = 0; i < 1'000'000; ++i) line.InsertLast(GPointDouble(std::cos(0.01 * i), std::sin(0.01 * i), i), 0.0);
    return line;
}
GMultiLine& Million() {
    static GMultiLine line = Spiral();
    return line;
}

void Build(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(Spiral().GetPointCount());
}
BENCHMARK(Build)->Unit(benchmark::kMillisecond);

void Copy(benchmark::State& state) {
    const GMultiLine& line = Million();
    for (auto _ : state) benchmark::DoNotOptimize(GMultiLine(line).GetPointCount());
}
BENCHMARK(Copy)->Unit(benchmark::kMillisecond);

void Length(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(Million().GetLength());
}
BENCHMARK(Length)->Unit(benchmark::kMillisecond);

const kyl::IO::FilePath File = kyl::IO::GetTempDir() / "bench_polylines.mli";

void Save(benchmark::State& state) {
    GMultiLine::ConstMultiLineList lines;
    lines.Add(&Million());
    for (auto _ : state) GMultiLine::SaveMliTable(lines, File.ToUtf8(), nullptr);
}
BENCHMARK(Save)->Unit(benchmark::kMillisecond);

void Read(benchmark::State& state) {  // what Save has written
    for (auto _ : state) benchmark::DoNotOptimize(GMultiLine::LoadMliTable(File.ToUtf8(), nullptr));
    kyl::IO::RemoveFile(File);
}
BENCHMARK(Read)->Unit(benchmark::kMillisecond)->Iterations(5);

void ClosestPoint(benchmark::State& state) {
    const Multiline line(&Million(), kyl::Data::Conversion::DontTakeOwnership());
    const GPointDouble p(3, 4, 5e5);
    for (auto _ : state) benchmark::DoNotOptimize(ProjectPointOnMultiline::Compute({p, line}));
}
BENCHMARK(ClosestPoint)->Unit(benchmark::kMillisecond);

}  // namespace
