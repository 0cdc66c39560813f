// Selections on a mesh as lists of table indices: combining them, the way to elements and back, and marking them in the
// mesh. Lists may be in any order, and may repeat an index.
#pragma once

#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Selection {

using Collection::TableSimpleOf;

// ---- Sets. The arguments get sorted, and results ascend. Repetitions count: (1, 1, 1) less (1) is (1, 1).
std::vector<unsigned> Union(std::vector<unsigned>& a, std::vector<unsigned>& b);
std::vector<unsigned> Intersection(std::vector<unsigned>& a, std::vector<unsigned>& b);
std::vector<unsigned> Difference(std::vector<unsigned>& a, std::vector<unsigned>& b);
std::vector<unsigned> SymmetricDifference(std::vector<unsigned>& a, std::vector<unsigned>& b);

// The other triangles of the mesh. Triangles count by their indices alone.
std::vector<unsigned> Complement(const Mesh& mesh, std::vector<unsigned>& selection);
std::vector<Triangle*> Complement(Mesh& mesh, std::vector<Triangle*>& selection);
std::vector<const Triangle*> Complement(const Mesh& mesh, std::vector<const Triangle*>& selection);

// ---- Conversions, entry by entry. An index beyond the mesh gives null, and null gives NoTableIndex.
std::vector<Triangle*> IndicesToTriangles(Mesh& mesh, const std::vector<unsigned>& indices);
std::vector<const Triangle*> IndicesToTriangles(const Mesh& mesh, const std::vector<unsigned>& indices);
TableSimpleOf<Triangle> IndicesToTriangles_Table(Mesh& mesh, const std::vector<unsigned>& indices);
TableSimpleOf<const Triangle> IndicesToTriangles_Table(const Mesh& mesh, const std::vector<unsigned>& indices);

std::vector<unsigned> TrianglesToIndices(const TableSimpleOf<const Triangle>& triangles);
std::vector<unsigned> TrianglesToIndices(const TableSimpleOf<Triangle>& triangles);
std::vector<unsigned> TrianglesToIndices(const std::vector<Triangle*>& triangles);
std::vector<unsigned> TrianglesToIndices(const std::vector<const Triangle*>& triangles);
std::vector<unsigned> VerticesToIndices(const TableSimpleOf<const MeshVertex>& vertices);
std::vector<unsigned> VerticesToIndices(const TableSimpleOf<MeshVertex>& vertices);
std::vector<unsigned> VerticesToIndices(const std::vector<MeshVertex*>& vertices);
std::vector<unsigned> VerticesToIndices(const std::vector<const MeshVertex*>& vertices);

// ---- Selection marks. Other elements keep theirs; indices beyond the mesh are passed over.
void SelectTriangles(Mesh& mesh, const std::vector<unsigned>& indices);
void UnselectTriangles(Mesh& mesh, const std::vector<unsigned>& indices);
void SelectTrianglesAndTheirVertices(Mesh& mesh, const std::vector<unsigned>& indices);
void SelectVerticesOfTriangles(Mesh& mesh, const std::vector<unsigned>& indices);

}  // namespace kyl::Algo::Selection
