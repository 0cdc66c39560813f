// The engine of the four algorithms for the borders of a cloud: it prepares the cloud, tells whether a point is on a
// border, and marches along borders. Most callers want one of those algorithms, such as ExtractCloudBorderAutomatic.
//
// - Places and lengths are in working units, unless something else is said.
// - Points go by their indices in the cloud. The number of points, NoPoint(), stands for none.
// - "permute" and "filter" are EnablePermutations and UseNormalFilter of CloudBorderOptions.
// - With a controller, an operation gives up when the time is out, and answers with what it has.
// - Const operations may run on several threads at once. The cloud must outlive the extractor, and not change.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "kyl/algo/extraction/border/CloudBorderOptions.h"
#include "kyl/algo/extraction/border/CylindricCoords.h"
#include "kyl/algo/extraction/border/VoxelsOnBorder.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Extraction::Details {

class BorderInCloudExtractor {
public:
    using Index = std::uint64_t;
    using IndexSet = std::unordered_set<Index>;
    using Path = std::list<Index>;  // the points of a polyline under way, one for each vertex
    using Border = std::shared_ptr<Multiline>;
    using KNNResult = Partition::Octree3D::KNNResult;
    using RadiusResultSet = Partition::Octree3D::RadiusResultSet;
    // Shows a mark: its place in input units, 0xRRGGBB, a size and a text.
    using DrawCallback = std::function<void(GPointDouble, unsigned colour, double size, std::string text)>;

    // The usual arguments of the border test.
    static constexpr unsigned LeastNeighbors = 150;
    static constexpr double VoidAngle = 30.0;  // degrees without a neighbour
    static constexpr double DefaultRadius = -1.0;

    struct MarchStatistics {
        int NbOther = 0, NbRepairs = 0, NbChangeAxis = 0, NbJumps = 0;
    };

    struct TimeOutControler {
        using Clock = std::chrono::steady_clock;

        const Clock::time_point* StartClock;
        const double* TimeOutInMinutes;  // 0 or less: none
        mutable int NbChangeAxis = 0, NbJumps = 0, NbRepairs = 0, NbOther = 0;

        TimeOutControler(const Clock::time_point* start, const double* minutes)
            : StartClock(start), TimeOutInMinutes(minutes) {}
        bool HasTimedOut() const;
    };
    using Controller = const TimeOutControler*;  // may be null

    struct CylindricNeighborhood {
        CylindricCoordsSet Neighbors;
        CylindricCoordsSet ReverseNeighbors;  // those that face the other way; without the filter they are in both
        Axis LocalAxis;
        // Of the neighbours that face as the axis does or, if there are none, of the others.
        GVector3 MeanOffset;
        double MaxRadius = 0.0, MinRadius = 0.0, MinAngle = 0.0, MaxAngle = 0.0, MaxAbsHeight = 0.0, MeanSpacing = 0.0;
        double PointsPerNeighbor = 1.0;  // more where there are so many that only some were taken, evenly spread
    };

    enum EMultiLayerType : unsigned {
        eSingleLayer = 0,
        eMultiLayers = 1,
        eMultiLayersOpposite = 2,
        eNoisyLayers = 4,  // added to one of the three: within a layer, some face the other way
        eTimedOut = 256,
    };

    // ---- Preparation and units (BorderInCloudExtractor.cpp)
    // For the switches see CloudBorderOptions; the first one isn't used here. The voxels are added to.
    BorderInCloudExtractor(const GCloud& cloud, const VoxelsOnBorder& voxels, bool useOptimization,
                           bool enablePermutations, bool useNormalFilter, bool forceNormalComputations,
                           bool workInMeanDistanceUnit, bool storeNormals, Thermometer* progress);
    BorderInCloudExtractor(const GCloud& cloud, bool useOptimization, bool enablePermutations, bool useNormalFilter,
                           bool forceNormalComputations, bool workInMeanDistanceUnit, bool storeNormals,
                           Thermometer* progress);
    // Takes the switches only: the hole threshold is 10 mean distances.
    BorderInCloudExtractor(const GCloud& cloud, const CloudBorderOptions& options, Thermometer* progress = nullptr);
    virtual ~BorderInCloudExtractor();
    // Makes the tests of neighbourhoods from this radius on faster, if some of them hold thousands of points. It is
    // done for the usual ones.
    void ThinOutFor(double radius);
    void SetHoleThreshold(double threshold);  // in working units; also does that for neighbourhoods as large
    BorderInCloudExtractor(const BorderInCloudExtractor&) = delete;
    BorderInCloudExtractor& operator=(const BorderInCloudExtractor&) = delete;

    GPointDouble GetPointInWorkingScale(const GPointDouble& point) const { return m_ToWorkingScale * point; }
    GPointDouble GetPointFromWorkingScale(const GPointDouble& point) const { return m_FromWorkingScale * point; }
    CylindricCoords GetPointFromWorkingScale(const CylindricCoords& coords) const;
    double GetDistanceInWorkingScale(double distance) const;
    double GetDistanceFromWorkingScale(double distance) const;

    Index NoPoint() const { return m_PointCount; }
    double GetMeanDistance() const { return m_MeanDistance; }
    const VoxelsOnBorder& GetVoxelsOnBorder() const { return m_VoxelsOnBorder; }
    double GetMinimumRadiusToSeekABorder(double factor) const;  // that part of the cloud's diagonal, strays aside
    void ResetBorders() { m_Borders.clear(); }

    // ---- Points and normals (BorderInCloudExtractor.cpp)
    GPointDouble GetPoint(Index index) const;
    GVector3 GetNormalAt(Index index) const;  // null when there is none
    GVector3 GetNormalAt(const GPointSimple& point) const;
    std::unique_ptr<RadiusResultSet> GetNeighborhood(const GPointDouble& point, double radius) const;
    std::uint64_t GetNumberNeighbors(const GPointDouble& point, double radius, Controller timeOut = nullptr) const;
    // Within 0.3 mean distances. Without one, the place is drawn as a "bad point".
    Index GetNearestPointIndex(const GPointDouble& point, const DrawCallback* draw = nullptr) const;

    // For each point a segment along its normal, in input units, or null.
    void GetAllNormals(std::vector<std::unique_ptr<Multiline>>& normals, Thermometer* progress) const;
    // Whether there are points whose normals disagree with a neighbour's. They are added to the cloud, which may be
    // null, and the normals are read anew. With a direction of length 1, all points get that normal, and are reported.
    bool RepairNormals(GCloud* reported, Thermometer* progress);
    bool RepairNormals(const GVector3& direction, GCloud* reported);

    // ---- Neighbourhoods (BorderNeighborhood.cpp)
    // False when there is no neighbour. What isn't given: a radius of 5 mean distances, the nearest point's normal.
    // The axis is corrected where many neighbours face the other way, or where they spread more along it than around.
    bool GenerateCylindricNeighborhood(const GPointDouble& point, CylindricNeighborhood& out, bool permute, bool filter,
                                       Controller timeOut) const;
    bool GenerateCylindricNeighborhood(const GPointDouble& point, double radius, CylindricNeighborhood& out,
                                       bool permute, bool filter, Controller timeOut) const;
    bool GenerateCylindricNeighborhood(const GPointDouble& point, const RadiusResultSet& found,
                                       CylindricNeighborhood& out, bool permute, bool filter, Controller timeOut) const;
    bool GenerateCylindricNeighborhood(const GPointDouble& point, const Axis& axis, const RadiusResultSet& found,
                                       CylindricNeighborhood& out, bool permute, bool filter, Controller timeOut) const;
    bool GenerateCylindricNeighborhood(const GPointDouble& point, const GVector3& normal, double radius,
                                       CylindricNeighborhood& out, bool permute, bool filter, Controller timeOut) const;
    bool GenerateCylindricNeighborhood(const GPointDouble& point, const GVector3& normal, const RadiusResultSet& found,
                                       CylindricNeighborhood& out, bool permute, bool filter, Controller timeOut) const;
    bool GenerateCylindricNeighborhood(Index index, CylindricNeighborhood& out, bool permute, bool filter,
                                       Controller timeOut) const;
    bool GenerateCylindricNeighborhood(Index index, double radius, CylindricNeighborhood& out, bool permute,
                                       bool filter, Controller timeOut) const;
    bool GenerateCylindricNeighborhood(Index index, const RadiusResultSet& found, CylindricNeighborhood& out,
                                       bool permute, bool filter, Controller timeOut) const;
    // A simpler form: no neighbour is in both sets, ReverseNeighbors is added to, and the axis is only permuted.
    bool GenerateCylindricNeighborhood(const GPointDouble& point, const GVector3& normal,
                                       std::span<const KNNResult> found, CylindricNeighborhood& out, bool permute,
                                       bool filter, Controller timeOut) const;

    // Puts the Neighbors into another frame, see Axis::Initialize. Does nothing without "permute".
    void ChangeAxis(bool permute, bool filter, CylindricNeighborhood& around, const GVector3& vector, bool isDirection,
                    Controller timeOut) const;
    void ChangeAxis(bool permute, bool filter, CylindricNeighborhood& around, const GVector3& a, const GVector3& b,
                    Controller timeOut) const;
    // The same with both sets, if that gives more Neighbors. MeanOffset is null then.
    void ChangeMeanAxis(CylindricNeighborhood& around, const GVector3& vector, bool isDirection,
                        Controller timeOut) const;
    // Tries U and V for the axis, until the neighbours spread more around it than along it.
    void CorrectCylindricCoordsByPermutation(CylindricNeighborhood& around, bool permute, bool filter,
                                             Controller timeOut) const;
    // Layers lie half a mean distance apart or more. "flattened" gets the neighbours at the mean height of the layers.
    EMultiLayerType IsInMultiLayers(const CylindricNeighborhood& around, std::uint8_t& layerCount,
                                    CylindricNeighborhood* flattened = nullptr, Controller timeOut = nullptr) const;

    // ---- The border test (BorderPointTest.cpp). Angles are in degrees, but for IsSectorVoid.
    // The radius, by default 4 mean distances, grows until it holds enough neighbours or passes the hole threshold. A
    // point without neighbours is on a border. checkVoxel: one outside the border voxels is not.
    bool IsOnBorder(const GPointDouble& point, bool permute, bool filter, CylindricNeighborhood* out = nullptr,
                    bool checkVoxel = false, unsigned leastNeighbors = LeastNeighbors, double voidAngle = VoidAngle,
                    bool countAll = false, double radius = DefaultRadius, Controller timeOut = nullptr) const;
    bool IsOnBorder(Index index, bool permute, bool filter, CylindricNeighborhood* out = nullptr,
                    bool checkVoxel = false, unsigned leastNeighbors = LeastNeighbors, double voidAngle = VoidAngle,
                    int* voidSectors = nullptr, bool countAll = false, double radius = DefaultRadius,
                    Controller timeOut = nullptr) const;
    // The void sectors; at most 1 without countAll.
    int ComputeNumberOfExtremities(const CylindricNeighborhood& around, bool permute, bool filter, double voidAngle,
                                   bool countAll, Controller timeOut) const;
    bool IsNeighborhoodOnBorder(const CylindricNeighborhood& around, bool permute, bool filter, double voidAngle,
                                bool countAll, Controller timeOut) const {
        return ComputeNumberOfExtremities(around, permute, filter, voidAngle, countAll, timeOut) != 0;
    }
    // Of the gap between two neighbours. The ratio is that of the points around its middle to the neighbours.
    bool IsSectorVoid(bool permute, bool filter, const Axis& axis, double startAngle, double endAngle,
                      double startRadius, double endRadius, double startHeight, double endHeight,
                      std::uint64_t neighborCount, double voidAngle, double spacing, double* ratio,
                      Controller timeOut) const;

    // ---- Seeds (BorderSeeds.cpp). Points in "tested" are passed by, and those tested now are added; it may be null.
    // The nearest border point, or any, within 10 mean distances and within maxDistance, if that is positive.
    Index GetNearestPointIndexAtBorder(const GPointDouble& point, double maxDistance, bool stopAtFirst,
                                       IndexSet* tested) const;
    // Five tries, each a mean distance wider, for any border point, or else for the nearest point of all. grow: tries
    // that meet no point don't count, up to 50 hole thresholds.
    Index GetNearestPointIndexAtBorder(const GPointDouble& point, IndexSet* tested, bool grow, bool onBorder,
                                       double maxDistance) const;
    // The next border point from "start" on that isn't used; those found to be none are added to the used ones.
    Index GetFirstSeed(Index start, IndexSet* used, Controller timeOut, Thermometer* progress = nullptr);
    // Moves "current" and its neighbourhood on to a border point among the neighbours ahead, or to borderStart if that
    // is one of them. False when there is none: then both stay.
    bool FindBorderSeed(Index& current, const GVector3& direction, Index borderStart, CylindricNeighborhood& around,
                        const IndexSet& visited, bool farthest, Controller timeOut) const;
    // A border point in the voxel, within 2 mean distances of a face. The point given lies in the voxel, or near it.
    bool GetSeedInVoxel(const GPointDouble& point, VoxelsOnBorder::Key voxel, Index& seed) const;
    // Appends the points that are as near to the faces of that point's voxel, each with the voxels that it faces.
    void GetInterestingPointsOnBorderInVoxel(Index index, std::vector<Index>& points,
                                             std::vector<std::vector<VoxelsOnBorder::Key>>& facedVoxels, IndexSet& seen,
                                             Controller timeOut) const;

    // ---- Steps of the march (BorderSteps.cpp). Those that take a path shorten it together with its polyline.
    // The neighbour at the end of a void sector. Of several: the one most nearly in the direction, or the one that most
    // neighbours follow. The count of those sectors may be null.
    Index MarchSphere(const CylindricNeighborhood& around, const GVector3& direction, bool permute, bool filter,
                      int* extremities, double voidAngle, Controller timeOut) const;
    Index MarchSphere(const CylindricNeighborhood& around, bool permute, bool filter, int* extremities,
                      double voidAngle, Controller timeOut) const;
    // Goes back to "start", and on among the neighbours that face the other way.
    Index MarchInRevertBranchSince(bool permute, bool filter, Index start, Index seed, Multiline* line, Path& path,
                                   Controller timeOut) const;
    // Goes back to the alternative, or without one to the loop point, and on by a way not yet taken. The alternative
    // becomes the point where the polyline ends.
    Index MarchInOtherBranchFrom(bool permute, bool filter, Index loopPoint, Index seed, Index& alternative,
                                 Multiline* line, Path& path, const IndexSet& visited, double voidAngle,
                                 Controller timeOut) const;
    // Lets the polyline end at that point; "removed" is the one that followed it. False: it wasn't there, all is gone.
    bool RemoveSubBranchFrom(Index branchPoint, Multiline* line, Path& path, Index& removed) const;
    // From 10 visited points on: adds the neighbours to those seen, and tells whether and how far off the seed is one.
    bool CollectAlreadySeenSeedsAndTestStopMarching(const CylindricNeighborhood& around, Index seed, IndexSet& seen,
                                                    const IndexSet& visited, double& distance) const;
    // Goes back to the last vertex that is on a border, and returns where to go on.
    Index RemoveBadPoints(Index current, Multiline* line, Path& path, const IndexSet& visited, Index borderStart,
                          Controller timeOut);
    // The first border point straight ahead of a polyline that isn't empty. Counts a jump.
    Index SeekPathToNextPointOnBorderAfterNoisyMultiLayer(const Multiline* line, const IndexSet& visited,
                                                          Controller timeOut);
    void CorrectBorderLine(const Border& border, Controller) const;  // cuts off loops

    // ---- The march (BorderMarch.cpp)
    // Follows the border from a point of the cloud or, without a seed, one border after the other until together they
    // are twice as long as the cloud's diagonal. Appends those of more than three points to the list, in input units,
    // and returns the longest, or null. "corrected" gets the points where the march was set right, "failed" those where
    // it couldn't go on. For null, list and sets are the extractor's own; with others, marches may run side by side.
    // A seed a little inside the edge moves out to it.
    // maxLength is that of one border, in input units; 0 or less: none. Without "repair", any trouble ends a border.
    Border FollowBorder(const GPointDouble* seed, bool correctBorders, const DrawCallback* draw,
                        double timeOutInMinutes, Thermometer* progress, std::vector<Border>* borders,
                        IndexSet* corrected, IndexSet* failed, IndexSet* unused, double maxLength, bool repair);
    // Marks a step (a negative count of extremities) or a fork (2 or more).
    void DebugDrawPointCallBack(const DrawCallback* draw, Index index, const GPointDouble& point,
                                const CylindricNeighborhood& around, bool corrected, bool accepted,
                                int extremityCount) const;

    // ---- Borders near known ones (BorderNearReference.cpp). References and results are in input units.
    // The reference is stretched from its box onto that of the cloud, and seeds are sought near its vertices. The first
    // border of more than an eighth of its length is taken; "flagged", which may be null, gets the points of trouble.
    Border ExtractNearestBorder(const Multiline& reference, const GPointDouble& boxCorner1,
                                const GPointDouble& boxCorner2, double timeOutInMinutes, Thermometer* progress,
                                IndexSet* flagged, const DrawCallback* draw, double searchRadius);
    Border ExtractNearestBorder(const Multiline& reference, const GPolyhedron& mesh, double timeOutInMinutes,
                                Thermometer* progress, IndexSet* flagged, const DrawCallback* draw,
                                double searchRadius);
    // One border, or null, for each reference. Returns whether there is any.
    bool ExtractNearestBorders(const std::vector<const Multiline*>& references, const GPolyhedron& mesh,
                               std::vector<Border>& borders, bool correctBorders, std::vector<IndexSet>* flagged,
                               double timeOutInMinutes, Thermometer* progress);
    bool ExtractNearestBorders(const std::vector<Multiline>& references, const GPolyhedron& mesh,
                               std::vector<Border>& borders, bool correctBorders, std::vector<IndexSet>* flagged,
                               double timeOutInMinutes, Thermometer* progress);
    // Of a circle as long as the shortest border of the mesh, in its units; huge when it has none.
    double ComputeMinimalHoleRadiusInNominalMesh(const GPolyhedron& mesh) const;

    // ---- Sorting points (BorderSegmentation.cpp)
    // Both take about 93,750 points for each minute of the budget, evenly by index; all of them for 0. Points that are
    // no numbers are left out. The clouds should be empty: they are brought to input units as a whole.
    // Any cloud may be null. The last two get the points in opposite or noisy layers.
    void SegmentCloudPerAmbiguity(GCloud* interior, GCloud* border, GCloud* multiLayer, GCloud* ambiguous,
                                  GCloud* ambiguousBorder, double budgetInMinutes, Thermometer* progress) const;
    // For clouds with float values: the neighbours per unit of their radius, and how far their normals agree, up to 1.
    // Does nothing without the first cloud.
    void SegmentCloudPerLocalDensity(GCloud* density, GCloud* agreement, double budgetInMinutes,
                                     Thermometer* progress) const;

    double m_HoleThreshold = 0.0;  // negative: 10 times the spacing around each point, and radii don't grow
    // What FollowBorder fills when it is given nothing else.
    std::vector<Border> m_Borders;
    IndexSet m_SeenSeeds, m_FailedSeeds;
    MarchStatistics m_MarchStatistics;

protected:
    void InitializeWorkingCloud(const GCloud& cloud, bool workInMeanDistanceUnit, Thermometer* progress);
    void InitializeNormals(Thermometer* progress);

private:
    class March;
    class Normals;

    // The cloud with one point in each cell of a grid, for large neighbourhoods.
    struct ThinnedCloud {
        double CellSize = 0.0;
        Partition::Octree3D::KDTree Tree;
        std::vector<Index> Indices;  // in the cloud
    };

    RadiusResultSet Search(const GPointDouble& point, double radius) const;
    // All points, or some of very many: then each stands for several.
    RadiusResultSet SearchEvenly(const GPointDouble& point, double radius, double& pointsPerResult) const;
    KNNResult FindNearest(const GPointDouble& point) const;  // at any distance

    std::unique_ptr<GCloud> m_ScaledCopy;
    GCloud* m_WorkingCloud = nullptr;  // that copy, or the caller's cloud
    Index m_PointCount = 0;
    Partition::Octree3D::KDTree m_KDTree;
    GBBox m_Box;                                // of the working cloud, without strays
    std::vector<ThinnedCloud> m_ThinnedClouds;  // from fine to coarse
    Matrix3x4 m_ToWorkingScale, m_FromWorkingScale;
    VoxelsOnBorder m_VoxelsOnBorder;
    std::unique_ptr<Normals> m_Normals;
    double m_MeanDistance = 1.0;
    double m_WorkingScale = 1.0;  // a working unit in input units; 0 counts as 1
    bool m_EnablePermutations, m_UseNormalFilter, m_ForceNormalComputations, m_StoreNormals;
    std::deque<Index> m_SeedQueue;  // border points that GetFirstSeed has found ahead of need
};

}  // namespace kyl::Algo::Extraction::Details
