// A closed polyline has its first point twice: at the start and at the end. Each edit at an end finds out anew whether
// the two are within the tolerance, and then sets both to their middle.
#include <algorithm>
#include <array>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/iS3_MultiLineHelper_internal.h"
#include "kyl/platform/PooledBlocks_internal.h"

namespace kyl::Data::Line {

using Math::Utility::s_AbsoluteAccuracy;
using Primitive::LineVertex;

namespace {

constexpr double RefuseNothing = -1.0;

// As GPointDouble::IsEqual, but without a call: sections have hundreds of thousands of points.
inline bool Match(const GPointDouble& a, const GPointDouble& b, double tolerance) {
    return (a - b).SquareLength() <=
           (tolerance == 0.0 ? Math::Utility::s_AbsoluteAccuracySquare : tolerance * tolerance);
}

// Closes a polyline whose ends meet.
inline bool CloseAt(GPointDouble& first, GPointDouble& last, double tolerance) {
    const bool meet = tolerance >= 0.0 ? Match(first, last, tolerance) : first == last && Match(first, last, 0.0);
    if (meet) first = last = (first + last) * 0.5;
    return meet;
}

void LeadInto(GPointDouble*& point, LineVertex& vertex) {
    Free(point);
    point = &vertex.Position;
}

}  // namespace

int GMultiLine::InsertVertex(End end, LineVertex* vertex, double tolerance) {
    if (!IsEmpty() && tolerance >= 0.0) {
        const GPointDouble& neighbour = GetPoint(end == End::First ? 0 : GetPointCount() - 1);
        if (vertex->Position.IsEqual(neighbour, tolerance)) return 0;
    }
    if (end == End::First)
        m_Vertices.AddFront(vertex);
    else
        m_Vertices.Add(vertex);
    UpdateClosure(tolerance);
    InvalidateCache();
    return 1;
}

int GMultiLine::InsertNew(End end, std::unique_ptr<LineVertex> vertex, double tolerance) {
    const int result = InsertVertex(end, vertex.get(), tolerance);
    if (result != 0) (void)vertex.release();
    return result;
}

int GMultiLine::InsertFirst(LineVertex* vertex, double tolerance) {
    return InsertVertex(End::First, vertex, tolerance);
}
int GMultiLine::InsertFirst(const LineVertex& vertex, double tolerance) {
    return InsertNew(End::First, std::make_unique<LineVertex>(vertex), tolerance);
}
int GMultiLine::InsertFirst(const GPointDouble& point, double tolerance) {
    return InsertNew(End::First, std::make_unique<LineVertex>(point), tolerance);
}
int GMultiLine::InsertFirst(GPointDouble*& point, double tolerance) {
    const int result = InsertFirst(*point, tolerance);
    if (result != 0) LeadInto(point, GetVertex(0));
    return result;
}

int GMultiLine::InsertLast(LineVertex* vertex, double tolerance) { return InsertVertex(End::Last, vertex, tolerance); }
int GMultiLine::InsertLast(const LineVertex& vertex, double tolerance) {
    return InsertNew(End::Last, std::make_unique<LineVertex>(vertex), tolerance);
}
int GMultiLine::InsertLast(const GPointDouble& point, double tolerance) {
    return InsertNew(End::Last, std::make_unique<LineVertex>(point), tolerance);
}
int GMultiLine::InsertLast(GPointDouble*& point, double tolerance) {
    const int result = InsertLast(*point, tolerance);
    if (result != 0) LeadInto(point, GetVertex(GetPointCount() - 1));
    return result;
}

void GMultiLine::InsertAllLast(const std::vector<GPointDouble>& points, double tolerance) {
    m_Vertices.Reserve(GetPointCount() + std::uint32_t(points.size()));
    std::array<void*, 256> memory;
    std::span<void*> unused;
    GPointDouble *first = IsEmpty() ? nullptr : &GetPoint(0), *last = first ? &GetPoint(GetPointCount() - 1) : nullptr;
    for (std::size_t i = 0; i < points.size(); ++i) {
        if (last && tolerance >= 0.0 && Match(points[i], *last, tolerance)) continue;
        if (unused.empty()) {
            unused = std::span(memory).first(std::min(memory.size(), points.size() - i));
            TakePooledBlocks(sizeof(LineVertex), unused);
        }
        auto* const vertex = new (unused.front()) LineVertex(points[i]);
        unused = unused.subspan(1);
        m_Vertices.Add(vertex);
        last = &vertex->Position;
        if (!first) first = last;
        m_IsClosed = GetPointCount() >= 3 && CloseAt(*first, *last, tolerance);
    }
    for (void* const block : unused) LineVertex::operator delete(block, sizeof(LineVertex));
    InvalidateCache();
}

int GMultiLine::InsertSegment(std::unique_ptr<LineVertex> a, std::unique_ptr<LineVertex> b, double tolerance) {
    if (IsEmpty()) {
        InsertNew(End::First, std::move(a), 0.0);
        return InsertNew(End::Last, std::move(b), tolerance) ? Added::A | Added::B : Added::A;
    }
    const GPointDouble first = GetPoint(0), last = GetPoint(GetPointCount() - 1);
    const auto matches = [tolerance](const std::unique_ptr<LineVertex>& v, const GPointDouble& p) {
        return v->Position.IsEqual(p, tolerance);
    };
    if (matches(a, last)) return InsertNew(End::Last, std::move(b), tolerance) ? Added::B : 0;
    if (matches(b, first)) return InsertNew(End::First, std::move(a), tolerance) ? Added::A : 0;
    if (matches(a, first)) return InsertNew(End::First, std::move(b), tolerance) ? Added::B : 0;
    if (matches(b, last)) return InsertNew(End::Last, std::move(a), tolerance) ? Added::A : 0;
    return Added::NoFit;
}

int GMultiLine::Insert(const LineVertex& a, const LineVertex& b, double tolerance) {
    return InsertSegment(std::make_unique<LineVertex>(a), std::make_unique<LineVertex>(b), tolerance);
}
int GMultiLine::Insert(const GPointDouble& a, const GPointDouble& b, double tolerance) {
    return InsertSegment(std::make_unique<LineVertex>(a), std::make_unique<LineVertex>(b), tolerance);
}
int GMultiLine::Insert(GPointDouble*& a, GPointDouble*& b, double tolerance) {
    auto vertexA = std::make_unique<LineVertex>(*a), vertexB = std::make_unique<LineVertex>(*b);
    LineVertex *const keptA = vertexA.get(), *const keptB = vertexB.get();
    const int result = InsertSegment(std::move(vertexA), std::move(vertexB), tolerance);
    if (result & 1) LeadInto(a, *keptA);
    if (result & 2) LeadInto(b, *keptB);
    return result;
}

int GMultiLine::InsertAt(const GPointDouble& point, unsigned index, double tolerance, unsigned* place) {
    if (IsEmpty()) return 1;

    unsigned where = index;
    int result = 0;
    if (index == 0) {
        result = 1 - InsertFirst(point, tolerance);
    } else if (index >= GetPointCount()) {
        result = 1 - InsertLast(point, tolerance);
        where = GetPointCount() - 1;
    } else if (tolerance >= 0.0 && point.IsEqual(GetPoint(index), tolerance)) {
        result = 1;
    } else if (tolerance >= 0.0 && point.IsEqual(GetPoint(index - 1), tolerance)) {
        result = 1;
        where = index - 1;
    } else {
        auto vertex = std::make_unique<LineVertex>(point);
        m_Vertices.InsertNulls(index, 1);
        m_Vertices[index] = vertex.release();
        InvalidateCache();
    }
    if (place) *place = where;
    return result;
}

GMultiLine& GMultiLine::operator+=(const GMultiLine& other) {
    const std::size_t count = other.GetPointCount();  // it may be this polyline
    for (std::size_t i = 0; i < count; ++i) InsertLast(other.GetPoint(i), 0.0);
    return *this;
}

void GMultiLine::UpdateClosure(double tolerance) {
    const std::uint32_t count = GetPointCount();
    m_IsClosed = count >= 3 && CloseAt(GetPoint(0), GetPoint(count - 1), tolerance);
}

void GMultiLine::RemoveFirst() {
    if (IsEmpty()) return;
    iS3_MultiLineHelper::DeleteVertex(m_Vertices.RemoveFirst());
    UpdateClosure(s_AbsoluteAccuracy);
    InvalidateCache();
}

void GMultiLine::RemoveLast() {
    if (IsEmpty()) return;
    iS3_MultiLineHelper::DeleteVertex(m_Vertices.RemoveLast());
    UpdateClosure(s_AbsoluteAccuracy);
    InvalidateCache();
}

short GMultiLine::RemovePoint(unsigned index) {
    if (index >= GetPointCount()) return 1;
    const bool isFirst = index == 0, isLast = index == GetPointCount() - 1;
    if (m_IsClosed && (isFirst || isLast)) {
        RemoveFirst();
        RemoveLast();
        Close();
    } else if (isFirst) {
        RemoveFirst();
    } else if (isLast) {
        RemoveLast();
    } else {
        GMultiLine others;
        others.m_Vertices.Reserve(GetPointCount() - 1);
        for (unsigned i = 0; i < GetPointCount(); ++i) {
            if (i != index) others.InsertLast(GetPoint(i), RefuseNothing);
        }
        Swap(others);
    }
    return 0;
}

void GMultiLine::Close() {
    if (m_IsClosed || GetPointCount() < 3) return;
    UpdateClosure(s_AbsoluteAccuracy);
    if (!m_IsClosed) InsertLast(GetVertex(0), double(Math::Utility::ZERO_FLT));
}

void GMultiLine::Reverse() {
    std::reverse(m_Vertices.begin(), m_Vertices.end());
    if (const GVector3* normal = m_Normal.Get()) m_Normal.Set(-*normal);
}

void GMultiLine::ChangeStart(unsigned index) {
    if (!m_IsClosed || index == 0 || index >= GetPointCount() - 1) return;
    iS3_MultiLineHelper::DeleteVertex(m_Vertices.RemoveLast());
    std::rotate(m_Vertices.begin(), m_Vertices.begin() + index, m_Vertices.end());
    // The new last vertex may lie within the accuracy of the first; the polyline must be closed all the same.
    InsertLast(GetVertex(0), RefuseNothing);
}

}  // namespace kyl::Data::Line
