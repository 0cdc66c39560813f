// A scalar field on the surface of a mesh. Every section of a mesh is an iso-line of such a field: see GradientLines.h.
// All operations are called from several threads at once.
#pragma once

#include <cmath>
#include <optional>
#include <utility>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Section {

// The place T * First + (1 - T) * Second on an edge of the mesh.
struct GradEdgePoint {
    const MeshVertex* First = nullptr;
    const MeshVertex* Second = nullptr;
    double T = 0.0;
};

class InterfaceForGradLines {
public:
    // The value where the field has none. No line enters a triangle with such a corner, or with one that isn't a
    // number.
    static constexpr double Undefined = double(2e37f);
    static bool IsDefined(double value) { return std::abs(value) < Undefined / 2; }

    virtual ~InterfaceForGradLines() = default;

    // With an edge point the vertex is a temporary one at that place, and has nothing but its position.
    virtual double Value(const MeshVertex& vertex, const GradEdgePoint* onEdge) const = 0;
    // Whether a line is to run this way through the triangle. Asked once for each line.
    virtual bool IsWellOriented(const GPointDouble& /*from*/, const GPointDouble& /*to*/, const Triangle*) const {
        return true;
    }
    // Periodic fields shift the value by a period, towards the reference.
    virtual double AdjustToReference(double value, double /*reference*/) const { return value; }
    // All lines of a periodic field end where it is singular. This gives such a point of the triangle, if it has one.
    virtual bool CrossingInTriangle(const Triangle*, GPointDouble& /*crossing*/) const { return false; }
    // The normal of the plane in which chaining makes its detours; may be null.
    virtual const GVector3* GetDirection() const { return nullptr; }
    // Whether a periodic field is singular at a point, so that its value there means nothing.
    virtual bool IsSingularAt(const GPointDouble&) const { return false; }
    // A point and the normal of the plane that holds all lines of a value, for fields that have one: they spare the
    // search for the places where lines cross edges. Such a field without a period is linear.
    virtual std::optional<std::pair<GPointDouble, GVector3>> PlaneOf(double /*value*/) const { return std::nullopt; }
    // The value from which a family of iso values is counted.
    virtual double ReferenceValue(const MeshVertex& reference) const { return Value(reference, nullptr); }
};

}  // namespace kyl::Algo::Section
