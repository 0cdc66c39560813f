// Small steps that several operations on polylines share.
#pragma once

#include <iosfwd>

#include "kyl/Fwd.h"

namespace kyl::Collection {
template <class T>
class TableSimpleOf;
}

namespace kyl::Data::Primitive {
class LineVertex;
}

namespace kyl::Data::Line {

struct iS3_MultiLineHelper {
    struct Neighbors {
        enum : int {
            Added = 0,
            Inside = 1,  // the point lies on no edge
            SurfaceEnds = 2,
        };
    };
    // Appends the triangles that also hold a point of a triangle: the neighbour across the edge that it lies on, or the
    // others around the corner.
    static int AddNeigTri(const Primitive::Triangle& triangle, const Math::Algebra::GPointDouble& p,
                          Collection::TableSimpleOf<Primitive::Triangle>& triangles);

    // Frees a vertex that has left its polyline, with its vector and its extra data.
    static void DeleteVertex(Primitive::LineVertex* vertex) noexcept;

    // The part of the line from a to b that is as long as a cloud's box. 1, and nothing written, for an empty cloud.
    static int RetrieveBestLineExtremities(const Cloud::GCloud& cloud, const Math::Algebra::GPointDouble& a,
                                           const Math::Algebra::GPointDouble& b, Math::Algebra::GPointDouble& start,
                                           Math::Algebra::GPointDouble& end);

    // "D", a line for each vertex, and "F". A single vertex is written twice.
    static void WriteLineInAscFile(const GMultiLine& line, std::ostream& stream);
};

}  // namespace kyl::Data::Line
