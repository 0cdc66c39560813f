#include "kyl/data/extradata/CloudExtraDataPolicy.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/extradata/CloudCursorInfo.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/Small.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/MemoryStream.h"

namespace kyl::Data::ExtraData {
namespace {

using Collection::TableCluster;
using General::KylString;
using ToIndex = NamedType<unsigned, ExtraDataToIndex>;

template <class T>
auto PolicyOf() {
    return Details::GetCloudExtraDataPolicy(General::GetFactoryTypeId<T>());
}

template <class T>
typename T::Value Transformed(typename T::Value value, const Matrix3x4& matrix) {
    PolicyOf<T>()->Transform(&value, matrix);
    return value;
}

TEST(CloudExtraDataPolicy, MovesDirectionsAndPlacesOnly) {
    Matrix3x4 matrix;  // a quarter turn about z, then a shift
    matrix.InitRotOz(std::numbers::pi / 2);
    matrix.t = {10, 20, 30};
    EXPECT_EQ(Transformed<CloudProjPointExtraData>({1, 2, 3}, matrix), GPointSimple(8, 21, 33));
    EXPECT_EQ(Transformed<CloudProjDirExtraData>({1, 2, 3}, matrix), GPointSimple(-2, 1, 3));
    EXPECT_EQ(Transformed<CloudScanDirExtraData>({1, 2, 3}, matrix), GVector3(-2, 1, 3));
    EXPECT_EQ(Transformed<CloudScoreExtraData>(5.0, matrix), 5.0);

    CompressedVector32Bits packed;
    GVector3 normal;
    EXPECT_EQ(Transformed<CloudNormalExtraData>(packed, matrix).GetWord(), 0u);
    packed.VectorSet({1, 0, 0});
    Transformed<CloudNormalExtraData>(packed, matrix).VectorGet(normal);
    EXPECT_NEAR(normal.y, 1.0, 1e-7);
    EXPECT_EQ(Transformed<CloudNormalExtraData>(packed, Matrix3x4()).GetWord(), packed.GetWord());
}

TEST(CloudExtraDataPolicy, BuildsAndStoresNamesOneByOne) {
    const auto policy = PolicyOf<CloudNameExtraData>();
    ASSERT_TRUE(policy->ManageData() && policy->IsSerializedByValue());
    const KylString names[] = {"a name too long for a text without memory of its own", "", "Größe"};

    TableCluster table(policy->GetTypeSize());
    Testing::MemoryStream stream;
    for (const KylString& name : names) {
        EXPECT_EQ(policy->BinaryWrite(policy->AddElement(table, &name), stream),
                  ISerializeBase::ExitCodeWrite::Success);
    }
    stream.Position = 0;
    TableCluster again(policy->GetTypeSize());
    for (std::uint32_t i = 0; i < 3; ++i) {
        EXPECT_EQ(policy->BinaryRead(policy->NewElement(again), stream), ISerializeBase::ExitCodeRead::Success);
        EXPECT_TRUE(policy->IsEqual(table.GetElm(i), again.GetElm(i)));
        EXPECT_EQ(*static_cast<KylString*>(again.GetElm(i)), names[i]);
    }
    KylString none;
    EXPECT_EQ(policy->BinaryRead(&none, stream), ISerializeBase::ExitCodeRead::PrematureEOF);

    policy->SetElement(again, 1, &names[0]);
    policy->DestructElement(again, 2);
    policy->ConstructElement(again, 2, again.GetElm(1));
    EXPECT_EQ(*static_cast<KylString*>(again.GetElm(2)), names[0]);
    for (TableCluster* t : {&table, &again}) policy->DestructAllObjects(*t);
    policy->ConstructAllObjects(table);
    EXPECT_EQ(*static_cast<KylString*>(table.GetElm(0)), KylString());
    policy->DestructAllObjects(table);
}

TEST(CloudExtraDataPolicy, ComparesValues) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    EXPECT_FALSE(PolicyOf<CloudScoreExtraData>()->IsEqual(&nan, &nan));
    const GPointSimple p(1, 2, 3), q(1.000001f, 2, 3), r(1.1f, 2, 3);
    EXPECT_TRUE(PolicyOf<CloudProjPointExtraData>()->IsEqual(&p, &q));
    EXPECT_FALSE(PolicyOf<CloudProjPointExtraData>()->IsEqual(&p, &r));
}

// Writes a value of type V, and reads it back.
template <class T, class V>
V Converted(typename T::Value& stored, const V& value) {
    const auto* const policy = Details::GetCloudExtraDataConversionPolicy<V>(General::GetFactoryTypeId<T>());
    policy->SetValue(&stored, value, {});
    return policy->GetValue(&stored, {});
}

TEST(CloudExtraDataPolicy, ConvertsToNumbers) {
    double density = 0.1;
    EXPECT_EQ(Details::GetCloudExtraDataConversionPolicy<float>(General::GetFactoryTypeId<CloudDensityExtraData>())
                  ->GetValue(&density, {}),
              0.1f);
    EXPECT_EQ(Converted<CloudDensityExtraData>(density, 0.1f), 0.1f);
    EXPECT_EQ(density, double(0.1f));
    float probability = 0;
    EXPECT_EQ(Converted<CloudMaxProbabilityExtraData>(probability, 0.1), double(0.1f));
    std::uint8_t classification = 0;
    EXPECT_EQ(Converted<CloudClassificationExtraData>(classification, ToIndex{300}), ToIndex{44});
    SegmentationGroup group{};
    EXPECT_EQ(Converted<CloudSegmentationExtraData>(group, ToIndex{2}), ToIndex{2});
    EXPECT_EQ(group, SegmentationGroup::Floor);
    P3DVQuality quality{1.0, 5};
    EXPECT_EQ(Converted<CloudP3DVQualityExtraData>(quality, 2.5), 2.5);
    EXPECT_EQ(quality.Frames, 5u);

    LocalStructure structure;
    for (const auto& [written, read] : {std::pair(0.0, 1.0), {1.0, 2.0}, {2.0000000000001, 3.0}, {0.5, 0.0}}) {
        EXPECT_EQ(Converted<CloudLocalStructureExtraData>(structure, written), read);
    }
    for (const auto& [rank, count, index] :
         {std::tuple(1, 1, 1u), {1, 3, 2u}, {2, 3, 3u}, {3, 3, 4u}, {4, 3, 0u}, {0, 3, 0u}, {5, 0, 0u}}) {
        MultiReturnValues returns{std::uint8_t(rank), std::uint8_t(count)};
        EXPECT_EQ(Converted<CloudMultiReturnValuesExtraData>(returns, ToIndex{9}), ToIndex{index}) << rank << count;
    }
}

TEST(CloudExtraDataPolicy, ReadsAndWritesInWorldCoordinates) {
    Matrix3x4 matrix;  // a quarter turn about z, then a shift
    matrix.InitRotOz(std::numbers::pi / 2);
    matrix.t = {10, 20, 30};
    Cloud::GCloudSubset subset;
    subset.SetMatrix(matrix, false);
    const Cloud::CloudCursorInfo cursor{nullptr, &subset};

    const auto* const places =
        Details::GetCloudExtraDataConversionPolicy<GPointSimple>(General::GetFactoryTypeId<CloudProjPointExtraData>());
    GPointSimple place(1, 2, 3);
    EXPECT_EQ(places->GetValue(&place, cursor), GPointSimple(8, 21, 33));
    places->SetValue(&place, {10, 21, 30}, cursor);
    EXPECT_NEAR(place.x(), 1, 1e-5);
    EXPECT_NEAR(place.y(), 0, 1e-5);

    using ToColor = NamedType<unsigned, ExtraDataToColor>;
    const auto* const colors =
        Details::GetCloudExtraDataConversionPolicy<ToColor>(General::GetFactoryTypeId<CloudNormalExtraData>());
    CompressedVector32Bits normal;
    EXPECT_EQ(colors->GetValue(&normal, cursor).Value, 0x7F7F7Fu);
    normal.VectorSet({0, 0, 1});
    EXPECT_EQ(colors->GetValue(&normal, cursor).Value, 0xFF7F7Fu);
    normal.VectorSet({0, -1, 0});  // x in the world
    EXPECT_EQ(colors->GetValue(&normal, cursor).Value & 0xFF00FFu, 0x7F00FFu);
    colors->SetValue(&normal, {0x55FFFFu}, cursor);  // (1, 1, -1) in the world
    GVector3 local;
    normal.VectorGet(local);
    EXPECT_NEAR(local.x, std::sqrt(1.0 / 3.0), 3e-4);
    EXPECT_NEAR(local.y, -std::sqrt(1.0 / 3.0), 3e-4);
    EXPECT_NEAR(local.z, -std::sqrt(1.0 / 3.0), 3e-4);
}

TEST(CloudExtraDataPolicy, ObjectsOfCloudClassesShowTheirValue) {
    CloudImprovementStatsExtraData stats({0, 3, 4}, 5);
    EXPECT_EQ(*static_cast<float*>(stats.GetValuePointer()), 5);
    CloudProjDirExtraData direction(GVector3(0.1, 0, 0));
    EXPECT_EQ(static_cast<GPointSimple*>(direction.GetValuePointer())->x(), 0.1f);
}

}  // namespace
}  // namespace kyl::Data::ExtraData
