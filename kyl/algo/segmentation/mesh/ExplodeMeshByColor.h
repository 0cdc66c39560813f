// Cuts a coloured mesh into pieces of one class of colours each. The classes, or clusters, are the caller's.
//
// A region starts at the first triangle that is still free, with the cluster of its second corner, and takes across
// edges every free triangle that has a corner of that cluster. So a triangle between two colours goes to the region
// that reaches it first.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

class ExplodeMeshByColor {
public:
    struct Input {
        const Data::Surface::Mesh& Mesh;                   // only read
        std::optional<unsigned> MaxNumberOfClusters = {};  // of pieces: the largest ones are kept
        bool MergeSameClusterRegions = false;              // one piece for each cluster, which needn't hang together
        std::function<unsigned(const Data::Primitive::ColorValue&)> ColorToCluster;  // required; on this thread
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        // Those of the most triangles first. They are to show their colours, and so leave behind textures and the
        // triangles' extra data, which the other explosions keep. Their value type is FloatValue when the mesh has
        // values, and else RgbColor.
        std::vector<Data::Surface::Mesh> Meshes;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoColor = 1,          // and no values
        TooManyClusters = 2,  // the output holds the largest pieces
        Failure = 3,          // also without a function, and when a piece can't be copied
        EmptyMesh = 4,
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
