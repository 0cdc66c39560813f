#include "kyl/data/feature/fitted/FSurfacePoint.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/selection/GCompSelRect.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<FSurfacePoint> Registration(StoredType::SurfacePoint);

}  // namespace

FSurfacePoint::FSurfacePoint(const GPointDouble& point, const GVector3& normal, double size) : FSurfacePoint() {
    Init(point, normal, size);
}

FSurfacePoint::FSurfacePoint(const GFeature& feature) : FSurfacePoint() {
    GFeature::operator=(feature);
    if (const auto* const point = dynamic_cast<const FSurfacePoint*>(&feature)) *this = *point;
}

void FSurfacePoint::Init(const GPointDouble& point, const GVector3& normal, double size) {
    Center = point;
    SetNormalDir(normal);
    Size = size;
}

void FSurfacePoint::InitNull() {
    GFeature::InitNull();
    Size = 0.0;
}

bool FSurfacePoint::operator*=(const Matrix3x4& matrix) {
    if (matrix.Determinant() != 1.0) {
        double sum = 0.0;
        for (const auto& row : matrix.m) sum += GVector3(row[0], row[1], row[2]).Length();
        Size *= sum / 3.0;
    }
    return GFeature::operator*=(matrix);
}

int FSurfacePoint::IsSelected(GCompSelRect& rectangle) {
    return IsSelectable(*this, rectangle.m_SelMask, Selection::SelMask::SurfacePoints) &&
           SelectPoint(Center, rectangle);
}

short FSurfacePoint::DiscretGet(Line::Multiline*, Surface::Mesh*, Cloud::PointCloud*, double*, double*, double*,
                                int*) const {
    return OutlineOutputs::TooFewPoints;
}

int FSurfacePoint::GetBoundingBox(GPointDouble& low, GPointDouble& high) const {
    low = high = Center;
    return 0;
}

short FSurfacePoint::GetHighestPoint(const GVector3&, GPointDouble& point) const {
    point = Center;
    return 0;
}

double FSurfacePoint::PointDistance(const GPointDouble& p, bool, GPointDouble* projection, GVector3* normal) const {
    const double height = IsInitialized() ? Dot(p - Center, Normal) / Normal.SquareLength() : 1e100;
    if (projection) *projection = Center;
    if (normal) *normal = Normal;
    return height;
}

StoredForm FSurfacePoint::GetStoredForm() const { return {.Type = StoredType::SurfacePoint}; }
void FSurfacePoint::WriteFields(FieldStream& fields) const { fields.Write(Size); }
void FSurfacePoint::ReadFields(FieldStream& fields) { fields.Read(Size); }

}  // namespace kyl::Data::Feature
