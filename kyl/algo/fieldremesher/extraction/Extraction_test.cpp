// The steps of the extraction, on graphs and meshes that are made by hand.
#include <gtest/gtest.h>

#include <array>
#include <map>

#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"
#include "kyl/algo/fieldremesher/extraction/GraphExtension_internal.h"
#include "kyl/algo/fieldremesher/extraction/Isolines_internal.h"
#include "kyl/algo/fieldremesher/field/BVH_internal.h"
#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"
#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::FieldRemesher {
namespace {

constexpr Vector3f Up{0, 0, 1};
using Edges = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

LatticeGraph FlatGraph(const MatrixXf& positions, const Edges& edges) {
    // Each edge is entered at both of its ends, as EdgesOf relies on that. The creases start out
    // empty.
    LatticeGraph graph{std::vector<Links>(positions.size()), positions, MatrixXf(positions.size(), Up), {}};
    for (const auto& [a, b] : edges) {
        graph.adjacency[a].push_back({b});
        graph.adjacency[b].push_back({a});
    }
    orient_edges(graph);
    return graph;
}

Edges EdgesOf(const LatticeGraph& graph) {
    Edges edges;
    for (std::uint32_t v = 0; v < graph.adjacency.size(); ++v)
        for (const TaggedLink& link : graph.adjacency[v])
            if (v < link.id) edges.emplace_back(v, link.id);
    std::ranges::sort(edges);
    return edges;
}

// A unit square for each '#'.
NetworkGraph Squares(const std::vector<std::string>& rows) {
    NetworkGraph mesh{MatrixXu(4, VectorXu()), {}, {}, {}};
    std::map<std::pair<std::size_t, std::size_t>, std::uint32_t> known;
    const auto at = [&](std::size_t x, std::size_t y) {
        // Squares that touch share their corners through the map: "##" gives 6 vertices, not 8.
        // Without this they wouldn't be neighbours. Numbers are given in the order of first use,
        // so the first square has the corners 0, 1, 2, 3.
        if (!known.contains({x, y})) known[{x, y}] = mesh.AddVertex({float(x), float(y), 0}, Up);
        return known[{x, y}];
    };
    for (std::size_t y = 0; y < rows.size(); ++y)
        for (std::size_t x = 0; x < rows[y].size(); ++x)
            if (rows[y][x] == '#') mesh.F.appendCol({at(x, y), at(x + 1, y), at(x + 1, y + 1), at(x, y + 1)});
    mesh.Nf.assign(mesh.F.cols(), Up);
    return mesh;
}

// Seen from above.
float AreaOf(const NetworkGraph& mesh, std::uint32_t f) {
    // Half the sum of the cross products along the rim is positive for corners that run
    // counter-clockwise. A unit square at the origin gives 0 + 1 + 1 + 0, halved to 1. A corner
    // that is repeated in a column adds nothing.
    float twice = 0.0f;
    for (std::uint32_t e = mesh.F.rows() * f; e < mesh.F.rows() * (f + 1); ++e)
        twice += cross(mesh.O[mesh.F.from(e)], mesh.O[mesh.F.to(e)]).z;
    return twice / 2;
}

// Vertices at the places given, with one lattice of unit squares.
void SetFields(MultiResolutionHierarchy& h, const MatrixXf& positions, const MatrixXf& latticePoints) {
    // There is just one level, and all orientations point along x. Tests that need links or faces
    // add them afterwards.
    h.scale = 1.0f;
    h.positions = {positions};
    h.positionField = {latticePoints};
    h.normals = {MatrixXf(positions.size(), Up)};
    h.orientationField = {MatrixXf(positions.size(), {1, 0, 0})};
    h.positionConstraintWeights.resize(1);
}

TEST(ExtractGraph, AVertexMayStandForMoreThan65536) {
    // One more than 2^16, so a count of the vertices merged into one wouldn't fit in 16 bits.
    constexpr std::uint32_t Half = 65537;
    MatrixXf positions(Half);
    positions.resize(2 * Half, {1, 0, 0});
    MultiResolutionHierarchy chain;
    SetFields(chain, positions, positions);
    // Each vertex links to the next one only, and the last to none. Of the 131073 links a single
    // one joins the two places, which leaves the one edge expected below.
    VectorXu rowSizes(2 * Half, 1);
    rowSizes.back() = 0;
    chain.adjacency.emplace_back(rowSizes);
    for (std::uint32_t v = 0; v + 1 < 2 * Half; ++v) chain.adjacency[0][v][0].id = v + 1;

    for (const bool deterministic : {true, false}) {
        // Input vertex Half + 5 lies in the second half, so the crease must turn up at vertex 1 of
        // the graph.
        const LatticeGraph graph = extract_graph(chain, {Half + 5}, {.deterministic = deterministic});
        EXPECT_EQ(EdgesOf(graph), (Edges{{0, 1}}));
        EXPECT_EQ(graph.positions, (MatrixXf{{0, 0, 0}, {1, 0, 0}}));
        EXPECT_EQ(graph.creases, VertexSet{1});
    }
}

TEST(ExtractGraph, MendsThinTrianglesAndDiagonals) {
    const Edges triangle{{0, 1}, {0, 2}, {1, 2}}, square{{0, 1}, {0, 3}, {1, 2}, {2, 3}};
    // Vertex 2 lies only 0.1 above the edge of length 2. That edge goes, and the vertex moves to
    // its middle, (1, 0, 0). As both ends are creases, the vertex becomes one too.
    LatticeGraph low = FlatGraph({{0, 0, 0}, {2, 0, 0}, {0.8f, 0.1f, 0}}, triangle);
    low.creases = {0, 1};
    snap_and_remove_edges(low, 1.0f, 3);
    EXPECT_EQ(EdgesOf(low), (Edges{{0, 2}, {1, 2}}));
    EXPECT_EQ(low.positions[2], (Vector3f{1, 0, 0}));
    EXPECT_TRUE(low.creases.contains(2));

    // Here a short side is at fault: vertices 0 and 2 are about 0.18 apart. They become one
    // halfway between, under the number 2, and the two long sides fall together.
    LatticeGraph narrow = FlatGraph({{0, 0, 0}, {1, 0, 0}, {0.125f, 0.125f, 0}}, triangle);
    snap_and_remove_edges(narrow, 1.0f, 3);
    orient_edges(narrow);
    EXPECT_EQ(EdgesOf(narrow), (Edges{{1, 2}}));
    EXPECT_EQ(narrow.positions[2], (Vector3f{0.0625f, 0.0625f, 0}));

    // The diagonal of a square is surplus among quads but a proper edge among triangles, so it may
    // go only with symmetry 4.
    for (const int symmetry : {3, 4}) {
        LatticeGraph crossed =
            FlatGraph({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1}, {1, 2}, {2, 3}, {3, 0}, {0, 2}});
        snap_and_remove_edges(crossed, 1.0f, symmetry);
        EXPECT_EQ(EdgesOf(crossed) == square, symmetry == 4);
    }
}

TEST(FillHole, CutsTheMostRegularFacesFirst) {
    // Points 0 to 2 form the lower row, 3 to 5 the upper one from right to left, and 6 lies above
    // 4. As there are seven, a vertex added by the filling gets the number 7: the triangle 0, 1, 4
    // becomes three columns around it, each with 7 twice.
    const MatrixXf rectangle{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}, {0, 1, 0}, {1, 2, 0}};
    const struct {
        std::uint32_t degree;
        VectorXu polygon, corners, fan;
    } cases[] = {
        {4, {0, 1}, {}, {}},
        {4, {0, 1, 2, 3, 4, 5}, {1, 2, 3, 4, 0, 1, 4, 5}, {}},
        {4, {0, 1, 4}, {0, 1, 7, 7, 1, 4, 7, 7, 4, 0, 7, 7}, {0, 1, 2}},
        {3, {2, 6, 0, 1}, {6, 0, 1, 2, 6, 1}, {}},  // the best ear would leave the flat 0, 1, 2
    };
    for (const auto& [degree, polygon, corners, fan] : cases) {
        // Mesh and links are made anew for each case, since filling adds to them.
        NetworkGraph mesh{MatrixXu(degree, VectorXu()), rectangle, MatrixXf(rectangle.size(), Up), {}};
        std::vector<Links> edges(rectangle.size());
        EXPECT_EQ(fill_hole(mesh, polygon, edges), fan);
        EXPECT_TRUE(mesh.F == MatrixXu(degree, corners)) << polygon.size() << " corners";
    }
}

TEST(FillHole, CutsNoEdgeTwice) {
    // From both sides, as at the rim of a thin wall. Each would be cut along the shorter diagonal.
    const MatrixXf rhombus{{0, -1, 0}, {2, 0, 0}, {0, 1, 0}, {-2, 0, 0}};
    NetworkGraph mesh{MatrixXu(3, VectorXu()), rhombus, MatrixXf(4, Up), {}};
    std::vector<Links> edges(4);
    // Both calls share the links. The first takes the diagonal 0-2 of length 2, so the second has
    // to make do with 1-3 of length 4.
    fill_hole(mesh, {0, 1, 2, 3}, edges);
    fill_hole(mesh, {3, 2, 1, 0}, edges);
    std::set<std::pair<std::uint32_t, std::uint32_t>> directed;
    for (std::uint32_t e = 0; e < mesh.F.size(); ++e) directed.emplace(mesh.F.from(e), mesh.F.to(e));
    // Four triangles have 12 directed edges. If both sides were cut along 0-2, its two directions
    // would occur twice and only 10 would be left in the set.
    EXPECT_EQ(directed.size(), 12u);
}

TEST(WithoutFlaps, DropsBothSidesOrNone) {
    const MatrixXu tetrahedron(3, {0, 2, 1, 0, 1, 3, 1, 2, 3, 2, 0, 3});
    // The first and the fifth triangle are the two sides of a flap that hangs on the edge 0-1 with
    // vertex 4 as its tip. The rest is the tetrahedron in its order.
    const MatrixXu withFlap(3, {4, 1, 0, 0, 2, 1, 0, 1, 3, 1, 2, 3, 1, 4, 0, 2, 0, 3});
    const MatrixXu island(3, {0, 1, 2, 2, 1, 0});  // a lone triangle, whose border was taken for a hole
    EXPECT_TRUE(without_flaps(withFlap, 5) == tetrahedron);
    // Both triangles look like the sides of a flap, but dropping them would leave nothing.
    EXPECT_TRUE(without_flaps(island, 3) == island);
}

TEST(ExtractFaces, CoversAGraphOfAllKindsOfFaces) {
    // Four by two squares. One is cut in two triangles, two are a hexagon, and one has a fifth corner.
    MatrixXf positions;
    Edges edges;
    for (std::uint32_t v = 0; v < 15; ++v) {
        positions.push_back({float(v % 5), float(v / 5), 0});
        // Vertices lie in rows of five. The edge 13-14 is left out because vertex 15 is put into
        // it below.
        if (v % 5 < 4 && v != 13) edges.emplace_back(v, v + 1);
        // Without 2-7, the second and third square of the first row become one hexagon.
        if (v < 10 && v != 2) edges.emplace_back(v, v + 5);
    }
    positions.push_back({3.5f, 2, 0});
    // The diagonal 0-6 cuts the first square in two. Along with the hexagon and the square with
    // five corners, four plain squares remain. As triangles that makes 2 + 4 + 3 + 4 * 2 = 17. As
    // quads it is 4 plain ones and 2 from the hexagon, then fans of 3, 3 and 5; pure quads cut
    // each of the 6 in four.
    edges.insert(edges.end(), {{0, 6}, {13, 15}, {15, 14}});

    const struct {
        int symmetry;
        FaceOptions options;
        std::uint32_t faces;
    } cases[] = {{3, {}, 17},
                 {4, {.removeNonManifold = true}, 6 + 3 + 3 + 5},
                 {4, {.pureQuad = true, .smoothIterations = 3}, 6 * 4 + 3 + 3 + 5}};
    for (const auto& [symmetry, options, faces] : cases) {
        const NetworkGraph mesh = extract_faces(FlatGraph(positions, edges), symmetry, 1.0f, nullptr, options);
        ASSERT_EQ(mesh.F.cols(), faces);
        float area = 0.0f;
        for (std::uint32_t f = 0; f < faces; ++f) {
            area += AreaOf(mesh, f);
            EXPECT_GT(AreaOf(mesh, f), 0.0f);
            EXPECT_NEAR(mesh.Nf[f].z, 1.0f, 1e-6f);
            EXPECT_FALSE(options.pureQuad && is_fan_column(mesh.F, f));
        }
        // With each area positive, a sum of 8 shows that the faces neither overlap nor leave gaps.
        EXPECT_NEAR(area, 8.0f, 1e-5f);
        const VectorXu opposites = build_directed_edges(mesh.F, mesh.O).edgeToOpposite;
        int freeEdges = 0;
        // The edge between the repeated corners of a fan column has no length and is no border.
        for (std::uint32_t e = 0; e < mesh.F.size(); ++e)
            freeEdges += opposites[e] == INVALID && mesh.F.from(e) != mesh.F.to(e);
        // The rim is 12 long, and vertex 15 splits one of its edges, which makes 13. Pure quads
        // halve each of them.
        EXPECT_EQ(freeEdges, options.pureQuad ? 26 : 13);
    }
    EXPECT_TRUE(extract_faces({}, 4, 1.0f, nullptr, {}).F.empty());
}

TEST(ExtractFaces, FillsAHoleInWhichEdgesDangle) {
    const NetworkGraph grid = Squares({"###", "###", "###"});
    MatrixXf positions = grid.O;
    // Face 4 is the middle square. From two opposite corners of it an edge leads inwards to a
    // vertex with no other link.
    Edges edges{{grid.F(0, 4), 16}, {grid.F(2, 4), 17}};
    positions.insert(positions.end(), {{1.3f, 1.3f, 0}, {1.7f, 1.7f, 0}});
    for (std::uint32_t e = 0; e < grid.F.size(); ++e) edges.emplace_back(grid.F.from(e), grid.F.to(e));
    for (const bool fill : {false, true}) {
        const NetworkGraph mesh = extract_faces(FlatGraph(positions, edges), 4, 1.0f, nullptr, {.fillHoles = fill});
        // The eight outer squares are found either way, the middle one only by filling. The two
        // dangling vertices are gone in both cases, which leaves the 16 of the grid.
        EXPECT_EQ(mesh.F.cols(), fill ? 9u : 8u);
        EXPECT_EQ(mesh.O.size(), 16u);
    }
}

TEST(ExtractFaces, TakesTrianglesThatMeetInOneEdgeFacingTheSameWay) {
    // The first two triangles both run from 1 to 3, so they don't face the same way across that
    // edge. The graph has no edges of its own, and all three triangles must still be there at the
    // end.
    const MatrixXu faces(3, {1, 3, 2, 1, 3, 4, 4, 0, 1});
    const LatticeGraph graph = FlatGraph({{0, 0, 0}, {1, 0, 0}, {2, 1, 0}, {1, 1, 0}, {0, 1, 1}}, {});
    EXPECT_TRUE(extract_faces(graph, 3, 1.0f, nullptr, {}, faces).F.cols() >= faces.cols());
}

// As between vertices that are all non-manifold, and so have no links. Raw scans have such tangles.
TEST(TrianglesOfInput, LeaveOutVerticesThatBelongToNone) {
    MultiResolutionHierarchy hierarchy;
    hierarchy.F = MatrixXu(3, {0, 1, 2, 0, 2, 3});
    hierarchy.adjacency.emplace_back(VectorXu(4));
    LatticeGraph graph;
    // Input vertex 1 belongs to no vertex of the graph, so the triangle 0, 1, 2 is dropped. The
    // other, 0, 2, 3, is renumbered to 0, 1, 2.
    graph.vertexOfInput = {0, INVALID, 1, 2};
    const MatrixXu faces = triangles_of_input(graph, hierarchy);
    ASSERT_EQ(faces.cols(), 1u);
    EXPECT_TRUE(std::ranges::equal(faces.col(0), std::array{0u, 1u, 2u}));
}

TEST(RemoveNonManifold, KeepsTheFirstOfTwoFaces) {
    const struct {
        const char* what;
        std::uint32_t degree;
        // The numbers of the faces that stay. Neighbours run along 0-1 in opposite directions; if
        // both run the same way, the later one goes. Of two triangles that touch in vertex 0 only,
        // neither stays. The columns of a fan around 7 stay or go together, and a fan turned over
        // gives way to the quad even though it comes first.
        VectorXu corners, kept;
    } cases[] = {
        {"neighbours", 4, {0, 1, 2, 3, 1, 0, 4, 5}, {0, 1}},
        {"one turned over", 4, {0, 1, 2, 3, 0, 1, 4, 5}, {0}},
        {"one diagonal", 4, {0, 1, 2, 3, 0, 4, 2, 5}, {0}},
        {"a bow tie", 3, {0, 1, 2, 0, 3, 4, 5, 6, 7}, {2}},
        {"a fan beside", 4, {1, 0, 7, 7, 0, 4, 7, 7, 4, 1, 7, 7, 0, 1, 2, 3}, {0, 1, 2, 3}},
        {"a fan turned over", 4, {0, 1, 7, 7, 1, 4, 7, 7, 4, 0, 7, 7, 0, 1, 2, 3}, {3}},
        {"a fan that touches", 4, {0, 5, 7, 7, 5, 4, 7, 7, 4, 0, 7, 7, 0, 1, 2, 3}, {}},
        {"a fan that is no ring", 4, {0, 1, 7, 7, 1, 2, 7, 7, 2, 3, 7, 7, 3, 1, 7, 7, 1, 0, 7, 7}, {}},
    };
    for (const auto& [what, degree, corners, kept] : cases) {
        MatrixXu F(degree, corners);
        MatrixXf labels;
        // Each face carries its number as a label, which has to be removed along with it. What is
        // left tells which faces survived, not only how many.
        for (std::uint32_t f = 0; f < F.cols(); ++f) labels.push_back({float(f), 0, 0});
        remove_nonmanifold(F, MatrixXf(8), labels);
        VectorXu left;
        for (const Vector3f& label : labels) left.push_back(std::uint32_t(label.x));
        EXPECT_EQ(left, kept) << what;
        EXPECT_EQ(F.cols(), kept.size()) << what;
    }
}

TEST(ReorderMesh, GoesBreadthFirst) {
    // The third triangle shares the edge 2-4 with the first and so moves up before the second.
    // Vertices are renumbered as they are met: 4, 2, 1, then 3, then 5, 6, 7. Vertex 0 is in no
    // face and drops out.
    MatrixXu F(3, {4, 2, 1, 5, 6, 7, 2, 4, 3});
    MatrixXf positions, normals{{0}, {1}, {2}}, tooFew(2);
    for (int v = 0; v < 8; ++v) positions.push_back({float(v)});
    // Two values can't serve three faces. The call must throw before it changes anything, as the
    // next one starts from the same data.
    EXPECT_THROW(reorder_mesh(F, std::array{&positions}, std::array{&tooFew}), std::runtime_error);
    reorder_mesh(F, std::array{&positions}, std::array{&normals});
    EXPECT_TRUE(F == MatrixXu(3, {0, 1, 2, 1, 0, 3, 4, 5, 6}));
    EXPECT_EQ(positions, (MatrixXf{{4}, {2}, {1}, {3}, {5}, {6}, {7}}));
    EXPECT_EQ(normals, (MatrixXf{{0}, {2}, {1}}));
}

TEST(RayIntersect, FindsWhatTryingAllTrianglesFinds) {
    Testing::Random random;
    const auto any = [&] {
        return Vector3f{float(random.Number(-1)), float(random.Number(-1)), float(random.Number(-1))};
    };
    MatrixXu F;
    MatrixXf V;
    for (std::uint32_t v = 0; v < 900; v += 3) {
        const Vector3f corner = any();
        V.insert(V.end(), {corner, corner + any() * 0.3f, corner + any() * 0.3f});
        F.appendCol({v, v + 1, v + 2});
    }
    const auto bvh = build_bvh(F, V, V, {{-2, -2, -2}, {2, 2, 2}}, nullptr);
    int hits = 0;
    for (int i = 0; i < 200; ++i) {
        // Every other ray runs straight up, so two components of its direction are zero, a case in
        // which slab tests divide by zero.
        const Ray ray{any(), i % 2 ? any() : Up, 0.1f, 1.0f};
        float nearest = Infinity;
        for (std::uint32_t f = 0; f < F.cols(); ++f)
            if (const auto hit = ray_triangle_intersect(*bvh, ray, f)) nearest = std::min(nearest, hit->t);
        const auto hit = ray_intersect(*bvh, ray);
        // The distances must agree exactly, not just nearly.
        EXPECT_EQ(hit ? hit->t : Infinity, nearest);
        hits += hit.has_value();
    }
    // Without enough hits, the comparison would mostly be between two misses.
    EXPECT_GT(hits, 30);
}

TEST(IsolineCoordinates, ShareOneFrameAndStayFinite) {
    MultiResolutionHierarchy h;
    // Each vertex has its own lattice point, but the coordinates must refer to a common one:
    // vertex 1 at x = 0.75 gets 0.75, not the -0.25 it has from its own point at 1.
    SetFields(h, {{0.25f, 0, 0}, {0.75f, 0, 0}, {0.25f, 0.5f, 0}, {0.5f, 0, 0}}, {{}, {1, 0, 0}, {0, 1, 0}, {}});
    // A quarter turn of one orientation is the same field and mustn't show in the result.
    h.orientationField[0][1] = {0, -1, 0};
    h.F = MatrixXu(3, {0, 1, 2, 0, 1, 3, 2, 1, 0});  // a sound one, a flat one, and one against its normals
    const std::vector<LatticeCoordinates> coordinates = compute_isoline_coordinates(h);
    // There are three entries per triangle, one for each corner. Those of the flat and the
    // reversed triangle are only required to be finite.
    EXPECT_EQ(std::vector(coordinates.begin(), coordinates.begin() + 3),
              (std::vector<LatticeCoordinates>{{0.25f, 0}, {0.75f, 0}, {0.25f, 0.5f}}));
    for (const auto& [u, v] : coordinates) EXPECT_TRUE(std::isfinite(u) && std::isfinite(v));
}

TEST(ExtendGraph, LaysOneRingAround) {
    const struct {
        std::vector<std::string> rows;
        std::uint32_t added;
    } cases[] = {{{"###", "###"}, 14},
                 {{"##..", "##..", "####", "####"}, 20},
                 {{"#####", "#####", "##.##", "#####", "#####"}, 24 + 1},
                 {{"##.##", "##.##", "#####", "#####"}, 22 + 2}};
    for (const auto& [rows, added] : cases) {
        const NetworkGraph graph = Squares(rows);
        const auto extended = ExtendGraph(graph, 2.2, nullptr);
        ASSERT_TRUE(extended && extended->IsExtended);
        // A ring has one face per border edge, one more at each outer corner and one less at each
        // inner one. The block of 3 by 2 gives 10 + 4 = 14, the L shape 16 + 5 - 1 = 20. The last
        // two add the filled hole, 24 + 1, and the two squares of the notch, 22 + 2.
        EXPECT_EQ(extended->F.cols(), graph.F.cols() + added) << rows[0];
        for (std::uint32_t f = graph.F.cols(); f < extended->F.cols(); ++f)
            EXPECT_NEAR(AreaOf(*extended, f), 0.9f, 0.15f);
        const Flags boundary = build_directed_edges(extended->F, extended->O).boundary;
        // No old vertex may be left on the border, not even around the hole or in the notch.
        for (std::size_t v = 0; v < graph.O.size(); ++v) EXPECT_FALSE(boundary[v]);
    }
    const auto wide = ExtendGraph(Squares({"##.##", "#####", "#####"}), 0.5, nullptr);  // its notch gets a middle
    EXPECT_EQ(std::ranges::count(wide->O, Vector3f{2.5f, 0, 0}), 1);

    // Only quads can be extended, and no edge may have more than two faces: triangles are refused,
    // and so are three quads on the edge 0-1.
    EXPECT_FALSE(ExtendGraph({MatrixXu(3, {0, 1, 2}), MatrixXf(3), MatrixXf(3), {}}, 2.2, nullptr));
    EXPECT_FALSE(
        ExtendGraph({MatrixXu(4, {0, 1, 2, 3, 1, 0, 4, 5, 1, 0, 6, 7}), MatrixXf(8), MatrixXf(8), {}}, 2.2, nullptr));
}

TEST(ExtendGraph, StaysNearRaggedBorders) {
    Testing::Random random;
    for (int trial = 0; trial < 60; ++trial) {
        std::vector<std::string> rows(6, "######");
        // Up to 19 holes are punched, fewer if some coincide, so squares may touch in a corner
        // only or stand alone.
        for (int hole = 0; hole < trial / 3; ++hole) rows[random.Index(6)][random.Index(6)] = '.';
        NetworkGraph graph = Squares(rows);
        // The shift of 100 puts the mesh far from the origin, so a vertex left at zero would be
        // noticed. The grid itself stays within 5 of the centre (103, 3), and the limit of 8
        // leaves about 3 for the ring.
        for (Vector3f& p : graph.O) p += {100.0f + float(random.Number(0, 0.4)), float(random.Number(0, 0.4)), 0};
        const auto extended = ExtendGraph(graph, trial % 2 ? 2.2 : 0.5, nullptr);
        ASSERT_TRUE(extended) << trial;
        for (const Vector3f& p : extended->O) ASSERT_LT((p - Vector3f{103, 3, 0}).norm(), 8.0f) << trial;
    }
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
