#include "kyl/data/line/Multiline.h"

#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Line {

using Primitive::LineVertex;
using Insert = Multiline::ExitCodeInsert;

namespace {

Insert FromCount(int inserted) { return inserted != 0 ? Insert::Inserted : Insert::Refused; }

}  // namespace

LineVertex* const* Details::GetVertexTable(const Multiline& line) {
    return const_cast<GMultiLine&>(line.Convert()).GetVertices().data();
}

Multiline::Multiline() : m_Line(std::make_shared<GMultiLine>()) {}
Multiline::Multiline(GMultiLine&& line) : Multiline() { m_Line->Swap(line); }
Multiline::Multiline(const std::vector<GPointDouble>& points) : m_Line(std::make_shared<GMultiLine>(points)) {}
Multiline::Multiline(std::initializer_list<GPointDouble> points) : m_Line(std::make_shared<GMultiLine>(points)) {}
Multiline::Multiline(GMultiLine* line) : m_Line(line ? std::shared_ptr<GMultiLine>(line) : Multiline().m_Line) {}
Multiline::Multiline(GMultiLine* line, Conversion::DontTakeOwnership)
    : m_Line(line ? std::shared_ptr<GMultiLine>(line, [](GMultiLine*) {}) : Multiline().m_Line) {}
Multiline::Multiline(std::unique_ptr<GMultiLine> line) : Multiline(line.release()) {}

Multiline Multiline::Clone() const { return Multiline(std::make_unique<GMultiLine>(*m_Line)); }

unsigned Multiline::GetPointCount() const { return m_Line->GetPointCount(); }
bool Multiline::IsClosed() const { return m_Line->IsClosed(); }
GPointDouble& Multiline::GetPoint(unsigned i) { return m_Line->GetPoint(i); }
const GPointDouble& Multiline::GetPoint(unsigned i) const { return m_Line->GetPoint(i); }

Insert Multiline::InsertAt(const GPointDouble& point, unsigned index, double tolerance) {
    return m_Line->InsertAt(point, index, tolerance, nullptr) == 0 ? Insert::Inserted : Insert::Refused;
}
Insert Multiline::InsertBack(const GPointDouble& point, double tolerance) {
    return FromCount(m_Line->InsertLast(point, tolerance));
}
Insert Multiline::InsertFront(const GPointDouble& point, double tolerance) {
    return FromCount(m_Line->InsertFirst(point, tolerance));
}
bool Multiline::RemoveAt(unsigned index) { return m_Line->RemovePoint(index) == 0; }
void Multiline::RemoveBack() { m_Line->RemoveLast(); }
void Multiline::RemoveFront() { m_Line->RemoveFirst(); }
void Multiline::Clear() { m_Line->Clear(); }
void Multiline::Close() { m_Line->Close(); }
void Multiline::Reverse() { m_Line->Reverse(); }
void Multiline::Translate(const GVector3& translation) { *m_Line += translation; }
bool Multiline::Transform(const Matrix3x4& matrix) { return *m_Line *= matrix; }
void Multiline::InvalidateCache() { m_Line->InvalidateCache(); }

double Multiline::GetLength() const { return m_Line->GetLength(); }
GBBox Multiline::GetBoundingBox() const {
    GPointDouble min, max;
    return m_Line->GetBoundingBox(min, max) == 0 ? GBBox(min, max) : GBBox();
}
Multiline::ExitCodeNormal Multiline::GetAverageNormal(GVector3& normal, GPointDouble& point) const {
    return ExitCodeNormal(m_Line->GetNormal(normal, point));
}
Multiline::ExitCodePlanar Multiline::IsPlanar() const { return ExitCodePlanar(m_Line->IsPlanar()); }

bool Multiline::IsEqual(const Multiline& a, const Multiline& b, double tolerance) {
    const unsigned count = a.GetPointCount();
    if (count != b.GetPointCount() || a.IsClosed() != b.IsClosed()) return false;

    // Point i of a is matched with point i of b, or from the end with the mirrored one.
    const unsigned cycle = a.IsClosed() ? count - 1 : count;
    unsigned start = 0;
    if (a.IsClosed()) {
        while (start < cycle && !a[start].IsEqual(b[0], tolerance)) ++start;
        if (start == cycle) return false;
    }
    const auto matches = [&](bool backwards) {
        for (unsigned i = 0; i < cycle; ++i) {
            if (!a[(start + i) % cycle].IsEqual(b[backwards ? count - 1 - i : i], tolerance)) return false;
        }
        return true;
    };
    return matches(false) || matches(true);
}

}  // namespace kyl::Data::Line
