// The common types, declared once. Inside the namespace kyl they go by their short names: `GPointDouble`, `Mesh`.
//
// A header that only passes them by pointer or reference includes this file instead of theirs. Everything is rebuilt
// when it changes, so it hardly ever does.
#pragma once

namespace kyl {

namespace General {
class Thermometer;
}

namespace IO {
class FilePath;
class ReadWrite;
}  // namespace IO

namespace Math::Algebra {
struct GPointDouble;
class GPointSimple;
struct GVector3;
struct Matrix3x3;
struct Matrix3x4;
}  // namespace Math::Algebra

namespace Data::Primitive {
class GBBox;
class MeshVertex;
class Triangle;
}  // namespace Data::Primitive

namespace Data::Cloud {
class GCloud;
class PointCloud;
struct PointInfo;
}  // namespace Data::Cloud

namespace Data::Line {
class GMultiLine;
class Multiline;
}  // namespace Data::Line

namespace Data::Surface {
class GPolyhedron;
class Mesh;
}  // namespace Data::Surface

using Data::Cloud::GCloud;
using Data::Cloud::PointCloud;
using Data::Cloud::PointInfo;
using Data::Line::GMultiLine;
using Data::Line::Multiline;
using Data::Primitive::GBBox;
using Data::Primitive::MeshVertex;
using Data::Primitive::Triangle;
using Data::Surface::GPolyhedron;
using Data::Surface::Mesh;
using General::Thermometer;
using Math::Algebra::GPointDouble;
using Math::Algebra::GPointSimple;
using Math::Algebra::GVector3;
using Math::Algebra::Matrix3x3;
using Math::Algebra::Matrix3x4;

}  // namespace kyl
