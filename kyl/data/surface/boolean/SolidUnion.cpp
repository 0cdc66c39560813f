#include "kyl/data/surface/boolean/SolidUnion_internal.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <iterator>
#include <limits>
#include <utility>

#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/OuterSurface_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface::Details {

using Meshes = std::vector<std::unique_ptr<GPolyhedron>>;

namespace {

// Vertices that no triangle uses may lie anywhere.
struct Extent {
    GBBox Box;
    double FloatRounding = 0.0;  // of coordinates that come from a file with floats

    explicit Extent(const GPolyhedron& mesh) {
        std::vector<std::uint8_t> isUsed(mesh.Vertices.size());
        for (const Triangle* const t : mesh.Triangles)
            for (const MeshVertex* const v : t->Vertex) isUsed[v->TableIndex] = true;
        // Half the last digit of the largest coordinate that fills a float to that digit, as numbers in double
        // precision hardly ever do. A solid that was cut also has other vertices; but a few like that may be chance.
        constexpr std::size_t LeastPart = 50;
        std::size_t count = 0;
        double largest = 0.0;
        for (const MeshVertex* const v : mesh.Vertices) {
            if (!isUsed[v->TableIndex]) continue;
            Box.Update(v->Position);
            for (const double c : {v->Position.x, v->Position.y, v->Position.z}) {
                const float rounded = float(c);
                if (double(rounded) != c || std::bit_cast<std::uint32_t>(rounded) % 2 == 0) continue;
                ++count;
                largest = std::max(largest, std::abs(c));
            }
        }
        if (LeastPart * count >= mesh.Vertices.size() && largest > 0.0)
            FloatRounding = 0.5 * std::ldexp(std::numeric_limits<float>::epsilon(), std::ilogb(largest));
    }
};

// By how much two faces may part that should coincide.
double MostNoiseOf(const GPolyhedron& a, const GPolyhedron& b) {
    constexpr double UsualNoise = 2e-7, MostNoise = 1e-4;  // of the size: with more, parts lose their shape
    constexpr double MostRoundings = 3.5;                  // of floats, as each face may be off along all axes
    const Extent ofA(a), ofB(b);
    const double size = std::max(GVector3(ofA.Box.GetDiagonal()).MaxAbs(), GVector3(ofB.Box.GetDiagonal()).MaxAbs()),
                 ofFloats = MostRoundings * std::max(ofA.FloatRounding, ofB.FloatRounding);
    return std::max(ofFloats <= MostNoise * size ? ofFloats : 0.0, UsualNoise * size);
}

bool FacesInwards(Collection::Span<Triangle* const> triangles) {
    const GPointDouble origin = triangles[0]->Corner(0);
    double volume = 0.0;
    for (const Triangle* const t : triangles)
        volume += Dot(t->Corner(0) - origin, Cross(t->Corner(1) - origin, t->Corner(2) - origin));
    return volume < 0.0;
}

// The parts of a mesh in new ones, as few as it takes for the boxes in each to lie apart, and all to face alike.
// None where one would do.
Meshes PartTouching(const GPolyhedron& mesh, double noise) {
    const std::vector<std::vector<Triangle*>> parts = PiecesOf(mesh.Triangles);
    std::vector<std::uint32_t> order;
    std::vector<GBBox> boxes(parts.size());
    for (std::uint32_t i = 0; i < parts.size(); ++i) {
        order.push_back(i);
        for (const Triangle* const t : parts[i])
            for (const int k : {0, 1, 2}) boxes[i].Update(t->Corner(k));
    }
    const BoxTree tree(order, [&](std::uint32_t i) { return Widened(boxes[i], noise); });
    struct Group {
        bool IsInverted;
        Collection::TableSimpleOf<const Triangle> Triangles;
    };
    std::vector<Group> groups;
    std::vector<std::size_t> groupOf(parts.size(), parts.size());
    for (const std::uint32_t i : order) {
        const bool isInverted = FacesInwards(parts[i]);
        std::vector<bool> isTaken(groups.size() + 1);
        for (std::size_t g = 0; g < groups.size(); ++g) isTaken[g] = groups[g].IsInverted != isInverted;
        tree.ForEachMeeting(boxes[i], [&](std::uint32_t other) {
            if (groupOf[other] < isTaken.size()) isTaken[groupOf[other]] = true;
        });
        groupOf[i] = std::size_t(std::ranges::find(isTaken, false) - isTaken.begin());
        if (groupOf[i] == groups.size()) groups.push_back({isInverted, {}});
        for (const Triangle* const t : parts[i]) groups[groupOf[i]].Triangles.Add(t);
    }
    Meshes meshes;
    if (groups.size() == 1) return meshes;
    for (const Group& group : groups) {
        meshes.push_back(mesh.GetSubPolyUncompacted(group.Triangles, /*withAttributes=*/true));
        meshes.back()->CompactTables();
    }
    return meshes;
}

}  // namespace

Meshes UniteSolids(const GPolyhedron& a, const GPolyhedron& b, bool onlyOfA, Thermometer* progress) {
    const double noise = MostNoiseOf(a, b);
    const bool isBInverted = FacesInwards(b.Triangles);
    const auto unite = [&](const GPolyhedron& partOfA, Thermometer* gauge) {
        return OuterSurfaceOf({partOfA, b, FacesInwards(partOfA.Triangles), isBInverted, onlyOfA}, noise, gauge);
    };
    // What is left of A's surface depends on B alone. So parts of A that overlap or touch needn't know of each other.
    const Meshes parts = onlyOfA ? PartTouching(a, noise) : Meshes();
    if (parts.empty()) {
        OuterSurface united = unite(a, progress);
        return united.DoMeet && !united.HasCrossings ? std::move(united.Meshes) : Meshes();
    }
    Meshes all;
    bool doMeet = false;
    for (const auto& part : parts) {
        Thermometer share(1.0 / double(parts.size()), progress);
        OuterSurface cut = unite(*part, &share);
        if (!cut.IsDone || cut.HasCrossings) return {};
        doMeet |= cut.DoMeet;
        std::ranges::move(cut.Meshes, std::back_inserter(all));
    }
    if (!doMeet) return {};
    std::ranges::stable_sort(all, std::greater(), [](const auto& piece) { return piece->Triangles.size(); });
    return all;
}

}  // namespace kyl::Data::Surface::Details
