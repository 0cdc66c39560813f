// Splits a mesh into its curved and its flat part, such as the fillets of a machined part and the faces between them.
//
// The radius of a vertex is the smaller of its two radii of curvature, see MeshCurvature. A triangle is curved when one
// of its corners has a radius below the threshold, and flat when one has a radius above it: so it may be both. Vertices
// without a curvature don't count. The mesh needs no normals.
//
// Each triangle gets a CurvatureSelectionExtraData that tells whether it is in the curved part, whichever part is
// selected. After a failure the mesh is as it was. Exceptions reach the caller.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection {

struct CurvatureSelector {
    static constexpr double NotUsed = -1.0;

    struct Input {
        bool SelectHighCurvature = true;  // else the flat part
        double SelectionRadius = 0.0;     // of the neighbourhoods that give the curvature; 0: five rings
        double RadiusThreshold = 0.0;
        // Gaps in the selection are closed, and then specks dropped, up to a radius of so many SelectionRadius.
        double CleaningFactor = 0.0;
        // These two hold whatever the cleaning did. Triangles that pass the strict threshold are selected. It lies on
        // the selected side of RadiusThreshold, and the other one opposite; only for the curved part may they equal it.
        double StrictRadiusThreshold = NotUsed;
        double ExclusionRadiusThreshold = NotUsed;  // triangles with all corners beyond it aren't selected
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    struct Output {  // by table index, ascending
        std::vector<unsigned> SelectedTriangles;
        std::vector<unsigned> UnselectedTriangles;
        std::vector<unsigned> StrictTriangles;
        std::vector<unsigned> ExcludedTriangles;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidMesh = 1,  // a vertex has no triangle
        InvalidStrictThreshold = 2,
        InvalidExclusionThreshold = 3,
        CurvatureError = 4,  // as with a negative SelectionRadius, or a stop during that stage
        CleaningError = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Selection
