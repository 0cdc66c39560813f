// A rectangle in the plane is an FPlane at height 0, whose normal is the z axis. Coordinates are converted on the way
// in and out.
#include "kyl/data/primitive/Rectangle2D.h"

#include <algorithm>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Data::Primitive {

using Feature::FPlane;
using Math::Algebra::Point2D;
using Math::Algebra::Vector2D;

namespace {

GPointDouble InSpace(const Point2D& p) { return {p.x, p.y, 0.0}; }
GVector3 InSpace(const Vector2D& v) { return {v.x, v.y, 0.0}; }
Point2D Flat(const GPointDouble& p) { return {p.x, p.y}; }
Vector2D Flat(const GVector3& v) { return {v.x, v.y}; }

double AtLeastTiny(double size) { return std::max(size, Math::Utility::s_AbsoluteAccuracySquare); }

}  // namespace

Rectangle2D::Rectangle2D() : m_Plane(std::make_unique<FPlane>()) {}
Rectangle2D::Rectangle2D(const Point2D& centre) : m_Plane(std::make_unique<FPlane>(InSpace(centre), GVector3::ZDir)) {}
Rectangle2D::Rectangle2D(const Point2D& centre, const Vector2D& xDir, double length, double width)
    : m_Plane(std::make_unique<FPlane>(InSpace(centre), GVector3::ZDir, InSpace(xDir), length, width)) {}
Rectangle2D::Rectangle2D(const Rectangle2D& other) : m_Plane(std::make_unique<FPlane>(*other.m_Plane)) {}
Rectangle2D::Rectangle2D(Rectangle2D&& other) : Rectangle2D(std::as_const(other)) {}
Rectangle2D& Rectangle2D::operator=(const Rectangle2D& other) {
    *m_Plane = *other.m_Plane;
    return *this;
}
Rectangle2D& Rectangle2D::operator=(Rectangle2D&& other) { return *this = std::as_const(other); }
Rectangle2D::~Rectangle2D() = default;
bool operator==(const Rectangle2D& a, const Rectangle2D& b) { return *a.m_Plane == *b.m_Plane; }
Rectangle2D* Rectangle2D::GetCopy() const { return new Rectangle2D(*this); }

void Rectangle2D::Init(const Point2D& centre) { m_Plane->Init(InSpace(centre), GVector3::ZDir); }
void Rectangle2D::Init(const Point2D& centre, const Vector2D& xDir, double length, double width) {
    m_Plane->Init(InSpace(centre), GVector3::ZDir, InSpace(xDir), length, width);
}
bool Rectangle2D::Init(const Point2D& a, const Point2D& b, const Point2D& c) {
    const bool failed = m_Plane->Init(InSpace(a), InSpace(b), InSpace(c));
    if (!failed) m_Plane->SetNormals(GVector3::ZDir, m_Plane->XDir);  // points that turn clockwise look down
    return failed;
}
int Rectangle2D::Init(Collection::TableSimpleOf<GPointDouble>& points, const Point2D* centre, const Vector2D* xDir,
                      const double* length, const double* width) {
    const GPointDouble centerInSpace = centre ? InSpace(*centre) : GPointDouble();
    const GVector3 xDirInSpace = xDir ? InSpace(*xDir) : GVector3();
    return m_Plane->Init(points, centre ? &centerInSpace : nullptr, &GVector3::ZDir, xDir ? &xDirInSpace : nullptr,
                         width, length);
}
void Rectangle2D::InitNull() { m_Plane->InitNull(); }
bool Rectangle2D::IsInitialized() const { return m_Plane->IsInitialized(); }

Point2D Rectangle2D::GetCenter() const { return Flat(m_Plane->Center); }
Vector2D Rectangle2D::GetXDir() const { return Flat(m_Plane->XDir); }
Vector2D Rectangle2D::GetYDir() const { return Flat(m_Plane->YDir); }
double Rectangle2D::GetLength() const { return m_Plane->Length; }
double Rectangle2D::GetWidth() const { return m_Plane->Width; }
void Rectangle2D::SetLength(double length) { m_Plane->Length = AtLeastTiny(length); }
void Rectangle2D::SetWidth(double width) { m_Plane->Width = AtLeastTiny(width); }
double Rectangle2D::GetMainDimension() const { return m_Plane->GetFirstDimension(); }
double Rectangle2D::GetSecondDimension() const { return m_Plane->GetSecondDimension(); }
double Rectangle2D::GetSurface() const { return m_Plane->GetSurface(); }

void Rectangle2D::GetCornerPoints(Point2D* corners) const {
    GPointDouble inSpace[4];
    m_Plane->GetCornerPoints(inSpace);
    std::transform(inSpace, inSpace + 4, corners, [](const GPointDouble& p) { return Flat(p); });
}
int Rectangle2D::GetBoundingBox(Point2D& lower, Point2D& upper) const {
    GPointDouble low, high;
    if (const int failed = m_Plane->GetBoundingBox(low, high)) return failed;
    lower = Flat(low);
    upper = Flat(high);
    return 0;
}
Point2D Rectangle2D::GetClosestVertex(const Point2D& p) const { return Flat(m_Plane->GetClosestVertex(InSpace(p))); }
double Rectangle2D::PointDistance(const Point2D& p, Point2D* closest, Vector2D* direction) const {
    GPointDouble projection;
    GVector3 normal;
    const double distance = m_Plane->PointDistance(InSpace(p), false, &projection, &normal);
    if (closest) *closest = Flat(projection);
    if (direction) *direction = Flat(normal);
    return distance;
}

std::vector<Line::Multiline> Rectangle2D::GetBorders3d() const { return m_Plane->GetBorders(); }
std::vector<std::vector<Point2D>> Rectangle2D::GetBorders() const {
    std::vector<std::vector<Point2D>> borders;
    for (const Line::Multiline& line : GetBorders3d()) {
        std::vector<Point2D>& border = borders.emplace_back();
        for (unsigned i = 0; i < line.GetPointCount(); ++i) border.push_back(Flat(line.GetPoint(i)));
    }
    return borders;
}

int Rectangle2D::BinSave(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const {
    return m_Plane->BinSave(stream, progress, message);
}
int Rectangle2D::SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const {
    return m_Plane->SaveInExternalFile(stream, progress, message);
}
int Rectangle2D::LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) {
    return m_Plane->LoadFromExternalFile(stream, progress, message);
}

}  // namespace kyl::Data::Primitive
