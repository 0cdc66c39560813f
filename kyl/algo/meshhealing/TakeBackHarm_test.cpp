/*
 * Harms a gridded cube in known ways and checks which changes TakeBackHarm lets stand. The first
 * test puts a harmless bump and one harmful change on the same cube, and expects the bump to
 * survive and the harm to go, in two units of length. The second makes two equal dents and raises
 * the area that may be lost, so that none, one or both remain. The untouched cube is the former
 * mesh in both.
 */
#include "kyl/algo/meshhealing/TakeBackHarm_internal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing {
namespace {

using namespace Testing;
using namespace Testing::Shapes;

TEST(TakeBackHarm, KeepsTheWorkInOtherPlaces) {
    const auto movedAt = [](const GPolyhedron& mesh, const GPointDouble& place, const GVector3& way,
                            double reach = 0.01) {
        return Mapped(mesh, [&](const GPointDouble& p) { return (p - place).Length() < reach ? p + way : p; });
    };
    const GPolyhedron cube = GriddedCube(10);
    const GPolyhedron worked = movedAt(cube, {0.2, 0.2, 1.0}, {0, 0, 0.01});
    // At 1.0 this is only a few steps of a double, so the vertex differs in its bits; the bound of
    // 1e-9 below accepts it moved or put back.
    const GPolyhedron rounded = movedAt(worked, {0.2, 0.3, 1.0}, {0, 0, 1e-15});
    const struct {
        std::string What;
        GPolyhedron Mesh;
    } cases[] = {
        {"a spike through the other side", movedAt(worked, {0.7, 0.7, 1.0}, {0.03, 0.02, -1.2})},
        {"a dent", movedAt(worked, {0.7, 0.7, 1.0}, {0, 0, -0.3}, 0.15)},
        {"a hole", Without(worked, [](const GPointDouble& p) { return p.z == 1.0 && p.x > 0.7 && p.y > 0.7; })},
        {"a fold", movedAt(worked, {0.7, 0.7, 1.0}, {0.15, 0, 0})},
        {"a fold below, and rounding beside the work", movedAt(rounded, {0.2, 0.4, 0.0}, {0.15, 0, 0})},
    };
    for (const double unit : {1.0, 1000.0}) {
        const auto inUnit = [unit](const GPolyhedron& mesh) {
            return Mapped(mesh,
                          [unit](const GPointDouble& p) { return GPointDouble(unit * p.x, unit * p.y, unit * p.z); });
        };
        const Mesh former = inUnit(cube);
        // A length grows with the unit and an area with its square: for 1000 the reach is 20 and
        // the area 30000.
        const double reach = 0.02 * unit, crumbs = 0.03 * unit * unit;
        for (const auto& [what, harmed] : cases) {
            SCOPED_TRACE(what + " " + std::to_string(unit));
            Mesh mesh = inUnit(harmed);
            EXPECT_TRUE(Details::TakeBackHarm(mesh, former, reach, crumbs, nullptr));
            ExpectSolid(mesh);
            EXPECT_LT(DistanceBetween(mesh, Mesh(inUnit(worked))), 1e-9 * unit);
        }
        // The harm is the only change here, so nothing of the work is left once it is gone.
        Mesh harmed = inUnit(movedAt(cube, {0.7, 0.7, 1.0}, {0.03, 0.02, -1.2}));
        EXPECT_FALSE(Details::TakeBackHarm(harmed, former, reach, crumbs, nullptr));
    }
}

TEST(TakeBackHarm, AllPlacesTogetherMayLoseSoMuch) {
    const GPolyhedron cube = GriddedCube(10);
    const auto dented = [&](std::vector<GPointDouble> places) {
        return Mapped(cube, [&](const GPointDouble& p) {
            const bool isMoved = std::ranges::any_of(places, [&](const auto& q) { return (p - q).Length() < 0.01; });
            return isMoved ? GPointDouble(p.x, p.y, p.z - 0.05) : p;
        });
    };
    const GPointDouble first(0.3, 0.3, 1.0), second(0.7, 0.7, 1.0);
    const auto countLeft = [&](double mayLose) {
        Mesh mesh = dented({first, second});
        if (!Details::TakeBackHarm(mesh, Mesh(GPolyhedron(cube)), 0.01, mayLose, nullptr)) return 0;
        return int(
            std::ranges::count_if(mesh.GetVertices(), [](const MeshVertex* v) { return v->Position.z == 0.95; }));
    };
    // The loss of one dent is measured, not assumed: half of it pays for no dent, one and a half
    // for one, two and a half for both.
    const double ofOne = Data::Surface::Details::HarmJudge(cube, 0.01).FindHarm(dented({first})).LostArea;
    EXPECT_EQ(countLeft(0.5 * ofOne), 0);
    EXPECT_EQ(countLeft(1.5 * ofOne), 1);
    EXPECT_EQ(countLeft(2.5 * ofOne), 2);
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing
