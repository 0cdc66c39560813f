// Reads the triangles of an STL file, and makes one vertex of equal positions.
//
//     const auto [output, exitCode] = STL::Load({path});
//
// Positions keep seven digits, those of text files, too. For survey coordinates take GPolyhedron::ReadExplodedPoly,
// which reads text with all its digits.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Surface::Experimental {

class STL {
public:
    enum Kind : std::int32_t { Ascii = 0, Binary = 1, Automatic = 2 };

    struct LoadInput {
        const IO::FilePath& FilePath;
        std::int32_t FileKind = Automatic;
        bool OrientByNormals = false;     // turns triangles whose stored normal points to their other side
        bool SkipInfiniteFacets = false;  // those with a coordinate that isn't finite, or above 1e36
        General::Thermometer* ProgressBar = nullptr;
    };
    struct LoadOutput {
        std::vector<Data::Surface::Mesh> Meshes;  // one for each solid that has triangles
    };
    enum class ExitCodeLoad : std::uint32_t { Success = 0, ImpossibleToOpenFile = 1, NotStl = 2, Failure = 3 };

    // Triangles that share an edge are linked, also where the file has them turned against each other. For operations
    // that need one orientation, GPolyhedron2::CheckInvertPolyTri mends that.
    // A text file that breaks off gives what stands before.
    static Container::Result<LoadOutput, ExitCodeLoad> Load(const LoadInput& iParam);
};

}  // namespace kyl::IO::Surface::Experimental
