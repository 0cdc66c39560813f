// The borders of a mesh as closed polylines, the longest first.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractMeshAllFreeContour {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        // The mesh lies to the left of each, as seen from where its normals point.
        std::vector<Data::Line::Multiline> Contours;
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, UnexpectedError = 2 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
