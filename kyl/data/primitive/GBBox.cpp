#include "kyl/data/primitive/GBBox.h"

#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/Stream.h"

namespace kyl::Data::Primitive {
namespace {

constexpr signed char StoredVersion = 1;

// 0 outside, 1 inside, 2 on a bound. NaN is outside.
int Place(double value, double lower, double upper) {
    const bool onLower = Math::Utility::EqualR(value, lower), onUpper = Math::Utility::EqualR(value, upper);
    if (!(onLower || value > lower) || !(onUpper || value < upper)) return GBBox::Containment::Outside;
    return onLower || onUpper ? GBBox::Containment::OnBorder : GBBox::Containment::Inside;
}

}  // namespace

int GBBox::Contains(const GPointDouble& p) const {
    int result = 1;
    for (std::size_t i = 0; i < 3; ++i) {
        const int place = Place(p[i], m_Lower[i], m_Upper[i]);
        if (place == 0) return 0;
        result = std::max(result, place);
    }
    return result;
}

// Looks for an axis on which the segment and the box lie apart: the axes of the box, then their cross products with the
// segment. All is taken relative to the centre of the box.
bool GBBox::Intersects(const GPointDouble& a, const GPointDouble& b) const {
    if (!IsValid()) return false;
    const GPointDouble middle = (a + b) * 0.5;
    const GVector3 m = middle - GetCenter(), h = a - middle, e = GetHalfExtents();
    const GVector3 size(std::abs(h.x), std::abs(h.y), std::abs(h.z));

    if (std::abs(m.x) > e.x + size.x || std::abs(m.y) > e.y + size.y || std::abs(m.z) > e.z + size.z) return false;
    return !(std::abs(m.y * h.z - m.z * h.y) > e.y * size.z + e.z * size.y ||
             std::abs(m.x * h.z - m.z * h.x) > e.x * size.z + e.z * size.x ||
             std::abs(m.x * h.y - m.y * h.x) > e.x * size.y + e.y * size.x);
}

void GBBox::ApplyFactor(double factor) {
    if (!IsValid() || !(factor > 0.0) || factor == 1.0) return;
    const GPointDouble centre = GetCenter();
    m_Lower = centre + (m_Lower - centre) * factor;
    m_Upper = centre + (m_Upper - centre) * factor;
}

GBBox& GBBox::operator*=(const Matrix3x4& matrix) {
    if (!IsValid()) return *this;
    const GBBox before = *this;
    Reset();
    for (unsigned corner = 0; corner < 8; ++corner) {
        Update(matrix * GPointDouble(corner & 1 ? before.m_Upper.x : before.m_Lower.x,
                                     corner & 2 ? before.m_Upper.y : before.m_Lower.y,
                                     corner & 4 ? before.m_Upper.z : before.m_Lower.z));
    }
    return *this;
}

int GBBox::SaveBin(IO::ReadWrite& stream) const {
    return stream.WriteNext(&StoredVersion, 1) || stream.WriteNext(&m_Lower, sizeof m_Lower) ||
                   stream.WriteNext(&m_Upper, sizeof m_Upper)
               ? 1
               : 0;
}

int GBBox::ReadBin(IO::ReadWrite& stream) {
    signed char version = 0;
    GBBox read;
    if (stream.ReadNext(&version, 1) || version < 1 || stream.ReadNext(&read.m_Lower, sizeof m_Lower) ||
        stream.ReadNext(&read.m_Upper, sizeof m_Upper)) {
        return 1;
    }
    *this = read;
    return 0;
}

}  // namespace kyl::Data::Primitive
