#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/algo/reconstruction/hole/BorderWalk_internal.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Algo::Reconstruction::Details {

using Data::Primitive::TriangleFanCursor;

namespace {

// Seen from outside, its triangles lie counterclockwise from the edge out of the vertex to the edge into it.
struct Fan {
    FreeEdge Out, In;
    GVector3 Normal;                  // as long as twice its area
    double Begin = 0.0, Width = 0.0;  // as angles around the vertex
};

std::optional<Fan> FanFrom(const FreeEdge& out) {
    Fan fan;
    fan.Out = out;
    TriangleFanCursor at(out.Of, out.Start());
    do {
        fan.Normal += at.GetTriangle()->GetNormal(0);
        at.Backward();
    } while (at.IsInside() && at.GetTriangle() != out.Of);
    if (at.GetState() != TriangleFanCursor::State::Border) return {};
    fan.In = {at.GetTriangle(), at.GetCorner()};
    return fan;
}

// Whether the fans lie side by side in one surface, and not on each other; then they are sorted around the vertex.
bool SortAround(std::vector<Fan>& fans) {
    GVector3 axis;
    for (const Fan& fan : fans) axis += fan.Normal;
    if (!std::ranges::all_of(fans, [&](const Fan& fan) { return Dot(fan.Normal, axis) > 0.0; })) return false;
    Matrix3x3 frame;
    frame.InitLandmarkZ(axis);
    constexpr double Turn = 2.0 * std::numbers::pi;
    const auto angleOf = [&](const GPointDouble& from, const GPointDouble& to) {
        const GVector3 seen = frame * (to - from);
        return std::atan2(seen.y, seen.x);
    };
    for (Fan& fan : fans) {
        const GPointDouble& centre = fan.Out.Start()->Position;
        fan.Begin = angleOf(centre, fan.Out.End()->Position);
        fan.Width = angleOf(centre, fan.In.Start()->Position) - fan.Begin;
        if (fan.Width < 0.0) fan.Width += Turn;
    }
    std::ranges::sort(fans, {}, &Fan::Begin);
    for (std::size_t i = 0; i < fans.size(); ++i) {
        const double next = i + 1 < fans.size() ? fans[i + 1].Begin : fans[0].Begin + Turn;
        if (fans[i].Begin + fans[i].Width > next) return false;
    }
    return true;
}

}  // namespace

std::uint64_t WaysAcrossGaps::KeyOf(const FreeEdge& edge) {
    return 3 * std::uint64_t(edge.Of->TableIndex) + std::uint64_t(edge.Edge);
}

WaysAcrossGaps::WaysAcrossGaps(std::vector<FreeEdge> all) {
    const auto vertexOf = [](const FreeEdge& edge) { return edge.Start()->TableIndex; };
    std::ranges::stable_sort(all, {}, vertexOf);
    for (std::size_t first = 0, end = 0; first < all.size(); first = end) {
        while (end < all.size() && all[end].Start() == all[first].Start()) ++end;
        if (end - first > 1) LinkFans(&all[first], &all[first] + (end - first));
    }
}

void WaysAcrossGaps::LinkFans(const FreeEdge* first, const FreeEdge* last) {
    std::vector<Fan> fans;
    for (; first != last; ++first) {
        const std::optional<Fan> fan = FanFrom(*first);
        if (!fan) return;
        fans.push_back(*fan);
    }
    if (!SortAround(fans)) return;
    for (std::size_t i = 0; i < fans.size(); ++i) m_Next[KeyOf(fans[i].In)] = fans[(i + 1) % fans.size()].Out;
}

std::optional<FreeEdge> WaysAcrossGaps::Next(const FreeEdge& edge) const {
    const auto across = m_Next.find(KeyOf(edge));
    return across != m_Next.end() ? across->second : NextInFan(edge);
}

}  // namespace kyl::Algo::Reconstruction::Details
