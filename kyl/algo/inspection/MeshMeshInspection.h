// One mesh measured against another: a copy of one of the two whose vertices have the deviations as values.
//
// The measured mesh is sampled in steps of a 200th of the reference; if it is over three times as large, in wider steps
// far from the reference. Slivers have samples along their longest edges, each its own: where thousands meet in a
// vertex, that takes some seven times as long as on even triangles.
#pragma once

#include <cstdint>

#include "kyl/data/surface/Mesh.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Inspection {

struct MeshMeshInspection {
    struct Input {
        const Data::Surface::Mesh* MeasureMesh = nullptr;  // both required; borrowed, only read
        const Data::Surface::Mesh* ReferenceMesh = nullptr;
        double MaxDistance = 0.0;       // the greatest deviation that counts; 0: any
        bool StoreOnReference = false;  // else on the measured mesh; long edges are split, see GCompHelper.h
        bool ExcludeBorders = false;    // of the reference
        bool BothDirections = true;     // also against the direction
        bool SharpEdgesFlag1 = false;   // with either, the copy is cut at its sharp edges
        bool SharpEdgesFlag4 = false;
        double DistanceOffset = 0.0;                  // moves the reference along its normals
        Math::Algebra::GVector3 Direction = {};       // to measure along; null: to the nearest point
        General::Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        Data::Surface::Mesh Mesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMeasureMesh = 1,
        EmptyReferenceMesh = 2,
        UnexpectedError = 3,
        NoMeshResult = 4,  // the comparison failed, or was stopped
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Inspection
