// A plane is a rectangle around its centre. Measures and picks follow from its four corners; where a selection needs a
// surface, it is drawn as two triangles.
#include "kyl/data/feature/fitted/FPlane.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "kyl/data/feature/DiscretizeToMesh.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/feature/SurfaceGrid_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/selection/GCompSelRect.h"

namespace kyl::Data::Feature {

using Math::Utility::s_AbsoluteAccuracySquare;
using Selection::SelMask;

namespace {

const RegisterComponent<FPlane> Registration(StoredType::Plane);

Surface::Mesh TwoTrianglesOf(const FPlane& plane) {
    return Algo::Feature::DiscretizeToMesh::Compute({.Feature = &plane, .Deviation = 0.0}).Output;
}

// Where the ray of a pick, or the foot of its point, lies in the rectangle.
std::optional<GPointDouble> FindHit(const FPlane& plane, const Selection::GCompSel& pick) {
    GPointDouble hit;
    const GVector3 direction = pick.m_ProjDir.value_or(plane.Normal);
    if (Math::Projection::ProjPtPlane(hit, plane.Center, plane.Normal, pick.m_Point, direction) != 0) return {};
    if (pick.m_ScreenNormal && Dot(hit - pick.m_Point, *pick.m_ScreenNormal) < 0.0) return {};
    const GVector3 v = hit - plane.Center;
    if (std::abs(Dot(v, plane.XDir)) > plane.Length / 2.0 || std::abs(Dot(v, plane.YDir)) > plane.Width / 2.0)
        return {};
    return hit;
}

}  // namespace

FPlane::FPlane(const GPointDouble& center, const GVector3& normal) : FPlane() {
    Center = center;
    SetNormalDir(normal);
}

FPlane::FPlane(const GPointDouble& center, const GVector3& normal, const GVector3& xDir, double length, double width)
    : FPlane() {
    Init(center, normal, xDir, length, width);
}

FPlane::FPlane(const GFeature& feature) : FPlane() {
    GFeature::operator=(feature);
    if (const auto* const plane = dynamic_cast<const FPlane*>(&feature)) Length = plane->Length, Width = plane->Width;
}

void FPlane::Init(const GPointDouble& center, const GVector3& normal) {
    Center = center;
    SetNormalDir(normal);
    Length = Width = s_AbsoluteAccuracySquare;
}

void FPlane::Init(const GPointDouble& center, const GVector3& normal, const GVector3& xDir, const double& length,
                  const double& width) {
    Center = center;
    SetNormals(normal, xDir);
    Length = std::max(length, s_AbsoluteAccuracySquare);
    Width = std::max(width, s_AbsoluteAccuracySquare);
}

bool FPlane::Init(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3) {
    InitNull();
    const GVector3 a = p2 - p1, b = p3 - p1, normal = Cross(a, b);
    if (normal.SquareLength() < s_AbsoluteAccuracySquare) return true;
    SetNormals(normal, a);

    // The rectangle around the points, seen from the first one.
    const auto [lowX, highX] = std::minmax({0.0, Dot(a, XDir), Dot(b, XDir)});
    const auto [lowY, highY] = std::minmax({0.0, Dot(a, YDir), Dot(b, YDir)});
    Length = highX - lowX;
    Width = highY - lowY;
    Center = p1 + (lowX + highX) / 2.0 * XDir + (lowY + highY) / 2.0 * YDir;
    return false;
}

int FPlane::Init(const Line::Multiline& line) {
    InitNull();
    const unsigned count = line.GetPointCount();
    if (count == 0) return 0;
    if (count < 3) {
        const GPointDouble &first = line.GetFirstPoint(), &last = line.GetLastPoint();
        Center = (first + last) * 0.5;
        if (count == 2) {
            SetNormalDir(last - first);
            Length = Width = (last - first).Length();
        }
        return 1;
    }
    GVector3 normal;
    GPointDouble center;
    if (line.GetAverageNormal(normal, center) == Line::Multiline::ExitCodeNormal::NoNormal) return 1;
    Center = center;
    SetNormalDir(normal);
    Length = Width = line.GetBoundingBox().GetDiagonalLength() / 2.0;
    return 0;
}

std::vector<Line::Multiline> FPlane::GetBorders() const {
    GPointDouble c[4];
    GetCornerPoints(c);
    return {Line::Multiline{c[0], c[1], c[2], c[3], c[0]}};
}

void FPlane::GetCornerPoints(GPointDouble (&corners)[4]) const {
    std::ranges::copy(Details::RectangleCorners(*this, Length, Width), corners);
}

bool operator==(const FPlane& a, const FPlane& b) {
    return a.Center == b.Center && a.Width == b.Width && a.Length == b.Length && a.Normal == b.Normal &&
           a.XDir == b.XDir && a.YDir == b.YDir;
}

StoredForm FPlane::GetStoredForm() const {
    return {.Type = StoredType::Plane, .PassesErrorsOn = true, .OnShortRead = Throw<Exception::PrematureEOF>};
}
void FPlane::WriteFields(FieldStream& fields) const { fields.Write(Length, Width); }
void FPlane::ReadFields(FieldStream& fields) { fields.Read(Length, Width); }

bool FPlane::operator*=(const Matrix3x4& matrix) {
    const GVector3 scales = GetScales(matrix);
    Length *= scales.x;
    Width *= scales.y;
    return GFeature::operator*=(matrix);
}

void FPlane::InitNull() {
    GFeature::InitNull();
    Length = Width = 0.0;
}

int FPlane::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    Details::BoxOfCorners(Details::RectangleCorners(*this, Length, Width), low, high);
    return 0;
}

short FPlane::GetHighestPoint(const GVector3& direction, GPointDouble& point) const {
    point = Details::HighestCorner(Details::RectangleCorners(*this, Length, Width), direction);
    return 0;
}

GPointDouble FPlane::GetClosestVertex(const GPointDouble& p) {
    return Details::NearestCorner(Details::RectangleCorners(*this, Length, Width), p);
}

double FPlane::PointDistance(const GPointDouble& p, bool, GPointDouble* projection, GVector3* normal) const {
    const double height = Dot(p - Center, Normal);
    if (projection) *projection = p - height * Normal;
    if (normal) *normal = Normal;
    return height;
}

short FPlane::DiscretGet(Line::Multiline* line, Surface::Mesh* mesh, Cloud::PointCloud* cloud, double* deviation,
                         double*, double* step, int* count) const {
    using Details::SurfaceGrid;
    const Details::OutlineOutputs outputs(line, mesh, cloud, deviation, step, count);
    if (!(Length > 0.0 && Width > 0.0)) return SurfaceGrid::NoGrid;

    const double spacing = outputs.WantedStep() == outputs.NoStep ? std::max(Length, Width) / 100.0 : *step;
    double columns = 2.0, rows = 2.0;
    if (spacing > 0.0) {  // rows lie as far apart as those of equilateral triangles
        columns = std::max(std::floor(Length / spacing) + 1.0, 2.0);
        rows = std::max(std::floor(Width / (std::numbers::sqrt3 * (Length / (columns - 1.0)) * 0.5)) + 1.0, 2.0);
    }
    if (!Details::IsCountable(rows * columns)) return SurfaceGrid::NoGrid;

    outputs.Report(0.0, (Width / (rows - 1.0) + Length / (columns - 1.0)) / 2.0, unsigned(rows * columns));
    if (!mesh && !cloud) return 0;
    return SurfaceGrid(*this, SurfaceGrid::Lines::AlongX, unsigned(rows), unsigned(columns)).Fill(mesh, cloud);
}

// ---- Selection

int FPlane::IsSelected(GCompSelRect& rectangle) {
    if (!Details::IsSelectable(*this, rectangle.m_SelMask, SelMask::Planes)) return 0;
    return Details::SelectMesh(TwoTrianglesOf(*this), rectangle);
}

int FPlane::IsSelected(GCompSel& pick) const {
    if (!Details::IsSelectable(*this, pick.m_SelMask, SelMask::Planes)) return 0;
    if (pick.m_ProjDir && (pick.m_Flags & GCompSel::ClosestToRay)) {
        Surface::Mesh mesh = TwoTrianglesOf(*this);
        GCompSel onMesh = pick;
        onMesh.m_Flags &= ~GCompSel::EdgePick;
        onMesh.m_SelMask = SelMask::Meshes;
        if (!mesh.Convert().IsSelected(onMesh)) return 0;
        return Details::RecordHit(*this, *onMesh.m_ProjPoint, &onMesh.m_ProjPoint->Normal, pick);
    }
    const std::optional<GPointDouble> hit = FindHit(*this, pick);
    return hit && pick.IsNewSelBetter(*hit, *this) && Details::RecordHit(*this, *hit, nullptr, pick);
}

}  // namespace kyl::Data::Feature
