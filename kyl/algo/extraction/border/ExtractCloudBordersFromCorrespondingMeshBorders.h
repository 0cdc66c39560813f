// The borders of a cloud that answer to given borders of a mesh of the same object, such as its nominal model.
//
// Mesh and cloud need the same unit and the same axes, but not the same place: the mesh's box is stretched onto the
// cloud's, so strays should be gone. A border of the cloud is taken if it starts within about 15 spacings of the given
// one, and is more than an eighth as long.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_set>
#include <vector>

#include "kyl/algo/extraction/border/CloudBorderOptions.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractCloudBordersFromCorrespondingMeshBorders {
    struct Input {
        const PointCloud& InputCloud;
        const std::vector<Multiline>& InputBordersOnCorrespondingMeshSeed;
        const Mesh& InputMesh;
        Thermometer* Thermo = nullptr;
        // HoleThreshold: 10 spacings without one, which passes over narrower holes. For 0 or less, 0.8 of the radius of
        // a circle that is as long as the shortest border of the mesh; the time grows with its square.
        CloudBorderOptions Options = {};
    };
    struct Output {                                                       // for each border given
        std::vector<std::shared_ptr<Multiline>> Borders;                  // null where none was found
        std::vector<std::unordered_set<std::uint64_t>> FlaggedPointSets;  // where following failed, or was corrected
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,        // at least one border was found
        PointsFlagged = 1,  // likewise
        NoBorder = 2,
        UnexpectedError = 3,  // or stopped
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
