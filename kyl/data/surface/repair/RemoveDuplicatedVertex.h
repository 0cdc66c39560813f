// Makes one vertex of those at the same place, such as are left when triangles of several meshes come together. Where
// the normals differ they stay apart, so that sharp edges stay sharp. Triangles between those that become one are
// removed, and the surface stays whole.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::Fusion {

class RemoveDuplicatedVertex {
public:
    struct Input {
        double LimitAngle = 0.0;  // between normals that still go together, in radians
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;  // on a mesh that shows values, vertices of different values stay apart too
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, BadLimitAngle = 2, WeldFailed = 3 };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

// ---- Its steps

std::vector<MeshVertex*> GetVerticesWithSameCoordinates(const MeshVertex& v, std::span<MeshVertex* const> nearby);

// Orders for sorting: by x, y, z and the table's index; and with the colour or value before the index.
bool CompareVrtxCoordinates(const MeshVertex* a, const MeshVertex* b);
bool CompareVrtxCoordsAndInspection(const MeshVertex* a, const MeshVertex* b);

// Decides which of the vertices at one place become one. The Scratch of one that goes then points to the one that takes
// its place, and is null for the others, of which those that stand for several have their mean normal. The number of
// vertices that stay is added to the count.
void MergeNormals(std::span<MeshVertex* const> group, double minimumCosine, std::size_t& keptCount);
double ComputeNormalWeight(const MeshVertex& v);  // in that mean: the area of its largest triangle

}  // namespace kyl::Algo::Fusion
