// A regular polygon is given by its centre, the number of sides, and the distance between opposite sides. By its
// symmetry, distances are measured in the sector of a single side.
#include "kyl/data/feature/fitted/FRegularPolygon.h"

#include <numbers>

#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/selection/GCompSelRect.h"

namespace kyl::Data::Feature {

using namespace Details;
using Selection::SelMask;

namespace {

const RegisterComponent<FRegularPolygon> Registration(StoredType::RegularPolygon);

}  // namespace

FRegularPolygon::FRegularPolygon(const GPointDouble& center, const GVector3& normal, const GVector3& xDir,
                                 std::uint64_t sideCount, double size)
    : FRegularPolygon() {
    Init(center, normal, xDir, sideCount, size);
}

FRegularPolygon::FRegularPolygon(const GFeature& feature) : FRegularPolygon() {
    GFeature::operator=(feature);
    if (const auto* const polygon = dynamic_cast<const FRegularPolygon*>(&feature)) *this = *polygon;
}

void FRegularPolygon::Init(const GPointDouble& center, const GVector3& normal, const GVector3& xDir,
                           std::uint64_t sideCount, double size) {
    Center = center;
    SetNormals(normal, xDir);
    SideCount = sideCount;
    Size = AtLeastTiny(size);
}

void FRegularPolygon::InitNull() {
    GFeature::InitNull();
    SideCount = 0;
    Size = 0.0;
}

bool FRegularPolygon::operator*=(const Matrix3x4& matrix) {
    Size *= GetScales(matrix).y;
    return GFeature::operator*=(matrix);
}

int FRegularPolygon::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    BoxOfCorners(RectangleCorners(*this, Size, Size), low, high);
    if (SideCount < 3) return 0;
    const double turn = 2.0 * std::numbers::pi / double(SideCount), radius = Size / 2.0 / std::cos(turn / 2.0);
    const GVector3 yDir = Cross(Normal, XDir);
    for (const GVector3& axis : {GVector3::XDir, GVector3::YDir, GVector3::ZDir}) {
        for (const double sign : {1.0, -1.0}) {  // the corner that lies farthest that way
            const double angle = turn * std::round(std::atan2(sign * Dot(axis, yDir), sign * Dot(axis, XDir)) / turn);
            (Center + radius * (std::cos(angle) * XDir + std::sin(angle) * yDir)).BoundingBox_Update(low, high);
        }
    }
    return 0;
}

GPointDouble FRegularPolygon::GetClosestVertex(const GPointDouble& p) {
    return NearestCorner(RectangleCorners(*this, Size, Size), p);
}

// The nearest side is that of the sector in which the point lies. Sectors begin at the corner on XDir.
double FRegularPolygon::PointDistance(const GPointDouble& p, bool full, GPointDouble* projection,
                                      GVector3* normal) const {
    if (SideCount < 3 || !IsInitialized()) return 0.0;
    const GVector3 offset = p - Center;
    const double sector = 2.0 * std::numbers::pi / double(SideCount);
    const double middle = (std::floor(std::atan2(Dot(offset, YDir), Dot(offset, XDir)) / sector) + 0.5) * sector;
    const GVector3 outwards = std::cos(middle) * XDir + std::sin(middle) * YDir, along = Cross(Normal, outwards);
    const double apothem = std::abs(Size) / 2.0;  // a damaged file may bring a Size below 0
    const double halfSide = apothem * std::tan(sector / 2.0);
    const double place = Dot(offset, along), foot = std::clamp(place, -halfSide, halfSide);
    const double beyond = Dot(offset, outwards) - apothem, height = full ? Dot(offset, Normal) : 0.0;
    if (projection) *projection = Center + (apothem * outwards + foot * along);
    if (normal) *normal = outwards;
    return std::copysign(GVector3(beyond, place - foot, height).Length(), beyond);
}

double FRegularPolygon::GetPerimeter() const {
    const auto sides = double(SideCount);
    return SideCount == 0 ? 0.0 : sides * Size * std::tan(std::numbers::pi / sides);
}

int FRegularPolygon::IsSelected(GCompSelRect& rectangle) {
    return IsSelectable(*this, rectangle.m_SelMask, SelMask::Polygons) &&
           SelectOutline(FeatureToMultiline(this, 0.0), rectangle);
}

int FRegularPolygon::IsSelected(GCompSel& pick) const {
    return IsSelectable(*this, pick.m_SelMask, SelMask::Polygons) &&
           PickOutline(*this, FeatureToMultiline(this, 0.0), pick);
}

StoredForm FRegularPolygon::GetStoredForm() const { return {.Type = StoredType::RegularPolygon}; }
void FRegularPolygon::WriteFields(FieldStream& fields) const { fields.Write(SideCount, Size); }
void FRegularPolygon::ReadFields(FieldStream& fields) { fields.Read(SideCount, Size); }

}  // namespace kyl::Data::Feature
