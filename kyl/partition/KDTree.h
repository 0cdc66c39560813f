// The nearest points of a cloud, or all within a radius. The tree is built once, on all cores, and keeps copies of the
// points: what it was built from may change or go.
//
//     const KDTree tree(cloud);
//     KNNResultSet found(16);
//     tree.KnnSearch(query, found, true);  // the 16 nearest points, the nearest first
//
// Any number of threads may search one tree, each with a result set of its own. Keep the set from one search to the
// next: it then allocates nothing.
//
// Coordinates are kept as floats relative to a centre amid the points, and squared distances are computed in float: two
// points whose distances from the query differ by less than a ten-millionth may change places.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Memory.h"

namespace kyl::Data::Cloud {
class GCloudSubset;
}  // namespace kyl::Data::Cloud

namespace kyl::Partition::Octree3D {

struct KNNResult {
    std::uint64_t Index = std::numeric_limits<std::uint64_t>::max();  // of the point in what the tree was built from
    double SquareDistance = std::numeric_limits<double>::max();
    Math::Algebra::GPointDouble Point;  // relative to the centre of the tree, unless world coordinates were asked for
};

// Takes the k nearest points, in order of distance. Of equally near ones, the first found comes first.
class KNNResultSet {
public:
    explicit KNNResultSet(unsigned k = 0) : m_Capacity(k) {}
    void Init(unsigned k) {
        m_Capacity = k;
        m_Results.clear();
    }

    unsigned GetCapacity() const { return m_Capacity; }
    const std::vector<KNNResult>& GetResults() const { return m_Results; }  // fewer than k when there are no more

private:
    friend class KDTree;

    unsigned m_Capacity;
    std::vector<KNNResult> m_Results;
    std::vector<double> m_Nearest;       // working memory of the search, see KDTree.cpp
    std::vector<std::uint64_t> m_Found;  // likewise
};

// Takes the points nearer than a radius, in the order in which they are found, up to a greatest number.
struct RadiusResultSet {
    explicit RadiusResultSet(double radius = 0.0, unsigned maximumCount = std::numeric_limits<unsigned>::max())
        : SquareRadius(radius * radius), MaximumCount(maximumCount) {}

    double SquareRadius;
    unsigned MaximumCount;
    std::vector<KNNResult> Results;
};

// Only counts the points nearer than a radius.
struct LightRadiusResultSet {
    explicit LightRadiusResultSet(double radius = 0.0) : SquareRadius(radius * radius) {}

    double SquareRadius;
    unsigned Count = 0;
};

class KDTree : public AllocatedObject {
public:
    using GPointDouble = Math::Algebra::GPointDouble;

    // Whether a point that is near enough may be taken. Its coordinates are relative to the centre of the tree.
    using Filter = std::function<bool(const KNNResult&)>;

    // Takes only the points whose normals are near a given one: so a search stays on one side of an edge or a wall.
    struct NormalFilter {
        std::span<const GVector3> Normals;  // of all points, by their indices
        GVector3 Normal;
        double LeastCosine = -1.0;
    };

    // What becomes of the points within a radius, for callers who need no list of them.
    class Visitor {
    public:
        virtual bool WantsMore() { return true; }  // asked before each group of some 50 points; false ends the search
        virtual void Visit(const KNNResult& point) = 0;

    protected:
        ~Visitor() = default;
    };

    KDTree() = default;  // without points
    // The index of a point is its place in the span, its point index in the cloud, its storage position in the subset,
    // or that of the vertex in the table of its mesh. A mesh without triangles gives an empty tree.
    explicit KDTree(std::span<const GPointDouble> points);
    explicit KDTree(const Data::Cloud::GCloud& cloud);
    explicit KDTree(const Data::Cloud::PointCloud& cloud);
    explicit KDTree(const Data::Cloud::GCloudSubset& subset);
    explicit KDTree(const Data::Surface::GPolyhedron& mesh);

    void Clear() { *this = KDTree(); }
    bool IsEmpty() const { return !m_Blocks; }
    const GPointDouble& GetCentre() const { return m_Centre; }
    // Of all points, near ones soon after each other. A search for each point of a cloud takes up to half the time in
    // this order: what it reads is still at hand from the one before.
    std::vector<std::uint64_t> IndicesByPlace() const;

    // All searches replace what the set held. With toWorld, the points found are in world coordinates. To leave out
    // some points, pass a filter: [&](const KNNResult& point) { return point.Index != own; }
    void KnnSearch(const GPointDouble& query, KNNResultSet& found, bool toWorld, const Filter& accept = {}) const;
    void RadiusSearch(const GPointDouble& query, RadiusResultSet& found, bool toWorld, const Filter& accept = {}) const;
    void RadiusSearch(const GPointDouble& query, LightRadiusResultSet& found) const;
    void RadiusSearch(const GPointDouble& query, double squareRadius, Visitor& visitor) const;
    // Normals may have any length. Where one of the two is null or no number, the point is taken.
    void FilteredKnnSearch(const GPointDouble& query, KNNResultSet& found, bool toWorld,
                           const NormalFilter& filter) const;
    // The dot product of the normals as they are stands for the cosine: a null one is perpendicular to all.
    void FilteredRadiusSearch(const GPointDouble& query, RadiusResultSet& found, bool toWorld,
                              const NormalFilter& filter) const;

private:
    // The layout is described in KDTree.cpp.
    struct Entry {
        float Position[3];
        std::uint64_t Index;
    };
    struct Box {
        float Low[3], High[3];
    };
    struct Node {
        float Ends[2];
        std::int32_t Halves[2];
    };
    struct Summary {
        Box Bounds;
        std::uint32_t Count;
        std::uint32_t FindableCount;  // without points whose coordinates are no numbers
    };
    struct alignas(64) Block {
        std::byte Bytes[64];
    };
    struct Leaf {
        std::size_t First, Last;  // of the entries
        Box Bounds;
        std::size_t Place = 0;
    };
    struct Part {
        std::vector<Node> Nodes;
        std::vector<Leaf> Leaves;
    };
    struct NearestRule;
    struct FilteredNearestRule;
    struct CountRule;
    template <class WantsMore, class Visit>
    struct WithinRule;
    class Builder;
    template <class Rule>
    class Descent;

    // Fill writes the entries from first up to, not including, last; it is called on several threads.
    using Fill = std::function<void(std::size_t first, std::size_t last, Entry* entries)>;
    void BuildTree(std::size_t count, const GPointDouble& low, const GPointDouble& high, const Fill& fill);
    static std::size_t BlockCount(std::size_t pointCount);
    void WriteLeaves(std::vector<Leaf>& leaves, const Entry* entries);
    void SummarizeNodes();
    const Summary& SummaryOf(std::int32_t half) const { return half < 0 ? HeaderOf(~half) : m_Summaries[half]; }
    const Summary& HeaderOf(std::int64_t leaf) const { return *reinterpret_cast<const Summary*>(m_Blocks[leaf].Bytes); }
    static const float* PointsOf(const Summary& header) { return reinterpret_cast<const float*>(&header + 1); }
    Entry MakeEntry(const GPointDouble& point, std::uint64_t index) const;
    template <class WantsMore, class Visit>
    void VisitWithin(const GPointDouble& query, double squareRadius, const WantsMore& wantsMore,
                     const Visit& visit) const;
    void ToWorld(std::vector<KNNResult>& results) const;
    KNNResult MakeResult(std::uint64_t leaf, std::uint64_t i, float squareDistance) const;

    GPointDouble m_Centre;
    Box m_Box{};
    std::vector<Node> m_Nodes;
    std::vector<Summary> m_Summaries;  // of the nodes
    std::unique_ptr<Block[]> m_Blocks;
};

}  // namespace kyl::Partition::Octree3D
