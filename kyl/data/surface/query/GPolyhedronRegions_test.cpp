#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using Region = std::vector<Triangle*>;
constexpr unsigned Complement = GPolyhedron::Propagation::Complement;
constexpr unsigned AvoidFreeEdges = GPolyhedron::Propagation::AvoidFreeEdges;
constexpr unsigned FillEnclosed = 1;  // a flag of the closing

// By the centres of the triangles.
Region Where(const GPolyhedron& mesh, const std::function<bool(double x, double y)>& isIn) {
    Region region;
    for (Triangle* const t : mesh.Triangles) {
        const GPointDouble centre = (t->Corner(0) + t->Corner(1) + t->Corner(2)) * (1.0 / 3.0);
        if (isIn(centre.x, centre.y)) region.push_back(t);
    }
    return region;
}

bool Includes(const Region& all, const Region& part) {
    return std::ranges::includes(all, part, {}, &Triangle::TableIndex, &Triangle::TableIndex);
}

TEST(PropagateWithTriangles, GoesAsFarAsAskedFor) {
    const GPolyhedron sheet = Testing::Shapes::Sheet(12, 6);
    const auto columns = [&](double from, double to) {
        return Where(sheet, [=](double x, double) { return x > from && x < to; });
    };
    const Region seeds = columns(0, 1), wall = columns(2, 3);
    EXPECT_EQ(*sheet.PropagateWithTriangles(seeds, 0.0, 0, nullptr, nullptr), seeds);
    EXPECT_EQ(*sheet.PropagateWithTriangles(seeds, 3.0, 0, nullptr, nullptr), columns(0, 4));
    EXPECT_EQ(*sheet.PropagateWithTriangles(seeds, 3.0, Complement, nullptr, nullptr), columns(4, 12));
    EXPECT_EQ(*sheet.PropagateWithTriangles(seeds, 1e300, 0, &wall, nullptr), columns(0, 2));
    EXPECT_EQ(*sheet.PropagateWithTriangles(wall, 0.0, 0, &wall, nullptr), Region());
    EXPECT_EQ(*sheet.PropagateWithTriangles({}, 1.0, Complement, nullptr, nullptr), columns(0, 12));
    EXPECT_EQ(sheet.PropagateWithTriangles({nullptr}, 1.0, 0, nullptr, nullptr), nullptr);

    const Region middle = Where(sheet, [](double x, double y) { return std::hypot(x - 6, y - 3) < 1; });
    const auto inner = sheet.PropagateWithTriangles(middle, 1e300, AvoidFreeEdges, nullptr, nullptr);
    EXPECT_TRUE(Includes(*inner, Where(sheet, [](double x, double y) { return x > 1 && x < 11 && y > 1 && y < 5; })));
    for (const Triangle* const t : *inner) EXPECT_EQ(std::ranges::count(t->Neighbor, nullptr), 0);
}

TEST(ClosingWithTriangles, ClosesNarrowGapsOrAllThatIsEnclosed) {
    const GPolyhedron sheet = Testing::Shapes::Sheet(40, 40);
    const auto ring = [&](double inner, double outer) {
        return Where(sheet, [=](double x, double y) {
            const double r = std::max(std::abs(x - 20), std::abs(y - 20));
            return r > inner && r < outer;
        });
    };
    EXPECT_EQ(*sheet.ClosingWithTriangles(ring(1, 8), 3.0, FillEnclosed), ring(-1, 8));
    EXPECT_EQ(*sheet.ClosingWithTriangles(ring(6, 8), 3.0, FillEnclosed), ring(6, 8));  // the growth leaves a gap

    const Region narrow = *sheet.ClosingWithTriangles(ring(1, 8), 3.0, 0);
    EXPECT_TRUE(Includes(narrow, ring(-1, 8)));
    EXPECT_TRUE(Includes(ring(-1, 9), narrow));
    const Region wide = *sheet.ClosingWithTriangles(ring(6, 8), 3.0, 0);
    EXPECT_TRUE(Includes(wide, ring(6, 8)));
    EXPECT_TRUE(Includes(ring(3, 9), wide));
}

TEST(ClosingWithTriangles, KeepsTheSelectionOnHardInput) {
    for (const auto& [name, mesh] : Testing::HardInput::Meshes()) {
        Region selection;
        for (Triangle* const t : mesh.Convert().Triangles)
            if (t->TableIndex % 7 == 0) selection.push_back(t);
        for (const unsigned flags : {0u, FillEnclosed})
            EXPECT_TRUE(Includes(*mesh.Convert().ClosingWithTriangles(selection, 0.5, flags), selection)) << name;
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
