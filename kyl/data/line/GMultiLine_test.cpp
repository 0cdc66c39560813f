#include "kyl/data/line/GMultiLine.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/solver/MeanPlane.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Line {
namespace {

using ExtraData::IndexExtraData;
using Primitive::LineVertex;

constexpr GPointDouble A(0, 0, 0), B(2, 0, 0), C(2, 2, 0), D(0, 2, 0), Far(9, 9, 9);
constexpr GVector3 Slightly(1e-6, 0, 0);
constexpr double Always = -1.0;

std::string Name(const GPointDouble& p) {
    const std::pair<GPointDouble, const char*> names[] = {{A, "A"}, {B, "B"}, {C, "C"}, {D, "D"}, {Far, "F"}};
    for (const auto& [known, name] : names) {
        if (p.IsEqual(known)) return name;
    }
    return "?";
}

// The corners, and "*" when the polyline is closed.
std::string Text(const GMultiLine& line) {
    std::string text;
    for (const LineVertex* v : line.GetVertices()) text += Name(v->Position);
    return line.IsClosed() ? text + "*" : text;
}

GMultiLine Square() {
    GMultiLine line{A, B, C, D};
    line.Close();
    return line;
}

TEST(GMultiLine, Edits) {
    const struct {
        const char* Name;
        GMultiLine Start;
        std::function<int(GMultiLine&)> Edit;
        int Result;
        std::string Expected;
    } cases[] = {
        {"a point again", {A, B}, [](GMultiLine& l) { return l.InsertLast(B + Slightly, 0.0); }, 0, "AB"},
        {"refusing nothing", {A, B}, [](GMultiLine& l) { return l.InsertLast(B + Slightly, Always); }, 1, "ABB"},
        {"a wide tolerance",
         {A, B},
         [](GMultiLine& l) { return l.InsertFirst(GPointDouble(0.1, 0, 0), 0.5); },
         0,
         "AB"},
        {"back to the start", {A, B, C}, [](GMultiLine& l) { return l.InsertLast(A + Slightly, 0.0); }, 1, "ABCA*"},
        {"and beyond", Square(), [](GMultiLine& l) { return l.InsertLast(Far, 0.0); }, 1, "ABCDAF"},
        {"segment, empty", {}, [](GMultiLine& l) { return l.Insert(A, B, 0.0); }, 3, "AB"},
        {"segment without length", {}, [](GMultiLine& l) { return l.Insert(A, A, 0.0); }, 1, "A"},
        {"segment at the end", {A, B}, [](GMultiLine& l) { return l.Insert(B + Slightly, C, 0.0); }, 2, "ABC"},
        {"segment turned", {A, B}, [](GMultiLine& l) { return l.Insert(C, B, 0.0); }, 1, "ABC"},
        {"segment at the start", {A, B}, [](GMultiLine& l) { return l.Insert(D, A, 0.0); }, 1, "DAB"},
        {"segment turned there", {A, B}, [](GMultiLine& l) { return l.Insert(A, D, 0.0); }, 2, "DAB"},
        {"segment elsewhere", {A, B}, [](GMultiLine& l) { return l.Insert(C, D, 0.0); }, 4, "AB"},
        {"remove the start of a ring", Square(), [](GMultiLine& l) { return int(l.RemovePoint(0)); }, 0, "BCDB*"},
        {"remove from inside a ring", Square(), [](GMultiLine& l) { return int(l.RemovePoint(2)); }, 0, "ABDA*"},
        {"remove an end", {A, B, C}, [](GMultiLine& l) { return int(l.RemovePoint(2)); }, 0, "AB"},
        {"remove beyond the end", {A, B}, [](GMultiLine& l) { return int(l.RemovePoint(2)); }, 1, "AB"},
        {"remove from nothing", {}, [](GMultiLine& l) { return int(l.RemovePoint(0)); }, 1, ""},
        {"open a ring", Square(), [](GMultiLine& l) { return l.RemoveLast(), 0; }, 0, "ABCD"},
        {"open it in front", Square(), [](GMultiLine& l) { return l.RemoveFirst(), 0; }, 0, "BCDA"},
        {"close two points", {A, B}, [](GMultiLine& l) { return l.Close(), 0; }, 0, "AB"},
        {"start elsewhere", Square(), [](GMultiLine& l) { return l.ChangeStart(2), 0; }, 0, "CDABC*"},
        {"start at the end", Square(), [](GMultiLine& l) { return l.ChangeStart(4), 0; }, 0, "ABCDA*"},
        {"start of an open one", {A, B, C}, [](GMultiLine& l) { return l.ChangeStart(1), 0; }, 0, "ABC"},
        {"reverse", {A, B, C}, [](GMultiLine& l) { return l.Reverse(), 0; }, 0, "CBA"},
        {"add itself", {A, B, C}, [](GMultiLine& l) { return l += l, 0; }, 0, "ABCABC"},
    };
    for (const auto& c : cases) {
        GMultiLine line(c.Start);
        EXPECT_EQ(c.Edit(line), c.Result) << c.Name;
        EXPECT_EQ(Text(line), c.Expected) << c.Name;
    }
}

TEST(GMultiLine, InsertAt) {
    const struct {
        GMultiLine Start;
        GPointDouble Point;
        unsigned Index;
        double Tolerance;
        int Result;
        unsigned Place;
        std::string Expected;
    } cases[] = {
        {{}, A, 0, 0.0, 1, 77, ""},       {{B, C}, A, 0, 0.0, 0, 0, "ABC"}, {{B, C}, B, 0, 0.0, 1, 0, "BC"},
        {{A, B}, C, 9, 0.0, 0, 2, "ABC"}, {{A, B}, B, 9, 0.0, 1, 1, "AB"},  {{A, C}, B, 1, 0.0, 0, 1, "ABC"},
        {{A, C}, C, 1, 0.0, 1, 1, "AC"},  {{A, C}, A, 1, 0.0, 1, 0, "AC"},  {{A, C}, A, 1, Always, 0, 1, "AAC"},
    };
    for (const auto& c : cases) {
        GMultiLine line(c.Start);
        unsigned place = 77;
        EXPECT_EQ(line.InsertAt(c.Point, c.Index, c.Tolerance, &place), c.Result);
        EXPECT_EQ(place, c.Place);
        EXPECT_EQ(Text(line), c.Expected);
    }
}

TEST(GMultiLine, PointsOfTheirOwnAreTakenOver) {
    const auto own = [](const GPointDouble& p) { return new (Malloc(sizeof p)) GPointDouble(p); };
    GMultiLine line{A, B};
    GPointDouble *b = own(B), *c = own(C), *refused = own(C);
    EXPECT_EQ(line.Insert(b, c, 0.0), 2);
    EXPECT_EQ(c, &line.GetPoint(2));
    EXPECT_NE(b, &line.GetPoint(1));
    EXPECT_EQ(line.InsertLast(refused, 0.0), 0);
    EXPECT_NE(refused, &line.GetPoint(2));
    Free(b);
    Free(refused);
}

TEST(GMultiLine, ARingWhoseCornersNearlyTouchStaysClosed) {
    GMultiLine line = Square();
    line.GetPoint(1) = line.GetPoint(2) + Slightly;
    line.ChangeStart(2);
    EXPECT_EQ(Text(line), "CDACC*");
}

TEST(GMultiLine, CopiesKeepWhatTheTypeAsksFor) {
    for (const std::uint8_t type : {0, 1}) {
        GMultiLine line{A, B, C};
        line.SetType(type, nullptr, nullptr);
        EXPECT_EQ(line.VectorAttach(1, GVector3(1, 2, 3)), 0);
        EXPECT_EQ(line.VectorAttach(1, *line.GetVertex(1).Vector), 1);
        EXPECT_EQ(line.VectorAttach(3, GVector3()), 3);
        line.GetVertex(2).ExtraData.AddExtraData(*new IndexExtraData);

        const GMultiLine copy(line);
        EXPECT_EQ(copy.GetVertex(1).Vector != nullptr, type != 0);
        EXPECT_TRUE(copy.GetVertex(2).ExtraData.GetExtraData(General::GetFactoryTypeId<IndexExtraData>()));

        GMultiLine assigned{D, D + GVector3(1, 0, 0), Far};  // as many vertices: changed in place
        const LineVertex* const vertex = &assigned.GetVertex(1);
        assigned = line;
        EXPECT_EQ(Text(assigned), "ABC");
        EXPECT_EQ(&assigned.GetVertex(1), vertex);
        ASSERT_TRUE(vertex->Vector);
        EXPECT_TRUE(vertex->Vector->equals(GVector3(1, 2, 3)));
        assigned = GMultiLine{A, B};
        EXPECT_EQ(Text(assigned), "AB");
    }
}

TEST(GMultiLine, ComponentsAreCopiedAndSwappedWhole) {
    GMultiLine ring = Square(), line{A, Far};
    ring.SetType(2, nullptr, nullptr);
    ring.SetNormal(GVector3::XDir);
    ring.VectorAttach(1, GVector3::YDir);
    const std::unique_ptr<GComp> copy(ring.GetCopy());
    line.Swap(*copy);
    EXPECT_EQ(Text(static_cast<GMultiLine&>(*copy)), "AF");
    EXPECT_EQ(Text(line), "ABCDA*");
    EXPECT_EQ(line.GetType(), 2);
    GVector3 normal;
    GPointDouble point;
    EXPECT_EQ(line.GetNormal(normal, point), 0);
    EXPECT_EQ(normal, GVector3::XDir);
    EXPECT_EQ(line.VectorDetach(1), 1);
    EXPECT_EQ(line.VectorDetach(1), 0);
    EXPECT_EQ(line.VectorDetach(5), 3);

    Feature::FPlane plane;
    line.Swap(plane);
    EXPECT_EQ(Text(line), "ABCDA*");
}

TEST(GMultiLine, BoxAndNormalFollowTheVertices) {
    GMultiLine line = Square();
    GPointDouble min, max, point;
    GVector3 normal;
    EXPECT_EQ(line.GetBoundingBox(min, max), 0);
    EXPECT_EQ(line.GetNormal(normal, point), 0);
    EXPECT_EQ(normal, GVector3::ZDir);

    line += GVector3(1, 0, 0);
    line.Reverse();
    EXPECT_EQ(line.GetBoundingBox(min, max), 0);
    EXPECT_EQ(max, GPointDouble(3, 2, 0));
    EXPECT_EQ(line.GetNormal(normal, point), 0);
    EXPECT_EQ(normal, -GVector3::ZDir);

    Matrix3x4 shear;
    shear.m[0][1] = 0.5;
    EXPECT_FALSE(line *= shear);
    EXPECT_EQ(line.GetPoint(0), GPointDouble(1, 0, 0));

    // What is kept equals what is found anew.
    Matrix3x4 turn, mirror, stretch;
    turn.InitRotX(GPointDouble(), 1.0);
    mirror.InitMirrorPlane(A, GVector3(1, 1, 0));
    stretch.InitScaleXYZ(A, 1, 2, 3);
    for (const Matrix3x4& matrix : {turn, stretch, mirror}) {
        EXPECT_TRUE(line *= matrix);
        EXPECT_EQ(line.GetNormal(normal, point), 0);
        GVector3 anew;
        line.InvalidateCache();
        EXPECT_EQ(line.GetNormal(anew, point), 0);
        EXPECT_LT((anew - normal).Length(), 1e-12);
    }
}

TEST(GMultiLine, Flatness) {
    const struct {
        const char* Name;
        GMultiLine Line;
        int Normal;
        short IsPlanar;
    } cases[] = {
        {"two points", {A, B}, 2, 2},
        {"in line", {A, B, GPointDouble(5, 0, 0)}, 2, 2},
        {"in a slanting line", {{0.1, 0.2, 0.3}, {0.3, 0.6, 0.9}, {0.7, 1.4, 2.1}, {1.1, 2.2, 3.3}}, 2, 2},
        {"three points", {A, B, C}, 0, 0},
        {"a square", Square(), 0, 0},
        {"through the start again", {A, B, A, C, GPointDouble(0, 2, 1)}, 1, 1},
        {"a corner raised within the accuracy", {A, B, C, GPointDouble(0, 2, 1e-6)}, 0, 0},
        {"a raised corner", {A, B, C, GPointDouble(0, 2, 0.01)}, 1, 1},
    };
    for (const auto& c : cases) {
        GVector3 normal;
        GPointDouble point;
        EXPECT_EQ(c.Line.GetNormal(normal, point), c.Normal) << c.Name;
        EXPECT_EQ(c.Line.IsPlanar(), c.IsPlanar) << c.Name;
    }

    Feature::FPlane plane;
    GMultiLine closed{A, B, C};
    closed.Close();
    EXPECT_TRUE(Math::Utility::MeanPlane(closed, plane));
    EXPECT_EQ(plane.Center, GPointDouble(4.0 / 3, 2.0 / 3, 0));  // the first point counts once
    EXPECT_FALSE(Math::Utility::MeanPlane(GMultiLine{A, B}, plane));
}

TEST(GMultiLine, GradientRange) {
    GMultiLine line{A, B, C};
    float min = 7, max = 7;
    EXPECT_EQ(line.GetGradientRange(min, max), 1);
    line.GetVertex(0).Colour.SetValueFloat(2);
    line.GetVertex(1).Colour.SetValueFloat(5);
    line.GetVertex(2).Colour.SetRGB(std::uint8_t(1), std::uint8_t(2), std::uint8_t(3));
    line.SetType(1, nullptr, nullptr);
    EXPECT_EQ(line.GetGradientRange(min, max), 0);
    EXPECT_EQ(std::pair(min, max), std::pair(2.0f, 5.0f));
    max = 6;
    line.SetType(1, nullptr, &max);
    EXPECT_EQ(line.GetGradientRange(min, max), 0);
    EXPECT_EQ(std::pair(min, max), std::pair(2.0f, 6.0f));
    line.Clear();
    line.SetType(1, nullptr, nullptr);
    line.GetGradientRange(min, max);
    EXPECT_EQ(std::pair(min, max), std::pair(3.4028235e38f, -3.4028235e38f));
}

TEST(GMultiLine, ExtraDataOfAllVertices) {
    const int id = General::GetFactoryTypeId<IndexExtraData>();
    GMultiLine line{A, B, C};
    auto* const present = new IndexExtraData;
    line.GetVertex(1).ExtraData.AddExtraData(*present);
    EXPECT_FALSE(line.IsExtraDataDefinedOnAll(id));
    GMultiLine::MeshExtraDataTable all;
    EXPECT_TRUE(line.GetExtraData(id, all));
    EXPECT_EQ(all.size(), 3u);
    EXPECT_EQ(all[0], nullptr);
    EXPECT_TRUE(line.AddExtraData(id, &all));
    EXPECT_EQ(all[1], present);
    EXPECT_TRUE(line.IsExtraDataDefinedOnAll(id));
    EXPECT_TRUE(line.DeleteExtraData(id));
    EXPECT_FALSE(line.IsExtraDataDefinedOnAll(id));
    EXPECT_FALSE(line.AddExtraData(-1, nullptr));
}

}  // namespace
}  // namespace kyl::Data::Line
