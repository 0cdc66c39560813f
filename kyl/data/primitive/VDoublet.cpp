#include "kyl/data/primitive/VDoublet.h"
#include "kyl/data/primitive/JoinedVertices_internal.h"

#include <algorithm>
#include <functional>

namespace kyl::Data::Primitive {
namespace {

// Whether an edge joins the record's vertex with another one.
bool IsJoined(const VSommet& record, const MeshVertex* other) {
    constexpr int ByLinks = 1;
    return HasEdgeTo(*record.InnerTriangle, record.Vertex, other, ByLinks);
}

bool IsWalkable(const VSommet& record) { return record.Kind == 1; }

}  // namespace

std::strong_ordering operator<=>(const VSommet& a, const VSommet& b) {
    if (!a.InnerTriangle || !b.InnerTriangle) return (a.InnerTriangle != nullptr) <=> (b.InnerTriangle != nullptr);
    const auto byIndex = a.InnerTriangle->TableIndex <=> b.InnerTriangle->TableIndex;
    return byIndex != 0 ? byIndex : std::compare_three_way()(a.InnerTriangle, b.InnerTriangle);
}

int VSommet::Compar1(const VSommet* a, const VSommet* b) { return *a < *b ? -1 : *a > *b ? 1 : 0; }

int VDoublet::IsDuplicateEdge(const MeshVertex* a, const MeshVertex* b) const {
    if (Records.size() < 2) return 0;

    if (!IsWalkable(Records.front())) {
        const auto first = std::find_if(Records.begin() + 1, Records.end(), IsWalkable);
        if (first != Records.end() && IsJoined(*first, a)) return 1;
    }
    const VSommet& end = Records.back();
    const auto last = std::find_if(Records.rbegin() + 1, Records.rend(), IsWalkable);
    if (last == Records.rend()) return 0;
    if (!IsWalkable(end)) return IsJoined(*last, b);
    // Neighbours on the border are joined by the border itself.
    return last != Records.rbegin() + 1 && IsJoined(*last, end.Vertex);
}

}  // namespace kyl::Data::Primitive
