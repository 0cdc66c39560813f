// The octree of a cloud, on which most algorithms find their way among its points.
//
//     VoxBaseMulti octree;
//     octree.Init(cloud.GetLowerPoint(), cloud.GetUpperPoint(), 0.0, 64, 0, WorstPointType::FarFromSurface);
//     CreateOptimStruct::FillCloudOctree(octree, cloud, nullptr, nullptr);  // all points, on all cores
//
// Mostly one asks the cloud for it (GCloud::GetOctree). The octree borrows the points where they are stored, with their
// subsets: none may move or go while it is listed. Walk over it with VoxOcExplo3D and the nodes themselves, or with a
// VoxBaseMultiPointCursor.
//
// A growing octree doubles its root until it holds a new point. One that isn't takes it that all points lie inside.
//
// Threads may search an octree together. Whoever changes it, or calls a member that isn't constant, has it for itself.
//
// The definitions stand in:
//   VoxBaseMulti.cpp             sizes, insertion, removal, copies, the end of an octree
//   VoxBaseMultiMerge.cpp        two octrees become one
//   VoxBaseMultiExploration.cpp  points level by level, counts, neighbours
//   VoxBaseMultiNormals.cpp      normals of leaves
//   VoxBaseMultiScores.cpp       representative points and scores of leaves
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/PartialVoxBaseMulti.h"
#include "kyl/platform/Memory.h"

namespace kyl::Data::Cloud {
enum class ScanFeatureStorage;
}
namespace kyl::General {
class ThermProgress;
}  // namespace kyl::General

namespace kyl::Partition {
template <int Axes>
struct Cell;
}

namespace kyl::Partition::Octree3D {

class CoarseToFineWalk;
class CreateOptimStruct;
struct VoxOcExplo3D;

class VoxBaseMulti : public PartialVoxBaseMulti, public AllocatedObject {
public:
    using GVector3 = Math::Algebra::GVector3;

    enum class VoxelSide : int { Lower = -1, Same = 0, Upper = 1 };  // of a neighbour, along an axis

    VoxBaseMulti() = default;                 // empty and growing; see CreateRootPtVoxel
    VoxBaseMulti(const VoxBaseMulti& other);  // with nodes of its own, over the same points
    VoxBaseMulti& operator=(const VoxBaseMulti&) = delete;
    ~VoxBaseMulti();

    // ---- Sizes. Init empties the octree.
    // Not growing, and made for a box. A leaf side of 0 stands for half the absolute accuracy.
    void Init(const GPointDouble& min, const GPointDouble& max, double leafSide, std::uint16_t maxPointsPerLeaf,
              std::uint16_t minPointsForRepresentative, WorstPointType worstPointType);
    void Init(const VoxBaseMulti& other);           // as large as the other one
    void InitFirstVoxel();                          // the root becomes an empty leaf, if there is none
    void CreateRootPtVoxel(const GPointDouble& p);  // or an inner node around p, as small as can be: for growing

    VoxOctree3D* GetRoot() const { return m_Root; }  // null when empty
    bool isGrowing = true;

    // ---- Points
    // See PartialVoxBaseMulti::InsertNoResize. From a known node on, if start isn't null.
    GPointSimple* Insert(const PointInfo& point, int mode, GPointSimple*& representative, VoxOctree3D* start = nullptr,
                         GPointDouble centre = {}, double side = 0.0, std::uint16_t level = 0,
                         bool copyCoordinates = false, const GCloudSubset** replacedSubset = nullptr);
    // 0, or 1 when the octree doesn't list the point. Nodes that lose their last point are deleted, or with deferDelete
    // kept for DeleteRemovedVoxels: so a walk under way may go on.
    int Remove(const GPointSimple* point, const GCloudSubset& subset, bool deferDelete);
    void RemoveFirstVoxel(bool deferDelete);  // empties the octree; without deferDelete the caller has taken the root
    void DeleteRemovedVoxels();
    std::vector<VoxOctree3D*>* GetVoxelToDelete() { return &m_VoxelsToDelete; }
    // Takes over all points of an octree with the same root cube, in parallel; each leaf lists its own ones first.
    // Whole subtrees change hands where only one of the two has points. "stop", which may be null, ends the work when
    // another thread sets it: by Exception::E_StopParallelLoop, and with the points spread over both octrees.
    void Merge(VoxBaseMulti& source, const short* stop, General::Thermometer* thermometer);
    void UpdateSubsets(const std::map<const GCloudSubset*, const GCloudSubset*>& map);  // for a copied cloud

    // The deepest node in whose cell a point lies. Null without a root, and outside that of a growing octree.
    VoxOctree3D* WhichVoxel(const GPointDouble& p) const;  // in world coordinates
    // See PartialVoxBaseMulti::WhichVoxel. A null start stands for the root. Outside a growing octree, "octant" is the
    // child that the root must become for the octree to grow towards the point.
    VoxOctree3D* WhichVoxel(VoxOctree3D* start, const GPointSimple* p, GPointDouble& centre, double& side,
                            std::uint16_t& level, std::uint8_t& octant, std::vector<VoxOctree3D*>* path,
                            const Matrix3x4& matrix) const;

    bool HasSameStructure(const VoxBaseMulti& other) const;
    struct Fault {
        enum : int {
            None = 0,
            Misplaced = 1,  // a point isn't where it would be looked for
            EmptyLeaf = 2,
            ChildlessNode = 3,
            FarFromLeaf = 4,  // a point
        };
    };
    // Checks a subtree, or with null the whole.
    int BadIntegrity(const VoxOctree3D* node) const;

    // ---- Points from coarse to fine. The octree remembers how far it got.
    // The representatives of the nodes of each level, and then with allPoints the first point of each leaf, the second,
    // and so on. No point marks the end; the next call starts anew. The outputs, which may be null, get normal and
    // leaf.
    PointInfo GetNextPoint(int allPoints, GVector3* normalOut, const VoxOctree3D** voxelOut);
    PointInfo GetNextAllPoint(const VoxOctree3D** voxelOut);  // up to the end of the present round over the leaves
    void RestartLevelExploration() const { m_Exploration.reset(); }  // needed after changes
    bool IsAtLevelExplorationStart() const { return !m_Exploration; }
    bool ResetVisitedFlags();  // clears the marks of all leaves

    // ---- Counts. Arrays have an element for each level, from 0 to the depth.
    std::uint32_t Count() const;  // of points
    std::uint32_t Count(bool parallel, std::uint32_t& internalNodes, std::uint32_t& leaves,
                        std::uint16_t& deepestLeaf) const;
    std::uint32_t GetNumberOfFullVoxel(std::uint16_t level) const;  // leaves down to that level
    void GetNumberOfFullVoxelRecursive(VoxOctree3D* node, std::uint16_t level, std::uint32_t* leavesPerDepth) const;
    // Adds the leaves below a node that hold more than minPoints. A null node: all of them, after clearing the arrays.
    void ComputeDistribution(const VoxOctree3D* node, std::uint16_t level, std::uint32_t* pointsPerDepth,
                             std::uint32_t* leavesPerDepth, std::uint32_t minPoints) const;
    double GetAvgDistPoint() const;  // between neighbours, about; 0 without points

    // The node beside the last one of a path that starts at the root. Null when there is none.
    static VoxOctree3D* FindNeighbour(std::vector<VoxOctree3D*>& path, VoxelSide sideX, VoxelSide sideY,
                                      VoxelSide sideZ, std::uint16_t& level);

    // ---- Normals of leaves: of the plane through the points that stand for the leaves around.
    struct NormalMode {
        enum : short {
            Representative = 0,  // of the leaf itself, only the point that stands for it
            WholeLeaf = 1,
            Strict = 2,  // added to either, for NormalGet: a normal of the other mode is computed anew
        };
    };
    struct NormalFlag {  // added up
        enum : unsigned {
            TowardsScanner = 1,
            MayShrink = 2,          // the search, to smaller leaves around
            MistrustOneStripe = 4,  // a normal whose points come from a single stripe
            All = 7,
        };
    };
    struct NormalResult {
        enum : short { Reliable = 0, None = 1, Unreliable = 2 };
    };
    void NormalCompute(std::uint8_t mode);  // of all leaves, in parallel
    void NormalComputeRec(VoxOctree3D& node, const GPointDouble& centre, double side, std::uint8_t mode);
    // 0, or 1 when there is none. The leaf keeps its normal, and the leaves around get representatives if they lack
    // them: when all have one nearest to the centre of their cells, threads may compute the normals of different leaves
    // together. planePoint gets a point of the plane.
    short NormalCompute(const VoxOctree3D& leaf, const GPointDouble& centre, const double& side, std::uint8_t mode,
                        GPointDouble& planePoint, unsigned flags) const;
    // Computes it only when needed. Gives a NormalResult.
    short NormalGet(const VoxOctree3D& leaf, GPointDouble& centre, double side, short mode, GVector3& normal) const;
    struct Orientation {
        enum : short { Kept = 0, Turned = 1, NoNormal = 2 };
    };
    // Turns a leaf's normal to that of its oriented neighbours, and the other neighbours' to it: those are appended to
    // the list. minCos gets the least cosine between its normal and theirs; 2 without neighbours.
    short CheckOrient(const VoxOcExplo3D& leaf, std::vector<VoxOcExplo3D>& unoriented, double& minCos);
    // Turns the normals below a node to the same side from neighbour to neighbour. Leaves oriented before keep theirs.
    void NormalOrientRec(VoxOctree3D& node, const GPointDouble& centre, double side);
    static void NormalOrientRec(Data::Cloud::ScanFeatureStorage storage, VoxOctree3D& node, const GPointDouble& centre,
                                double side);  // by where the points were scanned from

    // ---- Representative points and scores
    // The point that stands for a node. The outputs, which may be null, get the normal and the leaf.
    PointInfo GetRepresentativPoint(const VoxOctree3D* node, GVector3* normalOut, const VoxOctree3D** voxelOut) const;
    // Joins leaves until they are about as large as the target, drops those that are larger, and gives each a
    // representative: the point nearest to the centre of its cell, or to the centroid of its points. With a target of 0
    // no leaf is too large. "stop" may be null.
    void ComputeRepresentativePoints(int useCentroid, double targetSide, short* stop);
    // Scores of leaves by density, for filters. They return the greatest one. A null node stands for the root.
    float ComputeFilteringScore(VoxOctree3D* node, const GPointDouble& centre, double side, std::uint16_t level) const;
    float ComputeNoiseReductionScore(VoxOctree3D* node, const GPointDouble& centre, double side, std::uint16_t level,
                                     General::ThermProgress& progress);

private:
    friend class CreateOptimStruct;
    struct Strays;

    bool IsOutside(const GPointDouble& world) const;  // of the root, if that can grow
    std::uint8_t GrowthOctant(const GPointDouble& world) const;
    void GrowRoot(std::uint8_t octant);
    void TakeStrays(VoxOctree3D*& node, const Cell<3>& cell, int faces, Strays& strays);
    void ForgetCounts();
    void DeleteRoot();
    void Empty();

    VoxOctree3D* m_Root = nullptr;
    mutable std::shared_ptr<CoarseToFineWalk> m_Exploration;  // null at the start
    std::vector<VoxOctree3D*> m_VoxelsToDelete;
    // Constant members may fill these caches while others read them.
    mutable std::atomic<bool> m_CountsAreValid{true};     // those in the nodes
    mutable std::atomic<double> m_AverageDistance{-1.0};  // -1: not known
};

}  // namespace kyl::Partition::Octree3D
