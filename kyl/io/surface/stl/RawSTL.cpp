/*
 * Decides the kind of file first, then gathers its corners into one flat list, three for each
 * triangle in the order of the file. The corners are numbered 0, 1, 2 and so on, so no two
 * triangles share a vertex. The path is opened twice, once to tell the kind and once to read.
 */
#include "kyl/io/surface/stl/RawSTL.h"

#include <numeric>
#include <vector>

#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/io/surface/stl/StlReader_internal.h"

namespace kyl::IO::Surface::Experimental {

namespace {

std::vector<GPointDouble> ReadAscii(const FilePath& path) {
    FileContainer file(path, EFileOpenMode::TextRead);
    TextLines lines(file);
    std::vector<GPointDouble> points;
    while (lines.Next()) {
        General::TextScanner first(lines.Get());
        if (!IsWord(first.TakeWord(), "vertex")) continue;
        GPointDouble p[3];
        if (!TakePoint(first, p[0])) return points;
        for (int k = 1; k < 3; ++k) {
            if (!lines.NextFilled()) return points;
            General::TextScanner line(lines.Get());
            if (!IsWord(line.TakeWord(), "vertex") || !TakePoint(line, p[k])) return points;
        }
        // Added three at once, so the number of points stays a multiple of 3 even when a facet
        // breaks off after its second vertex.
        points.insert(points.end(), p, p + 3);
    }
    return points;
}

}  // namespace

Container::Result<Mesh, RawSTL::ExitCodeLoad> RawSTL::Load(const LoadInput& iParam) {
    const StlKind kind = FindStlKind(iParam.FilePath);
    if (kind == StlKind::Missing) return {{}, ExitCodeLoad::ImpossibleToOpenFile};
    if (kind == StlKind::Damaged) return {{}, ExitCodeLoad::NotStl};

    std::vector<GPointDouble> points;
    if (kind == StlKind::Ascii) {
        points = ReadAscii(iParam.FilePath);
    } else {
        FileContainer file(iParam.FilePath, EFileOpenMode::BinaryRead);
        BinaryStlReader reader(file);
        if (!reader.HasHeader()) return {{}, ExitCodeLoad::NotStl};
        while (const std::size_t count = reader.ReadBlock())
            for (std::size_t i = 0; i < count; ++i)
                for (const auto& p : reader.GetFacet(i).Vertex) points.emplace_back(p);
        // The blocks are read to the end of the file whatever its count says: 12 facets under a
        // count of 13 give 36 points against 39.
        if (points.size() != 3 * std::size_t(reader.GetCount())) return {{}, ExitCodeLoad::WrongTriangleCount};
    }
    std::vector<unsigned> corners(points.size());
    std::iota(corners.begin(), corners.end(), 0u);
    return {Mesh(Algo::Reconstruction::MeshFromArrays(points, corners, false, nullptr)), ExitCodeLoad::Success};
}

}  // namespace kyl::IO::Surface::Experimental
