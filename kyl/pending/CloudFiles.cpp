/*
 * Ends the thinning, the grid size and the exchange formats of GCloud in NotBuiltYet, with a text
 * that names what was asked for. No argument is read, so no file is opened and no cloud changes
 * before that call.
 */
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

using General::KylString;
using Clouds = Collection::TableSimpleOf<GCloud>;

// Thinning out
int GCloud::Reduce(unsigned, Thermometer*) { NotBuiltYet("thinning out a cloud"); }
// Const, unlike the overload above: the source stays as it is, and the GCloud passed by reference
// is the one that may change.
int GCloud::Reduce(unsigned, GCloud&, Thermometer*) const { NotBuiltYet("thinning out a cloud"); }
int GCloud::ReduceBest(double, double, GCloud&, Thermometer*) const { NotBuiltYet("thinning out a cloud"); }
int GCloud::GetGridSize(unsigned&, double&) { NotBuiltYet("grid size of a cloud"); }

// Exchange formats
int GCloud::TransferFloatDataToColorVal(float, float) { NotBuiltYet("intensities of cloud files"); }
int GCloud::LoadCloudAscii(const KylString&, const char*, const char*, char, int, Thermometer*, unsigned) {
    NotBuiltYet("clouds from text");
}
// Returns void where the overload above returns int, so a caller gets no value back from this one.
void GCloud::LoadCloudAscii(const KylString&, Thermometer*, unsigned, const char*, unsigned) {
    NotBuiltYet("clouds from text");
}
int GCloud::LoadCloudPtx(const KylString&, Clouds&, Thermometer*, unsigned, unsigned) { NotBuiltYet("PTX files"); }
int GCloud::SavePtx(const KylString&, short, Thermometer*) const { NotBuiltYet("PTX files"); }
// Takes the table as a reference to a pointer, so the caller's pointer itself can be set;
// LoadCloudPtx gets a table that must already exist.
int GCloud::LoadCloudPts(const KylString&, int, Clouds*&, Thermometer*, unsigned) { NotBuiltYet("PTS files"); }
int GCloud::SavePts(const KylString&, short, Thermometer*) const { NotBuiltYet("PTS files"); }
void GCloud::LoadCloud3PI(const KylString&, Thermometer*, int) { NotBuiltYet("3PI files"); }
int GCloud::LoadCloudPsl(const KylString&, Thermometer*, unsigned, unsigned) { NotBuiltYet("Psl files"); }
void GCloud::LoadCloudRaw(const KylString&) { NotBuiltYet("raw cloud files"); }
void GCloud::LoadCloudSTL(const KylString&, Thermometer*, int) { NotBuiltYet("clouds from STL files"); }
int GCloud::LoadCloudPLY(const KylString&, Thermometer*, unsigned) { NotBuiltYet("clouds from PLY files"); }

}  // namespace kyl::Data::Cloud
