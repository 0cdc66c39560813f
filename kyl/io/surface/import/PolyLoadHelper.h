// The loader behind the readers of loose triangles: makes one mesh of them, in which corners at the same place are one
// vertex and triangles know their neighbours. It takes what it gets: orientation, and edges that fit within a tolerance
// only, are the business of ReadExplodedPoly. What comes twice the same way round counts once, and of a closed surface
// with a back for each triangle, one side stays; but both sides of a sheet come, and faces that solids have in common.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/io/surface/import/MeshLineParser.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Data::Surface::Helper::PolyLoadHelper {

enum LoadFlags : unsigned {
    Explode = 1,           // for the caller
    MoveVertices = 2,      // of the reduction
    RemeshLocally = 4,     // of the reduction
    CountOnly = 8,         // builds no mesh
    SkipOrientation = 16,  // for the caller
    OrientPieces = 16,  // the same bit, as the loader takes it: those that are reduced while reading are oriented first
};

struct LoadParameters {
    IO::MeshImport::MeshImportFormat Format{};
    double Accuracy = 0.0;                 // for the caller: within it, corners are joined
    double* ReductionDeviation = nullptr;  // huge files are reduced while they are read; 0: automatic, below 0: not
    unsigned Flags = 0;                    // LoadFlags
    const int* TriangleStep = nullptr;     // takes every n-th triangle only
    const double* SharpEdgeDeviation = nullptr;
    const double* SharpEdgeAngle = nullptr;  // in degrees
    double DeviationDivisor = 10000.0;       // of the automatic deviation
    std::uint32_t PieceLength = 300'000;     // in triangles: huge files are reduced by pieces of it
};

struct LoadResult {
    enum class Status : std::uint32_t { Built = 0, Counted = 1, UnknownFormat = 2 };

    // Faces and triangles that were refused, or are missing where a text breaks off; how many there are with CountOnly.
    std::uint32_t Code = 0;
    std::unique_ptr<GPolyhedron> Mesh;
    Math::Algebra::GPointDouble Min{2e100, 2e100, 2e100}, Max{-2e100, -2e100, -2e100};  // of what was reduced
    // Of MeshImportFormat::IndexedTriangles, unless reduced: which record a triangle was made of, by its table index.
    std::vector<IO::MeshImport::TriangleRecord*> TriangleRecords;
    Status Status = Status::Built;
    bool IsReduced = false;  // while it was read, but for its seams. OBJ files and meshes with values aren't
    // What is known of the mesh already, so that nobody needs to look.
    bool IsOriented = false;  // neighbours run through their edges in opposite directions
    bool IsOnePiece = false;  // all triangles hang together, and use all vertices
};

// The memory source is null for files. The cloud, which may be null, gets the positions of the vertices. Throws an
// exception of EFileError when the file can't be read.
LoadResult LoadFacets(const LoadParameters& parameters, const General::KylString& path, void* memory,
                      IO::MeshImport::MeshReport& report, General::Thermometer* progress, Cloud::GCloud* cloud);

// The same from a source that is open.
LoadResult LoadFacets(const LoadParameters& parameters, IO::MeshImport::MeshLineParser& source,
                      IO::MeshImport::MeshReport& report, General::Thermometer* progress, Cloud::GCloud* cloud);

}  // namespace kyl::Data::Surface::Helper::PolyLoadHelper
