// Triangles in memory, as the functions of GPolyhedron2.h and MeshLineParser take them.
//
//     GlPolyArrays arrays{.Vertices = positions, .VertexCount = 4, .Indices = indices, .WideIndices = true,
//                         .TriangleCount = 2};
//     int err = 0;
//     const auto meshes = GPolyhedron2::ReadExplodedPoly({}, {}, &arrays, err, progress,
//                                                        unsigned(MeshImportFormat::GlArrays), 0.0, true);
//
// All is borrowed until the call returns.
#pragma once

#include <cstdint>

#include "kyl/data/extradata/PrimitiveExtraData.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/Fwd.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::IO::MeshImport {

// MeshImportFormat::GlArrays: arrays such as graphics libraries use.
struct GlPolyArrays {
    const void* Vertices = nullptr;  // three coordinates for each
    bool DoubleVertices = false;     // doubles, else floats
    std::int32_t VertexCount = 0;    // triangles with other vertices are left out
    const void* Indices = nullptr;   // three for each triangle; null: the vertices as they follow one another
    bool WideIndices = false;        // 32 bits, else 16
    std::int32_t TriangleCount = 0;
    bool OneBased = false;
    const float* TextureCoordinates = nullptr;  // two for each vertex, or null
};

// MeshImportFormat::PointTriples is a Collection::TableClusterOf<GPointDouble> with three points for each triangle.

// MeshImportFormat::IndexedTriangles: meshes that are being merged.
struct TriangleRecord {
    std::uint32_t Vertices[3] = {};
    Data::ExtraData::PrimitiveExtraData ExtraData;  // the new triangle gets a copy
    Data::Primitive::Triangle* Made = nullptr;      // the triangle made of the record
};
struct IndexedTriangleSet {
    Collection::TableClusterOf<Data::Primitive::MeshVertex> Vertices;  // the new ones get copies of their extra data
    Collection::TableClusterOf<TriangleRecord> Triangles;
    bool HasValues = false;  // the new mesh is of FloatValue
};

}  // namespace kyl::IO::MeshImport
