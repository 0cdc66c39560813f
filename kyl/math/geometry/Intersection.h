// Intersections of lines, segments and planes. A segment counts its parameter from 0 at its first end to 1 at its
// second.
//
// "out" may be any of the points given. It is written when a point was found, unless another rule is stated.
// Triangles: TriangleIntersection.h. Overlap of tetrahedra: TetrahedronOverlap.h.
#pragma once

#include <array>

#include "kyl/math/GPointDouble.h"

namespace kyl::Data::Primitive {
struct GLine2D;
}

namespace kyl::Math::Intersection {

// ---- In the plane: x and y ----

// 1 when the segments cross, else 0. Touching counts only when "inclusive" is set; then two segments of one line count
// as well, even when they lie apart.
int Int2DExist(const Algebra::GPointDouble& a0, const Algebra::GPointDouble& a1, const Algebra::GPointDouble& b0,
               const Algebra::GPointDouble& b1, bool inclusive);

struct CrossingHeight {  // what becomes of out.z
    enum : int {
        Unchanged = 0,
        Zero = 1,
        Common = 2,  // the lines must lie in one horizontal plane
        Mean = 3,    // of their heights there
    };
};
struct Crossing2D {
    enum : unsigned { Found = 0, Parallel = 1, NoCommonHeight = 2 };
};
// Where the lines from a0 to a1 and from b0 to b1 cross. parameters (or null): the two positions on the lines.
unsigned IntLine2D(Algebra::GPointDouble& out, const Algebra::GPointDouble& a0, const Algebra::GPointDouble& a1,
                   const Algebra::GPointDouble& b0, const Algebra::GPointDouble& b1, double* parameters, int mode);
// The same for lines through a along da, and through b along db.
unsigned IntLine2D(Algebra::GPointDouble& out, const Algebra::GPointDouble& a, const Algebra::GVector3& da,
                   const Algebra::GPointDouble& b, const Algebra::GVector3& db, double* parameters, int mode);
// 1 found; 0 parallel: then out.x and out.y are 0. out.z is always the mean of the lines' heights.
int IntLine2D(Algebra::GPointDouble& out, const Data::Primitive::GLine2D& line1, const Data::Primitive::GLine2D& line2);

// ---- Lines in space ----

// What IntLine3D tells of the point: a set of these.
enum Line3DFlags : unsigned {
    Line3DFound = 0x001,
    Line3DMeet = 0x002,  // the lines come as close as the tolerance
    Line3DBeforeA1 = 0x004,
    Line3DAtA1 = 0x008,
    Line3DInsideA = 0x010,
    Line3DAtA2 = 0x020,
    Line3DBeyondA2 = 0x040,
    Line3DBeforeB1 = 0x080,
    Line3DAtB1 = 0x100,
    Line3DInsideB = 0x200,
    Line3DAtB2 = 0x400,
    Line3DBeyondB2 = 0x800,
};

// The middle between the closest points of the lines a1 a2 and b1 b2, and Line3DFlags that tell where it lies. Ends of
// the two segments that coincide within the tolerance (0: the absolute accuracy) are the answer at once. A point counts
// as at an end when it lies inside the segment and as close to the end as the tolerance. 0 when the lines are parallel
// or one has no length: out stays.
unsigned IntLine3D(Algebra::GPointDouble& out, const Algebra::GPointDouble& a1, const Algebra::GPointDouble& a2,
                   const Algebra::GPointDouble& b1, const Algebra::GPointDouble& b2, double tolerance);

// The positions of the closest points on the lines a1 a2 and b1 b2. For parallel lines, those of a1 and its foot on b.
std::array<double, 2> PseudoIntersectionLineLine(const Algebra::GPointDouble& a1, const Algebra::GPointDouble& a2,
                                                 const Algebra::GPointDouble& b1, const Algebra::GPointDouble& b2);

// ---- Planes ----

struct PlaneCrossing {
    enum : int {
        Parallel = 0,
        Between = 1,  // from a to b
        Before = 2,   // a
        Beyond = 3,   // b
    };
};
struct WriteCrossing {
    enum : int { Always = 0, OnlyBetween = 1, Never = 2 };
};
// Where the line from a to b meets a plane; the normal may have any length. parameter (or null): its position.
int IntPlaneLine(Algebra::GPointDouble& out, const Algebra::GPointDouble& onPlane, const Algebra::GVector3& normal,
                 const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, int mode, double* parameter = nullptr);

// The point of the line from a to b that is closest to the line through p along d: their crossing, if they have one.
// Modes and result are those of IntPlaneLine.
int IntLine3DPlanar(Algebra::GPointDouble& out, const Algebra::GPointDouble& p, const Algebra::GVector3& d,
                    const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, int mode);

// The line that two planes share: a point of it and its direction, of length 1. 1 found; 0 for parallel planes or a
// null normal: then nothing is written.
int IntPlanePlane(const Algebra::GPointDouble& onPlane1, const Algebra::GVector3& normal1,
                  const Algebra::GPointDouble& onPlane2, const Algebra::GVector3& normal2, Algebra::GPointDouble& point,
                  Algebra::GVector3& direction);

}  // namespace kyl::Math::Intersection
