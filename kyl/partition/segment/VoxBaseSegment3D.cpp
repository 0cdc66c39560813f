// Segments are stored as SegmentTree_internal.h says.
#include "kyl/partition/segment/VoxBaseSegment3D.h"

#include <utility>

#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/PlainBox.h"
#include "kyl/partition/segment/SegmentTree_internal.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Segment {

using Octree3D::VoxOctree3D;
using Tree = SegmentTree<3, 10, VoxOctree3D, Segment3D>;

namespace {

// Leaves out invalid ends, which would spoil the box. The tree refuses segments that have one.
void Add(const Segment3D& s, PlainBox& box) {
    for (const GPointDouble& p : {s.P0, s.P1})
        if (p.IsValid()) box.Add(p);
}

}  // namespace

// The leaves hold addresses of elements of m_Plain, which move while the vector grows. So all
// copies are made before Regen inserts the first.
VoxBaseSegment3D::VoxBaseSegment3D(const std::vector<_Seg*>& segments) {
    PlainBox box;
    for (const _Seg* segment : segments) {
        m_Plain.push_back(*segment);
        Add(*segment, box);
    }
    Regen(box.Low, box.High);
}

VoxBaseSegment3D::VoxBaseSegment3D(const Multiline& line, short mode) {
    Init(DistinctPoints(std::span<const Multiline>(&line, 1)), mode);
}

void VoxBaseSegment3D::Init(const std::vector<Multiline>& lines, short mode, const Thermometer* onlyForStop) {
    Init(DistinctPoints(lines), mode, onlyForStop);
}

void VoxBaseSegment3D::Init(const std::vector<PolylinePoints>& lines, short mode, const Thermometer* onlyForStop) {
    Clear();
    PlainBox box;
    for (const PolylinePoints& line : lines) {
        KylSeg3D *first = nullptr, *last = nullptr;
        // Runs from the last point to the first, so each segment leads from a point to the one
        // before it. Three points give the segment from point 2 to 1 with Index 1, then the one
        // from 1 to 0 with Index 0, and Next leads from the former to the latter.
        for (std::size_t i = line.Points.size(); i-- > 1;) {
            const GPointDouble &p0 = line.Points[i], &p1 = line.Points[i - 1];
            if (mode == 0) {
                m_Plain.emplace_back(p0, p1).Index = std::uint32_t(i - 1);
                Add(m_Plain.back(), box);
                continue;
            }
            KylSeg3D* const segment = NewSegment(p0, p1);
            segment->Index = std::uint32_t(i - 1);
            segment->Polyline = line.Line;
            segment->Prev = last;
            (last ? last->Next : first) = segment;
            last = segment;
            Add(*segment, box);
        }
        if (first && line.IsClosed && lines.size() > 1) {
            last->Next = first;
            first->Prev = last;
        }
    }
    Regen(box.Low, box.High, onlyForStop);
}

void VoxBaseSegment3D::Regen(const GPointDouble& low, const GPointDouble& high, const Thermometer* onlyForStop) {
    delete std::exchange(Root, nullptr);
    const std::vector<KylSeg3D*> linked = GetLinkedSegments();
    if (linked.empty() && m_Plain.empty()) return;
    // The box only sets the size to start with, as Insert lets the root grow. Without a valid box
    // the root stays null until Insert makes one around the first segment whose ends are both
    // valid.
    if (GPointDouble::BoundingBox_IsValid(low, high)) {
        const Cell<3> cell = Tree::RootAround(low, high);
        Centre = cell.Centre;
        Side = cell.Quarter * 4;
        Root = new VoxOctree3D;
    }
    for (KylSeg3D* segment : linked) ThrowIfStopped(onlyForStop), Insert(segment);
    for (_Seg& segment : m_Plain) ThrowIfStopped(onlyForStop), Insert(&segment);
}

void VoxBaseSegment3D::Clear() {
    // The tree goes before the segments, as its leaves point to them.
    delete std::exchange(Root, nullptr);
    if (OwnsData)
        for (const _Seg& segment : m_Plain) Free(segment.Data);
    m_Plain.clear();
}

void VoxBaseSegment3D::Insert(_Seg* seg) {
    // Cells count in quarters of a side. Centre and Side are written back because the root may
    // have grown, and a later search or Remove must start from the same square.
    Cell<3> cell{Centre, Side / 4};
    Tree::InsertAndGrow(seg, cell, Root);
    Centre = cell.Centre;
    Side = cell.Quarter * 4;
}

// The segment leaves the tree first, while its ends still tell which leaves hold it; only then may
// "erase" overwrite it. On an empty grid nothing is erased either.
int VoxBaseSegment3D::Remove(_Seg* seg, short erase) {
    if (!Root) return 1;
    if (Tree::Remove(seg, {Centre, Side / 4}, Root)) Root = nullptr;
    if (!erase) return 0;

    if (KylSeg3D* const linked = dynamic_cast<KylSeg3D*>(seg); linked && m_Linked.GetIndex(linked) >= 0) {
        *linked = KylSeg3D();
        linked->IsErased = true;
        // Its place stays in m_Linked, so the other linked segments keep their addresses, and
        // NewSegment uses it again.
        m_Erased.push_back(linked);
    } else if (!m_Plain.empty() && seg >= &m_Plain.front() && seg <= &m_Plain.back()) {
        if (OwnsData) Free(seg->Data);
        // The last segment fills the gap. As the leaves know it by its address, it is taken out at
        // the old place and inserted at the new one: erasing element 1 of 5 moves element 4 to
        // place 1. Pointers to the old last element are stale afterwards.
        _Seg& last = m_Plain.back();
        if (seg != &last) {
            Remove(&last, 0);
            *seg = last;
            Insert(seg);
        }
        m_Plain.pop_back();
    }
    return 0;
}

void VoxBaseSegment3D::Insert(_Seg* seg, double quarter, const GPointDouble& centre, VoxOctree3D* node) {
    Tree::Insert(seg, {centre, quarter}, *node);
}

int VoxBaseSegment3D::Remove(const _Seg* seg, double quarter, const GPointDouble& centre, VoxOctree3D* node) {
    return Tree::Remove(seg, {centre, quarter}, node);
}

KylSeg3D* VoxBaseSegment3D::NewSegment(const GPointDouble& p0, const GPointDouble& p1) {
    if (m_Erased.empty()) return m_Linked.New(p0, p1);
    KylSeg3D* const segment = m_Erased.back();
    m_Erased.pop_back();
    *segment = KylSeg3D(p0, p1);
    return segment;
}

std::vector<KylSeg3D*> VoxBaseSegment3D::GetLinkedSegments() {
    std::vector<KylSeg3D*> segments;
    // Erased segments still stand in m_Linked, and without this check Regen would insert them
    // again.
    for (KylSeg3D& segment : m_Linked)
        if (!segment.IsErased) segments.push_back(&segment);
    return segments;
}

}  // namespace kyl::Partition::Segment
