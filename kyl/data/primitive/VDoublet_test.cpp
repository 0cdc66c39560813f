#include "kyl/data/primitive/VDoublet.h"

#include <gtest/gtest.h>

namespace kyl::Data::Primitive {
namespace {

// Triangles 012, 132 and 243: a strip in which 0-3, 0-4 and 1-4 are not joined.
struct Strip {
    MeshVertex V[5] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0, 2, 0}};
    Triangle A{&V[0], &V[1], &V[2]}, B{&V[1], &V[3], &V[2]}, C{&V[2], &V[3], &V[4]};
    Strip() {
        A.SetNeighbor(1, &B, true, 0);
        B.SetNeighbor(1, &C, true, 0);
        A.TableIndex = 7, B.TableIndex = 5, C.TableIndex = 5;
    }
};

TEST(VDoublet, FindsEdgesThatExistAlready) {
    Strip s;
    const VSommet at0{&s.V[0], 1, &s.A}, at1{&s.V[1], 1, &s.A}, at3{&s.V[3], 1, &s.B}, at4{&s.V[4], 1, &s.C};
    const VSommet away{&s.V[2], 0};
    const struct {
        const char* Case;
        std::deque<VSommet> Records;
        int A, B;  // the vertices asked for
        int Expected;
    } cases[] = {
        {"one record", {at1}, 0, 3, 0},
        {"neighbours at the end", {at0, at1}, 0, 0, 0},
        {"the ends of a longer chain are joined", {at1, away, at3}, 0, 0, 1},
        {"they are not", {at0, away, at3}, 0, 0, 0},
        {"the first record is joined to a", {away, at1, at0}, 3, 0, 1},
        {"the last record is joined to b", {at4, away}, 0, 3, 1},
        {"it is not", {at4, away}, 0, 1, 0},
        {"no record to start from", {away, away}, 0, 1, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Case);
        EXPECT_EQ((VDoublet{nullptr, c.Records}).IsDuplicateEdge(&s.V[c.A], &s.V[c.B]), c.Expected);
    }
}

TEST(VDoublet, RecordsFollowTheirTriangles) {
    Strip s;
    const VSommet none, a{nullptr, 0, &s.A}, b{nullptr, 0, &s.B}, c{nullptr, 0, &s.C};
    EXPECT_EQ(VSommet::Compar1(&none, &b), -1);
    EXPECT_EQ(VSommet::Compar1(&none, &none), 0);
    EXPECT_EQ(VSommet::Compar1(&a, &b), 1);
    EXPECT_EQ(VSommet::Compar1(&b, &c), -VSommet::Compar1(&c, &b));
    EXPECT_NE(VSommet::Compar1(&b, &c), 0);
}

}  // namespace
}  // namespace kyl::Data::Primitive
