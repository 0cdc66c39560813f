// The small classes of mesh extra data. Larger ones have a header of their own.
//
// The comment in front of a class says where it hangs. Those that list what is Stored go into files with their mesh.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/extradata/StoredMeshExtraData.h"
#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Data::ExtraData {

// ---- A single number ----

template <class V>
struct MeshScalarExtraData {
    V Scalar{};
};

// Triangle.
class MeshCloudDensityExtraData : public StoredMeshExtraData<MeshCloudDensityExtraData>,
                                  public MeshScalarExtraData<double> {
public:
    static std::string GetStaticType() { return "__KylMeshCloudDensityExtraData"; }
    static constexpr std::tuple Stored{&MeshCloudDensityExtraData::Scalar};
};

// Triangle.
class MeshCloudRMSEExtraData : public StoredMeshExtraData<MeshCloudRMSEExtraData>, public MeshScalarExtraData<double> {
public:
    static std::string GetStaticType() { return "__KylMeshCloudRMSEExtraData"; }
    static constexpr std::tuple Stored{&MeshCloudRMSEExtraData::Scalar};
};

// Triangle.
class MeshTriangleCoherency : public StoredMeshExtraData<MeshTriangleCoherency>, public MeshScalarExtraData<double> {
public:
    static std::string GetStaticType() { return "__MeshTriangleCoherencyExtraData"; }
    static constexpr std::tuple Stored{&MeshTriangleCoherency::Scalar};
};

// Vertex: the edge length that an adaptive remeshing wants there.
class VertexSizingForAdaptiveRemeshing : public StoredMeshExtraData<VertexSizingForAdaptiveRemeshing>,
                                         public MeshScalarExtraData<double> {
public:
    static std::string GetStaticType() { return "VertexSizingForAdaptiveRemeshing"; }
    static constexpr std::tuple Stored{&VertexSizingForAdaptiveRemeshing::Scalar};
    static constexpr std::tuple Mixed = Stored;
};

// Triangle: the squared length of its longest edge.
class MeshTriangleMaxSqEdgeLength : public MeshExtraData<MeshTriangleMaxSqEdgeLength>,
                                    public MeshScalarExtraData<double> {
public:
    static std::string GetStaticType() { return "__MeshTriangleMaxSqEdgeLengthExtraData"; }
    std::uint8_t Edge = 3;  // which edge that is; 3: none yet
};

// Vertex or triangle: an index, for one algorithm.
class IndexExtraData : public MeshExtraData<IndexExtraData> {
public:
    static std::string GetStaticType() { return "IndexExtraData"; }
    std::uint32_t Index = 0;
};

// Vertex or triangle.
class MeshExtraDataColor : public StoredMeshExtraData<MeshExtraDataColor> {
public:
    static std::string GetStaticType() { return "__KylMeshExtraDataColor"; }
    std::uint32_t Color = 0;
    static constexpr std::tuple Stored{&MeshExtraDataColor::Color};
};

// ---- Classes and marks ----

// Triangle. The Content is the class.
class MeshClassificationExtraData : public StoredMeshExtraData<MeshClassificationExtraData>,
                                    public ClassificationExtraData {
public:
    static std::string GetStaticType() { return "Kyl_MeshClassification_Label"; }
    static constexpr std::tuple Stored{&MeshClassificationExtraData::Content};
};

struct ClassificationProbabilityExtraData {
    struct Entry {
        std::uint8_t Class = 0;
        float Probability = 0.0f;
    };
    std::vector<Entry> Entries;
};

// Vertex or triangle.
class MeshClassificationProbabilityExtraData : public MeshExtraData<MeshClassificationProbabilityExtraData>,
                                               public ClassificationProbabilityExtraData {
public:
    static std::string GetStaticType() { return "Kyl_MeshClassificationProbability_Label"; }
    ISerializeBase::ExitCodeWrite BinaryWrite(IO::ReadWrite& stream) const;
    ISerializeBase::ExitCodeRead BinaryRead(IO::ReadWrite& stream);  // on failure it has the entries before the damage
};

// Triangle: 1 on the curved part of a mesh, else 0.
class CurvatureSelectionExtraData : public StoredMeshExtraData<CurvatureSelectionExtraData> {
public:
    static std::string GetStaticType() { return "CurvatureSelectionExtraData"; }
    std::uint8_t IsCurved = 0;
    static constexpr std::tuple Stored{&CurvatureSelectionExtraData::IsCurved};
};

// Triangle: the labels that morphological operations leave.
class MeshMorphoOpResultExtraData : public MeshExtraData<MeshMorphoOpResultExtraData> {
public:
    static std::string GetStaticType() { return "MeshMorphoOpResultExtraData"; }
    std::vector<std::uint32_t> Labels;
};

// ---- Records of algorithms ----

// How the surface around a vertex lies to the polynomial fitted to it.
struct DefectInfo {
    double InverseMeanResidual = 0.0;
    double Height = 0.0;  // of the fitted surface over the vertex, along its normal

    friend DefectInfo operator*(const DefectInfo& a, double share) {
        return {a.InverseMeanResidual * share, a.Height * share};
    }
    friend DefectInfo operator+(const DefectInfo& a, const DefectInfo& b) {
        return {a.InverseMeanResidual + b.InverseMeanResidual, a.Height + b.Height};
    }
};

// Vertex.
class DefectExtraData : public StoredMeshExtraData<DefectExtraData> {
public:
    static std::string GetStaticType() { return "Algo_Analysis_DefectDetection_DefectExtraData"; }
    DefectInfo Info;
    static constexpr std::tuple Stored{&DefectExtraData::Info};
    static constexpr std::tuple Mixed = Stored;
};

// Triangle: what the healing of meshes found.
class MeshHealingInfoExtraData : public StoredMeshExtraData<MeshHealingInfoExtraData> {
public:
    static constexpr std::uint32_t None = 0xFFFFFFFF;

    static std::string GetStaticType() { return "__KylMeshHealingInfoExtraData"; }
    std::uint8_t IsManifold = 1;
    std::uint8_t OrientationFixed = 0;  // isn't stored
    std::uint32_t ChunkId = None;
    std::uint32_t MergedChunkId = None;
    std::uint32_t PartId = None;
    static constexpr std::tuple Stored{&MeshHealingInfoExtraData::IsManifold, &MeshHealingInfoExtraData::ChunkId,
                                       &MeshHealingInfoExtraData::MergedChunkId, &MeshHealingInfoExtraData::PartId};
};

// Vertex: the neighbours to which it has a sharp edge. Copies point to the same vertices, also in another mesh.
class SharpEdgeDataForRemeshing : public MeshExtraData<SharpEdgeDataForRemeshing> {
public:
    static std::string GetStaticType() { return "SharpEdgeDataForRemeshing"; }
    std::set<Primitive::MeshVertex*> Neighbors;
};

// ---- Directions ----

// Vertex: see MeshVertex::ScanningDirectionGet and its kin. Its label is that of the cloud class.
class MeshScanDirExtraData : public MeshExtraData<MeshScanDirExtraData>, public ScanDirExtraData {
public:
    MeshScanDirExtraData() = default;
    explicit MeshScanDirExtraData(const GVector3& direction) : ScanDirExtraData{direction} {}
};

using TrajectoryExtraData = ExtraDataValue<Math::Algebra::Matrix3x3, "Kyl_Trajectory_Label">;

// Vertex of a polyline: the frame of the scanner there.
class LineVertexTrajectoryExtraData : public StoredMeshExtraData<LineVertexTrajectoryExtraData>,
                                      public TrajectoryExtraData {
public:
    static constexpr std::tuple Stored{&LineVertexTrajectoryExtraData::Content};
};

}  // namespace kyl::Data::ExtraData
