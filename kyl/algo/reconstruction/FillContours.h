// Closes holes of a mesh that are given by their contours.
//
//     FillContours::InOut inOut{&mesh};
//     const auto [output, code] = FillContours::Compute(
//         {.Contours = contours, .ReturnUnfilledContours = true, .IsFilling2D = true, .ForceFilling = true}, inOut);
//
// A contour runs along the free edges of the mesh in their direction, as ExtractMeshAllFreeContour gives it: turned the
// other way, or beside them, it isn't found.
//
// Success doesn't mean that all holes are closed: ask for the unfilled contours. Without IsFilling2D and ForceFilling,
// a hole that only bad triangles could close stays open, in part or as a whole.
//
// A tension bends the patch by the normals of the border's vertices. All vertices get new ones for that.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

class FillContours {
public:
    struct Input {
        const std::vector<Data::Line::Multiline>& Contours;
        bool ReturnUnfilledContours = false;
        bool IsFilling2D = false;  // tries to fill each hole in a plane first
        bool CreateMissingVertices =
            false;                        // for points that are no vertex of the mesh; else their contour is left out
        bool StopIfIntersection = false;  // no triangle that cuts the mesh; nor, in space, one that covers a part of it
        double Tension = 0.0;
        General::Thermometer* ProgressBar = nullptr;
        std::optional<Math::Algebra::GVector3> ViewDirection = {};  // for filling in a plane
        bool DoConvexContour = false;                               // needs a view direction
        bool SetInternalAttribute = false;
        std::optional<double> WallThickness = {};
        std::optional<double> MaxTriLength = {};
        bool ForceFilling = false;
    };
    struct InOut {
        Data::Surface::Mesh* Mesh = nullptr;
    };
    struct Output {
        std::vector<Data::Line::Multiline> UnfilledContours;  // if they are asked for
    };
    enum class ExitCode : std::uint32_t { Success = 0, HoleFailed = 3, UnexpectedError = 4 };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Reconstruction
