#include "kyl/data/extradata/ExtraDataRegistry.h"

#include <gtest/gtest.h>

#include <optional>

#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/MemoryStream.h"

namespace kyl::Data::ExtraData {
namespace {

using General::GetFactoryTypeId;
using Testing::MemoryStream;

// What files rely on: the labels, the sizes of values, and the order of the classes.
constexpr struct StoredClass {
    const char* Label;
    int ValueSize;        // of a cloud class; 0: a mesh class
    int StoredSize = -1;  // of a new datum of a mesh class; -1: it doesn't go into files
} StoredClasses[] = {
    {"Kyl_P3DVQuality_Label", 16},
    {"Kyl_CloudLocalStructure_Label", 104},
    {"Kyl_ScanningDirection_Label", 24},
    {"Kyl_RGB_Label", 4},
    {"Kyl_RGBF_Label", 4},
    {"Kyl_RGBI_Label", 4},
    {"IntTmp", 4},
    {"Kyl_Intensity_Label", 4},
    {"Kyl_Improvement_Stats_Label", 4},
    {"Kyl_ProjectionTriangleDir_Label", 12},
    {"Kyl_ProjectionPoint_Label", 12},
    {"Kyl_Classification_Label", 1},
    {"Kyl_Classification_Instance", 2},
    {"Kyl_Normal_Label", 4},
    {"Kyl_Name_Label", sizeof(General::KylString)},
    {"Kyl_PointScore_Label", 8},
    {"Kyl_TimeStamp_Label", 8},
    {"Kyl_Grid_Position_Index_Label", 4},
    {"__Kyl_SplitColor", 2},
    {"Kyl_Segmentation", 4},
    {"Kyl_ScanID_Label", 4},
    {"Kyl_Density_Label", 8},
    {"Kyl_MaxProbabilityExtraData", 4},
    {"Kyl_MultiReturnValues_Label", 2},
    {"Kyl_SamplingDist_Label", 8},
    {"__KylGTriangleUVCoords", 0, 24},
    {"Kyl_MeshClassification_Label", 0, 1},
    {"__KylScanningScoreVertexExtraData", 0, 7},
    {"__KylGTriangleExtraLegacyID", 0, 4},
    {"__TriangleLayeredIndices", 0, 4},
    {"ReduceTriangleED", 0, -1},
    {"ReduceVertexED", 0, -1},
    {"ExpRifiTriInfo", 0, -1},
    {"ExpRifiVrtxInfo", 0, -1},
    {"__KylMeshExtraDataColor", 0, 4},
    {"IndexExtraData", 0, -1},
    {"Kyl_Trajectory_Label", 0, 72},
    {"__KylMeshCloudDensityExtraData", 0, 8},
    {"Kyl_MeshClassificationProbability_Label", 0, 4},
    {"__KylMeshCloudRMSEExtraData", 0, 8},
    {"CurvatureSelectionExtraData", 0, 1},
    {"Algo_Analysis_DefectDetection_DefectExtraData", 0, 16},
    {"MeshMorphoOpResultExtraData", 0, -1},
    {"__KylMeshHealingInfoExtraData", 0, 13},
    {"__MeshTriangleCoherencyExtraData", 0, 8},
    {"__MeshTriangleMaxSqEdgeLengthExtraData", 0, -1},
    {"__KylProjectionLocationExtraData", 0, -1},
    {"Kyl_Hspc_Node_Index", 8},
    {"VertexSizingForAdaptiveRemeshing", 0, 8},
    {"SharpEdgeDataForRemeshing", 0, -1},
    {"__KylGVertexListOfNormals", 0, -1},
    {"SurfProjPointExtraData", 0, -1},
    {"__KylNeighborTriangleIndexint", 0, -1},
    {"__KylNeighborTriangleIndexunsigned int", 0, -1},
    {"MeshMeshIntersectionTriangleExtraData", 0, -1},
};

TEST(ExtraDataRegistry, KnowsTheLibrarysClasses) {
    const General::IFactory& factory = General::IFactory::GetInstance();
    int last = -1;
    for (const StoredClass& expected : StoredClasses) {
        SCOPED_TRACE(expected.Label);
        const int id = factory.GetTypeId(std::string(expected.Label));
        EXPECT_GT(id, last);
        last = id;
        const std::unique_ptr<General::IFactoryProduct> product(factory.Create(id));
        ASSERT_TRUE(product);
        EXPECT_EQ(product->GetPID(), id);

        const auto cloudPolicy = Details::GetCloudExtraDataPolicy(id);
        const auto meshPolicy = Details::GetMeshExtraDataPolicy(id);
        ASSERT_EQ(cloudPolicy != nullptr, expected.ValueSize > 0);
        ASSERT_EQ(meshPolicy != nullptr, expected.ValueSize == 0);
        if (cloudPolicy) {
            EXPECT_EQ(cloudPolicy->GetStaticType(), expected.Label);
            EXPECT_EQ(cloudPolicy->GetTypeSize(), expected.ValueSize);
            EXPECT_EQ(cloudPolicy->ShouldExtendExtraData(),
                      id == GetFactoryTypeId<CloudClassificationExtraData>() ||
                          id == GetFactoryTypeId<CloudMaxProbabilityExtraData>() ||
                          id == GetFactoryTypeId<CloudMultiReturnValuesExtraData>());
            continue;
        }
        EXPECT_EQ(meshPolicy->IsSerializable(), expected.StoredSize >= 0);
        auto& datum = static_cast<MeshExtraDataBase&>(*product);
        MemoryStream stream;
        EXPECT_EQ(meshPolicy->BinaryWrite(datum, stream), ISerializeBase::ExitCodeWrite::Success);
        EXPECT_EQ(int(stream.Bytes.size()), std::max(expected.StoredSize, 0));
        stream.Position = 0;
        EXPECT_EQ(meshPolicy->BinaryRead(datum, stream), ISerializeBase::ExitCodeRead::Success);
        EXPECT_EQ(stream.Position, stream.Bytes.size());
        if (expected.StoredSize > 0) {
            EXPECT_EQ(meshPolicy->BinaryRead(datum, stream), ISerializeBase::ExitCodeRead::PrematureEOF);
        }
    }
    const auto scanDir = Details::GetMeshExtraDataPolicy(GetFactoryTypeId<MeshScanDirExtraData>());
    EXPECT_TRUE(scanDir && !scanDir->IsSerializable());
}

TEST(ExtraDataRegistry, MakesManyDataAtOnce) {
    General::ProductTable table;
    ASSERT_TRUE(Details::CreateProductArray<IndexExtraData>(3, table));
    ASSERT_EQ(table.size(), 3u);
    EXPECT_TRUE(table[0] != table[1] && table[1] != table[2]);
    for (const General::IFactoryProduct* const product : table) {
        EXPECT_EQ(product->GetPID(), GetFactoryTypeId<IndexExtraData>());
        delete product;
    }
}

TEST(ExtraDataRegistry, FindsConversionsByTheTypeOfTheirValues) {
    const int color = GetFactoryTypeId<CloudColorExtraData>(), score = GetFactoryTypeId<CloudScoreExtraData>();
    EXPECT_EQ(Details::GetCloudExtraDataConversionPolicy(color, typeid(ColorValue)),
              Details::GetCloudExtraDataPolicy(color).get());
    EXPECT_NE(Details::GetCloudExtraDataConversionPolicy<float>(score), nullptr);
    EXPECT_NE(Details::GetCloudExtraDataConversionPolicy<double>(score), nullptr);
    EXPECT_EQ(Details::GetCloudExtraDataConversionPolicy<float>(color), nullptr);
    EXPECT_EQ(Details::GetCloudExtraDataConversionPolicy<float>(-1), nullptr);
    EXPECT_EQ(Details::GetCloudExtraDataPolicy(-1), nullptr);

    const int id = GetFactoryTypeId<MeshExtraDataColor>();  // has no conversions
    {
        const auto policy = Details::GetCloudExtraDataPolicy(score);
        const auto scope = Details::RegisterCloudExtraDataConversionPolicy(id, typeid(double), policy);
        EXPECT_TRUE(scope.IsRegistered());
        EXPECT_EQ(Details::GetCloudExtraDataConversionPolicy(id, typeid(double)), policy.get());
        EXPECT_EQ(Details::GetCloudExtraDataConversionPolicy(id, typeid(float)), nullptr);
    }
    EXPECT_EQ(Details::GetCloudExtraDataConversionPolicy(id, typeid(double)), nullptr);
}

class PrivateExtraData : public MeshExtraData<PrivateExtraData> {
public:
    static std::string GetStaticType() { return "PrivateExtraData"; }
};

TEST(ExtraDataRegistry, KeepsAClassWhileARunThatRegisteredItGoesOn) {
    const int id = GetFactoryTypeId<PrivateExtraData>();
    std::optional first = Details::RegisterMeshExtraDataType<PrivateExtraData>();
    std::optional second = Details::RegisterMeshExtraDataType<PrivateExtraData>();
    EXPECT_TRUE(first->IsRegistered());
    EXPECT_FALSE(second->IsRegistered());
    const auto policy = Details::GetMeshExtraDataPolicy(id);
    first.reset();
    EXPECT_EQ(Details::GetMeshExtraDataPolicy(id), policy);
    second.reset();
    EXPECT_EQ(Details::GetMeshExtraDataPolicy(id), nullptr);

    std::atomic<int> missing = 0;
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, 20'000, 100), [&](int) {
        const auto scope = Details::RegisterMeshExtraDataType<PrivateExtraData>();
        const auto found = Details::GetMeshExtraDataPolicy(id);
        const std::unique_ptr<MeshExtraDataBase> copy(found ? found->Copy(PrivateExtraData()) : nullptr);
        if (!copy) ++missing;
    });
    EXPECT_EQ(missing, 0);
    EXPECT_EQ(Details::GetMeshExtraDataPolicy(id), nullptr);
}

}  // namespace
}  // namespace kyl::Data::ExtraData
