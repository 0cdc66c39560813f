// The bounding box and the normal of a polyline are kept once they are known, and follow its motions. A plane is fitted
// by least squares, without the closing point, which would count twice.
#include <algorithm>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/MultilineArea.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/solver/MeanPlane.h"

namespace kyl {

using Data::Feature::FPlane;
using Data::Primitive::LineVertex;
using Math::Utility::s_AbsoluteAccuracy;

bool Math::Utility::MeanPlane(const Data::Line::GMultiLine& line, FPlane& plane) {
    const std::span<const LineVertex* const> vertices = line.GetVertices();
    return MeanPlane(vertices.first(vertices.size() - (line.IsClosed() ? 1 : 0)), plane);
}

namespace Data::Line {

namespace {

// The plane goes through the first point.
bool LiesInPlane(const GMultiLine& line, const GVector3& normal) {
    return normal.IsValid() && std::ranges::all_of(line.GetVertices(), [&](const LineVertex* v) {
               return std::abs(Dot(v->Position - line.GetPoint(0), normal)) <= s_AbsoluteAccuracy;
           });
}

// Of the first point, the one farthest from it, and the one farthest from their line.
GVector3 NormalOfWideTriangle(const GMultiLine& line) {
    GVector3 along, normal;
    for (const LineVertex* v : line.GetVertices()) {
        const GVector3 way = v->Position - line.GetPoint(0);
        if (way.SquareLength() > along.SquareLength()) along = way;
    }
    for (const LineVertex* v : line.GetVertices()) {
        const GVector3 across = Cross(along, v->Position - line.GetPoint(0));
        if (across.SquareLength() > normal.SquareLength()) normal = across;
    }
    return normal.Normalized();
}

}  // namespace

void GMultiLine::operator+=(const GVector3& translation) {
    for (LineVertex* v : GetVertices()) v->Position += translation;
    if (const GBBox* box = m_Box.Get()) m_Box.Set(*box + translation);
}

bool GMultiLine::operator*=(const Matrix3x4& matrix) {
    if (!GComp::operator*=(matrix)) return false;
    for (LineVertex* v : GetVertices()) v->Position *= matrix;
    m_Box.Reset();
    if (const GVector3* normal = m_Normal.Get()) {
        // From the images of two directions in the plane: so it is also right when the matrix scales or mirrors.
        const GVector3 u = GVector3::FindOrthogonal(*normal), v = Cross(*normal, u);
        m_Normal.Set(Cross(matrix * u, matrix * v).Normalized() * normal->Length());
    }
    return true;
}

int GMultiLine::GetBoundingBox(GPointDouble& min, GPointDouble& max) const {
    GBBox box;
    if (const GBBox* known = m_Box.Get()) {
        box = *known;
    } else {
        for (const LineVertex* v : GetVertices()) box.Update(v->Position);
        if (!box.IsValid()) return 1;
        m_Box.Keep(box);
    }
    min = box.GetLowerPt();
    max = box.GetUpperPt();
    return 0;
}

double GMultiLine::GetLength() const {
    double length = 0.0;
    for (std::size_t i = 1; i < GetPointCount(); ++i) length += (GetPoint(i) - GetPoint(i - 1)).Length();
    return length;
}

int GMultiLine::GetNormal(GVector3& normal, GPointDouble& point) const {
    if (const GVector3* known = m_Normal.Get()) {
        normal = *known;
        point = IsEmpty() ? GPointDouble() : GetPoint(0);
        return Flatness::Planar;
    }
    FPlane plane;
    if (GetPointCount() < 3) return Flatness::NoPlane;
    Math::Utility::MeanPlane(*this, plane);
    normal = plane.Normal;
    point = plane.Center;
    if (normal.equals({})) return Flatness::NoPlane;

    if (m_IsClosed) {
        const Multiline self(const_cast<GMultiLine*>(this), Conversion::DontTakeOwnership());
        const auto area = Algo::Analysis::MultilineArea::Compute({self, normal}).Output;
        if (area.PositiveArea < area.NegativeArea) normal = -normal;
    }
    normal.Normalize();
    for (const LineVertex* v : GetVertices())
        if (!(std::abs(Dot(normal, point - v->Position)) <= s_AbsoluteAccuracy)) return Flatness::NotPlanar;
    m_Normal.Keep(normal);
    return Flatness::Planar;
}

void GMultiLine::SetNormal(const GVector3& normal) { m_Normal.Set(normal); }

short GMultiLine::IsPlanar() const {
    if (GetPointCount() < 3) return Flatness::NoPlane;
    const GPointDouble origin = GetPoint(0);
    GVector3 along, normal;
    for (std::size_t i = 1; i < GetPointCount() && normal.equals({}); ++i) {
        const GVector3 v = GetPoint(i) - origin;
        if (along.equals({}))
            along = v;
        else if (!GVector3::IsCollinear(along, v))
            normal = Cross(along, v).Normalized();
    }
    if (normal.equals({})) return Flatness::NoPlane;
    // The first points may be so near to a line that rounding tilts their plane.
    return LiesInPlane(*this, normal) || LiesInPlane(*this, NormalOfWideTriangle(*this)) ? Flatness::Planar
                                                                                         : Flatness::NotPlanar;
}

}  // namespace Data::Line
}  // namespace kyl
