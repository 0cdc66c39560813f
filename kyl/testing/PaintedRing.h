// A ring that the vertices of a mesh show as colours or values, to tell whether an operation keeps it sharp.
//
//     PaintRing(mesh, MeshCore::RgbColor, {{30, 30, 0}, 18, 6});
//     ...
//     EXPECT_LT(std::ranges::max(ChangesOfPaint(before, after)), 0.1);
#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

struct Ring {  // seen from above
    GPointDouble Centre;
    double Radius, HalfWidth;
};

// With 200 in it and 0 around it: as red, or as a value between 0 and 255.
inline void PaintRing(Mesh& mesh, int valueType, const Ring& ring) {
    mesh.Convert().SetType(valueType);
    mesh.Convert().SetGradientRange(0.0f, 255.0f);
    for (MeshVertex* const v : mesh.GetVertices()) {
        const GVector3 way = v->Position - ring.Centre;
        const int level = std::abs(std::hypot(way.x, way.y) - ring.Radius) < ring.HalfWidth ? 200 : 0;
        if (valueType == GPolyhedron::FloatValue)
            v->Colour.SetValueFloat(float(level));
        else
            v->Colour.SetRGB(valueType == GPolyhedron::RgbColor ? level : 128, 0, 0);
        if (valueType == GPolyhedron::CompressedValue) v->Colour.SetCompressedValue(std::uint8_t(level / 2));
    }
}

inline double LevelOfPaint(const Mesh& mesh, const MeshVertex& v) {
    std::uint8_t r = 0, g = 0, b = 0;
    switch (mesh.Convert().GetType()) {
        case GPolyhedron::FloatValue:
            return v.Colour.GetValueFloat();
        case GPolyhedron::CompressedValue:
            return 2.0 * v.Colour.GetValueComp127();
        default:
            v.Colour.GetRGB(r, g, b);
            return r;
    }
}

// As cameras and lasers add it to what they see. The deviation is in levels.
inline void AddGrain(Mesh& mesh, double deviation) {
    Random random(1);
    std::normal_distribution<double> grain(0.0, deviation);
    const int valueType = mesh.Convert().GetType();
    for (MeshVertex* const v : mesh.GetVertices()) {
        const double level = std::clamp(LevelOfPaint(mesh, *v) + grain(random), 0.0, 250.0);
        if (valueType == GPolyhedron::FloatValue)
            v->Colour.SetValueFloat(float(level));
        else if (valueType == GPolyhedron::RgbColor)
            v->Colour.SetRGB(int(level), 0, 0);
        else
            v->Colour.SetCompressedValue(std::uint8_t(level / 2));
    }
}

// For each vertex of a mesh, how far its level is from what the other mesh shows there.
inline std::vector<double> ChangesOfPaint(const Mesh& before, const Mesh& after) {
    Mesh back = before.Clone();
    for (MeshVertex* const v : back.GetVertices()) v->Position.z += 1e-9;  // else it keeps what it has
    Data::Surface::CarryOver(after.Convert(), back.Convert());
    std::vector<double> changes;
    for (const MeshVertex* const v : before.GetVertices())
        changes.push_back(std::abs(LevelOfPaint(before, *v) - LevelOfPaint(back, back.GetVertex(v->TableIndex))));
    return changes;
}

}  // namespace kyl::Testing
