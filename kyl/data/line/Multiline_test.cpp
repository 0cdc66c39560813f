#include "kyl/data/line/Multiline.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MultilineExt.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Line {
namespace {

using Conversion::DontTakeOwnership;

constexpr GPointDouble A(0, 0, 0), B(1, 0, 0), C(1, 1, 0), D(0, 1, 0);

Multiline Closed(std::initializer_list<GPointDouble> points) {
    Multiline line(points);
    line.Close();
    return line;
}

TEST(Multiline, HandlesShareThePolyline) {
    Multiline line{A, B};
    Multiline copy(line), moved(std::move(copy));
    moved.InsertBack(C, 0.0);
    EXPECT_EQ(line.GetPointCount(), 3u);
    EXPECT_EQ(copy.GetPointCount(), 3u);  // moving into a new handle shares, too
    Multiline clone = line.Clone();
    clone.RemoveBack();
    EXPECT_EQ(line.GetPointCount(), 3u);
    EXPECT_TRUE(line.IsShallowCopy(moved));
    EXPECT_FALSE(line.IsShallowCopy(clone));

    GMultiLine own{A, B, C, D};
    { Multiline(&own, DontTakeOwnership()).Reverse(); }
    EXPECT_EQ(own.GetPoint(0), D);
    EXPECT_EQ(Multiline(std::move(own)).GetPointCount(), 4u);
    EXPECT_TRUE(own.IsEmpty());
    EXPECT_EQ(Multiline(new GMultiLine{A}).GetPointCount(), 1u);

    GMultiLine* const none = nullptr;
    for (Multiline empty : {Multiline(none), Multiline(none, DontTakeOwnership()), Multiline()}) {
        EXPECT_FALSE(empty.GetBoundingBox().IsValid());
        EXPECT_EQ(empty.InsertBack(A, 0.0), Multiline::ExitCodeInsert::Inserted);
        EXPECT_EQ(empty.InsertBack(A, 0.0), Multiline::ExitCodeInsert::Refused);
    }
}

TEST(Multiline, EditsAndMeasures) {
    using enum Multiline::ExitCodeInsert;
    Multiline line{B, D};
    GVector3 normal;
    GPointDouble point;
    EXPECT_EQ(line.GetAverageNormal(normal, point), Multiline::ExitCodeNormal::NoNormal);
    EXPECT_EQ(line.IsPlanar(), Multiline::ExitCodePlanar::Collinear);
    EXPECT_EQ(line.InsertFront(A, 0.0), Inserted);
    EXPECT_EQ(line.InsertFront(A, 0.0), Refused);
    EXPECT_EQ(line.InsertAt(C, 2, 0.0), Inserted);
    EXPECT_EQ(line.InsertAt(C, 2, 0.0), Refused);
    EXPECT_EQ(line.Convert().GetPoints(), (std::vector{A, B, C, D}));
    EXPECT_EQ(line.GetAverageNormal(normal, point), Multiline::ExitCodeNormal::Success);
    EXPECT_EQ(line.IsPlanar(), Multiline::ExitCodePlanar::Planar);

    line[3].z = 1.0;
    line.InvalidateCache();
    EXPECT_EQ(line.GetAverageNormal(normal, point), Multiline::ExitCodeNormal::NotPlanar);
    EXPECT_EQ(line.IsPlanar(), Multiline::ExitCodePlanar::NotPlanar);
    EXPECT_FALSE(line.RemoveAt(4));
    EXPECT_TRUE(line.RemoveAt(3));
    line.RemoveFront();
    EXPECT_EQ(line.GetFirstPoint(), B);

    Math::Algebra::Matrix3x4 stretch, shear;
    stretch.InitScaleXYZ(A, 2, 3, 1);
    shear.m[0][1] = 0.5;
    line.Translate(GVector3(1, 0, 0));
    EXPECT_TRUE(line.Transform(stretch));
    EXPECT_FALSE(line.Transform(shear));
    EXPECT_EQ(line.GetBoundingBox().GetUpperPt(), GPointDouble(4, 3, 0));
}

TEST(Multiline, VerticesBringTheirExtraData) {
    const int id = General::GetFactoryTypeId<ExtraData::IndexExtraData>();
    Primitive::LineVertex vertex(A);
    vertex.ExtraData.AddExtraData(*new ExtraData::IndexExtraData);
    MultilineExt line(Multiline{B, C});
    EXPECT_EQ(line.InsertFront(vertex, 0.0), Multiline::ExitCodeInsert::Inserted);
    EXPECT_EQ(line.InsertBack(vertex, 0.0), Multiline::ExitCodeInsert::Inserted);
    EXPECT_TRUE(line.IsClosed());
    EXPECT_TRUE(line.GetFirstVertex().ExtraData.GetExtraData(id));
    line.ChangeStart(1);
    MultilineExt::MeshExtraDataTable all;
    EXPECT_TRUE(line.GetExtraData(id, all));
    EXPECT_TRUE(!all[0] && all[2]);
    EXPECT_FALSE(line.IsExtraDataDefinedOnAllPoints(id));
    EXPECT_TRUE(line.AddExtraData(id, nullptr));
    EXPECT_TRUE(line.IsExtraDataDefinedOnAllPoints(id));
    EXPECT_TRUE(line.DeleteExtraData(id));
    EXPECT_FALSE(line.GetVertex(2).ExtraData.GetExtraData(id));
}

TEST(Multiline, Iterators) {
    Multiline line = Closed({A, B, C, D});
    double sum = 0.0;
    for (const GPointDouble& p : std::as_const(line)) sum += p.x;
    EXPECT_EQ(sum, 2.0);
    for (GPointDouble& p : line) p.z = 1.0;
    EXPECT_EQ(line.GetLastPoint().z, 1.0);

    using Segments = Details::MultilineIteratorTpl<1, std::tuple<GPointDouble&, GPointDouble&>>;
    double length = 0.0;
    for (Segments s(line, 0), end(line, line.GetPointCount() - 1); s != end; ++s) {
        const auto [p, q] = *s;
        length += (q - p).Length();
    }
    EXPECT_EQ(length, 4.0);
    EXPECT_EQ(line.GetLength(), length);
}

TEST(Multiline, Equality) {
    const Multiline ring = Closed({A, B, C, D});
    const struct {
        const char* Name;
        Multiline X, Y;
        bool AreEqual;
    } cases[] = {
        {"empty", {}, {}, true},
        {"the same", {A, B, C}, {A, B, C}, true},
        {"within the accuracy", {A, B}, {A, GPointDouble(1 + 5e-6, 0, 0)}, true},
        {"backwards", {A, B, C}, {C, B, A}, true},
        {"other order", {A, B, C}, {B, A, C}, false},
        {"other number", {A, B, C}, {A, B}, false},
        {"ring from elsewhere", ring, Closed({C, D, A, B}), true},
        {"ring backwards", ring, Closed({C, B, A, D}), true},
        {"crossed ring", ring, Closed({A, C, B, D}), false},
        {"open and closed", ring, {A, B, C, D, GPointDouble(0, 0, 1)}, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.X == c.Y, c.AreEqual) << c.Name;
        EXPECT_EQ(c.Y == c.X, c.AreEqual) << c.Name;
    }
}

TEST(Multiline, NullSegments) {
    MultilineExt line;
    for (const GPointDouble& p : {A, A, B, GPointDouble(1, 0, 1e-6), GPointDouble(2, 0, 0)}) line.InsertBack(p, -1.0);
    const Multiline shared = line;
    EXPECT_EQ(line.RemoveNullSegments(), 2u);
    EXPECT_EQ(line, (Multiline{A, B, GPointDouble(2, 0, 0)}));
    EXPECT_EQ(shared.GetPointCount(), 5u);
    EXPECT_EQ(line.RemoveNullSegments(), 0u);
}

TEST(Multiline, Types) {
    MultilineExt line(Multiline{A, B});
    for (const auto& [stored, type, isInspection] :
         {std::tuple(1, 1, true), std::tuple(2, 2, false), std::tuple(3, 3, true), std::tuple(8, 0, false)}) {
        line.Convert().SetType(std::uint8_t(stored), nullptr, nullptr);
        EXPECT_EQ(int(line.GetType()), type);
        EXPECT_EQ(line.HasInspection(), isInspection);
    }
    float min = 0, max = 0;
    EXPECT_EQ(line.GetGradientRange(min, max), MultilineExt::ExitCodeGradient::NoRange);
    line.SetGradientRange(MultilineExt::Type::InspectionOther, -1, 4);
    EXPECT_EQ(line.GetGradientRange(min, max), MultilineExt::ExitCodeGradient::Success);
    EXPECT_EQ(std::pair(min, max), std::pair(-1.0f, 4.0f));
    EXPECT_TRUE(line.IsPresent(&line.GetLastVertex()));
    EXPECT_FALSE(line.IsPresent(nullptr));
}

}  // namespace
}  // namespace kyl::Data::Line
