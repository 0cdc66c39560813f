// The geometry of dumps (kyl/foundation/Dump.h): each kind goes into its native file. What the writers answer isn't
// looked at, for a dump that fails must not disturb the algorithm.
#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Dump.h"
#include "kyl/io/cloud/NSD.h"
#include "kyl/io/feature/FSD.h"
#include "kyl/io/line/SetOfMLI.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/File.h"

namespace kyl::DebugTool {

using Collection::Span;
using Name = const std::string&;

namespace {

// The vectors of an extra data type, in world coordinates; null where a subset has none.
template <class T>
struct Directions {
    // Writes and Access aren't used by name here; they are for CloudRange, which takes a
    // Directions next to Coordinate.
    static constexpr bool Writes = false;
    class Reader : public Data::Cloud::Component::StoredValue {
    public:
        // The base finds the value by the type id of T alone, so the cast in Get must name the
        // Value of the same T.
        Reader(const Directions&, const Data::Cloud::GCloud& cloud)
            : StoredValue(General::GetFactoryTypeId<T>(), cloud) {}
        GVector3 Get(const Data::Cloud::CloudCursor& cursor) const {
            GVector3 v;
            if (const auto* const stored = static_cast<const typename T::Value*>(GetAddress())) {
                // A value is either a vector already or hands one out through VectorGet. The
                // choice is made at compile time, since a GVector3 needn't have that method.
                if constexpr (std::is_same_v<typename T::Value, GVector3>)
                    v = *stored;
                else
                    stored->VectorGet(v);
            }
            // The matrix is asked of the cursor for each point, as it may differ between subsets.
            return cursor.GetMatrix() * v;
        }
    };
    template <int IsConst>
    using Access = Reader;
};

// Draws each vector as a segment from its point, as long as the vector itself: (0, 0, 1) at (1, 2,
// 3) leads to (1, 2, 4).
template <class T>
std::vector<Data::Line::Multiline> SegmentsAlong(const Data::Cloud::GCloud& cloud) {
    std::vector<Data::Line::Multiline> segments;
    for (const auto& [p, v] : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::Coordinate(), Directions<T>())) {
        // Points without a direction would give segments of no length. They are left out, so there
        // can be fewer segments than points.
        if (v.nequals({})) segments.push_back(Data::Line::Multiline{p, p + v});
    }
    return segments;
}

}  // namespace

void DumpEmpty::_DumpCloudWithDirections(DumpEmpty& tool, Name name, const Data::Cloud::GCloud& cloud, bool normals,
                                         bool scanDirections) {
    // Checked first, because collecting the segments walks through the whole cloud.
    if (!tool.IsActivated()) return;
    const auto dump = [&](const char* suffix, const std::vector<Data::Line::Multiline>& segments) {
        // The list goes to the overload that also writes empty lists: a cloud without the wanted
        // directions still gets its file, with 0 polylines.
        tool.ListOfMultilines(name + suffix, Span<const Data::Line::Multiline>(segments));
    };
    tool.Cloud(name, cloud);
    if (normals) dump("__normals", SegmentsAlong<Data::ExtraData::CloudNormalExtraData>(cloud));
    if (scanDirections) dump("__scandirs", SegmentsAlong<Data::ExtraData::CloudScanDirExtraData>(cloud));
}

void DumpFull::Feature(Name name, const Data::Feature::GFeature& feature) {
    // The array only has to last until the call returns, as the file is written within it.
    const Data::Feature::GFeature* const list[] = {&feature};
    ListOfFeatures(name, list);
}
void DumpFull::ListOfFeatures(Name name, Span<const Data::Feature::GFeature* const> features) {
    if (const auto path = PathOf(name, ".fsd")) IO::Feature::FSD::Save({features, *path});
}

void DumpFull::Point(Name name, const GPointDouble& p) { Cloud(name, Span<const GPointDouble>(&p, 1)); }
void DumpFull::Cloud(Name name, Span<const GPointDouble> points) {
    // The path is asked for before the points are gathered, so that no cloud is built when there
    // is nothing to write.
    const auto path = PathOf(name, ".nsd");
    if (!path) return;
    Data::Cloud::PointCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPoint(p);
    IO::Cloud::NSD::Save({cloud, *path});
}
void DumpFull::Cloud(Name name, const Data::Cloud::PointCloud& cloud) {
    if (const auto path = PathOf(name, ".nsd")) IO::Cloud::NSD::Save({cloud, *path});
}
void DumpFull::Cloud(Name name, const Data::Cloud::GCloud& cloud) {
    // The handle takes a pointer to non-const, but is only passed on as const. DontTakeOwnership
    // matters: the cloud belongs to the caller and must outlast this temporary handle.
    Cloud(name,
          Data::Cloud::PointCloud(const_cast<Data::Cloud::GCloud*>(&cloud), Data::Conversion::DontTakeOwnership()));
}

void DumpFull::Mesh(Name name, const Data::Surface::Mesh& mesh) {
    if (const auto path = PathOf(name, ".msd")) IO::Surface::MSD::Save({mesh, *path});
}

void DumpFull::Mesh(Name name, const Data::Surface::GPolyhedron& mesh) {
    // As for clouds, the handle borrows the caller's mesh and must not take it over.
    Mesh(name,
         Data::Surface::Mesh(const_cast<Data::Surface::GPolyhedron*>(&mesh), Data::Conversion::DontTakeOwnership()));
}

void DumpFull::Multiline(Name name, const GPointDouble& p, const GPointDouble& q) {
    // Checked here so that no polyline is built for a dump that is off.
    if (IsActivated()) Multiline(name, Data::Line::Multiline{p, q});
}
void DumpFull::Multiline(Name name, const Data::Line::GMultiLine& line) { Multiline(name, HandleOf(line)); }
void DumpFull::Multiline(Name name, const Data::Line::Multiline& line) {
    // Single polylines end up here in whichever form they come, and are written as a list of one.
    ListOfMultilines(name, Span<const Data::Line::Multiline>(&line, 1));
}
void DumpFull::ListOfMultilines(Name name, Span<const Data::Line::Multiline> lines) {  // also without any
    if (const auto path = PathOf(name, ".mli")) IO::Line::SetOfMLI::Save({lines, *path});
}

void DumpFull::ListOfMultilines(Name name, const Collection::TableSimpleOf<const Data::Line::GMultiLine>& lines) {
    std::vector<Data::Line::Multiline> views;
    for (const Data::Line::GMultiLine* line : lines) views.push_back(HandleOf(*line));
    // An empty list stops before PathOf, so it leaves no file and uses up no number in the file
    // names. The overload for Multiline, in contrast, writes a file without polylines.
    if (!views.empty()) ListOfMultilines(name, Span<const Data::Line::Multiline>(views));
}
void DumpFull::ListOfMultilines(Name name, Span<const Data::Line::GMultiLine> lines) {
    std::vector<Data::Line::Multiline> views;
    for (const Data::Line::GMultiLine& line : lines) views.push_back(HandleOf(line));
    if (!views.empty()) ListOfMultilines(name, Span<const Data::Line::Multiline>(views));
}

// Gives two files: the point as a cloud, and under the name with "_normal" a segment from Center
// to the tip of Normal.
void DumpFull::SurfacePoint(Name name, const Data::Feature::GFeature& point) {
    Point(name, point.Center);
    Multiline(name + "_normal", point.Center, point.Center + point.Normal);
}

}  // namespace kyl::DebugTool
