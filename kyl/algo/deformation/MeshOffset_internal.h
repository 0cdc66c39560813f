// What the offset of a mesh keeps for its vertices and triangles. The records stay on both meshes until the next offset
// replaces them, and go neither into copies nor into files. Their pointers and indices hold only as long as both meshes
// live and aren't edited.
//
// A raw normal is as long as twice the area of its triangle. A free edge starts at the first of its two corners.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Deformation::MeshOffsetInternal {

// Vertex, of the plain offset.
class BlocInfoNormVrtx : public Data::ExtraData::MeshExtraData<BlocInfoNormVrtx> {
public:
    static std::string GetStaticType() { return "BlocInfoNormVtx"; }

    GVector3 Direction;                     // of the offset; of length 1 in the input mesh only
    GVector3 RawNormal;                     // with a successor: the sum of the raw normals around the vertex
    MeshVertex* BorderSuccessor = nullptr;  // where the free edge ends, if exactly one starts here
    MeshVertex* Counterpart = nullptr;      // in the other mesh
    std::vector<std::uint32_t> NeighborVertices, IncidentTriangles;  // indices, rising, each once
    bool MultipleBorders = false;                                    // several free edges start here
};

// Triangle, of the plain offset.
class BlocInfoOffsetTri : public Data::ExtraData::MeshExtraData<BlocInfoOffsetTri> {
public:
    static std::string GetStaticType() { return "BlocInfoOffsetTri"; }

    GVector3 Normal;  // raw
    double NormalLength = 0.0;
    Triangle* Counterpart = nullptr;
};

// Vertex, of the result of an offset without auto-intersection.
class iS3_InfoOffsetPoly : public Data::ExtraData::MeshExtraData<iS3_InfoOffsetPoly> {
public:
    static std::string GetStaticType() { return "iS3_InfoOffsetPoly"; }

    GVector3 NormalSum;  // raw, before the move
    GVector3 Displacement;
    bool OnBorder = false;
};

// A moved copy without the inner vertices whose triangles would turn over; nothing when they couldn't be taken out.
// With 0 for alongNormals it moves against them.
std::optional<Mesh> OffsetPolyhedronWithoutAutoIntersection(const Mesh& mesh, int alongNormals, double offset,
                                                            Thermometer* progress);

}  // namespace kyl::Algo::Deformation::MeshOffsetInternal
