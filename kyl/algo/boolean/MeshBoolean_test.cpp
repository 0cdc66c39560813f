/*
 * Checks the boolean operations by measures known beforehand: volumes and areas worked out by
 * hand, sums that must hold in any pose, or counts of grid cells. Many tests build two solids from
 * Shapes, place them, and compare what VolumeOf or AreaOf returns; both helpers also check the
 * exit code and the soundness of the pieces. AsRead rounds corners to floats after the motion, so
 * planes that were common are then only nearly so. Where a test draws from Random, its cases hang
 * on the order of the draws: one more draw in between changes those that follow.
 */
#include "kyl/algo/boolean/MeshBoolean.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bitset>

#include "kyl/algo/projection/ProjectPointOnMesh.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Boolean {
namespace {

using namespace Testing;
using ExitCode = MeshBooleanExitCode;

// The order counts: tests take entries 0 to 2 by index, next to lists of expected results for
// union, intersection and difference. The two cuts come last and are reached only by the loops
// over all five.
constexpr MeshBooleanResult (*Operations[])(const MeshBooleanInput&) = {
    MeshUnion::Compute, MeshIntersect::Compute, MeshSubtract::Compute, MeshCutIn::Compute, MeshCutOut::Compute};

// Only for the three operations whose result is closed, as a free edge fails the check. The signed
// volumes of the pieces are added, so the wall of a cavity, a mesh of its own, takes away what it
// encloses: a cube of side 3 around a cavity of side 1 gives 27 - 1 = 26. Where the first mesh
// faces inwards, the sum is negative.
template <class Operation>
double VolumeOf(const Mesh& a, const Mesh& b) {
    const auto [output, code] = Operation::Compute({a, b});
    // This can't be an ASSERT, since gtest allows its fatal checks only in functions that return
    // void. If a failure leaves no meshes, the sum is 0.
    EXPECT_EQ(code, ExitCode::Success);
    double volume = 0.0;
    for (const Mesh& mesh : output.Meshes) {
        ExpectSound(mesh);
        EXPECT_EQ(CountFreeEdges(mesh), 0u);
        EXPECT_EQ(CountPinchedVertices(mesh), 0u);
        volume += mesh.ComputeVolume();
    }
    return volume;
}

// Adds the areas of all pieces, walls of cavities included, as an area has no sign. Free edges are
// not looked for, because the pieces of MeshCutIn and MeshCutOut are open at the cut.
template <class Operation>
double AreaOf(const Mesh& a, const Mesh& b) {
    const auto [output, code] = Operation::Compute({a, b});
    EXPECT_EQ(code, ExitCode::Success);
    double area = 0.0;
    for (const Mesh& mesh : output.Meshes) {
        ExpectSound(mesh);
        area += mesh.ComputeSurface();
    }
    return area;
}

// Turns a clone, so the caller's mesh can still be used as it was. Joined to a solid by
// Shapes::Together, a turned shell makes a cavity.
Mesh TurnedOver(const Mesh& mesh) {
    Mesh turned = mesh.Clone();
    turned.FlipTriangleRotation(true, true);
    return turned;
}

// From a file that rounds places to floats.
Mesh AsRead(const GPolyhedron& part, const Matrix3x4& motion = {}) {
    // Rounding comes last, after the motion has been applied in doubles. Two parts placed by the
    // same motion then have their corners rounded one by one, and faces that lay in one plane part
    // by the rounding.
    return Mesh(Shapes::Mapped(part, [&](const GPointDouble& p) {
        const GPointDouble q = motion * p;
        // GCC 12 leaves out conversions to and fro where it takes two coordinates at once.
        const volatile float x = float(q.x), y = float(q.y), z = float(q.z);
        return GPointDouble(x, y, z);
    }));
}

TEST(MeshBoolean, Boxes) {
    // The boxes overlap from the shift to the side: 2 - 1.1 = 0.9, 2 - 0.7 = 1.3 and 2 - 1.3 =
    // 0.7, so they have 0.9 * 1.3 * 0.7 = 0.819 in common. Inside b lie parts of the three faces
    // at the far corner of a: 0.9 * 1.3 + 1.3 * 0.7 + 0.9 * 0.7 = 2.71.
    const struct {
        double side;
        GPointDouble shift;
        double common, areaInside;
    } cases[] = {{2.0, {1.1, 0.7, 1.3}, 0.819, 2.71}, {1.0, {0.5, 0.5, 0.5}, 0.125, 0.75}};
    for (const auto& [side, shift, common, areaInside] : cases) {
        // With 4 cells the shift of 0.5 in the second case is just two cells of 0.25, so there the
        // cut runs along grid lines and through vertices; in the first case it passes between
        // them.
        for (const int cells : {1, 4}) {
            SCOPED_TRACE(testing::Message() << side << " in " << cells);
            const Mesh a(Shapes::GriddedCube(cells, side)), b(Shapes::GriddedCube(cells, side, shift));
            const double volume = side * side * side;
            EXPECT_NEAR(VolumeOf<MeshUnion>(a, b), 2.0 * volume - common, 1e-9);
            EXPECT_NEAR(VolumeOf<MeshIntersect>(a, b), common, 1e-9);
            EXPECT_NEAR(VolumeOf<MeshSubtract>(a, b), volume - common, 1e-9);
            EXPECT_NEAR(AreaOf<MeshCutIn>(a, b), areaInside, 1e-9);
            EXPECT_NEAR(AreaOf<MeshCutOut>(a, b), 6.0 * side * side - areaInside, 1e-9);
        }
    }
}

// There the line between both surfaces runs through flat ground, and turns at the inner corner of an L.
TEST(MeshBoolean, CutsInCommonPlanesKeepTheirCorners) {
    const Mesh block(Shapes::Box({2.0, 2.0, 1.0})), notch(Shapes::Cube(1.0, {1.0, 1.0, 0.0}));
    const Mesh ell = MeshSubtract::Compute({block, notch}).Output.Meshes.at(0);
    // The L has 3 + 3 for top and bottom and 8 for its walls, 14 in all. The first cube lies
    // within it and holds 1 + 1 of top and bottom, 1 of the front and 0.5 of the notch's wall, 3.5
    // together; all of that is common and faces the same way, so it counts outside as well and 14
    // stays. The second holds 0.75 + 0.75 + 1, but the last 1, the wall at x = 0, is truly inside,
    // which leaves 13.
    const std::tuple<int, GPointDouble, double, double> cases[] = {{1, {0.5, 0.0, 0.0}, 3.5, 14.0},
                                                                   {2, {-0.25, 0.25, 0.0}, 2.5, 13.0}};
    for (const auto& [cells, place, areaInside, areaOutside] : cases) {
        const Mesh other(Shapes::GriddedCube(cells, 1.0, place));
        EXPECT_NEAR(AreaOf<MeshCutIn>(ell, other), areaInside, 1e-9);
        EXPECT_NEAR(AreaOf<MeshCutOut>(ell, other), areaOutside, 1e-9);
    }
}

// Corners are rounded, so that only some of the common planes are exact.
TEST(MeshBoolean, CutsOfSlantingBoxesByTheirPiecesKeepAllFaces) {
    Random random(11);
    for (int trial = 0; trial < 30; ++trial) {
        SCOPED_TRACE(trial);
        const GVector3 slant{random.Number(-1.0, 1.0), random.Number(-1.0, 1.0), 0.0};
        const Matrix3x4 motion = random.Motion(10.0);
        // A shear along z followed by a rigid motion. Planes stay planes and parallel edges stay
        // parallel, so the piece's faces still lie in those of the whole wherever they did before.
        const auto place = [&](const GPointDouble& p) { return motion * (p + p.z * slant); };
        GVector3 size, sizeOfPiece;
        GPointDouble low;  // at 0 along x, so that the two meet
        for (int k = 0; k < 3; ++k) {
            size[k] = 2.0 + double(random.Index(3));
            // The piece is 1 to size[k] long, and its low corner is drawn so that it never sticks
            // out of the whole. Sizes and places are small whole numbers, which doubles hold
            // exactly, so the comparisons by == below are reliable.
            sizeOfPiece[k] = 1.0 + double(random.Index(std::size_t(size[k])));
            if (k > 0) low[k] = double(random.Index(std::size_t(size[k] - sizeOfPiece[k]) + 1));
        }
        const Mesh whole(Shapes::Mapped(Shapes::Box(size), place));
        const Mesh piece(Shapes::Mapped(Shapes::Box(sizeOfPiece, 1, low), place));
        // Adds up the faces of the piece that lie in faces of the whole. For each axis, u and v
        // are the edges of the face across it, sheared like the solid; the motion doesn't change
        // lengths, so it can be left out. With size 3, piece 2 and low 1 only the upper face
        // counts, as 1 + 2 = 3; a piece as long as the whole counts both.
        double common = 0.0;
        for (int k = 0; k < 3; ++k) {
            GVector3 u, v;
            u[(k + 1) % 3] = sizeOfPiece[(k + 1) % 3];
            v[(k + 2) % 3] = sizeOfPiece[(k + 2) % 3];
            const double area = Cross(u + u.z * slant, v + v.z * slant).Length();
            common += (low[k] == 0.0) * area + (low[k] + sizeOfPiece[k] == size[k]) * area;
        }
        // The piece lies within the whole, so no face of the whole runs through its inside: the
        // part of the whole's surface in the piece is just the common faces. As these face the
        // same way, they belong to the part outside too, which is therefore the full surface.
        EXPECT_NEAR(AreaOf<MeshCutIn>(whole, piece), common, 1e-9);
        EXPECT_NEAR(AreaOf<MeshCutOut>(whole, piece), whole.ComputeSurface(), 1e-9);
        EXPECT_NEAR(AreaOf<MeshCutIn>(piece, whole), piece.ComputeSurface(), 1e-9);
        EXPECT_NEAR(AreaOf<MeshCutOut>(piece, whole), common, 1e-9);
    }
}

// Two boxes touch in an edge, on which the other solid has corners.
TEST(MeshBoolean, TheSurfaceOfASolidThatTouchesItselfIsCut) {
    const GPolyhedron pair =
        Shapes::Together(Shapes::Box({1.0, 1.0, 3.0}), Shapes::Box({1.0, 1.0, 3.0}, 1, {1.0, 1.0, 0.0}));
    for (const double unit : {1.0, 0.001}) {
        const Matrix3x4 motion = Random(3).Motion(10.0);
        const auto placed = [&](const GPolyhedron& solid) {
            // Scales about the origin after the motion, so the whole scene shrinks together. Areas
            // are divided by unit twice below, and the same numbers must come out at both scales.
            return Mesh(Shapes::Mapped(
                solid, [&](const GPointDouble& p) { return GPointDouble() + unit * GVector3(motion * p); }));
        };
        const Mesh a = placed(pair);
        // Each box has 2 * 1 + 4 * 3 = 14 of surface, 28 together. The cube beside them fills the
        // corner at the shared edge and lies against one wall of each box; these two unit squares
        // face the other way than its own and are lost from the outside. The cube within lies in
        // the first box and shares four unit squares that face the same way, so they count both
        // inside and outside.
        const Mesh beside = placed(Shapes::Cube(1.0, {1.0, 0.0, 1.0})),
                   within = placed(Shapes::Cube(1.0, {0.0, 0.0, 1.0}));
        EXPECT_NEAR(AreaOf<MeshCutOut>(a, beside) / unit / unit, 28.0 - 2.0, 1e-6);
        EXPECT_NEAR(AreaOf<MeshCutOut>(a, within) / unit / unit, 28.0, 1e-6);
        EXPECT_NEAR(AreaOf<MeshCutIn>(a, within) / unit / unit, 4.0, 1e-6);
    }
}

// Boxes by the digits of their lowest and highest corners.
GPolyhedron Assembly(const std::vector<std::string>& boxes) {
    GPolyhedron all;
    for (const std::string& digits : boxes) {
        // Index 0 starts the low corner and 4 the high one, with the dash at 3 skipped; so
        // coordinates are single digits. "121-333" runs from (1, 2, 1) to (3, 3, 3) and measures 2
        // by 1 by 2.
        const auto corner = [&](std::size_t i) {
            return GPointDouble(digits[i] - '0', digits[i + 1] - '0', digits[i + 2] - '0');
        };
        all = Shapes::Together(all, Shapes::Box(corner(4) - corner(0), 1, corner(0)));
    }
    return all;
}

TEST(MeshBoolean, PartsOfOneMeshMayTouchAndOverlap) {
    // In the first case the boxes of a have volumes 4, 2 and 2 and only touch, b has 8, and 2 + 1
    // = 3 is common, so 8 + 8 - 3 = 13 are united. The surfaces of a's boxes add up to 16 + 10 +
    // 10 = 36. Of these, 6 lie in faces of b that face the same way and count twice, and 1 lies
    // against b's top and counts in neither part: 36 + 6 - 1 = 41 = 13 + 28.
    const struct {
        std::vector<std::string> a, b;
        double areaInside, areaOutside;  // with the walls between the parts
        double common, united, areaOfUnion;
    } cases[] = {{{"121-333", "131-342", "333-454"}, {"221-443"}, 13, 28, 3, 13, 40},
                 {{"133-355", "131-343"}, {"231-442", "232-354"}, 14, 35, 4, 14, 42},
                 {{"132-354", "331-543", "213-434"}, {"313-535"}, 8, 52, 2, 22, 66},
                 {{"332-554", "333-445"}, {"323-544"}, 11, 30, 2, 11, 34},
                 {{"143-354", "223-434", "122-343"}, {"223-444", "114-325"}, 10, 31, 2, 12, 46}};
    Random random(5);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.a[0]);
        for (const double unit : {1.0, 0.001}) {
            Matrix3x4 motion = random.Motion(10.0);
            const auto placed = [&](const std::vector<std::string>& boxes) {
                return Mesh(Shapes::Mapped(Assembly(boxes), [&](const GPointDouble& p) {
                    return GPointDouble() + unit * GVector3(motion * p);
                }));
            };
            const Mesh a = placed(c.a), b = placed(c.b);
            const double square = unit * unit, cube = square * unit;
            // Cuts treat each box of a by itself and so include the walls between them, while the
            // union must have lost these.
            EXPECT_NEAR(AreaOf<MeshCutIn>(a, b) / square, c.areaInside, 1e-5);
            EXPECT_NEAR(AreaOf<MeshCutOut>(a, b) / square, c.areaOutside, 1e-5);
            EXPECT_NEAR(AreaOf<MeshUnion>(a, b) / square, c.areaOfUnion, 1e-6);
            EXPECT_NEAR(VolumeOf<MeshUnion>(a, b) / cube, c.united, 1e-6);
            EXPECT_NEAR(VolumeOf<MeshIntersect>(a, b) / cube, c.common, 1e-6);
        }
    }
}

TEST(MeshBoolean, HollowPartsMayOverlap) {
    const GPolyhedron hollow =
        Shapes::Together(Shapes::Cube(3.0), TurnedOver(Shapes::Cube(1.0, {1.0, 1.0, 1.0})).Convert());
    const Mesh knob(Shapes::Cube(1.0, {-0.5, 1.0, 1.0}));
    // Copies in one place, two that fill each other's cavity, and two that don't.
    for (const auto& [shift, volume] : {std::pair(0.0, 26.0), {1.0, 36.0}, {2.0, 43.0}}) {
        SCOPED_TRACE(shift);
        const Mesh a(Shapes::Together(hollow, Shapes::Moved(hollow, {shift, 0.0, 0.0})));
        EXPECT_NEAR(VolumeOf<MeshUnion>(a, knob), volume + 0.5, 1e-9);
        EXPECT_NEAR(VolumeOf<MeshSubtract>(a, knob), volume - 0.5, 1e-9);
        // Half of the knob sticks out through the wall at x = 0, of which it holds a unit square.
        // With both copies in one place the cut keeps this square once for each, hence 2.
        EXPECT_NEAR(AreaOf<MeshCutIn>(a, knob), shift == 0.0 ? 2.0 : 1.0, 1e-9);
    }
}

TEST(MeshBoolean, EachCavityBelongsToASolidThatHoldsItWhole) {
    const auto cavity = [](double side, double from) {
        return TurnedOver(Shapes::Cube(side, {from, from, from})).Convert();
    };
    // It covers three quarters of the cavity, and one corner.
    const GPolyhedron slanting =
        Shapes::Mapped(Shapes::Box({1.0, 5.0, 5.0}, 1, {-0.5, -1.0, -1.0}),
                       [](const GPointDouble& p) { return GPointDouble(p.x + p.y, p.y, p.z); });
    const GPolyhedron hollow = Shapes::Together(Shapes::Cube(3.0), cavity(1.0, 1.0));
    // The small cavity lies within both solids, the large one only within its own.
    const GPolyhedron solids = Shapes::Together(Shapes::Cube(10.0, {0.5, 0.5, 0.5}), Shapes::Cube(4.0));
    const GPolyhedron cavities = Shapes::Together(cavity(1.0, 1.0), cavity(8.0, 1.5));
    // Two small ones have to make way for the large one.
    const GPolyhedron three = Shapes::Together(Shapes::Together(cavity(1.0, 1.0), cavity(1.0, 3.0)), cavity(8.0, 1.5));
    // Here both small cavities go to the cube of side 5, leaving 125 - 2 = 123. With the shell of
    // 488 it has 47.375 in common, so 563.625 remain.
    const GPolyhedron largerSolids = Shapes::Together(Shapes::Cube(10.0, {0.5, 0.5, 0.5}), Shapes::Cube(5.0));
    // Half of it lies below z = 0, outside the solids of all three cases, and it keeps clear of
    // the cavities. So a union gains 0.5 and a difference loses 0.5.
    const Mesh knob(Shapes::Cube(1.0, {1.9, 0.1, -0.5}));
    const struct {
        Mesh a;
        double volume;
    } cases[] = {{Mesh(Shapes::Together(slanting, hollow)), 43.5},
                 {Mesh(Shapes::Together(solids, cavities)), 524.625},
                 {Mesh(Shapes::Together(largerSolids, three)), 563.625}};
    for (const auto& [a, volume] : cases) {
        SCOPED_TRACE(volume);
        EXPECT_NEAR(VolumeOf<MeshUnion>(a, knob), volume + 0.5, 1e-9);
        EXPECT_NEAR(VolumeOf<MeshSubtract>(a, knob), volume - 0.5, 1e-9);
    }
}

TEST(MeshBoolean, UnionsOfSolidsThatTouchThemselvesHaveNoFolds) {
    // The two boxes of a touch only in an edge, and so do those of b. Between the meshes, whole
    // faces lie in common planes, which the rounding in AsRead makes slightly uneven in each pose.
    const GPolyhedron a = Shapes::Together(Shapes::Box({2, 1, 1}, 1, {2, 1, 0}), Shapes::Cube(1.0, {4, 2, 0}));
    const GPolyhedron b = Shapes::Together(Shapes::Box({2, 2, 1}, 1, {2, 0, 0}), Shapes::Box({1, 2, 1}, 1, {4, 1, 1}));
    Random random(1);
    for (int i = 0; i < 20; ++i) {
        const Matrix3x4 motion = random.Motion(10.0);
        const auto [output, code] = MeshUnion::Compute({AsRead(a, motion), AsRead(b, motion)});
        EXPECT_EQ(code, ExitCode::Success);
        for (const Mesh& mesh : output.Meshes)
            EXPECT_TRUE(Data::Surface::Details::FindFoldedPairs(mesh.Convert()).empty()) << i;
    }
}

// The curves run along edges and through vertices, and faces lie in common planes.
TEST(MeshBoolean, CubesOnOneGrid) {
    // Shifts that are whole numbers of cells put vertices on vertices, others put them on edges or
    // into faces. A zero in the shift leaves two pairs of faces in common planes.
    const std::tuple<GPointDouble, int, int> cases[] = {
        {{0.5, 0.0, 0.0}, 1, 1}, {{0.5, 0.25, 0.0}, 4, 3}, {{-0.75, 0.0, 0.5}, 1, 3}, {{-0.25, 0.5, -0.75}, 3, 3}};
    for (const auto& [shift, cellsOfA, cellsOfB] : cases) {
        SCOPED_TRACE(shift.x);
        const Mesh a(Shapes::GriddedCube(cellsOfA)), b(Shapes::GriddedCube(cellsOfB, 1.0, shift));
        // Along each axis two unit cubes overlap by 1 - |shift|, which holds as long as no shift
        // exceeds 1. The second case gives 0.5 * 0.75 * 1 = 0.375, so its union is 1.625.
        const double common = (1.0 - std::abs(shift.x)) * (1.0 - std::abs(shift.y)) * (1.0 - std::abs(shift.z));
        EXPECT_NEAR(VolumeOf<MeshUnion>(a, b), 2.0 - common, 1e-9);
        EXPECT_NEAR(VolumeOf<MeshIntersect>(a, b), common, 1e-9);
        EXPECT_NEAR(VolumeOf<MeshSubtract>(a, b), 1.0 - common, 1e-9);
    }
}

TEST(MeshBoolean, SolidsThatTouchInAFace) {
    const Mesh base(Shapes::Cube(2.0)), onTop(Shapes::Cube(1.0, {0.5, 0.25, 2.0}));
    // The contact, a unit square, vanishes from both surfaces: 24 + 6 - 2 = 28. The union joins
    // the solids, the difference leaves the base whole, and nothing of any thickness is common, so
    // the intersection fails as an empty result does.
    EXPECT_NEAR(VolumeOf<MeshUnion>(base, onTop), 9.0, 1e-9);
    EXPECT_NEAR(AreaOf<MeshUnion>(base, onTop), 28.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshSubtract>(base, onTop), 8.0, 1e-9);
    EXPECT_EQ(MeshIntersect::Compute({base, onTop}).ExitCode, ExitCode::BooleanFailed);
}

// The other solid's edges meet the foot of the wall at all angles.
TEST(MeshBoolean, ASlantingWallKeepsItsFootOnACommonPlane) {
    const Mesh disc = AsRead(Shapes::Moved(Shapes::Cylinder(1.5, 0.05, 24, 1), {1.3, 0.6, 0.0}));
    for (const double slope : {0.1, 0.05, 0.03}) {
        SCOPED_TRACE(slope);
        // Only the wall at x = 1 leans: at height z it stands at x = 1 + z / slope, so it rises by
        // slope for each unit outwards. At 0.03 that is under 2 degrees, and it overhangs the
        // common plane by 0.1 / 0.03 = 3.3.
        const Mesh block = AsRead(Shapes::Mapped(Shapes::Box({1.0, 1.0, 0.1}), [&](const GPointDouble& p) {
            return GPointDouble(p.x * (1.0 + p.z / slope), p.y, p.z);
        }));
        // The volumes of union and intersection always add up to those of the two solids, so no
        // exact result needs to be known. Several tests below rest on the same sum; a piece lost
        // or kept wrongly in just one of the two operations breaks it.
        EXPECT_NEAR(VolumeOf<MeshUnion>(block, disc) + VolumeOf<MeshIntersect>(block, disc),
                    block.ComputeVolume() + disc.ComputeVolume(), 1e-7);
    }
}

// All along the cut, edges pierce triangles near their borders.
TEST(MeshBoolean, ABallMeetsItsCopyCloseBy) {
    const GPolyhedron shape = Shapes::Sphere(3);
    const Mesh ball = AsRead(shape);
    // The copy is moved by about this much, as the direction has a length of 0.99. That is well
    // above the 2e-7 of the size up to which surfaces count as one, so the two must be kept apart.
    for (const double apart : {1e-5, 2e-5}) {
        SCOPED_TRACE(apart);
        const Mesh copy = AsRead(Shapes::Moved(shape, apart * GVector3(0.3, 0.5, 0.8)));
        EXPECT_NEAR(VolumeOf<MeshUnion>(ball, copy) + VolumeOf<MeshIntersect>(ball, copy),
                    ball.ComputeVolume() + copy.ComputeVolume(), 5e-7);
    }
}

// It is wider than the noise of floats, and its walls bend.
TEST(MeshBoolean, ANotchThatIsHardlyOpenKeepsItsShape) {
    // Seen from above, a unit square with a slit from y = 1 down to (0.5, 0.4). It is 6e-6 wide at
    // the mouth and 4.5e-6 at y = 0.7, where each wall has its bend.
    const std::pair<double, double> outline[] = {
        {0, 0},          {1, 0}, {1, 1}, {0.5 + 3e-6, 1}, {0.5 + 2.4e-6, 0.7}, {0.5, 0.4}, {0.5 - 2.1e-6, 0.7},
        {0.5 - 3e-6, 1}, {0, 1}};
    // Seven triangles fill the nine corners of the outline. They face down as they stand; for the
    // top, 2 * Count further on, two corners are exchanged so that they face up.
    const Shapes::Corners floor[] = {{0, 5, 1}, {1, 5, 4}, {1, 4, 2}, {2, 4, 3}, {0, 6, 5}, {0, 8, 6}, {6, 8, 7}};
    constexpr unsigned Count = std::size(outline);
    std::vector<GPointDouble> points;
    // The middle layer puts vertices into the walls at z = 0.5, the very height of the box's top,
    // so there the cut follows edges that the walls already have.
    for (const double z : {0.0, 0.5, 1.0})
        for (const auto& [x, y] : outline) points.push_back({x, y, z});
    std::vector<Shapes::Corners> triangles;
    for (const auto& [a, b, c] : floor) {
        triangles.push_back({a, b, c});
        triangles.push_back({2 * Count + a, 2 * Count + c, 2 * Count + b});
    }
    for (unsigned i = 0; i < 2 * Count; ++i) {
        // The last corner of each ring is joined to the first of the same ring, not to the next
        // layer: 8 leads to 0 and 17 to 9.
        const unsigned next = i % Count == Count - 1 ? i + 1 - Count : i + 1;
        triangles.push_back({i, next, next + Count});
        triangles.push_back({i, next + Count, i + Count});
    }
    const Mesh notched = AsRead(Shapes::FromArrays(points, triangles)),
               box = AsRead(Shapes::Box({0.6, 0.6, 0.5}, 1, {0.2, 0.5, 0.0}));
    EXPECT_NEAR(VolumeOf<MeshUnion>(notched, box) + VolumeOf<MeshIntersect>(notched, box),
                notched.ComputeVolume() + box.ComputeVolume(), 2e-7);
}

// On a part of the wall, from its edge on.
TEST(MeshBoolean, SolidsThatTouchInAWallOfASharpWedge) {
    const Mesh block(Shapes::Cube(1.0, {0, -1, 0}));
    for (const double height : {0.3, 0.1, 0.03}) {
        SCOPED_TRACE(height);
        const Mesh wedge(Shapes::FromArrays(
            {{0, 0, 0}, {2, 0, 0}, {2, height, 0}, {0, 0, 1}, {2, 0, 1}, {2, height, 1}},
            {{0, 2, 1}, {3, 4, 5}, {0, 1, 4}, {0, 4, 3}, {1, 2, 5}, {1, 5, 4}, {2, 0, 3}, {2, 3, 5}}));
        // The wedge stands on the block's top from x = 0 to 1 and z = 0 to 1. This unit square is
        // hidden in both surfaces, so 2 go, whatever the height.
        const double area = block.ComputeSurface() + wedge.ComputeSurface() - 2.0;
        EXPECT_NEAR(AreaOf<MeshUnion>(wedge, block), area, 1e-9);
        EXPECT_NEAR(AreaOf<MeshUnion>(block, wedge), area, 1e-9);
    }
}

TEST(MeshBoolean, SolidsThatTouchInPoints) {
    // The ball touches the block's faces from within in single points, and the one beside touches
    // the wall at x = 1 from outside. Such contacts are enough for the surfaces to meet, so the
    // operations must succeed where anything is left.
    const Mesh block(Shapes::Cube(2.0, {-1, -1, -1})), ball(Shapes::Sphere(1)),
        beside(Shapes::Moved(Shapes::Sphere(1), {2, 0, 0}));
    const double volume = ball.ComputeVolume();
    EXPECT_NEAR(VolumeOf<MeshIntersect>(ball, block), volume, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshIntersect>(block, ball), volume, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshUnion>(ball, block), 8.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshUnion>(block, ball), 8.0, 1e-9);
    // The ball's wall turns into a cavity that touches the block's outside in points. VolumeOf
    // also checks that no vertex is left there that joins several fans.
    EXPECT_NEAR(VolumeOf<MeshSubtract>(block, ball), 8.0 - volume, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshSubtract>(block, beside), 8.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshSubtract>(beside, block), volume, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshUnion>(beside, block), 8.0 + volume, 1e-9);
    EXPECT_EQ(MeshIntersect::Compute({block, beside}).ExitCode, ExitCode::BooleanFailed);
    EXPECT_NEAR(AreaOf<MeshCutIn>(ball, block), ball.ComputeSurface(), 1e-9);
    EXPECT_NEAR(AreaOf<MeshCutOut>(block, ball), 24.0, 1e-9);
    EXPECT_NEAR(AreaOf<MeshCutOut>(block, beside), 24.0, 1e-9);
    // None of the ball is outside the block, so the result is empty and counts as a failure.
    EXPECT_EQ(MeshCutOut::Compute({ball, block}).ExitCode, ExitCode::BooleanFailed);
}

// All of them meet in the origin.
TEST(MeshBoolean, SolidsWhosePartsTouchWhereTheOtherHasAVertex) {
    const std::vector<GPointDouble> points{{0, 0, 0}, {1, 1, 1}, {-1, 1, 1}, {-1, -1, 1}, {1, -1, 1}};
    const GPolyhedron pyramid =
        Shapes::FromArrays(points, {{1, 2, 3}, {1, 3, 4}, {0, 2, 1}, {0, 3, 2}, {0, 4, 3}, {0, 1, 4}});
    // Both maps are rotations, the first by half a turn and the second a cyclic exchange of the
    // axes, so the solids don't get mirrored and their triangles keep facing outwards.
    const auto upsideDown = [](const GPointDouble& p) { return GPointDouble(p.x, -p.y, -p.z); };
    const auto turned = [](const GPointDouble& p) { return GPointDouble(p.z, p.x, p.y); };
    const GPolyhedron hourglass = Shapes::Together(pyramid, Shapes::Mapped(pyramid, upsideDown));
    const Mesh cubes(Shapes::Together(Shapes::Cube(), Shapes::Cube(1.0, {-1, -1, -1})));
    const Mesh upright{GPolyhedron(hourglass)}, lying{Shapes::Mapped(hourglass, turned)};
    // A pyramid has 4/3, an hourglass 8/3. The upright and the lying one share faces but no
    // volume, which gives 16/3. With the cubes, each holds 1/3 of the hourglass: 8/3 + 2 - 2/3 =
    // 4.
    EXPECT_NEAR(VolumeOf<MeshUnion>(upright, lying), 16.0 / 3.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshUnion>(upright, cubes), 4.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshUnion>(cubes, upright), 4.0, 1e-9);
}

TEST(MeshBoolean, APlateThatIsFlatHasNothingInCommonWithASolid) {
    // The plate has no thickness and meets the cube along the edge at x = 0, z = 0. It adds no
    // volume to a union and takes none away.
    const Mesh cube(Shapes::Cube()), plate(Shapes::Box({0.25, 0.75, 0.0}, 1, {-0.25, 0.0, 0.0}));
    EXPECT_NEAR(VolumeOf<MeshUnion>(cube, plate), 1.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshUnion>(plate, cube), 1.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshSubtract>(cube, plate), 1.0, 1e-9);
    EXPECT_EQ(MeshSubtract::Compute({plate, cube}).ExitCode, ExitCode::BooleanFailed);
    EXPECT_EQ(MeshIntersect::Compute({cube, plate}).ExitCode, ExitCode::BooleanFailed);
    EXPECT_EQ(MeshIntersect::Compute({plate, cube}).ExitCode, ExitCode::BooleanFailed);
    EXPECT_EQ(MeshCutOut::Compute({plate, cube}).ExitCode, ExitCode::BooleanFailed);  // half of it would go
}

// A cell (x, y, z) has the bit x + Side * (y + Side * z); DoMeet and the boxes test below must
// number them alike.
constexpr int Side = 5;  // of a block of unit cells
using Cells = std::bitset<Side * Side * Side>;

// Whether any point of the grid lies on the surfaces of both.
bool DoMeet(const Cells& a, const Cells& b) {
    for (int z = 0; z <= Side; ++z) {
        for (int y = 0; y <= Side; ++y) {
            for (int x = 0; x <= Side; ++x) {
                // Counts how many of the eight cells around the point are filled in each solid.
                // Cells beyond the block are skipped and so count as empty. A point is inside at
                // 8, outside at 0 and on the surface otherwise; the corner of a lone cell gives 1.
                // Looking at grid points is enough, since surfaces made of unit squares that meet
                // at all share at least one.
                int inA = 0, inB = 0;
                for (int i = 0; i < 8; ++i) {
                    const int cell[] = {x - (i & 1), y - (i >> 1 & 1), z - (i >> 2)};
                    if (std::ranges::any_of(cell, [](int k) { return k < 0 || k == Side; })) continue;
                    const int index = cell[0] + Side * (cell[1] + Side * cell[2]);
                    inA += a[std::size_t(index)];
                    inB += b[std::size_t(index)];
                }
                if (inA % 8 != 0 && inB % 8 != 0) return true;
            }
        }
    }
    return false;
}

// Boxes are added to a solid, or taken from it. Faces, edges and corners touch in all ways, and the solid comes to
// touch itself.
TEST(MeshBoolean, BoxesOnOneGridOneAfterTheOther) {
    for (int trial = 0; trial < 60; ++trial) {
        SCOPED_TRACE(trial);
        Random random{unsigned(trial)};
        // One trial in four stays on the axes, one is only turned and moved, one goes on to map
        // coordinates, and one is rounded to floats. A single motion serves the whole trial, so
        // its boxes keep to one common grid.
        const bool isOnMap = trial % 4 == 2,
                   isRounded = trial % 4 == 3;  // by then coordinates are good to 1e-9 and 1e-6
        const Matrix3x4 motion = trial % 4 > 0 ? random.Motion(10.0) : Matrix3x4();
        const auto randomBox = [&] {
            int low[3], size[3];
            for (int k = 0; k < 3; ++k) {
                size[k] = 1 + int(random.Index(3));
                low[k] = int(random.Index(std::size_t(Side - size[k] + 1)));
            }
            Cells cells;
            // Runs over the box's cells with x fastest. For a size of 2 by 3 by 1, i = 3 gives the
            // offsets 3 % 2 = 1, 3 / 2 % 3 = 1 and 3 / 2 / 3 = 0.
            for (int i = 0; i < size[0] * size[1] * size[2]; ++i) {
                const int x = low[0] + i % size[0], y = low[1] + i / size[0] % size[1],
                          z = low[2] + i / size[0] / size[1];
                cells.set(std::size_t(x + Side * (y + Side * z)));
            }
            Mesh mesh(Shapes::Box(GVector3(size[0], size[1], size[2]), 1 + int(random.Index(3)),
                                  GPointDouble(low[0], low[1], low[2])));
            // Rounding must come after both motion and shift, as it does in AsRead; done earlier,
            // the later steps would move the coordinates off the floats again.
            mesh.Transform(motion);
            if (isOnMap) mesh.Translate(GVector3(HardInput::MapOrigin));
            if (isRounded) mesh = AsRead(mesh.Convert());
            return std::pair(cells, mesh);
        };
        auto [solid, mesh] = randomBox();
        for (int step = 0; step < 5; ++step) {
            const auto [box, boxMesh] = randomBox();
            // In the order of the first three entries of Operations, so that one index picks both
            // the operation and its expected cells.
            const Cells results[] = {solid | box, solid & box, solid & ~box};
            const std::size_t operation = random.Index(3);
            const Cells& expected = results[operation];
            SCOPED_TRACE(testing::Message() << "operation " << operation << " in step " << step);
            const auto [output, code] = Operations[operation]({mesh, boxMesh});
            // Success is expected just when something is left and the surfaces meet. This has to
            // stop the test, because the next step builds on the result.
            ASSERT_EQ(code == ExitCode::Success, expected.any() && DoMeet(solid, box));
            // After an expected failure there is no new mesh, so solid and mesh both stay as they
            // were and still describe the same thing.
            if (code != ExitCode::Success) continue;
            double volume = 0.0;
            GPolyhedron all;
            for (const Mesh& piece : output.Meshes) {
                ExpectSound(piece);
                EXPECT_EQ(CountFreeEdges(piece), 0u);
                EXPECT_EQ(CountPinchedVertices(piece), 0u);
                EXPECT_FALSE(piece.Convert().HasSelfIntersection(nullptr, nullptr));
                volume += piece.ComputeVolume();
                all = Shapes::Together(all, piece.Convert());
            }
            // The bound follows the coordinates' accuracy in each pose. It is also fatal: cells
            // and mesh would no longer match in later steps.
            ASSERT_NEAR(volume, double(expected.count()), isRounded ? 1e-3 : isOnMap ? 1e-5 : 1e-9);
            // Both are replaced together. The pieces go back into a single mesh, so parts that
            // touch in an edge or a point are separate shells in the next step.
            solid = expected;
            mesh = Mesh(std::move(all));
        }
    }
}

TEST(MeshBoolean, ACornerVeryNearTheCutStays) {
    // All that is left of a is a slab this thick, with a volume of 5e-4 * 1 * 1. It is far thicker
    // than the surfaces' tolerance, so the corners close to the cut must not be drawn onto it.
    constexpr double Tip = 5e-4;
    const Mesh a(Shapes::Cube()), b(Shapes::Cube(3.0, {Tip, -1.0, -1.0}));
    EXPECT_NEAR(VolumeOf<MeshSubtract>(a, b), Tip, 1e-9);
}

TEST(MeshBoolean, ResultsAddUpInAnyPose) {
    Random random(3);
    const Mesh a(Shapes::Torus());
    for (int pose = 0; pose < 6; ++pose) {
        SCOPED_TRACE(pose);
        Mesh b(pose % 2 ? Shapes::Sphere(2, 2.0) : Shapes::Box({5.0, 5.0, 0.5}, 2, {-2.5, -2.5, -0.25}));
        b.Transform(random.Motion(0.4));
        const double common = VolumeOf<MeshIntersect>(a, b);
        // The sums below only say something about the cut if the solids really overlap.
        EXPECT_GT(common, 0.0);
        EXPECT_NEAR(VolumeOf<MeshUnion>(a, b) + common, a.ComputeVolume() + b.ComputeVolume(), 1e-7);
        EXPECT_NEAR(VolumeOf<MeshSubtract>(a, b) + common, a.ComputeVolume(), 1e-4);
        EXPECT_NEAR(AreaOf<MeshCutIn>(a, b) + AreaOf<MeshCutOut>(a, b), a.ComputeSurface(), 1e-4);
    }
}

// Turned cubes with faces in common planes, each vertex shaken by about the accuracy.
TEST(MeshBoolean, NoisyFacesGiveTheRightSolid) {
    const std::pair<unsigned, double> cases[] = {{13, 1e-5}, {43, 1e-5}, {12, 1e-4},
                                                 {58, 1e-4}, {10, 1e-6}, {44, 1e-6}};
    for (const auto& [seed, noise] : cases) {
        SCOPED_TRACE(seed);
        Random random(seed);
        // The draws of shift, cells, motion and noise must stay in this order, since each seed
        // stands for one particular case. The shifts are multiples of 0.25, so some faces of the
        // two cubes lie in common planes before the noise.
        GPointDouble shift;
        shift.z = 0.5 * double(random.Index(3)) - 0.5;
        shift.y = 0.25 * double(random.Index(3)) - 0.25;
        shift.x = 0.25 * double(random.Index(7)) - 0.75;
        const int cellsOfA = 1 + int(random.Index(4)), cellsOfB = 1 + int(random.Index(4));
        const Matrix3x4 motion = random.Motion();
        // Noise is added after the turn and drawn anew for each vertex, so corners that a and b
        // have in common are shaken apart.
        const auto shaken = [&](const GPointDouble& p) { return motion * p + random.Vector() * noise; };
        const Mesh a(Shapes::Mapped(Shapes::GriddedCube(cellsOfA), shaken));
        const Mesh b(Shapes::Mapped(Shapes::GriddedCube(cellsOfB, 1.0, shift), shaken));
        const double common = (1.0 - std::abs(shift.x)) * (1.0 - std::abs(shift.y)) * (1.0 - std::abs(shift.z));
        const double expected[] = {2.0 - common, common, 1.0 - common};
        for (int i = 0; i < 3; ++i) {
            // Only exit code and volume are asked for here, so the pieces are summed directly and
            // not by VolumeOf, which would also demand soundness.
            const auto [output, code] = Operations[i]({a, b});
            double volume = 0.0;
            for (const Mesh& mesh : output.Meshes) volume += mesh.ComputeVolume();
            EXPECT_EQ(code, ExitCode::Success);
            EXPECT_NEAR(volume, expected[i], 5e-4);
        }
    }
}

// Faces of the two lie on each other but for the rounding to floats.
TEST(MeshBoolean, APartAndItsSlidCopy) {
    const GPolyhedron part = Shapes::Torus();
    const double volume = part.GetVolume(nullptr, false);
    for (const unsigned seed : {4, 5, 6, 7, 8, 9}) {
        SCOPED_TRACE(seed);
        const Matrix3x4 motion = Random(seed).Motion(10.0);
        // The copy is slid before the motion, so both parts go through the same turn and differ in
        // their rounding. The slide grows with the seed, from 0.52 to 1.17. The expected volume is
        // that of the part before rounding.
        const Mesh a = AsRead(part, motion), b = AsRead(Shapes::Moved(part, {0.13 * seed, 0.0, 0.0}), motion);
        const double common = VolumeOf<MeshIntersect>(a, b);
        EXPECT_NEAR(VolumeOf<MeshUnion>(a, b) + common, 2.0 * volume, 1e-4);
        EXPECT_NEAR(VolumeOf<MeshSubtract>(a, b) + common, volume, 1e-4);
    }
}

// A Klein bottle, which can't be oriented: all its edges have two triangles, but along a seam they face apart.
TEST(MeshBoolean, RefusesASurfaceWithoutAnInside) {
    constexpr unsigned Around = 60, Across = 24;
    std::vector<GPointDouble> points;
    std::vector<Shapes::Corners> triangles;
    // At i = Around the tube returns to its start mirrored, so the ring is closed with j running
    // backwards from half a turn: j = 0 meets 12, and j = 24 meets 36 - 24 = 12 again. Since j may
    // be Across, it is wrapped here too.
    const auto at = [](unsigned i, unsigned j) {
        return i < Around ? i * Across + j % Across : (Across + Across / 2 - j) % Across;
    };
    for (unsigned i = 0; i < Around; ++i)
        for (unsigned j = 0; j < Across; ++j) {
            const double u = std::numbers::pi * i / Around, v = 2.0 * std::numbers::pi * j / Across;
            const double c = std::cos(u), s = std::sin(u), w = std::cos(v), c4 = std::pow(c, 4), c6 = std::pow(c, 6);
            points.emplace_back(-2.0 * c * (3.0 * w - 30.0 * s + 90.0 * c4 * s - 60.0 * c6 * s + 5.0 * c * w * s),
                                -s * (3.0 * w - 3.0 * c * c * w - 48.0 * c4 * w + 48.0 * c6 * w - 60.0 * s +
                                      5.0 * c * w * s * (1.0 - c * c - 16.0 * c4 + 16.0 * c6)),
                                2.0 * (3.0 + 5.0 * c * s) * std::sin(v));
            triangles.push_back({at(i, j), at(i + 1, j), at(i + 1, j + 1)});
            triangles.push_back({at(i, j), at(i + 1, j + 1), at(i, j + 1)});
        }
    GPolyhedron bottle = Shapes::FromArrays(points, triangles);
    // Links the triangles along the seam. Neighbours that face alike run along their edge in
    // opposite directions; here both run from the same vertex to the same one, and only edges that
    // still have no neighbour are filled.
    for (Triangle* const t : bottle.Triangles)
        for (Triangle* const n : bottle.Triangles)
            for (int k = 0; k < 3; ++k)
                for (int j = 0; j < 3 && !t->Neighbor[k] && t != n; ++j)
                    if (t->Vertex[k] == n->Vertex[j] && t->Vertex[(k + 1) % 3] == n->Vertex[(j + 1) % 3])
                        t->Neighbor[k] = n, n->Neighbor[j] = t;
    const Mesh mesh(std::move(bottle));
    // Without this, the refusal could come from the check for closed meshes and would say nothing
    // about orientation.
    ASSERT_TRUE(mesh.IsClosed());
    for (unsigned i = 0; i < Around; i += 6) {
        // Each cube holds a vertex of the bottle, which is much larger than the cube, so the
        // surfaces do meet and can't be refused for lying apart.
        const Mesh cube(Shapes::Cube(3.0, points[i * Across] - GVector3(1.5, 1.6, 1.7)));
        EXPECT_EQ(MeshUnion::Compute({mesh, cube}).ExitCode, MeshBooleanExitCode::BooleanFailed);
    }
}

// Near each of its ends, its sides count as one over a long way.
TEST(MeshBoolean, APlateSlidAlongItselfWithASlotThatClosesToNothing) {
    for (const double width : {1e-2, 1e-4, 1e-6}) {
        SCOPED_TRACE(width);
        const GPointDouble sides[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
        // The slot is a diamond 4 long and 2 * width wide, so its area is 4 * width. The plate is
        // 2 thick and its copy stands 0.7 higher, which makes the union 2.7 thick: for a width of
        // 0.01, 2.7 * 99.96 = 269.892.
        const GPointDouble slot[] = {{3, 5, 0}, {5, 5 - width, 0}, {7, 5, 0}, {5, 5 + width, 0}};
        std::vector<GPointDouble> points;
        // Points 0 to 3 are the outer ring below, 4 to 7 the slot below, 8 to 11 and 12 to 15 the
        // same above. Both rings run the same way round; the quads below are turned so that the
        // slot's walls face into the slot.
        for (const double z : {0.0, 2.0})
            for (const auto& ring : {sides, slot})
                for (int i = 0; i < 4; ++i) points.push_back(ring[i] + GVector3(0, 0, z));
        std::vector<Shapes::Corners> triangles;
        const auto add = [&](unsigned a, unsigned b, unsigned c, unsigned d) {
            triangles.insert(triangles.end(), {{a, b, c}, {a, c, d}});
        };
        for (unsigned i = 0, j = 1; i < 4; ++i, j = (i + 1) % 4) {
            add(i, 4 + i, 4 + j, j);
            add(8 + i, 8 + j, 12 + j, 12 + i);
            add(i, j, 8 + j, 8 + i);
            add(4 + j, 4 + i, 12 + i, 12 + j);
        }
        const Mesh plate(Shapes::FromArrays(points, triangles)), slid(Shapes::Moved(plate.Convert(), {0, 0, 0.7}));
        EXPECT_NEAR(VolumeOf<MeshUnion>(plate, slid), 2.7 * (100.0 - 4.0 * width), 1e-6);
    }
}

// Its faces are bent so little that most points of the cut could go, one after the other.
TEST(MeshBoolean, ThinPlatesKeepTheirVolume) {
    constexpr double Thickness = 0.01, Noise = 1e-7;
    for (const auto& [cells, bulge] : {std::pair(10, 3e-5), {20, 1e-4}}) {
        Random random;
        // The bulge is highest in the middle, at a quarter of its factor: 7.5e-6 and 2.5e-5 above
        // flat ground. The noise is smaller still.
        const auto place = [&, bulge = bulge](const GPointDouble& p) {
            return GPointDouble(p.x, p.y, Thickness * p.z + bulge * p.x * (1.0 - p.x) + random.Number(-Noise, Noise));
        };
        const GPolyhedron plate = Shapes::Mapped(Shapes::GriddedCube(cells), place);
        // The copy is made from the finished plate, so it carries the same noise, moved by a third
        // of a cell. Mapping anew would draw other numbers.
        const Mesh a{GPolyhedron(plate)}, b(Shapes::Moved(plate, {0.33 / cells, 0.0, 0.0}));
        EXPECT_NEAR(VolumeOf<MeshUnion>(a, b) + VolumeOf<MeshIntersect>(a, b), 2.0 * a.ComputeVolume(),
                    2e-6 * Thickness);
    }
}

// A prism whose underside has edges across it, and is uneven by about the accuracy.
TEST(MeshBoolean, APlaneCutsAlongAnUnevenSide) {
    const Mesh box(Shapes::Box({20.0, 1.0, 20.0}, 1, {-5.0, 0.0, -5.0}));
    for (const unsigned seed : {9, 14, 36, 44}) {
        SCOPED_TRACE(seed);
        Random random(seed);
        std::vector<double> places{0.0, 10.0};
        for (int i = 0; i < 100; ++i) places.push_back(random.Number(0.5, 9.5));
        std::ranges::sort(places);
        // The apex is point 0 and the underside follows from left to right, which needs the places
        // sorted. The same points 3 further along y make up the other end.
        std::vector<GPointDouble> points{{5.0, -1.0, 3.0}};
        for (const double x : places) points.push_back({x, -1.0, random.Number(-2e-5, 2e-5)});
        const auto count = unsigned(points.size());
        for (unsigned i = 0; i < count; ++i) points.push_back(points[i] + GVector3(0.0, 3.0, 0.0));
        std::vector<Shapes::Corners> triangles;
        for (unsigned i = 0; i < count; ++i) {
            // The last point leads back to the apex. The end faces are fans around the apex, so
            // the two sides that already start or end there get no triangle.
            const unsigned next = (i + 1) % count;
            triangles.insert(triangles.end(), {{i, i + count, next}, {next, i + count, next + count}});
            if (i > 0 && next > 0) triangles.insert(triangles.end(), {{0, i, next}, {count, next + count, i + count}});
        }
        const Mesh prism(Shapes::FromArrays(points, triangles));
        // The prism reaches from y = -1 to 2 and the box from 0 to 1, while in x and z the box is
        // wider. So a third of the prism is common.
        EXPECT_NEAR(VolumeOf<MeshIntersect>(prism, box), prism.ComputeVolume() / 3.0, 1e-3);
    }
}

// All along it, the two surfaces meet at flat angles.
TEST(MeshBoolean, AScannedTunnelLessItsDesign) {
    // Exchanging y and z mirrors a solid, which may leave it facing inwards. The check holds for
    // either sign, since results face as the first mesh does.
    const auto bent = [](const GPointDouble& p) { return GPointDouble(p.x + 6e-4 * p.z * p.z, p.z, p.y + 0.01 * p.z); };
    const Mesh design = AsRead(Shapes::Mapped(Shapes::Cylinder(5.0, 2.0, 60, 2), bent));
    Random random(241);
    const Mesh scan = AsRead(Shapes::Mapped(Shapes::Cylinder(5.0, 2.0, 300, 20), [&](const GPointDouble& p) {
        // The scan strays from the design's radius by at most 8e-4 + 4e-4 = 1.2e-3 of it, to both
        // sides, so the surfaces cross again and again.
        const double wave = 8e-4 * std::sin(0.7 * p.z + 3.0 * std::atan2(p.y, p.x)),
                     scale = 1.0 + wave + random.Number(-4e-4, 4e-4);
        return bent({scale * p.x, scale * p.y, p.z});
    }));
    EXPECT_NEAR(VolumeOf<MeshSubtract>(scan, design) + VolumeOf<MeshIntersect>(scan, design), scan.ComputeVolume(),
                1e-5);
}

// It has more folds than can be mended, and its sheets are hardly thicker than these.
TEST(MeshBoolean, TheDifferenceOfBentPlatesKeepsItsVolume) {
    constexpr int cells = 11;
    const auto place = [](const GPointDouble& p) {
        return GPointDouble(p.x, p.y, 0.02 * p.z + 3e-4 * std::sin(6.0 * p.x) * std::cos(5.0 * p.y));
    };
    const GPolyhedron plate = Shapes::Mapped(Shapes::GriddedCube(cells), place);
    // The copy is moved by 0.33 / 11 = 0.03, and the waves rise by at most 6 * 3e-4 = 1.8e-3 per
    // unit of x. So top and bottom of the two part by no more than about 5.4e-5.
    const Mesh a{GPolyhedron(plate)}, b(Shapes::Moved(plate, {0.33 / cells, 0.0, 0.0}));
    EXPECT_NEAR(VolumeOf<MeshSubtract>(a, b) + VolumeOf<MeshIntersect>(a, b), a.ComputeVolume(), 3e-7);
}

TEST(MeshBoolean, TracesOfTheCutDoNotStayFolded) {
    const Matrix3x4 motion = Random(91).Motion(10.0);
    const GPolyhedron cube = Shapes::GriddedCube(3);
    const Mesh a = AsRead(cube, motion), b = AsRead(Shapes::Moved(cube, {0.286, 0.0, 0.0}), motion);
    const auto [output, code] = MeshSubtract::Compute({a, b});
    // The loop below would pass without looking at anything if a failure had left no meshes.
    ASSERT_EQ(code, ExitCode::Success);
    for (const Mesh& mesh : output.Meshes) EXPECT_TRUE(Data::Surface::Details::FindFoldedPairs(mesh.Convert()).empty());
}

TEST(MeshBoolean, NoCavityWithoutThicknessStays) {
    // The middle vertex of the top is lowered by 2e-6, while the lid's underside lies 1.8e-6 below
    // the top. What remains open beneath the lid is at most 2e-7 deep.
    const Mesh dented(Shapes::Mapped(Shapes::GriddedCube(4), [](const GPointDouble& p) {
        return p == GPointDouble(0.5, 0.5, 1.0) ? p - GVector3(0.0, 0.0, 2e-6) : p;
    }));
    const Mesh lid(Shapes::Cube(1.0, {0.03, 0.02, 1.0 - 1.8e-6}));
    const auto [output, code] = MeshUnion::Compute({dented, lid});
    ASSERT_EQ(code, ExitCode::Success);
    // The wall of a cavity would come out as a second mesh.
    ASSERT_EQ(output.Meshes.size(), 1u);
    EXPECT_TRUE(Data::Surface::Details::FindFoldedPairs(output.Meshes[0].Convert()).empty());
}

// There floats are coarse against the parts, and a film would stay over each hole.
TEST(MeshBoolean, HolesAsDeepAsAPlateThatLiesFarFromTheOrigin) {
    const Matrix3x4 motion = Random(7).Motion(500.0);
    const auto asRead = [&](const GPolyhedron& part) {
        Mesh mesh = AsRead(part, motion);
        // A stray vertex far from the plate must not coarsen the accuracy. If it counted towards
        // the size, 2e-7 of that would be about 0.025, a twentieth of the plate's thickness.
        mesh.Convert().Vertices.RecordNewElm(new MeshVertex(123457.0078125, 0.0, 0.0));  // no triangle uses it
        return mesh;
    };
    Mesh plate = asRead(Shapes::Box({3.0, 1.0, 0.5}));
    // Each pass drills the plate that the one before left behind, so errors could pile up. The
    // expected volume has to be taken before the plate is replaced.
    for (const double x : {0.5, 1.5, 2.5}) {
        const Mesh drill = asRead(Shapes::Moved(Shapes::Cylinder(0.3, 0.5, 24, 1), {x, 0.5, 0.0}));
        const double volume = plate.ComputeVolume() - drill.ComputeVolume();
        EXPECT_NEAR(VolumeOf<MeshSubtract>(plate, drill), volume, 1e-4);
        plate = MeshSubtract::Compute({plate, drill}).Output.Meshes.at(0);
        EXPECT_TRUE(Data::Surface::Details::FindFoldedPairs(plate.Convert()).empty());
    }
    // A closed surface with n holes through it has the Euler number 2 - 2n, here -4. A film over
    // one of the holes would change it, even if the volume hardly showed it.
    EXPECT_EQ(EulerNumber(plate), 2 - 2 * 3);
}

// A block whose top has steps.
GPolyhedron Terrain(int cells, unsigned seed, const std::vector<double>& steps) {
    // Only the vertices of the top are raised, each by a step drawn from the list. A value that is
    // listed twice comes up twice as often.
    Random random(seed);
    return Shapes::Mapped(Shapes::GriddedCube(cells), [&](const GPointDouble& p) {
        return p.z > 0.99 ? p + GVector3(0.0, 0.0, steps[random.Index(steps.size())]) : p;
    });
}

std::size_t CountDeepCrossings(const Mesh& mesh, double depth) {
    // Holds three corners for each triangle, one triangle after the other, so i and j go in steps
    // of 3. Each pair is looked at once, which makes the time grow with the square of the
    // triangles.
    const std::vector<GPointDouble> corners = CornersOf(mesh);
    const auto triangle = [&](std::size_t i) { return std::array{corners[i], corners[i + 1], corners[i + 2]}; };
    std::size_t count = 0;
    for (std::size_t i = 0; i < corners.size(); i += 3)
        for (std::size_t j = 0; j < i; j += 3)
            count += Data::Surface::Details::DoCrossDeeply(triangle(i), triangle(j), depth);
    return count;
}

TEST(MeshBoolean, StepsAsSmallAsTheNoiseDoNotMakeCrossings) {
    for (const unsigned seed : {60, 64, 156, 159}) {
        SCOPED_TRACE(seed);
        // The steps grow with the block to between 1e-4 and 40, and only the heights are rounded
        // to floats. The slide leaves out z, so ground of the same height stays in a common plane.
        const GPolyhedron part = Shapes::Mapped(
            Terrain(4, seed, {0.0, 0.0, 1e-6, 3e-6, 1e-5, 0.1, -0.1, 0.4}),
            [](const GPointDouble& p) { return GPointDouble(100.0 * p.x, 100.0 * p.y, float(100.0 * p.z)); });
        Random random(seed);
        const GVector3 slide = random.Vector() * 0.4;
        const Mesh a{GPolyhedron(part)}, b(Shapes::Moved(part, {slide.x, slide.y, 0.0}));
        for (const auto operation : {MeshUnion::Compute, MeshIntersect::Compute, MeshSubtract::Compute})
            for (const Mesh& piece : operation({a, b}).Output.Meshes) EXPECT_EQ(CountDeepCrossings(piece, 1e-7), 0u);
    }
}

// As where a file has a corner in the middle of an edge, on one side of it only.
TEST(MeshBoolean, TrianglesWithoutAreaWhereTheSolidsTouch) {
    auto [points, triangles] = Shapes::ToArrays(Terrain(3, 0, {0.0, 0.25, -0.25, 0.5}));
    for (std::size_t i = 0, count = triangles.size(); i < count; ++i) {
        // The corners are copied, since the entry is overwritten below and push_back may move the
        // whole array.
        const auto [a, b, c] = triangles[i];
        const unsigned middle = unsigned(points.size());
        points.push_back(points[a] + 0.5 * (points[b] - points[a]));
        triangles[i] = {a, middle, c};
        triangles.push_back({middle, b, c});
        // This triangle has no area, but it keeps the mesh closed: the neighbour still borders on
        // the whole edge from a to b, while the two halves border on this one.
        triangles.push_back({a, b, middle});
    }
    const Mesh a(Shapes::FromArrays(points, triangles)), b(Shapes::Moved(a.Convert(), {0.125, 0.0, 0.0}));
    EXPECT_NEAR(VolumeOf<MeshUnion>(a, b) + VolumeOf<MeshIntersect>(a, b), 2.0 * a.ComputeVolume(), 1e-6);
}

TEST(MeshBoolean, SolidsWithEdgesNearTheAccuracy) {
    constexpr double Radius = 2e-4;
    const GPointDouble site(500.0, -300.0, 20.0);
    const Mesh a(Shapes::Globe(1000, Radius, site));
    const Mesh b(Shapes::Globe(1000, Radius, site + Radius * GVector3(0.71, 0.33, 0.17)));
    // The centres are 0.801 radii apart. Two equal balls then share 1 - 0.75 * 0.801 + 0.801^3 /
    // 16 = 0.431 of one, so the union has 2 - 0.431 = 1.57.
    EXPECT_NEAR(VolumeOf<MeshUnion>(a, b) / a.ComputeVolume(), 1.57, 0.01);
}

TEST(MeshBoolean, SmallSolidsAreCutAsWellAsLargeOnes) {
    ExpectSameWhenSmall(Shapes::Sphere(4), [](const Mesh& ball, double unit) {
        const Mesh other(Shapes::Moved(ball.Convert(), unit * GVector3(0.5, 0.3, 0.2)));
        const auto [output, code] = MeshUnion::Compute({ball, other});
        // The list is empty if the union fails, since front() must not be called without a mesh.
        return output.Meshes.empty() ? std::vector<GPointDouble>() : CornersOf(output.Meshes.front());
    });
}

// In this pose the curve passes a vertex at three times the accuracy, and only one of the two cuts takes it in.
TEST(MeshBoolean, ACutThatGrazesAVertex) {
    Random random(54);
    const Mesh a(Shapes::Globe(5000));
    Mesh b = a.Clone();
    b.Transform(random.Motion(0.1));
    // Moves the turned copy so that its centre comes near a vertex of the first ball. Two balls of
    // radius 1 whose centres are 1 apart share 5/12 of pi, about 1.31, so 1.0 leaves room for the
    // motion.
    b.Translate(GVector3(a.GetVertex(std::uint32_t(random.Index(a.GetVertexCount()))).Position));
    EXPECT_GT(VolumeOf<MeshIntersect>(a, b), 1.0);
}

TEST(MeshBoolean, ResultsFaceAsTheFirstMeshWhichStaysAsItWas) {
    const Mesh a(Shapes::Cube()), b(Shapes::Cube(1.0, {0.5, 0.5, 0.5})), inwards = TurnedOver(a);
    const std::vector<GPointDouble> before = CornersOf(inwards);
    EXPECT_NEAR(VolumeOf<MeshUnion>(a, TurnedOver(b)), 1.875, 1e-9);
    // The cubes share 0.125, so the amounts are 1.875, 0.125 and 0.875. Only the first mesh
    // decides the sign; the way b faces makes no difference.
    EXPECT_NEAR(VolumeOf<MeshUnion>(inwards, b), -1.875, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshIntersect>(inwards, b), -0.125, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshSubtract>(inwards, TurnedOver(b)), -0.875, 1e-9);
    EXPECT_EQ(CornersOf(inwards), before);
}

TEST(MeshBoolean, ComponentsComeApart) {
    const Mesh bar(Shapes::Box({5.0, 1.0, 1.0})), blade(Shapes::Box({1.0, 3.0, 3.0}, 1, {1.0, -1.0, -1.0}));
    // The blade takes out x = 1 to 2 and leaves pieces of 1 and 3.
    EXPECT_EQ(MeshSubtract::Compute({bar, blade}).Output.Meshes.size(), 2u);
    EXPECT_NEAR(VolumeOf<MeshSubtract>(bar, blade), 4.0, 1e-9);
}

TEST(MeshBoolean, ShellsThatAreNotCutAreNotLost) {
    const Mesh cavity = TurnedOver(Shapes::Cube(1.0, {0.5, 0.5, 0.5}));
    const GPolyhedron hollow = Shapes::Together(Shapes::Cube(4.0), cavity.Convert());
    // With an island of volume 1/8 within b.
    const Mesh a(Shapes::Together(hollow, Shapes::Cube(0.5, {5.0, 5.0, 5.0}))), b(Shapes::Cube(4.0, {3.0, 3.0, 3.0}));
    // The hollow cube has 64 - 1 = 63 and shares a unit corner with b. The island vanishes into b
    // in a union, adds its 0.125 to the intersection, and is gone from a in the difference. The
    // cavity is clear of b and is kept or dropped with the solid around it.
    EXPECT_NEAR(VolumeOf<MeshUnion>(a, b), 63.0 + 64.0 - 1.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshIntersect>(a, b), 1.125, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshSubtract>(a, b), 62.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshSubtract>(b, a), 64.0 - 1.125, 1e-9);
    EXPECT_NEAR(AreaOf<MeshCutIn>(b, a), 3.0, 1e-9);
}

TEST(MeshBoolean, APartWithinItsSolidVanishesWhetherItIsMetOrNot) {
    const Mesh hollow = TurnedOver(Shapes::Cube(1.0, {0.5, 0.5, 0.5})), part(Shapes::Cube(1.0, {2.5, 0.5, 0.5}));
    // The solid has 64 - 1 = 63. The part adds nothing to that, as it lies within the solid
    // already.
    const Mesh a(Shapes::Together(Shapes::Cube(4.0), Shapes::Together(hollow.Convert(), part.Convert())));
    // It is clear of the part, cuts it or holds it.
    for (const GPointDouble& place : {GPointDouble(1.0, 2.0, 3.0), GPointDouble(3.0, 1.0, 1.0), {2.0, 0.25, 0.25}}) {
        SCOPED_TRACE(place.z);
        const Mesh b(Shapes::Cube(4.0, place));
        const double common = (4.0 - place.x) * (4.0 - place.y) * (4.0 - place.z);
        EXPECT_NEAR(VolumeOf<MeshUnion>(a, b), 63.0 + 64.0 - common, 1e-9);
        EXPECT_NEAR(VolumeOf<MeshIntersect>(a, b), common, 1e-9);
        EXPECT_NEAR(VolumeOf<MeshSubtract>(a, b), 63.0 - common, 1e-9);
        EXPECT_NEAR(VolumeOf<MeshSubtract>(b, a), 64.0 - common, 1e-9);
        EXPECT_NEAR(VolumeOf<MeshUnion>(TurnedOver(a), b), -(63.0 + 64.0 - common), 1e-9);
        // The cuts see surfaces, so the walls of the cavity and of the part count with 6 each
        // beside the 96 of the large cube.
        EXPECT_NEAR(AreaOf<MeshCutIn>(a, b) + AreaOf<MeshCutOut>(a, b), 96.0 + 6.0 + 6.0, 1e-9);  // as a surface
    }
}

TEST(MeshBoolean, ASolidThatMeetsOnlyAPartWithinTheOther) {
    // The small solid b lies wholly inside the large cube and crosses only the cube within it,
    // whose walls don't count for the solid. So the difference has a cavity of 1, and taking a
    // from b leaves nothing.
    const Mesh a(Shapes::Together(Shapes::Cube(4.0), Shapes::Cube(1.0, {1.0, 1.0, 1.0})));
    const Mesh b(Shapes::Cube(1.0, {1.5, 1.5, 1.5}));
    EXPECT_NEAR(VolumeOf<MeshUnion>(a, b), 64.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshIntersect>(a, b), 1.0, 1e-9);
    EXPECT_NEAR(VolumeOf<MeshSubtract>(a, b), 63.0, 1e-9);
    EXPECT_EQ(MeshSubtract::Compute({b, a}).ExitCode, ExitCode::BooleanFailed);
}

// A ball whose poles are one vertex.
TEST(MeshBoolean, AVertexWithSeveralFansComesApart) {
    auto [points, triangles] = Shapes::ToArrays(Shapes::Globe(500));
    const auto byHeight = [](const GPointDouble& p, const GPointDouble& q) { return p.z < q.z; };
    const auto [south, north] = std::minmax_element(points.begin(), points.end(), byHeight);
    // Joins the poles: all triangles at the south pole now use the north pole's vertex, which is
    // then moved to the origin. Two fans meet there, and the south pole's point is used by none,
    // so it is deleted below.
    for (Shapes::Corners& corners : triangles)
        std::ranges::replace(corners, unsigned(south - points.begin()), unsigned(north - points.begin()));
    *north = {};
    GPolyhedron apple = Shapes::FromArrays(points, triangles);
    apple.UpdateTriUsing(GPolyhedron::DeleteUnused);
    const auto [output, code] =
        MeshUnion::Compute({Mesh(std::move(apple)), Mesh(Shapes::Cube(1.0, {0.5, -0.5, -0.4}))});
    ASSERT_EQ(code, ExitCode::Success);
    ExpectSound(output.Meshes[0]);
    EXPECT_EQ(CountPinchedVertices(output.Meshes[0]), 0u);
}

TEST(MeshBoolean, TexturesBendWhereTheyDid) {  // at the diagonals of all faces
    Mesh cube(Shapes::Cube());
    DrapeTexture(cube);
    for (Triangle* const t : cube.GetTriangles())
        for (unsigned short k = 0; k < 3; ++k) {
            // The second coordinate is linear along the edges of a face but not across it. On z =
            // 0 it is x * y, which is 1 at (1, 1) and 0 at the other corners, so the two triangles
            // of that face show different slopes.
            const GPointDouble& p = t->Corner(k);
            Data::Surface::TextureCoordinatesOf(*t)->SetCoords(k, {p.x + 2.0 * p.y, p.x * p.y + p.y * p.z + p.z * p.x});
        }
    const auto [output, code] = MeshCutOut::Compute({cube, Mesh(Shapes::Cube(1.0, {0.4, 0.3, 0.2}))});
    ASSERT_EQ(code, ExitCode::Success);
    for (const Triangle* const t : output.Meshes[0].GetTriangles()) {
        const GPointDouble centre =
            t->Corner(0) + ((t->Corner(1) - t->Corner(0)) + (t->Corner(2) - t->Corner(0))) / 3.0;
        // The result lies on the surface of the first cube, so projecting a triangle's centre back
        // finds the triangle it came from. A result triangle reaching across a diagonal would show
        // another value there.
        const Triangle* const below = Projection::ProjectPointOnMesh::Compute({cube, centre}).Output.ProjectionTriangle;
        const auto shown = Data::Surface::TextureAt(*t, centre), before = Data::Surface::TextureAt(*below, centre);
        ASSERT_TRUE(shown && before);
        EXPECT_NEAR(shown->x, before->x, 1e-6);
        EXPECT_NEAR(shown->y, before->y, 1e-6);
    }
}

TEST(MeshBoolean, PartsOfOneMeshKeepTheirTextures) {
    Mesh parts(Assembly({"111-222", "211-322", "212-323"})), tool(Shapes::Cube(1.0, {1.5, 1.25, 1.5}));
    DrapeTexture(parts);
    DrapeTexture(tool);
    // The union removes the walls between the three touching boxes and the cut keeps them, so
    // textures are checked both across removed walls and beside kept ones.
    for (const auto operation : {MeshUnion::Compute, MeshCutOut::Compute}) {
        auto [output, code] = operation({parts, tool});
        EXPECT_EQ(code, ExitCode::Success);
        for (Mesh& mesh : output.Meshes) EXPECT_LT(FarthestTextureShift(mesh), 1e-6);
    }
}

TEST(MeshBoolean, GivesTheSameOnAnyNumberOfThreads) {
    const Mesh ball(Shapes::Globe(8000)), other(Shapes::Globe(8000, 1.0, {0.7, 0.3, 0.25}));
    const Mesh cube(Shapes::GriddedCube(30)), flush(Shapes::GriddedCube(30, 1.0, {0.5, 0.25, 0.0}));
    // The balls cross at general angles, while the cubes have faces in common planes. Corners are
    // compared exactly and in order, so even the same surface with its triangles in another order
    // would fail.
    for (const auto& [a, b] : {std::pair(ball, other), std::pair(cube, flush)}) {
        const auto [one, eight] = OnOneAndEightThreads([&] {
            return CornersOf(MeshUnion::Compute({a, b}).Output.Meshes.at(0));
        });
        EXPECT_EQ(one, eight);
    }
}

TEST(MeshBoolean, NeverSucceedsAfterAStop) {
    const Mesh a(Shapes::Globe(5000)), b(Shapes::Globe(5000, 1.0, {0.7, 0.3, 0.25}));
    // The stops are spread over the run, so they fall into different stages of it. Each run needs
    // a gauge of its own.
    for (const double fraction : {0.0, 0.1, 0.3, 0.6, 0.8}) {
        SCOPED_TRACE(fraction);
        StoppingGauge gauge(fraction);
        EXPECT_EQ(MeshUnion::Compute({a, b, &gauge}).ExitCode, ExitCode::ExceptionCaught);
    }
}

TEST(MeshBoolean, Refusals) {
    const Mesh empty, open(Shapes::Sheet(2, 2)), cube(Shapes::Cube());
    const Mesh apart(Shapes::Cube(1.0, {3.0, 0.0, 0.0})), around(Shapes::Cube(3.0, {-1.0, -1.0, -1.0}));
    // The first cases have two reasons to refuse, and so fix the order of the checks: both meshes
    // are tested for being empty before either is tested for being closed, and A comes before B.
    // In the last, the cube lies within the other without touching it.
    const std::tuple<Mesh, Mesh, ExitCode> cases[] = {
        {empty, open, ExitCode::MeshAEmpty},    {open, empty, ExitCode::MeshBEmpty},
        {open, open, ExitCode::MeshANotClosed}, {cube, open, ExitCode::MeshBNotClosed},
        {cube, apart, ExitCode::BooleanFailed}, {cube, around, ExitCode::BooleanFailed}};
    for (const auto operation : Operations) {
        for (const auto& [a, b, expected] : cases) {
            const auto [output, code] = operation({a, b});
            EXPECT_EQ(code, expected);
            EXPECT_TRUE(output.Meshes.empty());
        }
    }
}

TEST(MeshBoolean, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // An empty mesh has no first vertex to ask for. Otherwise the ball is centred close to a
        // vertex, so that it cuts the surface, but not right on it.
        const GPointDouble centre = mesh.IsEmpty() ? c.origin : mesh.GetVertex(0).Position;
        const Mesh ball(Shapes::Globe(200, 0.3 * c.size, centre + GVector3(0.01, 0.02, 0.03)));
        if (mesh.IsEmpty() || !mesh.IsClosed()) {
            // Which failure it is depends on the mesh, so only success is ruled out. The return
            // below ends this one case and not the test.
            for (const auto operation : Operations) EXPECT_NE(operation({mesh, ball}).ExitCode, ExitCode::Success);
            return;
        }
        EXPECT_NEAR(VolumeOf<MeshUnion>(mesh, ball) + VolumeOf<MeshIntersect>(mesh, ball),
                    mesh.ComputeVolume() + ball.ComputeVolume(), 1e-4);
    });
}

}  // namespace
}  // namespace kyl::Algo::Boolean
