// Ten round holes in a wavy sheet, each with a band of five cells.
#include <benchmark/benchmark.h>

#include <numbers>

#include "kyl/algo/deformation/borders/KylSetBorders.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace {

using namespace kyl;

double Height(double x, double y) { return 3.0 * std::sin(x / 20.0) * std::cos(y / 25.0); }

// Takes 100 points at steps of 3.6 degrees and lifts each by `Height`, so that the line lies on
// the same surface as the sheet.
Multiline CircleOnSheet(double x, double y, double radius) {
    Multiline line;
    for (int i = 0; i < 100; ++i) {
        const double angle = i * std::numbers::pi / 50.0;
        const double px = x + radius * std::cos(angle), py = y + radius * std::sin(angle);
        line.InsertBack({px, py, Height(px, py)}, 0.0);
    }
    // The loop stops one step before the full turn; closing the line joins the last point to the
    // first without a duplicate.
    line.Close();
    return line;
}

void TenHoles(benchmark::State& state) {
    const int cells = int(std::sqrt(double(state.range(0)) / 2.0));
    std::vector<Multiline> lines;
    // Four columns by three rows, with the last row half filled: hole 9 is in column 1, row 2. For
    // 223 cells the columns are 55.75 apart and the radius is 18.6, so the holes stay clear of
    // each other.
    for (int i = 0; i < 10; ++i)
        lines.push_back(CircleOnSheet(cells * (i % 4 + 0.5) / 4.0, cells * (i / 4 + 0.5) / 3.0, cells / 12.0));
    for (auto _ : state) {
        // Each pass gets a fresh sheet, made while the clock stands still. Setting up the borders
        // is measured along with the computing.
        state.PauseTiming();
        Mesh mesh = Testing::Shapes::Sheet(cells, cells, Height);
        state.ResumeTiming();
        Algo::Deformation::KylSetBorders borders(mesh, 5.0);
        borders.AddBorders(lines);
        state.counters["failures"] = borders.ComputeFinalMesh(nullptr, nullptr, nullptr, nullptr);
    }
}
BENCHMARK(TenHoles)->Arg(100000)->Arg(1000000)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
