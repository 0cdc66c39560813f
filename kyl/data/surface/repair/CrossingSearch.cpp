#include "kyl/data/surface/repair/CrossingSearch_internal.h"

#include <bit>
#include <cassert>
#include <iterator>
#include <numeric>
#include <utility>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Data::Surface::Details {

using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

// The corner where a sliver ends sharply, opposite its shortest edge; -1 for a triangle that is wider.
int FindTip(const Triangle& t) {
    constexpr double SliverRatio = 4.0;  // of the longest edge to the shortest one
    double squares[3];
    for (int k = 0; k < 3; ++k) squares[k] = (t.Corner(NextCorner(k)) - t.Corner(k)).SquareLength();
    const auto [shortest, longest] = std::minmax_element(squares, squares + 3);
    return *longest > SliverRatio * SliverRatio * *shortest ? PreviousCorner(int(shortest - squares)) : -1;
}

}  // namespace

CrossingSearch::Stretch::Stretch(const Triangle& t) {
    if (!Partition::Octree3D::TriangleTree::IsUsable(&t)) return;  // it crosses nothing
    Tip = Base = (t.Corner(0) + t.Corner(1) + t.Corner(2)) / 3.0;
    const int tip = FindTip(t);
    if (tip < 0) return;
    Tip = t.Corner(tip);
    Base = (t.Corner(NextCorner(tip)) + t.Corner(PreviousCorner(tip))) * 0.5;
}

void CrossingSearch::PlaceTable::Init(std::size_t mostTriangles) {
    m_Entries = MakeLarge<Entry>(std::bit_ceil(2 * mostTriangles + 1));
}

std::size_t CrossingSearch::PlaceTable::Home(const Triangle* t) const {
    return (std::bit_cast<std::uintptr_t>(t) * 0x9E3779B97F4A7C15u >> 32) & (m_Entries.size() - 1);
}

std::size_t CrossingSearch::PlaceTable::Find(const Triangle* t) const {
    std::size_t i = Home(t);
    while (m_Entries[i].Of && m_Entries[i].Of != t) i = (i + 1) & (m_Entries.size() - 1);
    return i;
}

// Those behind it that would stand nearer to their homes in its gap move up.
std::uint32_t CrossingSearch::PlaceTable::Take(const Triangle* t) {
    const std::size_t mask = m_Entries.size() - 1;
    std::size_t gap = Find(t);
    if (!m_Entries[gap].Of) return NoPlace;
    const std::uint32_t place = m_Entries[gap].Place;
    for (std::size_t i = (gap + 1) & mask; m_Entries[i].Of; i = (i + 1) & mask) {
        if (((i - Home(m_Entries[i].Of)) & mask) < ((i - gap) & mask)) continue;
        m_Entries[gap] = m_Entries[i];
        gap = i;
    }
    m_Entries[gap] = {};
    return place;
}

std::uint32_t CrossingSearch::PlaceTable::PlaceOf(const Triangle* t) const {
    const Entry& entry = m_Entries[Find(t)];
    return entry.Of ? entry.Place : NoPlace;
}

namespace {

std::vector<std::uint32_t> AllOf(const MeshCore& mesh) {
    std::vector<std::uint32_t> all(mesh.Triangles.size());
    std::iota(all.begin(), all.end(), 0u);
    return all;
}

}  // namespace

CrossingSearch::CrossingSearch(const MeshCore& mesh) : CrossingSearch(mesh, AllOf(mesh)) {}

CrossingSearch::CrossingSearch(const MeshCore& mesh, const std::vector<std::uint32_t>& triangles) {
    GBBox box;
    mesh.GetBoundingBox(box.GetLowerPt(), box.GetUpperPt(), /*force=*/1);
    m_Accuracy = Math::Utility::AccuracyWithin(box.GetMaxDimension(), box.GetCenter());
    std::vector<Item> items = MakeLarge<Item>(triangles.size());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(items), [&](std::size_t i) {
        const Triangle* const t = mesh.Triangles[triangles[i]];
        items[i] = {Stretch(*t), t};
    });
    m_Places = MakeLarge<const Triangle*>(items.size());
    m_Groups = MakeLarge<Group>(2 * std::bit_ceil((items.size() + Run::LeafSize - 1) / Run::LeafSize) - 1);
    Build(Root(), items);
    m_PlaceOf.Init(items.size());
    for (std::uint32_t i = 0; i < m_Places.size(); ++i) m_PlaceOf.Add(m_Places[i], i);
}

// The slivers of a fan all end in one place: they are parted by their other ends.
void CrossingSearch::Build(const Run& run, std::vector<Item>& items) {
    const auto first = items.begin() + run.First, last = items.begin() + run.End;
    if (run.IsLeaf()) {
        std::transform(first, last, m_Places.begin() + run.First, [](const Item& item) { return item.Of; });
        m_Groups[run.Place] = Measure(run);
        return;
    }
    const auto sizeOf = [&](GPointDouble Stretch::*end) {
        GBBox box;
        std::for_each(first, last, [&](const Item& item) { box.Update(item.Where.*end); });
        return box.GetDiagonal();
    };
    GPointDouble Stretch::*end = &Stretch::Tip;
    GVector3 size = sizeOf(end);
    if (size.MaxAbs() == 0.0) size = sizeOf(end = &Stretch::Base);
    const std::size_t axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
    std::nth_element(first, items.begin() + run.Half(1).First, last, [&](const Item& a, const Item& b) {
        const double first = (a.Where.*end)[axis], second = (b.Where.*end)[axis];
        return first < second || (first == second && a.Where.Base[axis] < b.Where.Base[axis]);
    });
    constexpr std::uint32_t WorthAThread = 8192;  // triangles
    const auto build = [&](int half) { Build(run.Half(half), items); };
    if (run.End - run.First < WorthAThread)
        build(0), build(1);
    else
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<int>(0, 2, 1), build);
    m_Groups[run.Place] = Measure(run);
}

bool CrossingSearch::Group::operator==(const Group& other) const {
    const auto areAlike = [](const GBBox& a, const GBBox& b) { return a.Contains(b) && b.Contains(a); };
    return Hub == other.Hub && areAlike(Ends[0], other.Ends[0]) && areAlike(Ends[1], other.Ends[1]);
}

CrossingSearch::Group CrossingSearch::GroupOf(const Triangle& t) {
    const int tip = FindTip(t);
    Group group;
    if (tip >= 0) group.Hub = t.Vertex[tip];
    for (int k = 0; k < 3; ++k) group.Ends[tip >= 0 && k != tip].Update(t.Corner(k));
    return group;
}

CrossingSearch::Group CrossingSearch::Join(const Group& a, const Group& b) {
    if (!a.Ends[0].IsValid()) return b;
    if (!b.Ends[0].IsValid()) return a;
    if (!a.HasSlivers() || !b.HasSlivers()) return {nullptr, {a.Ends[0] + a.Ends[1] + b.Ends[0] + b.Ends[1], {}}};
    if (a.Hub && a.Hub == b.Hub) return {a.Hub, {a.Ends[0], a.Ends[1] + b.Ends[1]}};
    const GPointDouble end = a.Ends[0].GetCenter();
    const auto squareTo = [&end](const GBBox& box) { return (box.GetCenter() - end).SquareLength(); };
    const int same = squareTo(b.Ends[1]) < squareTo(b.Ends[0]);
    return {nullptr, {a.Ends[0] + b.Ends[same], a.Ends[1] + b.Ends[1 - same]}};
}

CrossingSearch::Group CrossingSearch::Measure(const Run& run) const {
    if (!run.IsLeaf()) return Join(m_Groups[run.Half(0).Place], m_Groups[run.Half(1).Place]);
    Group group;
    for (std::uint32_t i = run.First; i < run.End; ++i)
        if (m_Places[i]) group = Join(group, GroupOf(*m_Places[i]));
    return group;
}

// Measures the groups around a place anew, from the leaf upwards until one stays as it was. Then false.
bool CrossingSearch::Update(const Run& run, std::uint32_t place) {
    if (!run.IsLeaf() && !Update(run.Half(place >= run.Half(1).First), place)) return false;
    const Group group = Measure(run);
    return !(group == std::exchange(m_Groups[run.Place], group));
}

void CrossingSearch::RemoveTriangle(const Triangle* t) {
    const std::uint32_t place = m_PlaceOf.Take(t);
    if (place == NoPlace) return;
    m_Places[place] = nullptr;
    AppendLarge(m_Free, FreePlace{Stretch(*t), place});
    Update(Root(), place);
}

// Into the place whose former triangle was most like it, of the last ones.
void CrossingSearch::InsertTriangle(const Triangle* t) {
    constexpr std::ptrdiff_t MostTried = 16;
    assert(!m_Free.empty());
    const Stretch where(*t);
    const auto chosen = std::ranges::min_element(
        m_Free.end() - std::min(MostTried, std::ssize(m_Free)), m_Free.end(), {}, [&where](const FreePlace& free) {
            return (free.Former.Tip - where.Tip).SquareLength() + (free.Former.Base - where.Base).SquareLength();
        });
    const std::uint32_t place = chosen->Place;
    m_Free.erase(chosen);
    m_Places[place] = t;
    m_PlaceOf.Add(t, place);
    Update(Root(), place);
}

void CrossingSearch::UpdateTriangle(const Triangle* t) {
    if (const std::uint32_t place = m_PlaceOf.PlaceOf(t); place != NoPlace) Update(Root(), place);
}

bool CrossingSearch::Accept(const std::vector<Triangle*>& changed) {
    if (HasFold(changed) || DoesAnyCross(changed)) return false;
    for (const Triangle* const t : changed) UpdateTriangle(t);
    return true;
}

bool HasFold(const std::vector<Triangle*>& triangles) {
    constexpr double FoldCosine = -0.999;  // between normals: 2.5 degrees are left between the triangles
    return std::ranges::any_of(triangles, [](const Triangle* t) {
        const GVector3 normal = t->GetNormal(1);
        return std::ranges::any_of(t->Neighbor,
                                   [&](const Triangle* n) { return n && Dot(normal, n->GetNormal(1)) < FoldCosine; });
    });
}

TrialEdit::TrialEdit(const std::vector<Triangle*>& triangles, MeshVertex* moving) : m_Moving(moving) {
    m_Parts.reserve(triangles.size());
    for (Triangle* const t : triangles) m_Parts.push_back({t, std::to_array(t->Vertex), std::to_array(t->Neighbor)});
    if (moving) m_Place = moving->Position;
}

void TrialEdit::Swap() {
    for (Part& part : m_Parts) {
        std::ranges::swap_ranges(part.Vertex, part.Of->Vertex);
        std::ranges::swap_ranges(part.Neighbor, part.Of->Neighbor);
    }
    if (m_Moving) std::swap(m_Place, m_Moving->Position);
}

}  // namespace kyl::Data::Surface::Details
