// Every copied mesh datum looks its policy up, on all threads at once, while algorithms register their private classes.
// So look-ups neither lock nor count references, which would make the threads wait for one another: they walk a short
// list that only ever grows. Entries of withdrawn classes stay in it without a policy, and policies are never
// destroyed. Nor are the tables: static objects may still copy or drop extra data as the process ends.
#include "kyl/data/extradata/ExtraDataRegistry.h"

#include <atomic>
#include <mutex>
#include <vector>

#include "kyl/algo/experimental/ExperimentalRefineSteps.h"
#include "kyl/algo/extraction/tunnel/legacy/iS3_Normals.h"
#include "kyl/data/extradata/CloudExtraDataPolicies.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/extradata/MeshMeshIntersectionTriangleExtraData.h"
#include "kyl/data/extradata/NeighborTriangleIndex.h"
#include "kyl/data/extradata/ProjectionLocationExtraData.h"
#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/extradata/SurfProjPointExtraData.h"
#include "kyl/data/extradata/TriangleExtraLegacyID.h"
#include "kyl/data/extradata/TriangleLayeredIndices.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/foundation/AtLoad_internal.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/scanner/sensor/ScanningScore.h"

namespace kyl::Data::ExtraData::Details {
namespace {

// Policies by type id, or by type id and the type of the values that they convert to.
template <class Policy>
class PolicyTable {
public:
    ExtraDataRegisterScope Add(int id, const std::type_index& valueType, std::shared_ptr<Policy> policy) {
        const std::lock_guard lock(m_Mutex);
        Entry* entry = Find(id, valueType);
        if (!entry) {
            std::atomic<Entry*>& first = m_Lists[ListOf(id)];
            entry = new Entry{id, valueType, first.load(std::memory_order_relaxed)};
            first.store(entry, std::memory_order_release);
        }
        const bool isFirst = entry->Scopes == 0;
        if (isFirst) entry->Use(std::move(policy));
        ++entry->Scopes;
        return ExtraDataRegisterScope(isFirst, [this, entry] {
            const std::lock_guard relock(m_Mutex);
            if (--entry->Scopes == 0) entry->Current.store(nullptr, std::memory_order_release);
        });
    }

    Policy* Get(int id, const std::type_index& valueType) const {
        const Entry* const entry = Find(id, valueType);
        return entry ? entry->Current.load(std::memory_order_acquire) : nullptr;
    }

private:
    struct Entry {
        const int Id;
        const std::type_index ValueType;
        Entry* const Next;
        std::atomic<Policy*> Current = nullptr;  // null: none is registered now
        unsigned Scopes = 0;
        std::vector<std::shared_ptr<Policy>> Kept = {};  // all that it ever had

        void Use(std::shared_ptr<Policy> policy) {
            Current.store(policy.get(), std::memory_order_release);
            if (std::find(Kept.begin(), Kept.end(), policy) == Kept.end()) Kept.push_back(std::move(policy));
        }
    };

    static constexpr unsigned ListCount = 256;  // ids count up from 0
    static unsigned ListOf(int id) { return unsigned(id) % ListCount; }

    Entry* Find(int id, const std::type_index& valueType) const {
        Entry* entry = m_Lists[ListOf(id)].load(std::memory_order_acquire);
        while (entry && (entry->Id != id || entry->ValueType != valueType)) entry = entry->Next;
        return entry;
    }

    std::mutex m_Mutex;  // of all changes
    std::atomic<Entry*> m_Lists[ListCount] = {};
};

template <class Policy>
PolicyTable<Policy>& Policies() {
    static auto* const table = new PolicyTable<Policy>;
    return *table;
}
PolicyTable<ICloudExtraDataPolicy>& Conversions() {
    static auto* const table = new PolicyTable<ICloudExtraDataPolicy>;
    return *table;
}

// A pointer that counts no references, as policies live for ever.
template <class Policy>
std::shared_ptr<Policy> Find(int id) {
    return {std::shared_ptr<void>(), Policies<Policy>().Get(id, typeid(void))};
}

// ---- The library's own classes ----

using Scopes = std::vector<ExtraDataRegisterScope>;

template <class... T>
void AddMeshTypes(Scopes& scopes) {
    (scopes.push_back(RegisterMeshExtraDataType<T>()), ...);
}

template <class T>
void AddCloudType(Scopes& scopes) {
    using V = typename T::Value;
    const int id = RegisterProduct<T>();
    const auto policy = std::make_shared<CloudExtraDataPolicy<T, V>>();
    scopes.push_back(RegisterCloudExtraDataConversionPolicy(id, typeid(V), policy));
    scopes.push_back(AddCloudExtraDataPolicy(id, policy));
}
template <class... T>
void AddCloudTypes(Scopes& scopes) {
    (AddCloudType<T>(scopes), ...);
}

template <class T, class V, class Policy = CloudExtraDataPolicy<T, V>>
void AddConversion(Scopes& scopes) {
    const int id = General::GetFactoryTypeId<T>();
    scopes.push_back(RegisterCloudExtraDataConversionPolicy(id, typeid(V), std::make_shared<Policy>()));
}

// Files list the data of meshes in the order of the classes here, so it must not change. Of two classes with one label,
// the first one gets what files hold under it: CloudScanDirExtraData comes before MeshScanDirExtraData.
KYL_AT_LOAD(StoredTypes)
const Scopes ExtraDataRegistrations = [] {
    Scopes scopes;
    AddCloudTypes<CloudP3DVQualityExtraData, CloudLocalStructureExtraData, CloudScanDirExtraData, CloudColorExtraData,
                  CloudInspectionExtraData, CloudIntensityExtraData, CloudIntensityTempExtraData,
                  CloudIntensityNewExtraData, CloudImprovementStatsExtraData, CloudProjDirExtraData,
                  CloudProjPointExtraData, CloudClassificationExtraData, CloudClassificationInstanceExtraData,
                  CloudNormalExtraData, CloudNameExtraData, CloudScoreExtraData, CloudTimestampExtraData,
                  CloudGridPositionIndexExtraData, CloudSplitColorExtraData, CloudSegmentationExtraData,
                  CloudScanIDExtraData, CloudDensityExtraData, CloudMaxProbabilityExtraData,
                  CloudMultiReturnValuesExtraData, CloudSamplingDistExtraData>(scopes);
    using Refine = Algo::Experimental::Polish::ExperimentalRefineWithCloud_internal;
    AddMeshTypes<TriangleUVCoords, MeshClassificationExtraData, Scanner::ScanningScoreVertexExtraData,
                 TriangleExtraLegacyID, TriangleLayeredIndices, Algo::Deformation::ReduceTriangleED,
                 Algo::Deformation::ReduceVertexED, Refine::ExpRefineTriInfo, Refine::ExpRefineVrtxInfo,
                 MeshExtraDataColor, IndexExtraData, MeshScanDirExtraData, LineVertexTrajectoryExtraData,
                 MeshCloudDensityExtraData, MeshClassificationProbabilityExtraData, MeshCloudRMSEExtraData,
                 CurvatureSelectionExtraData, DefectExtraData, MeshMorphoOpResultExtraData, MeshHealingInfoExtraData,
                 MeshTriangleCoherency, MeshTriangleMaxSqEdgeLength, ProjectionLocationExtraData>(scopes);
    AddCloudTypes<CloudHspcNodeIndexExtraData>(scopes);
    AddMeshTypes<VertexSizingForAdaptiveRemeshing, SharpEdgeDataForRemeshing, Algo::TunnelExtractor_V1::iS3_Normals,
                 SurfProjPointExtraData, NeighborTriangleIndex<int>, NeighborTriangleIndex<unsigned>>(scopes);
    AddMeshTypes<Algo::Intersection::Details::MeshMeshIntersectionTriangleExtraData>(scopes);

    AddConversion<CloudClassificationExtraData, ToIndex>(scopes);
    AddConversion<CloudClassificationInstanceExtraData, ToIndex>(scopes);
    AddConversion<CloudSegmentationExtraData, ToIndex>(scopes);
    AddConversion<CloudMultiReturnValuesExtraData, ToIndex, CloudMultiReturnValuesExtraDataConversionPolicy>(scopes);
    AddConversion<CloudNormalExtraData, ToColor, CloudNormalExtraDataConversionPolicy>(scopes);
    AddConversion<CloudScoreExtraData, float>(scopes);
    AddConversion<CloudTimestampExtraData, float>(scopes);
    AddConversion<CloudDensityExtraData, float>(scopes);
    AddConversion<CloudMaxProbabilityExtraData, double>(scopes);
    AddConversion<CloudImprovementStatsExtraData, double>(scopes);
    AddConversion<CloudIntensityNewExtraData, double>(scopes);
    AddConversion<CloudP3DVQualityExtraData, double, P3DVQualityExtraDataConversionPolicy>(scopes);
    AddConversion<CloudLocalStructureExtraData, double, CloudLocalStructureExtraDataConversionPolicy>(scopes);
    return scopes;
}();

}  // namespace

bool CreateProducts(General::ProductAllocator::CreateFunction create, unsigned count, General::ProductTable& table) {
    table.Resize(count);
    for (General::IFactoryProduct*& product : table) product = create();
    return table.size() == count;
}

ExtraDataRegisterScope AddMeshExtraDataPolicy(int id, std::shared_ptr<IMeshExtraDataPolicy> policy) {
    return Policies<IMeshExtraDataPolicy>().Add(id, typeid(void), std::move(policy));
}
ExtraDataRegisterScope AddCloudExtraDataPolicy(int id, std::shared_ptr<ICloudExtraDataPolicy> policy) {
    return Policies<ICloudExtraDataPolicy>().Add(id, typeid(void), std::move(policy));
}
ExtraDataRegisterScope RegisterCloudExtraDataConversionPolicy(int id, const std::type_index& valueType,
                                                              std::shared_ptr<ICloudExtraDataPolicy> policy) {
    return Conversions().Add(id, valueType, std::move(policy));
}

std::shared_ptr<IMeshExtraDataPolicy> GetMeshExtraDataPolicy(int id) { return Find<IMeshExtraDataPolicy>(id); }
std::shared_ptr<ICloudExtraDataPolicy> GetCloudExtraDataPolicy(int id) { return Find<ICloudExtraDataPolicy>(id); }
const ICloudExtraDataPolicy* GetCloudExtraDataConversionPolicy(int id, const std::type_index& valueType) {
    return Conversions().Get(id, valueType);
}

}  // namespace kyl::Data::ExtraData::Details
