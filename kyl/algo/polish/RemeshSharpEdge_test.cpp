/*
 * Rebuilds sharp edges on shapes whose true edge is known, mostly two planes that meet at a right
 * angle under a rounding, and measures how well the result fits them. RoundedAngle makes that
 * shape and ChainLength tells how much of a guide has become marked edges. The reference point is
 * mostly set 1.5 from the guide, so that the band takes in the whole rounding of radius 1 and a
 * strip of the planes beyond. Other tests cover what must stay: vertices outside the band,
 * selection, textures, and the mesh after a refusal.
 */
#include "kyl/algo/polish/RemeshSharpEdge.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/algo/polish/SharpEdgeBand_internal.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;
using Data::ExtraData::TriangleUVCoords;
using Math::Algebra::Point2D;
using ExitCode = RemeshSharpEdge::ExitCode;

// The planes z = 0 and x = 0, on their negative halves, with a fillet of radius 1 between them; y runs from 0 to 8.
GPolyhedron RoundedAngle(int across, int along, double jitter) {
    constexpr double Arc = std::numbers::pi / 2;
    return Shapes::Patch(across, along, [&](double u, double v) {
        // Only inner vertices are shifted, so the borders stay straight. The sines give a scatter
        // that is the same in each run, and a jitter of 0.3 moves a vertex by less than a third of
        // a grid step each way, too little for neighbours to change places.
        if (u > 0 && u < 1 && v > 0 && v < 1) {
            const double seed = 1234.5 * u + 6789.1 * v;
            u += jitter * std::sin(seed) / across, v += jitter * std::sin(7.3 * seed) / along;
        }
        // The length along the profile, from -3 to 3 + Arc. Below 0 the angle is 0, which gives z
        // = 0 and x from -4 to -1; above Arc it gives x = 0 and z from -1 to -4. Halfway, at s =
        // 0.785, x and z are both 0.707 - 1 = -0.293, the deepest place of the rounding.
        const double s = u * (6 + Arc) - 3, angle = std::clamp(s, 0.0, Arc);
        return GPointDouble(std::sin(angle) - 1 + std::min(s, 0.0), 8 * v,
                            std::cos(angle) - 1 - std::max(s - Arc, 0.0));
    });
}

// Of the marked edges that lie on the line.
double ChainLength(const Mesh& mesh, const Multiline& line) {
    double length = 0.0;
    for (const Triangle* const t : mesh.Convert().Triangles)
        for (int k = 0; k < 3; ++k) {
            const GPointDouble a = t->Corner(k), b = t->Corner((k + 1) % 3);
            // Half the length, as an inner edge is met once from each of its two triangles. One
            // that is marked on one side only thus counts half, and the chain comes out too short.
            if (t->GetAttribEdge(k) && Polylines::DistanceTo(line, a) < 1e-5 && Polylines::DistanceTo(line, b) < 1e-5)
                length += (b - a).Length() / 2;
        }
    return length;
}

TEST(RemeshSharpEdge, ARoundedRightAngleBecomesSharp) {
    // In turn: regular grids of two sizes, a scattered one, a guide that ends 2 before either
    // border, long triangles, and a place far from the origin, where coordinates have fewer digits
    // left for small distances.
    const struct {
        int across, along;
        double jitter, from, to;
        GVector3 shift;
    } cases[] = {{30, 30, 0, 0, 8, {}},   {31, 23, 0, 0, 8, {}},   {40, 35, 0.3, 0, 8, {}},
                 {30, 30, 0.3, 2, 6, {}}, {50, 14, 0.2, 0, 8, {}}, {30, 30, 0.3, 0, 8, {5e5, 5e6, 100}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto at = [&](double x, double y) { return GPointDouble(x, y, 0) + c.shift; };
        Mesh mesh = Shapes::Moved(RoundedAngle(c.across, c.along, c.jitter), c.shift);
        // The guide comes in two halves that both run towards the middle, so they have to be
        // joined end to end with one of them reversed.
        const std::vector<Multiline> halves{{at(0, c.from), at(0, 4)}, {at(0, c.to), at(0, 4)}};
        ASSERT_EQ(RemeshSharpEdge::Compute({halves, at(-1.5, 4)}, {mesh}), ExitCode::Success);

        ExpectSound(mesh);
        // 1 is the number of a disc: one piece without holes.
        EXPECT_EQ(EulerNumber(mesh), 1);
        EXPECT_EQ(CountFlatTriangles(mesh), 0u);
        // The mesh came without an octree, so the one made for the work must be gone.
        EXPECT_FALSE(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
        EXPECT_NEAR(ChainLength(mesh, {at(0, c.from), at(0, c.to)}), c.to - c.from, 1e-5);
        double offPlanes = 0.0;
        for (const Triangle* const t : mesh.Convert().Triangles) {
            // The shift is taken off each corner before they are added, which keeps the small
            // digits.
            const GPointDouble centre =
                (t->Corner(0) - c.shift + (t->Corner(1) - c.shift) + (t->Corner(2) - c.shift)) * (1 / 3.0);
            // On either plane the larger of x and z is 0, so its size tells how far a centre lies
            // off them. Only y from 3 to 5 counts, well inside even the short guide that runs from
            // 2 to 6.
            if (std::abs(centre.y - 4) < 1) offPlanes = std::max(offPlanes, std::abs(std::max(centre.x, centre.z)));
            // The unit normals of the planes, (0, 0, 1) and (1, 0, 0), both have the product 1
            // with (1, 0, 1), and those of a rounding between them have more. A triangle that
            // stands up or is turned over falls below.
            EXPECT_GT(Dot(t->GetNormal(1), {1, 0, 1}), 0.1) << "a fold or a fin at y = " << centre.y;
        }
        EXPECT_LT(offPlanes, 0.01);  // 0.29 before
    }
}

// Some of its vertices suit no collapse; which, depends on the order of all.
TEST(RemeshSharpEdge, AChamferBecomesSharpInAnyOrderOfItsVertices) {
    const auto [places, triangles] = Shapes::ToArrays(Shapes::Patch(14, 15, [](double u, double v) {
        const double s = 14 * u - 7;  // the chamfer from -3 to 3
        // At s = -3 this is the point x = -3, z = 0, at s = 3 it is x = 0, z = -3, and halfway x =
        // z = -1.5: a flat chamfer with a plane on either side.
        return GPointDouble(std::min({s, (s - 3) / 2, 0.0}), 15 * v, std::min({-s, (-s - 3) / 2, 0.0}));
    }));
    for (const unsigned stride : {7u, 19u, 29u, 31u}) {
        SCOPED_TRACE(stride);
        std::vector<GPointDouble> points(places.size());
        // Gives each vertex a new number, without two getting the same only if the stride has no
        // factor in common with the number of points. Of 10 points, stride 7 sends the third to 21
        // % 10 = 1, while 5 would send all to 0 or 5. Keep to this when changing the patch or the
        // strides.
        const auto indexOf = [&](std::size_t i) { return unsigned(i * stride % points.size()); };
        for (std::size_t i = 0; i < places.size(); ++i) points[indexOf(i)] = places[i];
        std::vector<Shapes::Corners> corners;
        // The corners are renumbered by the same rule as the points, so the surface is the same
        // and only the order in the table differs.
        for (const auto& [a, b, c] : triangles) corners.push_back({indexOf(a), indexOf(b), indexOf(c)});
        Mesh mesh = Shapes::FromArrays(points, corners);
        const std::vector<Multiline> lines{{{0, 0, 0}, {0, 15, 0}}};
        ASSERT_EQ(RemeshSharpEdge::Compute({lines, {-4, 7.5, 0}}, {mesh}), ExitCode::Success);
        ExpectSound(mesh);
        EXPECT_EQ(CountFlatTriangles(mesh), 0u);
        EXPECT_NEAR(ChainLength(mesh, lines[0]), 15, 1e-5);
        for (const GPointDouble& p : VerticesOf(mesh)) EXPECT_NEAR(std::max(p.x, p.z), 0, 1e-3);
    }
}

TEST(RemeshSharpEdge, EvenValuesAndTexturesGoOnIntoTheEdge) {
    for (const double unit : {1.0, 0.001}) {
        SCOPED_TRACE(unit);
        // Dividing by the unit gives both sizes of the mesh the same values. They are linear in
        // the place, so what belongs at the new edge is known exactly: 104 in its middle, at y =
        // 4. The rounding below, at x = z = -0.293, has 5 * 0.293 = 1.5 less.
        const auto valueAt = [unit](const GPointDouble& p) { return 100 + (2 * p.x + p.y + 3 * p.z) / unit; };
        const auto textureAt = [unit](const GPointDouble& p) {
            return Point2D(p.x / unit / 16, (p.y + p.z) / unit / 16);
        };
        Mesh mesh = Shapes::Mapped(RoundedAngle(30, 30, 0.3),
                                   [unit](const GPointDouble& p) { return GPointDouble(unit * GVector3(p)); });
        mesh.Convert().SetType(GPolyhedron::FloatValue);
        mesh.Convert().SetGradientRange(0, 200);
        for (MeshVertex* const v : mesh.GetVertices()) v->Colour.SetValueFloat(float(valueAt(v->Position)));
        for (Triangle* const t : mesh.GetTriangles()) {
            auto* const coordinates = new TriangleUVCoords;
            for (unsigned short k = 0; k < 3; ++k) coordinates->SetCoords(k, textureAt(t->Corner(k)));
            t->ExtraData.AddExtraData(*coordinates);
        }
        const std::vector<Multiline> lines{{{0, 0, 0}, {0, 8 * unit, 0}}};
        ASSERT_EQ(RemeshSharpEdge::Compute({lines, {-1.5 * unit, 4 * unit, 0}}, {mesh}), ExitCode::Success);

        double worstValue = 0, worstTexture = 0;
        for (const Triangle* const t : mesh.Convert().Triangles)
            for (unsigned short k = 0; k < 3; ++k) {
                const GPointDouble& p = t->Corner(k);
                worstValue = std::max(worstValue, std::abs(t->Vertex[k]->Colour.GetValueFloat() - valueAt(p)));
                const auto* const coordinates = Data::Surface::TextureCoordinatesOf(*t);
                // New triangles must have coordinates too, not only those that were there before.
                ASSERT_TRUE(coordinates);
                // The factor 16 undoes the division in textureAt, so the error is in units of the
                // shape.
                worstTexture = std::max(worstTexture, 16 * (coordinates->GetCoords(k) - textureAt(p)).Length());
            }
        EXPECT_LT(worstValue, 0.5);    // 1.5 with what lies under the edge
        EXPECT_LT(worstTexture, 0.2);  // 0.4
    }
}

TEST(RemeshSharpEdge, SeamsOfATextureDontKeepTheEdgeRound) {
    const std::vector<Multiline> lines{{{0, 0, 0}, {0, 8, 0}}};
    Mesh plain = RoundedAngle(30, 30, 0.3), cut = plain.Clone();
    for (Triangle* const t : cut.GetTriangles()) {
        // The sum stands for the centre, as only its x and z are compared. All triangles on the
        // side of the plane x = 0 have their texture shifted by 20, so the seam runs along the
        // middle of the rounding, just where the edge is to be.
        const GVector3 sum = GVector3(t->Corner(0)) + GVector3(t->Corner(1)) + GVector3(t->Corner(2));
        auto* const coordinates = new TriangleUVCoords;
        for (unsigned short k = 0; k < 3; ++k)
            coordinates->SetCoords(k, {t->Corner(k).x - t->Corner(k).z + (sum.x > sum.z ? 20 : 0), t->Corner(k).y});
        t->ExtraData.AddExtraData(*coordinates);
    }
    for (Mesh* const mesh : {&plain, &cut})
        ASSERT_EQ(RemeshSharpEdge::Compute({lines, {-1.5, 4, 0}}, {*mesh}), ExitCode::Success);
    // Equal to the last digit: the seam may have no influence on the shape. It must also still be
    // there afterwards, and not have been closed by blending both sides.
    EXPECT_EQ(VerticesOf(cut), VerticesOf(plain));
    EXPECT_TRUE(Data::Surface::HasSeams(cut.Convert()));
}

TEST(RemeshSharpEdge, ClosedGuidesGiveARoundedBoxItsRims) {
    const auto rounded = [](const GPointDouble& p) {  // only the edges around the top and the bottom
        const double out = std::max(std::abs(p.x), std::abs(p.y)), up = std::abs(p.z);
        // Also keeps the division below from a zero length. A point beyond both limits goes onto a
        // circle of radius 1: (4, 0, 4) has the scale 0.707 and becomes (3.707, 0, 3.707).
        if (out <= 3 || up <= 3) return p;
        const double scale = 1 / std::hypot(out - 3, up - 3), inwards = (3 + (out - 3) * scale) / out;
        return GPointDouble(p.x * inwards, p.y * inwards, std::copysign(3 + (up - 3) * scale, p.z));
    };
    Mesh mesh = Shapes::Mapped(Shapes::GriddedCube(20, 8, {-4, -4, -4}), rounded);
    for (std::uint32_t i = 0; i < mesh.GetTriangleCount(); i += 9) mesh.GetTriangle(i).Invert(0);  // as in some files
    // The counterpart to the mesh without an octree: one that was there before must be there
    // afterwards.
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const std::vector<Multiline> rims{Polylines::Rectangle(8, 8, {-4, -4, 4}),
                                      Polylines::Rectangle(8, 8, {-4, -4, -4})};
    ASSERT_EQ(RemeshSharpEdge::Compute({rims, {2.5, 0, 4}}, {mesh}), ExitCode::Success);
    ExpectSolid(mesh);
    EXPECT_TRUE(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
    // Four sides of 8, so the chain has to close all the way round.
    for (const Multiline& rim : rims) EXPECT_NEAR(ChainLength(mesh, rim), 32, 1e-5);
    // Less than the 1 - 0.707 = 0.29 by which the middle of the rounding lies inside the faces, so
    // a rim left round would fail.
    EXPECT_LT(DistanceFromTo(mesh, Shapes::Cube(8, {-4, -4, -4})), 0.25);
}

TEST(RemeshSharpEdge, NoVertexStaysDownOnTheRoundingWhereThreeGuidesMeet) {
    Mesh mesh = Shapes::Mapped(Shapes::GriddedCube(40, 8, {-4, -4, -4}), [](const GPointDouble& p) {
        // The nearest point of the inner cube from -3 to 3. On the surface of the outer cube it is
        // at least 1 away, so there is always a direction to normalize. The corner (4, 4, 4) comes
        // down to 3.577 in each coordinate, while the middle of a face stays in place.
        const GPointDouble core(std::clamp(p.x, -3.0, 3.0), std::clamp(p.y, -3.0, 3.0), std::clamp(p.z, -3.0, 3.0));
        return core + (p - core).Normalized();
    });
    std::vector<Multiline> edges;
    // Each turn adds one edge along z, one along y and one along x, which makes the twelve of the
    // cube, three of them ending in each corner.
    for (const double a : {-4.0, 4.0})
        for (const double b : {-4.0, 4.0}) {
            edges.push_back({{a, b, -4}, {a, b, 4}});
            edges.push_back({{a, -4, b}, {a, 4, b}});
            edges.push_back({{-4, a, b}, {4, a, b}});
        }
    ASSERT_EQ(RemeshSharpEdge::Compute({edges, {2.5, 0, 4}}, {mesh}), ExitCode::Success);
    ExpectSolid(mesh);
    EXPECT_EQ(CountFlatTriangles(mesh), 0u);
    // The full 8 is reached only if the chain goes right up to both corners.
    for (const Multiline& edge : edges) EXPECT_NEAR(ChainLength(mesh, edge), 8, 1e-5);
}

TEST(RemeshSharpEdge, OutsideTheBandVerticesKeepPlaceAndSelection) {
    Mesh mesh = RoundedAngle(30, 30, 0.3);
    const std::vector<Multiline> lines{{{0, 0, 0}, {0, 8, 0}}};
    std::vector<std::pair<const MeshVertex*, GPointDouble>> outside;
    for (MeshVertex* const v : mesh.Convert().Vertices) {
        // Half the mesh is selected, so the test sees both a selection that gets lost and one that
        // spreads.
        v->SetAttribSelect(v->Position.y < 4);
        if (Polylines::DistanceTo(lines[0], v->Position) > 1.5) outside.emplace_back(v, v->Position);
    }
    ASSERT_EQ(RemeshSharpEdge::Compute({lines, {-1.5, 4, 0}}, {mesh}), ExitCode::Success);
    // The pointers are used after the work, which relies on vertices outside the band being
    // neither deleted nor replaced.
    for (const auto& [v, place] : outside) {
        EXPECT_EQ((v->Position - place).Length(), 0.0);
        EXPECT_EQ(v->GetAttribSelect(), place.y < 4);
    }
}

TEST(RemeshSharpEdge, RefusalsAndAnEarlyStopLeaveTheMeshAlone) {
    Mesh mesh = RoundedAngle(12, 12, 0);
    const auto before = CornersOf(mesh);
    // No line at all, a point that isn't finite, and a line of 1e9, which is far more than ten
    // million edges of this mesh, none of them much longer than 1.
    const std::vector<Multiline> refused[] = {{}, {{{0, 0, 0}, {0, NAN, 0}}}, {{{0, 0, 0}, {0, 1e9, 0}}}};
    for (const auto& bad : refused)
        EXPECT_EQ(RemeshSharpEdge::Compute({bad, {-1.5, 4, 0}}, {mesh}), ExitCode::PreparationFailed);
    const std::vector<Multiline> lines{{{0, 0, 0}, {0, 8, 0}}};
    // The radius is 0.1, but the rounding comes no nearer to the line than about 0.41, so the band
    // meets no surface.
    EXPECT_EQ(RemeshSharpEdge::Compute({lines, {0.1, 4, 0}}, {mesh}), ExitCode::PreparationFailed);  // too thin a band

    const HandledExceptions handled;
    Thermometer gauge;
    // Requested before the call, so the work ends at a point where nothing has been changed yet.
    gauge.RequestStop();
    EXPECT_EQ(RemeshSharpEdge::Compute({lines, {-1.5, 4, 0}, &gauge}, {mesh}), ExitCode::ExceptionCaught);
    // The same mesh went through all the calls above, so this holds for the refusals as well.
    EXPECT_EQ(CornersOf(mesh), before);
}

TEST(RemeshSharpEdge, ResamplingDividesLongSegmentsEvenly) {
    // With a step of 1, a length is divided into as many equal parts as keep each within the step:
    // 2.5 gives three of 0.833, so four points, and 40000.5 gives 40001 parts.
    for (const auto& [length, points] : {std::pair{1.0, 2u}, {2.5, 4u}, {40000.5, 40002u}}) {
        const SharpEdgeBand band{.Guides = {{{0, 0, 0}, {length, 0, 0}}}, .Borders = {}, .Step = 1.0};
        const Multiline line = band.ResampledGuides().value()[0];
        ASSERT_EQ(line.GetPointCount(), points);
        EXPECT_NEAR(line[1].x, length / (points - 1), 1e-12);
    }
}

TEST(HardMeshes, RemeshSharpEdge) {
    int rebuilt = 0;
    OnHardMeshes([&](Mesh& mesh, const HardCase& c) {
        for (const double radius : {0.15, 0.4, 0.7}) {
            SCOPED_TRACE(radius);
            Mesh copy = mesh.Clone();
            const std::vector<Multiline> lines{{c.At(-0.3, 0, 0.1), c.At(0.3, 0.1, 0), c.At(0.5, 0.6, 0.4)}};
            // The reference point lies straight behind the first point of the line, which is the
            // nearest one to it, so the radius of the band is the one from the loop, in the scale
            // of the case.
            const ExitCode code = RemeshSharpEdge::Compute({lines, c.At(-0.3 - radius, 0, 0.1)}, {copy});
            EXPECT_NE(code, ExitCode::ExceptionCaught);
            c.ExpectSound(copy);
            EXPECT_EQ(EulerNumber(copy), EulerNumber(mesh));
            // A band that misses the mesh is a fair answer here, but then the mesh must be as it
            // was.
            EXPECT_TRUE(code == ExitCode::Success || CornersOf(copy) == CornersOf(mesh));
            rebuilt += code == ExitCode::Success;
        }
    });
    EXPECT_GT(rebuilt, 20);  // the band does meet them
}

}  // namespace
}  // namespace kyl::Algo::Polish
