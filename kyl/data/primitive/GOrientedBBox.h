// A box along the axes of a frame of its own.
#pragma once

#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Data::Primitive {

class GOrientedBBox {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using Matrix3x3 = Math::Algebra::Matrix3x3;
    using Matrix3x4 = Math::Algebra::Matrix3x4;

    GOrientedBBox() = default;  // empty, along the world axes
    // Empty, along the rows of a rotation, which takes world coordinates to those of the box.
    explicit GOrientedBBox(const Matrix3x3& toBox) : m_ToBox(toBox) {}
    GOrientedBBox(const GPointDouble& a, const GPointDouble& b, const Matrix3x3& toBox) : m_ToBox(toBox) {
        Update(a);
        Update(b);
    }
    void Init(const Matrix3x3& toBox) { *this = GOrientedBBox(toBox); }

    // Points are given in world coordinates.
    void Update(const GPointDouble& p) { m_Box.Update(ToBoxSpace(p)); }
    bool Contains(const GPointDouble& p) const;         // also on the border
    bool Intersects(const GOrientedBBox& other) const;  // also when they only touch; an empty box meets nothing
    void Transform(const Matrix3x4& matrix);            // a rigid motion: a scaling would not change the extents
    GOrientedBBox Grown(double margin) const;           // on all sides; an empty box stays empty

    const GBBox& GetAxisAlignedBBox() const { return m_Box; }  // in the coordinates of the box
    GPointDouble ToBoxSpace(const GPointDouble& p) const { return m_ToBox * p; }
    GPointDouble ToGlobalSpace(const GPointDouble& p) const { return m_ToBox.Transpose() * p; }

    // 194 bytes: a version, the box, its rotation and the inverse. 0, or 1 on failure; a failed read changes nothing.
    int SaveBin(IO::ReadWrite& stream) const;
    int ReadBin(IO::ReadWrite& stream);

private:
    GBBox m_Box;
    Matrix3x3 m_ToBox;
};

}  // namespace kyl::Data::Primitive
