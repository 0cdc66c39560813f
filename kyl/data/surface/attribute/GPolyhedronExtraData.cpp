#include "kyl/data/extradata/ExtraDataOfElements.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

using namespace ExtraData;
using Table = GPolyhedron::MeshExtraDataTable;

bool GPolyhedron::AddTriangleExtraData(int typeId, Table* all) { return AddExtraData_Tpl(Triangles, typeId, all); }
bool GPolyhedron::AddVertexExtraData(int typeId, Table* all) { return AddExtraData_Tpl(Vertices, typeId, all); }
bool GPolyhedron::GetTriangleExtraData(int typeId, Table& all) const {
    return GetExtraData_Tpl(Triangles, typeId, all);
}
bool GPolyhedron::GetVertexExtraData(int typeId, Table& all) const { return GetExtraData_Tpl(Vertices, typeId, all); }
bool GPolyhedron::DeleteTriangleExtraData(int typeId) { return DeleteExtraData_Tpl(Triangles, typeId); }
bool GPolyhedron::DeleteVertexExtraData(int typeId) { return DeleteExtraData_Tpl(Vertices, typeId); }
bool GPolyhedron::IsExtraDataDefinedOnAllTriangles(int typeId) const {
    return IsExtraDataDefinedOnAll_Tpl(Triangles, typeId);
}
bool GPolyhedron::IsExtraDataDefinedOnAllVertices(int typeId) const {
    return IsExtraDataDefinedOnAll_Tpl(Vertices, typeId);
}

}  // namespace kyl::Data::Surface
