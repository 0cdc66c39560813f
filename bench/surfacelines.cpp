// Lines on surfaces of a million triangles or ten million points, each beside the work that it can't do without:
// feature lines and the detector beside the curvatures, design lines beside their plane sections, and the middle of a
// marking beside selecting and meshing its sphere.
#include <benchmark/benchmark.h>

#include <cmath>

#include "kyl/algo/designline/SectionClipping.h"
#include "kyl/algo/designline/SectionResults.h"
#include "kyl/algo/designline/Sections.h"
#include "kyl/algo/designline/SmoothingSpline.h"
#include "kyl/algo/detection/KylDetectLine.h"
#include "kyl/algo/extraction/featureline/ExtractFeatureLinesFromMesh.h"
#include "kyl/algo/extraction/whiteline/WhiteLineExtractor.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/surface/query/Curvature.h"
#include "kyl/testing/Shapes.h"

namespace {

using namespace kyl;
using namespace kyl::Algo;

constexpr int Side = 707;

// With 60 edges to a period, and crests near x = 15, 75 and so on.
Mesh& Waves() {
    static Mesh mesh = Testing::Shapes::Mapped(Testing::Shapes::Sheet(Side, Side), [](const GPointDouble& p) {
        const double x = p.x + 0.2 * std::sin(7 * p.x * p.y), y = p.y + 0.2 * std::sin(3 * p.x * p.y);
        return GPointDouble(x, y, 4 * std::sin(x * M_PI / 30));
    });
    return mesh;
}

void Curvatures(benchmark::State& state) {
    const int type = Data::Surface::CurvatureType::Record;
    Collection::TableClusterOf<Data::Surface::CurvatureVertexInfo> records(Waves().GetVertexCount());
    Collection::TableCluster* table = &records;
    for (auto _ : state)
        Waves().Convert().CurvatureGetTable(1, &type, &table, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void FeatureLines(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(Extraction::ExtractFeatureLinesFromMesh::Compute({Waves(), state.range(0) / 100.0}));
}

void Detector(benchmark::State& state) {
    for (auto _ : state) Detection::KylDetectLine(Waves(), nullptr, nullptr);
}

void PathOf100Edges(benchmark::State& state) {
    static Detection::KylDetectLine detector(Waves(), nullptr, nullptr);
    for (auto _ : state) {
        Multiline piece;
        for (const int row : {300, 400})
            detector.AddNewNode(&Waves().GetVertex(row * (Side + 1) + 315), 1, 0, piece, nullptr, 0, -1.0);
        detector.DeleteNode(nullptr, Detection::KylDetectLine::DeleteMode::Remove, true);
        state.counters["points"] = piece.GetPointCount();
    }
}

DesignLine::KylDLSectionPosition OnCrest(int i) { return {{315, 7.0 * i + 3.5, 4}, GVector3::YDir}; }

void PlaneSections(benchmark::State& state) {
    Waves().CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (auto _ : state)
        for (int i = 0; i < 100; ++i)
            benchmark::DoNotOptimize(
                Section::MeshPlaneSection::Compute({Waves(), GVector3::YDir, OnCrest(i).Point, 1}));
}

void DesignLineSections(benchmark::State& state) {
    using namespace DesignLine;
    Waves().CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (auto _ : state) {
        for (int i = 0; i < 100; ++i) {
            GMultiLine raw, section;
            KylDLSectionResults results;
            if (ComputeRawSection(raw, OnCrest(i), Waves().Convert()) || ClipSection(section, raw, OnCrest(i), 20.0) ||
                ComputeMeasuredSectionResults(results, section, OnCrest(i), 0.01, nullptr, 0.1, false))
                state.SkipWithError("a section wasn't measured");
        }
    }
}

void Smoothing(benchmark::State& state) {
    GMultiLine line;
    for (int i = 0; i < state.range(0); ++i) line.InsertLast(GPointDouble(0.3 * i, std::sin(0.05 * i), 0), 0.0);
    for (auto _ : state)
        if (DesignLine::SmoothingAlgorithm(0.1, line).Solve(0.01, 100)) state.SkipWithError("no parameter was found");
}

// A point for each centimetre, and a stripe along y = 5.
const GCloud& Road() {
    static const GCloud road = [] {
        namespace Component = Data::Cloud::Component;
        GCloud cloud;
        for (int i = 0; i < 10'000; ++i)
            for (int j = 0; j < 1000; ++j)
                cloud.AddPointInMemory(
                    GPointDouble(i + 0.3 * std::sin(7.0 * i * j), j + 0.3 * std::sin(3.0 * i * j), 0) * 0.01);
        cloud.SetType(GCloud::FloatValue, 0.0f, 1.0f, nullptr, true);
        for (auto&& [p, value] :
             Data::Cloud::CloudRange(cloud, Component::Coordinate(), Component::WriteUntypedColor()))
            value.SetValueFloat(float((std::abs(p.y - 5) < 0.075 ? 0.8 : 0.2) + 0.05 * std::sin(999 * p.x)));
        PointCloud(&cloud, Data::Conversion::DontTakeOwnership()).CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
        return cloud;
    }();
    return road;
}

void SelectAndMeshSphere(benchmark::State& state) {
    const GCloud& road = Road();
    for (auto _ : state) {
        PointCloud inside;
        road.AddPointsInOutFeature(Data::Feature::FSphere({50, 5.03, 0}, 0.5), 0.0, &inside.Convert(), nullptr,
                                   nullptr);
        benchmark::DoNotOptimize(GPolyhedron::MeshIn2DWithDirection(inside, GVector3::ZDir, 0.0, nullptr, 0));
    }
}

void MiddleOfMarking(benchmark::State& state) {
    using namespace Extraction::WhiteLineExtractor;
    const GCloud& road = Road();
    GPointDouble middle;
    for (auto _ : state)
        if (GetMedianPoint(road, {50, 5.03, 0}, 0.5, 0, middle, nullptr, FromColorValues))
            state.SkipWithError("no middle was found");
}

BENCHMARK(Curvatures)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(FeatureLines)->Arg(0)->Arg(100)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(Detector)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(PathOf100Edges)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(PlaneSections)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(DesignLineSections)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(Smoothing)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(SelectAndMeshSphere)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(MiddleOfMarking)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
