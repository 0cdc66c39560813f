// Finds bumps and dents on a mesh: vertices that lie off a surface which their surroundings follow well.
//
//     mesh.UpdateNormals();  // a mesh from a file may have none
//     DefectDetection::InOut panel{mesh};
//     if (DefectDetection::Compute({.Radius = 20.0}, panel) == DefectDetection::ExitCode::Success)
//         ApplyColorsFromDefects(mesh, 0.1, 3.0, false);
//
// For each vertex a polynomial over its tangent plane is fitted to the ring of vertices from half the radius to the
// radius. The middle is left out so that a defect doesn't bend its own reference: take a radius of at least its width.
// Made for smooth panels: on machined parts and coarse meshes, edges and rounds lie off such a surface, and so count as
// defects.
#pragma once

#include <cstdint>
#include <deque>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Approximation {
class UVPlane;
}

namespace kyl::Algo::Experimental::Analysis {

struct DefectDetection {
    // Height: of the fitted surface over the vertex, so positive in a dent and negative on a bump. InverseMeanResidual:
    // 1 / the mean distance of the ring from that surface. Both are -1 where the ring fixes no surface, or has no more
    // vertices than the polynomial has coefficients.
    using DefectInfo = Data::ExtraData::DefectInfo;

    struct Input {
        double Radius = 0.0;          // in mesh units; above 0
        std::uint32_t FitDegree = 2;  // 1, 2 or 3; any other measures nothing, and gives (0, 0)
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;  // each vertex gets a DefectExtraData; its own normal is used
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidRadius = 1,
        InvalidMesh = 2,      // a vertex has no triangle
        UnexpectedError = 3,  // also when the user stops it; some vertices may have their new values
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

// What Compute stores for a vertex, from a ring that the caller has chosen. The plane's origin is the vertex, and its
// normal that of the surface. The degree is 1, 2 or 3.
template <int Degree>
DefectDetection::DefectInfo FitDefectInfo(const std::deque<const MeshVertex*>& ring,
                                          const Approximation::UVPlane& plane);

// Whether |Height| is above the first threshold, and above so many mean residuals.
bool IsDefect(const DefectDetection::DefectInfo& info, double heightThreshold, double ratioThreshold);
// The Height of a defect, else 0.
double GetDefectValue(const DefectDetection::DefectInfo& info, double heightThreshold, double ratioThreshold);

// Gives each vertex that as its float value; with asFlags, 1 for a defect and else 0. One that wasn't measured gets
// ColorValue::NoValue; when none was, the value type of the mesh is RgbColor.
void ApplyColorsFromDefects(Mesh& mesh, double heightThreshold, double ratioThreshold, bool asFlags);

}  // namespace kyl::Algo::Experimental::Analysis
