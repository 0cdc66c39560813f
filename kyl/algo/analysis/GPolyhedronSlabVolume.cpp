// The volume of a mesh between two parallel planes.
//
// A field that points away from an axis across the planes, half as long as the distance to it, has the divergence 1 and
// doesn't flow through the planes. So the volume is its flow through what lies of the triangles between them, and the
// cuts need no lids. Only where the mesh has holes between the planes, a copy of that part is closed and measured.
#include <algorithm>
#include <array>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/reconstruction/FillContours.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Primitive::NextCorner;

namespace {

// Places are taken from an origin near the mesh, where the axis passes; heights are measured along the axis.
struct Slab {
    GPointDouble origin;
    GVector3 axis;
    double low, high;

    double HeightOf(const GPointDouble& p) const { return Dot(p - origin, axis); }

    bool HasFreeEdgeInside(const Triangle& t) const {
        const double margin = Math::Utility::s_AbsoluteAccuracy;
        for (int k = 0; k < 3; ++k) {
            const double a = HeightOf(t.Corner(k)), b = HeightOf(t.Corner(NextCorner(k)));
            if (!t.Neighbor[k] && std::max(a, b) > low + margin && std::min(a, b) < high - margin) return true;
        }
        return false;
    }

    // Through the part of the triangle below a height: a fan of what is left of its outline.
    double FlowBelow(const Triangle& t, double height) const {
        std::array<GVector3, 4> outline;
        std::size_t count = 0;
        for (int k = 0; k < 3; ++k) {
            const GVector3 a = t.Corner(k) - origin, b = t.Corner(NextCorner(k)) - origin;
            const double overA = Dot(a, axis) - height, overB = Dot(b, axis) - height;
            if (overA < 0.0) outline[count++] = a;
            if ((overA < 0.0) != (overB < 0.0)) outline[count++] = a + overA / (overA - overB) * (b - a);
        }
        double flow = 0.0;
        for (std::size_t i = 2; i < count; ++i) {
            const GVector3 centre = (outline[0] + outline[i - 1] + outline[i]) / 3.0;
            const GVector3 area = Cross(outline[i - 1] - outline[0], outline[i] - outline[0]) / 2.0;
            flow += Dot(centre - Dot(centre, axis) * axis, area) / 2.0;
        }
        return flow;
    }
    template <class Triangles>
    double FlowThrough(const Triangles& triangles) const {
        double flow = 0.0;
        for (const Triangle* const t : triangles) flow += FlowBelow(*t, high) - FlowBelow(*t, low);
        return flow;
    }

    // Moves the vertices beyond the planes onto them. False when none reaches a plane.
    bool Squeeze(GPolyhedron& mesh) const {
        bool isAnyReached = false;
        for (MeshVertex* const v : mesh.Vertices) {
            const double height = HeightOf(v->Position);
            isAnyReached |= height <= low || height >= high;
            v->Position += (std::clamp(height, low, high) - height) * axis;
        }
        return isAnyReached;
    }
};

double VolumeBetween(const GPolyhedron& mesh, const GPointDouble& lower, const GPointDouble& upper,
                     const GVector3& direction, Thermometer* progress) {
    using namespace Algo;
    std::vector<Triangle*> between;
    if (mesh.GetTriInBetweenPlanes({lower, upper}, {direction, -direction}, &between,
                                   GPolyhedron::BetweenPlanes::Either) != 0)
        return 0.0;
    Slab slab{between.front()->Corner(0), direction.Normalized(), 0.0, 0.0};
    slab.low = slab.HeightOf(lower);
    slab.high = slab.HeightOf(upper);
    if (!(slab.low < slab.high)) return 0.0;
    const double flow = slab.FlowThrough(between);
    if (std::none_of(between.begin(), between.end(), [&](const Triangle* t) { return slab.HasFreeEdgeInside(*t); }))
        return flow;

    std::vector<unsigned> indices;
    for (const Triangle* const t : between) indices.push_back(t->TableIndex);
    const Mesh whole(const_cast<GPolyhedron*>(&mesh), Conversion::DontTakeOwnership());  // which is only read
    Mesh part = MeshToolbox::GetSubMesh::Compute({whole, indices, /*KeepTextures=*/false}).Output.ExtractedMesh;
    if (part.IsEmpty()) return 0.0;

    ProgressStages stages(progress, {0.1, 0.9});
    stages.Next();
    const bool isCut = slab.Squeeze(part.Convert());
    const double lostBySqueezing = flow - slab.FlowThrough(part.Convert().Triangles);
    if (isCut) {
        const auto contours = Extraction::ExtractMeshAllFreeContour::Compute({part}).Output.Contours;
        Reconstruction::FillContours::InOut inOut{&part};
        Reconstruction::FillContours::Compute(
            {.Contours = contours, .ProgressBar = stages.Next(), .ForceFilling = true}, inOut);
    }
    const double volume = part.Convert().GetVolume(nullptr, false);
    return part.IsClosed() ? volume + lostBySqueezing : -volume;
}

}  // namespace

double GPolyhedron::GetVolume(const GPointDouble& lower, const GPointDouble& upper, const GVector3& direction,
                              Thermometer* progress) const {
    const Mesh oriented = GPolyhedron2::OrientedAlike(*this);  // files may have triangles turned over
    return VolumeBetween(oriented.Convert(), lower, upper, direction, progress);
}

}  // namespace kyl::Data::Surface
