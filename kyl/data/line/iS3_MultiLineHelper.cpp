#include "kyl/data/line/iS3_MultiLineHelper_internal.h"

#include <algorithm>
#include <ostream>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Line {

using Math::Utility::s_AbsoluteAccuracy;

int iS3_MultiLineHelper::AddNeigTri(const Triangle& triangle, const GPointDouble& p,
                                    Collection::TableSimpleOf<Triangle>& triangles) {
    GPointDouble foot;
    double weights[3];
    const int location = triangle.ProjPtTri(p, nullptr, foot, weights);
    if (location >= Triangle::Location::Nowhere) return Neighbors::Added;

    int corner = location - Triangle::Location::FirstCorner, edge = location;
    if (location < Triangle::Location::FirstCorner) {
        int zeros = 0, lastZero = 0, lastOther = 0;
        for (int i = 0; i < 3; ++i) {
            const bool isZero = weights[i] < s_AbsoluteAccuracy;
            zeros += isZero;
            (isZero ? lastZero : lastOther) = i;
        }
        corner = zeros >= 2 ? lastOther : -1;
        if (location < 0 && zeros == 0) return Neighbors::Inside;
        if (location < 0) edge = Primitive::NextCorner(lastZero);  // the one opposite
    }
    if (corner < 0) {
        if (!triangle.Neighbor[edge]) return Neighbors::SurfaceEnds;
        triangles.Add(triangle.Neighbor[edge]);
        return Neighbors::Added;
    }

    const Primitive::MeshVertex* const vertex = triangle.Vertex[corner];
    const auto isOnBorder = [vertex](const Triangle& t) {
        const int k = t.FindVertexIndex(vertex);
        return k >= 0 && !(t.Neighbor[k] && t.Neighbor[Primitive::PreviousCorner(k)]);
    };
    const std::uint32_t before = triangles.size();
    triangle.TriangleAroundVertex(vertex, triangles);
    return isOnBorder(triangle) || std::any_of(triangles.begin() + before, triangles.end(),
                                               [&](const Triangle* t) { return isOnBorder(*t); })
               ? Neighbors::SurfaceEnds
               : Neighbors::Added;
}

void iS3_MultiLineHelper::DeleteVertex(Primitive::LineVertex* vertex) noexcept { delete vertex; }

int iS3_MultiLineHelper::RetrieveBestLineExtremities(const Cloud::GCloud& cloud, const GPointDouble& a,
                                                     const GPointDouble& b, GPointDouble& start, GPointDouble& end) {
    if (CoreOf(cloud).GetNumber() == 0) return 1;
    const GPointDouble low = CoreOf(cloud).GetLowerPoint(), high = CoreOf(cloud).GetUpperPoint();
    double least = 0.0, most = 0.0;
    for (int i = 0; i < 8; ++i) {
        const GPointDouble corner(i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z);
        GPointDouble foot;
        const double t = Math::Projection::ProjPtLine(foot, corner, a, b, 0);
        if (i == 0 || t < least) least = t, start = foot;
        if (i == 0 || t > most) most = t, end = foot;
    }
    return 0;
}

void iS3_MultiLineHelper::WriteLineInAscFile(const GMultiLine& line, std::ostream& stream) {
    const auto write = [&](const GPointDouble& p) { stream << p.x << " " << p.y << " " << p.z << "\n"; };
    const std::streamsize before = stream.precision(20);
    stream << "D\n";
    for (const Primitive::LineVertex* v : line.GetVertices()) write(v->Position);
    if (line.GetPointCount() == 1) write(line.GetPoint(0));
    stream << "F" << std::endl;
    stream.precision(before);
}

}  // namespace kyl::Data::Line
