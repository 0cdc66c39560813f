#include "kyl/data/primitive/GOrientedBBox.h"

#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/Stream.h"

namespace kyl::Data::Primitive {
namespace {

constexpr signed char StoredVersion = 1;

// Some roundings of the largest coordinate at hand: boxes that share only a face or a corner count as touching, and a
// flat box holds the points of its plane.
constexpr double Rounding = 1e-14;

}  // namespace

bool GOrientedBBox::Contains(const GPointDouble& p) const {
    if (!m_Box.IsValid()) return false;
    const double slack = Rounding * GVector3(p).MaxAbs();
    const GVector3 margin(slack, slack, slack);
    return GBBox(m_Box.GetLowerPt() - margin, m_Box.GetUpperPt() + margin).Contains(ToBoxSpace(p)) != 0;
}

// Two boxes lie apart exactly when they do so along an axis of one of them, or along a cross product of two axes. Along
// a direction, a box reaches from its centre as far as its three half edges together.
bool GOrientedBBox::Intersects(const GOrientedBBox& other) const {
    if (!m_Box.IsValid() || !other.m_Box.IsValid()) return false;

    const GVector3 centers[2] = {GVector3(ToGlobalSpace(m_Box.GetCenter())),
                                 GVector3(other.ToGlobalSpace(other.m_Box.GetCenter()))};
    const GVector3 extents[2] = {m_Box.GetHalfExtents(), other.m_Box.GetHalfExtents()};
    const GVector3 between = centers[1] - centers[0];
    const double slack =
        Rounding * (centers[0].MaxAbs() + centers[1].MaxAbs() + extents[0].MaxAbs() + extents[1].MaxAbs());
    GVector3 axes[2][3], edges[6];
    for (int i = 0; i < 3; ++i) {
        axes[0][i] = m_ToBox.Row(i), edges[i] = axes[0][i] * extents[0][std::size_t(i)];
        axes[1][i] = other.m_ToBox.Row(i), edges[i + 3] = axes[1][i] * extents[1][std::size_t(i)];
    }
    const auto isApartAlong = [&](const GVector3& direction) {
        double reach = slack * (std::abs(direction.x) + std::abs(direction.y) + std::abs(direction.z));
        for (const GVector3& edge : edges) reach += std::abs(Dot(edge, direction));
        return std::abs(Dot(between, direction)) > reach;
    };

    for (int i = 0; i < 3; ++i) {
        if (isApartAlong(axes[0][i]) || isApartAlong(axes[1][i])) return false;
    }
    for (const GVector3& a : axes[0]) {
        for (const GVector3& b : axes[1]) {
            if (isApartAlong(Cross(a, b))) return false;
        }
    }
    return true;
}

void GOrientedBBox::Transform(const Matrix3x4& matrix) {
    m_ToBox = m_ToBox.TimesTranspose(matrix.Linear());
    m_Box += m_ToBox * matrix.t;
}

GOrientedBBox GOrientedBBox::Grown(double margin) const {
    const GVector3 reach(margin, margin, margin);
    GOrientedBBox grown(m_ToBox);
    if (m_Box.IsValid()) grown.m_Box = GBBox(m_Box.GetLowerPt() - reach, m_Box.GetUpperPt() + reach);
    return grown;
}

int GOrientedBBox::SaveBin(IO::ReadWrite& stream) const {
    const Matrix3x3 toGlobal = m_ToBox.Transpose();
    return stream.WriteNext(&StoredVersion, 1) || m_Box.SaveBin(stream) || stream.WriteNext(&m_ToBox, sizeof m_ToBox) ||
                   stream.WriteNext(&toGlobal, sizeof toGlobal)
               ? 1
               : 0;
}

int GOrientedBBox::ReadBin(IO::ReadWrite& stream) {
    signed char version = 0;
    GOrientedBBox read;
    Matrix3x3 toGlobal;  // follows from the other one
    if (stream.ReadNext(&version, 1) || version < 1 || read.m_Box.ReadBin(stream) ||
        stream.ReadNext(&read.m_ToBox, sizeof m_ToBox) || stream.ReadNext(&toGlobal, sizeof toGlobal)) {
        return 1;
    }
    *this = read;
    return 0;
}

}  // namespace kyl::Data::Primitive
