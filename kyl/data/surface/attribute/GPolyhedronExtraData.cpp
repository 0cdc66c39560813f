#include "kyl/data/extradata/ExtraDataOfElements_internal.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

using namespace ExtraData::Details;
using Table = GPolyhedron::MeshExtraDataTable;

bool GPolyhedron::AddTriangleExtraData(int typeId, Table* all) { return AddToAll(Triangles, typeId, all); }
bool GPolyhedron::AddVertexExtraData(int typeId, Table* all) { return AddToAll(Vertices, typeId, all); }
bool GPolyhedron::GetTriangleExtraData(int typeId, Table& all) const { return GetFromAll(Triangles, typeId, all); }
bool GPolyhedron::GetVertexExtraData(int typeId, Table& all) const { return GetFromAll(Vertices, typeId, all); }
bool GPolyhedron::DeleteTriangleExtraData(int typeId) { return DeleteFromAll(Triangles, typeId); }
bool GPolyhedron::DeleteVertexExtraData(int typeId) { return DeleteFromAll(Vertices, typeId); }
bool GPolyhedron::IsExtraDataDefinedOnAllTriangles(int typeId) const { return IsOnAll(Triangles, typeId); }
bool GPolyhedron::IsExtraDataDefinedOnAllVertices(int typeId) const { return IsOnAll(Vertices, typeId); }

}  // namespace kyl::Data::Surface
