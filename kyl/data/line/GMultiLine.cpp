#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Line {

using Primitive::LineVertex;

namespace {

std::unique_ptr<GVector3> CopyOf(const std::unique_ptr<GVector3>& vector) {
    return vector ? std::make_unique<GVector3>(*vector) : nullptr;
}

}  // namespace

GMultiLine::GMultiLine(const std::vector<GPointDouble>& points, double tolerance) : GMultiLine() {
    InsertAllLast(points, tolerance);
}

GMultiLine::GMultiLine(std::initializer_list<GPointDouble> points) : GMultiLine() {
    for (const GPointDouble& p : points) InsertLast(p, 0.0);
}

GMultiLine::GMultiLine(std::initializer_list<LineVertex> vertices) : GMultiLine() {
    for (const LineVertex& v : vertices) InsertLast(v, 0.0);
}

GMultiLine::GMultiLine(const GMultiLine& source) : GComp(source), AllocatedObject(), MultiLineValues(source) {
    m_Vertices.Reserve(source.GetPointCount());
    for (const LineVertex* v : source.GetVertices()) {
        auto copy = std::make_unique<LineVertex>(*v);
        if (m_Type != 0) copy->Vector = CopyOf(v->Vector);
        m_Vertices.Add(copy.release());
    }
}

GMultiLine::GMultiLine(GMultiLine&& source) noexcept : GMultiLine() { Swap(source); }

GMultiLine& GMultiLine::operator=(const GMultiLine& source) {
    if (this == &source) return *this;
    if (GetPointCount() != source.GetPointCount()) {
        GMultiLine copy(source);
        Clear();
        Swap(copy);
        return *this;
    }
    // In place, so that pointers to the vertices stay good.
    for (std::size_t i = 0; i < GetPointCount(); ++i) {
        LineVertex& to = GetVertex(i);
        const LineVertex& from = source.GetVertex(i);
        to.Position = from.Position;
        to.Colour = from.Colour;
        to.Attrib = from.Attrib;
        to.ExtraData = from.ExtraData;
        to.Vector = CopyOf(from.Vector);
    }
    MultiLineValues::operator=(source);
    return *this;
}

GMultiLine& GMultiLine::operator=(GMultiLine&& source) noexcept {
    Swap(source);
    return *this;
}

GComp* GMultiLine::GetCopy() const { return new (std::nothrow) GMultiLine(*this); }

void GMultiLine::Swap(GMultiLine& other) noexcept {
    m_Vertices.Swap(other.m_Vertices);
    std::swap<MultiLineValues>(*this, other);
}

void GMultiLine::Swap(GComp& other) {
    if (auto* const line = dynamic_cast<GMultiLine*>(&other)) Swap(*line);
}

void GMultiLine::Clear() {
    const bool wasLarge = GetPointCount() > 10'000;
    m_Vertices.DeleteAll();
    MultiLineValues::operator=({});
    m_pBestFitData = nullptr;
    if (wasLarge) PurgeMemory();
}

std::vector<GPointDouble> GMultiLine::GetPoints() const {
    std::vector<GPointDouble> points;
    points.reserve(GetPointCount());
    for (const LineVertex* v : GetVertices()) points.push_back(v->Position);
    return points;
}

void GMultiLine::InvalidateCache() {
    m_Box.Reset();
    m_Normal.Reset();
}

}  // namespace kyl::Data::Line
