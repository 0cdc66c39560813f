// Each group stands in the source that will hold it, see GCloud.h.
#include "kyl/data/cloud/GCloud.h"

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/NotBuiltYet_internal.h"

namespace kyl::Data::Cloud {

using General::KylString;

// HeightGrids
int GCloud::LoadCloudESRI(const KylString&, Thermometer*) { NotBuiltYet("reading ESRI rasters"); }
void GCloud::LoadCloudCSLM(const KylString&, unsigned short, Thermometer*) { NotBuiltYet("reading CSLM files"); }

// Dmis
void GCloud::LoadCloudDmis(const KylString&) { NotBuiltYet("reading DMIS files"); }
int GCloud::SaveDmis(const KylString&, const KylString&, short, Thermometer*) const {
    NotBuiltYet("writing DMIS files");
}

// AsciiWriter
int GCloud::SaveAscii(const KylString&, unsigned short, Thermometer*, int, const char*, int) const {
    NotBuiltYet("writing a cloud as text");
}

// Iges
short GCloud::SaveIges(const KylString&, int, Thermometer*) const { NotBuiltYet("writing IGES files"); }

// ConvexMesh
std::unique_ptr<GPolyhedron> GCloud::ConvexMesh(GVector3, Thermometer*, char*) const {
    NotBuiltYet("a mesh over the convex outline of a cloud");
}

// ProjectOnPoly
int GCloud::ProjectOnPoly(const Mesh&, PointCloud*, const GVector3*, const GPointDouble*, unsigned) {
    NotBuiltYet("a cloud projected on a mesh");
}

}  // namespace kyl::Data::Cloud
