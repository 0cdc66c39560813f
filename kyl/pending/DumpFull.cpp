// Which dumps are written, and where, is decided; the native files of each geometry are still to come.
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/platform/File.h"
#include "kyl/platform/TableSimple.h"

namespace kyl::DebugTool {

using namespace Data;
using Collection::Span;
using Math::Algebra::GPointDouble;
using Name = const std::string&;

void DumpFull::Feature(Name name, const Feature::GFeature&) {
    if (PathOf(name, ".fsd")) NotBuiltYet("file of a feature");
}
void DumpFull::ListOfFeatures(Name name, Span<const Feature::GFeature* const>) {
    if (PathOf(name, ".fsd")) NotBuiltYet("file of features");
}

void DumpFull::Point(Name name, const GPointDouble&) {
    if (PathOf(name, ".nsd")) NotBuiltYet("file of a point");
}
void DumpFull::Cloud(Name name, Span<const GPointDouble>) {
    if (PathOf(name, ".nsd")) NotBuiltYet("file of points");
}
void DumpFull::Cloud(Name name, const Cloud::PointCloud&) {
    if (PathOf(name, ".nsd")) NotBuiltYet("file of a cloud");
}
void DumpFull::Cloud(Name name, const Cloud::GCloud&) {
    if (PathOf(name, ".nsd")) NotBuiltYet("file of a cloud");
}

void DumpFull::Mesh(Name name, const Surface::Mesh&) {
    if (PathOf(name, ".msd")) NotBuiltYet("file of a mesh");
}
void DumpFull::Mesh(Name name, const Surface::GPolyhedron&) {
    if (PathOf(name, ".msd")) NotBuiltYet("file of a mesh");
}

void DumpFull::Multiline(Name name, const GPointDouble&, const GPointDouble&) {
    if (PathOf(name, ".mli")) NotBuiltYet("file of a segment");
}
void DumpFull::Multiline(Name name, const Line::GMultiLine&) {
    if (PathOf(name, ".mli")) NotBuiltYet("file of a polyline");
}
void DumpFull::Multiline(Name name, const Line::Multiline&) {
    if (PathOf(name, ".mli")) NotBuiltYet("file of a polyline");
}
// Without any polyline, these two write nothing, and the next one an empty file.
void DumpFull::ListOfMultilines(Name name, const Collection::TableSimpleOf<const Line::GMultiLine>& lines) {
    if (!lines.empty() && PathOf(name, ".mli")) NotBuiltYet("file of polylines");
}
void DumpFull::ListOfMultilines(Name name, Span<const Line::GMultiLine> lines) {
    if (!lines.empty() && PathOf(name, ".mli")) NotBuiltYet("file of polylines");
}
void DumpFull::ListOfMultilines(Name name, Span<const Line::Multiline>) {
    if (PathOf(name, ".mli")) NotBuiltYet("file of polylines");
}

// The point, then the segment from it along its normal, under the name name_normal.
void DumpFull::SurfacePoint(Name, const Feature::FSurfacePoint&) {
    if (IsActivated()) NotBuiltYet("files of a surface point");
}

void DumpEmpty::_DumpCloudWithDirections(DumpEmpty& tool, Name, const Cloud::GCloud&, bool, bool) {
    if (tool.IsActivated()) NotBuiltYet("files of a cloud's directions");
}

}  // namespace kyl::DebugTool
