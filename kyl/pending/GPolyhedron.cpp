// Each group stands in the source that will hold it, see GPolyhedron.h.
#include "kyl/data/surface/GPolyhedron.h"

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/NotBuiltYet_internal.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Surface {

// RemeshRefine
std::unique_ptr<GPolyhedron> GPolyhedron::RemeshRefine(double, RemeshRefineFreeBorderPolicy, bool, const PointCloud*,
                                                       Thermometer*, double) const {
    NotBuiltYet("refining a mesh towards a cloud");
}

// SplitEData
int GPolyhedron::InitSplitEData(unsigned) { NotBuiltYet("parts of a mesh in colours"); }
int GPolyhedron::RemoveSplitEData() { NotBuiltYet("parts of a mesh in colours"); }
unsigned GPolyhedron::GetSplitEDataColorTypes() const { NotBuiltYet("parts of a mesh in colours"); }
unsigned GPolyhedron::GetSplitEDataEltsNumber(unsigned short) const { NotBuiltYet("parts of a mesh in colours"); }
unsigned GPolyhedron::GetSplitEDataVisibleEltsNumber() const { NotBuiltYet("parts of a mesh in colours"); }
int GPolyhedron::SetSplitEDataColor(unsigned short, unsigned) { NotBuiltYet("parts of a mesh in colours"); }
int GPolyhedron::DuplicateSplitEDataToContainer(SplitEDataContainer&) const {
    NotBuiltYet("parts of a mesh in colours");
}
int GPolyhedron::ApplySplitEDataContainer(const SplitEDataContainer&) { NotBuiltYet("parts of a mesh in colours"); }
int GPolyhedron::InvertSplitEDataParts(unsigned short&, const SplitEDataContainer*, unsigned,
                                       Collection::Span<const unsigned short>, SplitEDataContainer*, Thermometer*) {
    NotBuiltYet("parts of a mesh in colours");
}
int GPolyhedron::PopulateToSplitEDataFromSelectedTri(const std::vector<Triangle*>*, unsigned short&, unsigned,
                                                     Collection::Span<const unsigned short>, SplitEDataContainer*,
                                                     const SplitEDataContainer*, Thermometer*) {
    NotBuiltYet("parts of a mesh in colours");
}
std::unique_ptr<GPolyhedron> GPolyhedron::CreateFromSplitEData(Collection::Span<const unsigned short>,
                                                               Thermometer*) const {
    NotBuiltYet("parts of a mesh in colours");
}
std::unique_ptr<GPolyhedron> GPolyhedron::CreateFromSplitEData(unsigned short, Thermometer*) const {
    NotBuiltYet("parts of a mesh in colours");
}

// ReplacePart
short GPolyhedron::ReplacePart_Private(double) { NotBuiltYet("replacing triangles by a smooth patch"); }

// QuadRadial
std::unique_ptr<Collection::TableSimpleDOf<Line::GMultiLine>> GPolyhedron::QuadRadialMesh_Private(
    const GPointDouble&, const GPointDouble&, const GPointDouble*, int, double, double, Thermometer*) {
    NotBuiltYet("radial lines on a mesh");
}

}  // namespace kyl::Data::Surface
