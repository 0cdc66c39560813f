/*
 * Feeds triangles held in memory to the loader and compares the meshes that come out with the
 * shapes they were taken from, or with the outcome of a second load. A shape is flattened to loose
 * corners by CornersOf, wrapped in a Source and handed to Load, which rewinds the source first; so
 * one source can serve several loads. The loader is called directly here, without the stitching,
 * orienting and splitting that its callers add. Hence a result shows what the loader alone does
 * with shared edges, refused triangles, counting and reduction by pieces.
 */
#include "kyl/io/surface/import/PolyLoadHelper.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <set>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/io/surface/import/MemorySources.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Data::Surface::Helper::PolyLoadHelper {
namespace {

namespace Shapes = Testing::Shapes;
using IO::MeshImport::MeshImportFormat;
using IO::MeshImport::MeshReport;
using IO::MeshImport::ParsedTriangleInfo;

// Hands out the stored triangles in order. Done is the position of the next one and stays at the
// end once all are read, so a second pass needs it set back to 0.
struct Source : IO::MeshImport::MeshLineParser {
    using Corners = std::array<GPointDouble, 3>;
    std::vector<Corners> Facets;
    std::size_t Done = 0;

    explicit Source(std::vector<Corners> triangles) : Facets(std::move(triangles)) {
        // The number announced is the full one, whatever the loader then takes of it.
        ExpectedTriangles = Facets.size();
    }
    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo&) override {
        if (Done == Facets.size()) return false;
        // Only positions are filled in; a test that sets ValueType gets corners whose values
        // nobody has written here.
        for (std::size_t k = 0; k < 3; ++k) corners[k].Position = Facets[Done][k];
        ++Done;
        return true;
    }
};

std::vector<Source::Corners> CornersOf(const GPolyhedron& mesh) {
    std::vector<Source::Corners> all;
    for (const Triangle* const t : mesh.Triangles) all.push_back({t->Corner(0), t->Corner(1), t->Corner(2)});
    return all;
}

// The source is bound by rvalue reference but never moved from, so its triangles survive and a
// test may pass the same object again with std::move.
LoadResult Load(Source&& source, LoadParameters parameters = {}, const General::KylString& log = {}) {
    MeshReport report(log);
    source.Done = 0;
    return LoadFacets(parameters, source, report, nullptr, nullptr);
}

TEST(PolyLoadHelper, LooseTrianglesFindEachOther) {
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        const LoadResult result = Load(Source(CornersOf(mesh)));
        EXPECT_EQ(result.Code, 0u);
        ASSERT_TRUE(result.Mesh);
        EXPECT_EQ(result.Mesh->GetBrokenInvariant(), "");
        EXPECT_EQ(result.Mesh->Vertices.size(), mesh.Vertices.size());
        ASSERT_EQ(result.Mesh->Triangles.size(), mesh.Triangles.size());
        for (std::uint32_t i = 0; i < mesh.Triangles.size(); ++i) {
            const Triangle &t = *result.Mesh->Triangles[i], &u = *mesh.Triangles[i];
            // Neighbours are compared by table index, with -1 for an open edge, because the two
            // meshes hold different triangle objects. This also demands that the loader keeps the
            // order of the triangles.
            for (int k = 0; k < 3; ++k)
                EXPECT_EQ(t.Neighbor[k] ? int(t.Neighbor[k]->TableIndex) : -1,
                          u.Neighbor[k] ? int(u.Neighbor[k]->TableIndex) : -1);
            // A loaded triangle is expected to be selected exactly when it has a neighbour across
            // all three edges; one at a border isn't.
            EXPECT_EQ(t.IsSelected(), t.Neighbor[0] && t.Neighbor[1] && t.Neighbor[2]);
        }
    }
}

TEST(PolyLoadHelper, WhatIsShared) {
    const GPointDouble a{0, 0, 0}, b{1, 0, 0}, c{0, 1, 0}, d{1, 1, 0}, e{0, 0, 1}, f{1, 1, 1};
    // In each case the first triangle is a, b, c, so b and c become vertices 1 and 2, and every
    // triangle has the edge between them. With four at that edge, the first two run through it in
    // opposite directions and pair up; the last two are left for each other, though they run the
    // same way. Of the triangle that comes three times, the rotated copy is dropped and the back
    // stays, but the two aren't neighbours.
    const struct {
        const char* what;
        std::vector<Source::Corners> triangles;
        std::uint32_t vertices, made;
        std::vector<int> across;  // the neighbour of each triangle across b and c
    } cases[] = {
        {"the same way", {{a, b, c}, {b, c, d}}, 4, 2, {1, 0}},
        {"four at an edge", {{a, b, c}, {c, b, d}, {b, c, e}, {b, c, f}}, 6, 4, {1, 0, 3, 2}},
        {"the same triangle again, and its back", {{a, b, c}, {c, a, b}, {b, a, c}}, 3, 2, {-1, -1}},
        {"both sides of a sheet", {{a, b, c}, {a, c, b}, {c, b, d}, {b, c, d}}, 4, 4, {2, 3, 0, 1}},
        {"minus nought", {{a, b, c}, {{{1, -0.0, 0}, {-0.0, 1, 0}, d}}}, 4, 2, {1, 0}},
    };
    for (const auto& [what, triangles, vertices, made, across] : cases) {
        SCOPED_TRACE(what);
        const LoadResult result = Load(Source(triangles));
        EXPECT_EQ(result.Code, 0u);
        EXPECT_EQ(result.Mesh->Vertices.size(), vertices);
        ASSERT_EQ(result.Mesh->Triangles.size(), made);
        for (std::uint32_t i = 0; i < made; ++i) {
            const Triangle& t = *result.Mesh->Triangles[i];
            // The edge is looked up by its vertices, as its number within a triangle depends on
            // the order of the corners.
            const Triangle* const n = t.Neighbor[t.GetEdge(result.Mesh->Vertices[1], result.Mesh->Vertices[2])];
            EXPECT_EQ(n ? int(n->TableIndex) : -1, across[i]) << i;
        }
    }

    // Two solids that touch at a corner stay apart.
    std::vector<Source::Corners> cubes = CornersOf(Shapes::Cube());
    for (const Source::Corners& corners : CornersOf(Shapes::Cube(1.0, {1, 1, 1}))) cubes.push_back(corners);
    // Eight vertices for each cube; joining them at the common corner would give 15.
    EXPECT_EQ(Load(Source(cubes)).Mesh->Vertices.size(), 16u);
}

// In steps of one triangle, they are added one by one, also those that would be left out.
TEST(PolyLoadHelper, AllAtOnceGiveTheSameMeshAsOneByOne) {
    std::vector<Source::Corners> soup;
    for (const auto& [name, mesh] : Shapes::AllMeshes())
        for (const Source::Corners& corners : CornersOf(mesh)) soup.push_back(corners);
    // These cubes touch along edges, as those at (9, 9, 9) and (10, 10, 9) do where x and y are
    // 10, which puts four triangles at an edge. The last one meets its neighbour at (12, 10, 10)
    // only.
    for (const GPointDouble& lowest : {GPointDouble(9, 9, 9), {10, 10, 9}, {10, 9, 10}, {11, 9, 9}, {12, 10, 10}})
        for (const Source::Corners& corners : CornersOf(Shapes::Cube(1.0, lowest))) soup.push_back(corners);
    // Three different corners on one line: no area, yet no two corners coincide.
    soup.push_back({{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}});
    std::set<std::array<std::array<double, 3>, 3>> known;
    // Triangles with the same three places are dropped but for the first, whichever way round they
    // run. Otherwise the load in steps would add what the other leaves out, and the meshes would
    // differ for that reason alone.
    std::erase_if(soup, [&](const Source::Corners& corners) {
        std::array<std::array<double, 3>, 3> places;
        for (std::size_t k = 0; k < 3; ++k) places[k] = {corners[k].x, corners[k].y, corners[k].z};
        std::ranges::sort(places);
        return !known.insert(places).second;
    });
    // Flattens code, vertices, links and flags into one list, so that a single comparison covers
    // order as well as content. A missing neighbour counts as -1.
    const auto describe = [](const LoadResult& result) {
        std::vector<double> numbers{double(result.Code)};
        for (const MeshVertex* const v : result.Mesh->Vertices) {
            numbers.insert(numbers.end(), {v->Position.x, v->Position.y, v->Position.z});
            numbers.insert(numbers.end(), {double(v->TriUsing->TableIndex), double(v->Colour.Word)});
        }
        for (const Triangle* const t : result.Mesh->Triangles) {
            for (const MeshVertex* const v : t->Vertex) numbers.push_back(v->TableIndex);
            for (const Triangle* const n : t->Neighbor) numbers.push_back(n ? n->TableIndex : -1.0);
            numbers.push_back(t->Flags);
        }
        return numbers;
    };
    Testing::Random random(7);
    // Round 0 takes the triangles in their given order, later ones shuffled. Odd rounds carry
    // values, and from round 8 on there is a sheet with a back for each triangle.
    for (int round = 0; round < 12; ++round) {
        SCOPED_TRACE(round);
        if (round == 8)  // both sides of a sheet
            for (const auto& [a, b, c] : CornersOf(Shapes::Moved(Shapes::Sheet(5, 5), {0, 0, 50})))
                soup.insert(soup.end(), {{a, b, c}, {b, a, c}});
        Source source(soup);
        if (round % 2) source.ValueType = GPolyhedron::FloatValue;
        // A step of 1 leaves nothing out, but makes the loader add the triangles singly.
        const int step = 1;
        LoadParameters oneByOne;
        oneByOne.TriangleStep = &step;
        const LoadResult slow = Load(std::move(source), oneByOne), fast = Load(std::move(source));
        EXPECT_EQ(describe(fast), describe(slow));
        std::ranges::shuffle(soup, random);
    }
}

TEST(PolyLoadHelper, WhatIsKnownOfTheMeshIsTrue) {
    Testing::Random random(3);
    std::vector<Source::Corners> all;
    LoadParameters parameters;
    parameters.Flags = Explode;
    const auto expectTrue = [&](std::vector<Source::Corners> triangles) {
        std::ranges::shuffle(triangles, random);
        for (const bool isOneTurned : {false, true}) {
            if (isOneTurned) std::swap(triangles[0][0], triangles[0][1]);
            const LoadResult result = Load(Source(triangles), parameters);
            // Equality is asked for, not just that a flag set is true: a flag left unset on a mesh
            // that deserves it fails as well.
            EXPECT_EQ(result.IsOnePiece, result.Mesh->GetNumberOfPieces(true) == 1);
            EXPECT_EQ(result.IsOriented, !HasLinkRunningOneWay(*result.Mesh));
        }
    };
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        const std::vector<Source::Corners> triangles = CornersOf(mesh);
        if (triangles.size() > 1) expectTrue(triangles);
        all.insert(all.end(), triangles.begin(), triangles.end());
    }
    expectTrue(all);
}

TEST(PolyLoadHelper, UnfitTrianglesAreReported) {
    const Testing::TempFolder folder;
    const double infinite = std::numeric_limits<double>::infinity();
    const std::vector<Source::Corners> triangles{
        {{{0, 0, 0}, {1, 0, 0}, {0, infinite, 0}}},
        {{{0, 0, 0}, {1, 0, 0}, {0, 1e37, 0}}},
        {{{0, 0, 0}, {1, 0, 0}, {1, 0, 0}}},  // corners coincide: not reported
        {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}},
    };
    const General::KylString log = folder / "log.txt";
    const LoadResult result = Load(Source(triangles), {}, log);
    // Three are refused, though the log below names two: the one with coinciding corners counts
    // without being written down. The value 1e37 is finite but is treated as infinite.
    EXPECT_EQ(result.Code, 3u);
    EXPECT_EQ(result.Mesh->Triangles.size(), 1u);
    EXPECT_EQ(result.Mesh->Vertices.size(), 3u);
    std::vector<std::uint8_t> text;
    General::Buffer::LoadFromFile(log, text);
    const std::string end = "It has been suppressed from the polyhedron\n\n";
    EXPECT_EQ(std::string(text.begin(), text.end()),
              "Triangle has some infinite coordinates\n0,0,0\n1,0,0\n0,inf,0\n" + end +
                  "Triangle has some infinite coordinates\n0,0,0\n1,0,0\n0,1e+37,0\n" + end);
}

TEST(PolyLoadHelper, CountsAndSteps) {
    Source source(CornersOf(Shapes::Cube()));
    LoadParameters parameters;
    parameters.Flags = CountOnly;
    const LoadResult counted = Load(std::move(source), parameters);
    EXPECT_EQ(counted.Status, LoadResult::Status::Counted);
    // With CountOnly, Code carries the number of triangles instead of those refused.
    EXPECT_EQ(counted.Code, 12u);

    const int step = 5;
    parameters = {};
    parameters.TriangleStep = &step;
    // 12 / 5 rounds down to 2; taking the first, sixth and eleventh would give 3.
    EXPECT_EQ(Load(std::move(source), parameters).Mesh->Triangles.size(), 2u);

    Source valued(CornersOf(Shapes::Cube()));
    valued.ValueType = GPolyhedron::FloatValue;
    valued.ValueMax = 4.0f;
    float min = 1.0f, max = 0.0f;
    EXPECT_EQ(Load(std::move(valued)).Mesh->GetGradientRange(min, max), 0);
    EXPECT_EQ(max, 4.0f);

    Cloud::GCloud cloud;
    MeshReport report;
    // LoadFacets doesn't rewind a source as Load does, and this one has been read before.
    source.Done = 0;
    LoadFacets({}, source, report, nullptr, &cloud);
    EXPECT_EQ(cloud.GetNumber(), 8u);
    parameters.Format = MeshImportFormat(103);
    EXPECT_EQ(LoadFacets(parameters, {}, static_cast<void*>(nullptr), report, nullptr, nullptr).Status,
              LoadResult::Status::UnknownFormat);
}

TEST(PolyLoadHelper, ObjFilesAreNeverReduced) {
    LoadParameters parameters;
    double deviation = 1.0;
    parameters.ReductionDeviation = &deviation;
    parameters.Format = MeshImportFormat::Obj;
    EXPECT_EQ(Load(Source(CornersOf(Shapes::Sheet(4, 4))), parameters).Mesh->Triangles.size(), 32u);
    // The loader writes -1 through the pointer, so a caller that looks at the deviation afterwards
    // doesn't reduce the mesh either.
    EXPECT_EQ(deviation, -1.0);
}

// A ribbon, which has nothing to reduce, fills half of the first piece; the sphere lies across its end.
TEST(PolyLoadHelper, PiecesAreReducedButForTheirSeams) {
    constexpr unsigned Ribbon = 3000;
    std::vector<Source::Corners> soup;
    for (double x = 1000.0; soup.size() < Ribbon; x += 100.0) {
        soup.push_back({GPointDouble(x, 0, 0), {x + 100, 0, 0}, {x, 1, 0}});
        soup.push_back({GPointDouble(x + 100, 0, 0), {x + 100, 1, 0}, {x, 1, 0}});
    }
    for (const Source::Corners& corners : CornersOf(Shapes::Sphere(4, 100.0))) soup.push_back(corners);
    double deviation = 0.0;  // of each piece's size
    LoadParameters parameters;
    parameters.ReductionDeviation = &deviation;
    parameters.DeviationDivisor = 200.0;
    parameters.PieceLength = 2 * Ribbon;
    // The loader is called directly, so this bit means OrientPieces here: each piece is oriented
    // before it is reduced.
    parameters.Flags = MoveVertices | RemeshLocally | SkipOrientation;
    const LoadResult result = Load(Source(soup), parameters);

    ASSERT_TRUE(result.Mesh);
    EXPECT_EQ(result.Mesh->GetBrokenInvariant(), "");
    EXPECT_EQ(result.Mesh->GetNumberOfPieces(true), 2);
    EXPECT_LT(result.Mesh->Triangles.size(), Ribbon + 2000u);
    // A closed surface like a sphere has 2V - T = 4, however far it is reduced. The ribbon has 2 *
    // 1501 vertices and 3000 triangles, which gives 3004, or Ribbon + 4. The sum therefore holds
    // only if the sphere has no gap at the seam and the ribbon keeps its border.
    EXPECT_EQ(2 * result.Mesh->Vertices.size() - result.Mesh->Triangles.size(), (Ribbon + 4u) + 4u);
    // The ribbon has 1500 quads of length 100 and begins at 1000.
    EXPECT_EQ(result.Max.x, 151'000.0);
    EXPECT_NEAR(result.Min.z, -100.0, 0.5);
}

// Reducing pushes two close and bumpy layers through each other. That can't be undone in a piece, for others hold on to
// its seams.
TEST(PolyLoadHelper, PiecesStayLinkedWhereReducingDoesHarm) {
    const auto layer = [](double height) {
        return CornersOf(Shapes::Sheet(
            60, 60, [height](double x, double y) { return height + 0.3 * std::sin(1.7 * x) * std::cos(1.3 * y); }));
    };
    const auto lower = layer(0.0), upper = layer(0.05);
    std::vector<Source::Corners> soup;
    // The layers alternate, so that each piece of 2000 triangles holds parts of both, 0.05 apart,
    // while the deviation allows 0.25.
    for (std::size_t i = 0; i < lower.size(); ++i) soup.insert(soup.end(), {lower[i], upper[i]});
    double deviation = 0.25;
    LoadParameters parameters;
    parameters.ReductionDeviation = &deviation;
    parameters.PieceLength = 2000;
    parameters.Flags = MoveVertices | SkipOrientation;
    const LoadResult result = Load(Source(soup), parameters);
    ASSERT_TRUE(result.Mesh);
    EXPECT_EQ(result.Mesh->GetBrokenInvariant(), "");
    // Two pieces: the layers are neither joined to each other nor torn along the seams.
    EXPECT_EQ(result.Mesh->GetNumberOfPieces(true), 2);
    EXPECT_LT(result.Mesh->Triangles.size(), 2 * soup.size() / 3);
}

}  // namespace
}  // namespace kyl::Data::Surface::Helper::PolyLoadHelper
