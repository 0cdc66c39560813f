// Each group stands in the source that will hold it, see GPolyhedron.h. What nothing calls yet isn't listed.
#include "kyl/data/surface/GPolyhedron.h"

#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Surface {

// Transform
void GPolyhedron::operator+=(const GVector3&) { NotBuiltYet("moving a mesh"); }
bool GPolyhedron::operator*=(const Matrix3x4&) { NotBuiltYet("transforming a mesh"); }

// Orientation
void GPolyhedron::Invert(short) { NotBuiltYet("turning a mesh inside out"); }

// Mass
double GPolyhedron::GetSurface(GPointDouble*) const { NotBuiltYet("surface of a mesh"); }
Math::Algebra::GPointDouble GPolyhedron::GetCentroid(double*) const { NotBuiltYet("centroid of a mesh"); }
double GPolyhedron::GetVolume(GPointDouble*, bool) const { NotBuiltYet("volume of a mesh"); }
double GPolyhedron::AverageEdgeLength(bool) const { NotBuiltYet("edge length of a mesh"); }
Math::Algebra::GVector3 GPolyhedron::GetAverageNormal() const { NotBuiltYet("average normal of a mesh"); }
int GPolyhedron::IsClosed() const { NotBuiltYet("whether a mesh is closed"); }

// Values
int GPolyhedron::GetBoundingBox(GPointDouble&, GPointDouble&, int, const Matrix3x4*) const {
    NotBuiltYet("box of a mesh");
}
double GPolyhedron::GetMaxDimension() const { NotBuiltYet("box of a mesh"); }

// Merge
void GPolyhedron::AddCompound(Collection::TableSimpleOf<GPolyhedron>&, int, Thermometer*) {
    NotBuiltYet("merging meshes");
}
void GPolyhedron::AddCompound(std::unique_ptr<GPolyhedron>, int, Thermometer*) { NotBuiltYet("merging meshes"); }
void GPolyhedron::AddCompound(GPolyhedron&, int, Thermometer*) { NotBuiltYet("merging meshes"); }

// Links
int GPolyhedron::GetNumberOfPieces(bool) const { NotBuiltYet("pieces of a mesh"); }

// Edges
void GPolyhedron::RemoveTriFromPoly(std::vector<Triangle*>&) { NotBuiltYet("removing triangles from a mesh"); }

// Manifold
GPolyhedron::ExitCodeManifold GPolyhedron::IsManifold(Thermometer*) const { NotBuiltYet("whether a mesh is manifold"); }

// Normals
void GPolyhedron::UpdateCompressedNormal(int) const { NotBuiltYet("normals of a mesh"); }

// Selection
void GPolyhedron::ResetAttribSelect(int) { NotBuiltYet("selecting all elements of a mesh"); }
void GPolyhedron::UnselectAllAttribSelect(int) { NotBuiltYet("unselecting all elements of a mesh"); }
std::uint32_t GPolyhedron::CountSelectedTriangles() const { NotBuiltYet("selected triangles of a mesh"); }
std::uint32_t GPolyhedron::CountSelectedVertices() const { NotBuiltYet("selected vertices of a mesh"); }

// ExtraData
bool GPolyhedron::AddTriangleExtraData(int, MeshExtraDataTable*) { NotBuiltYet("extra data of all triangles"); }
bool GPolyhedron::AddVertexExtraData(int, MeshExtraDataTable*) { NotBuiltYet("extra data of all vertices"); }
bool GPolyhedron::GetTriangleExtraData(int, MeshExtraDataTable&) const { NotBuiltYet("extra data of all triangles"); }
bool GPolyhedron::GetVertexExtraData(int, MeshExtraDataTable&) const { NotBuiltYet("extra data of all vertices"); }
bool GPolyhedron::DeleteTriangleExtraData(int) { NotBuiltYet("extra data of all triangles"); }
bool GPolyhedron::DeleteVertexExtraData(int) { NotBuiltYet("extra data of all vertices"); }
bool GPolyhedron::IsExtraDataDefinedOnAllTriangles(int) const { NotBuiltYet("extra data of all triangles"); }
bool GPolyhedron::IsExtraDataDefinedOnAllVertices(int) const { NotBuiltYet("extra data of all vertices"); }

// Persistence
int GPolyhedron::BinSave(IO::ReadWrite&, Thermometer*, char*) const { NotBuiltYet("stored form of a mesh"); }
int GPolyhedron::BinRead(IO::ReadWrite&, Thermometer*, char*) { NotBuiltYet("stored form of a mesh"); }

// Search
int GPolyhedron::IsSelected(Selection::GCompSelRect&) { NotBuiltYet("rectangle selection of a mesh"); }
int GPolyhedron::IsSelected(Selection::GCompSel&) { NotBuiltYet("picking a mesh"); }

}  // namespace kyl::Data::Surface
