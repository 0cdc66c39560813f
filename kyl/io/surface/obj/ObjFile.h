// What an OBJ file says. It is read as a whole, since faces name vertices that may stand anywhere.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "kyl/io/surface/import/MeshLineParser.h"
#include "kyl/io/surface/obj/ObjMaterials.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::IO::MeshImport {

struct ObjFile {
    // Indices count from 0 and aren't checked; -1 for none.
    struct Corner {
        std::int32_t Vertex = -1, Texture = -1;
    };
    struct Face {
        std::uint32_t LineNumber, CornerCount;
    };
    // Faces that follow one another in the same group and material.
    struct Run {
        std::uint32_t Group = 0;  // how many group lines stand before
        std::string Material;
        std::size_t FirstFace = 0, FaceCount = 0, FirstCorner = 0, CornerCount = 0;
    };

    ObjFile() = default;
    // Throws E_ImpossibleToOpenFile, and E_SyntaxError for a vertex or texture coordinates with numbers missing.
    ObjFile(const FilePath& path, General::Thermometer* progress);

    LargeArray<Math::Algebra::GPointDouble> Points;
    LargeArray<Data::Primitive::ColorValue> Colours;  // of all points, or of none
    LargeArray<std::array<double, 2>> TextureCoordinates;
    LargeArray<Face> Faces;
    LargeArray<Corner> Corners;  // of one face after the other
    std::vector<Run> Runs;
    std::vector<std::uint8_t> FacesAtPoints;  // 3 for more; empty when there are triangles only
    std::uint32_t GroupCount = 0;
    std::optional<ObjMaterials> Materials;  // of the first library, if there are texture coordinates
};

// The triangles of some runs of a file.
std::unique_ptr<MeshLineParser> OpenObj(std::shared_ptr<const ObjFile> file, std::vector<const ObjFile::Run*> runs,
                                        MeshReport& report);

}  // namespace kyl::IO::MeshImport
