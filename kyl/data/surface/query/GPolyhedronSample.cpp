// Triangles are sampled one by one, and points at the same place are welded. Under a limit, the step grows with the
// surface, so that no more than some ten times the wanted number are ever made.
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>
#include <utility>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/TriangleSamples_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/SurfaceSamples_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/RepeatedPlaces_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Surface {

using Primitive::TriangleUtils;

namespace {

// While it lives, the cloud is moved so that the centre is its origin: there floats are finest.
class CentredOutput {
public:
    CentredOutput(Cloud::GCloud& cloud, const GPointDouble& centre, bool withNormals)
        : m_Cloud(cloud), m_Centre(centre), m_MoveBack([this] { m_Cloud += m_Centre; }) {
        m_Cloud += -m_Centre;
        if (withNormals) m_Record.AddExtraData<ExtraData::CloudScanDirExtraData>(m_Normal);
    }

    void Add(const GPointDouble& p, const GVector3& normal) {
        const GPointDouble place = p - m_Centre;
        m_Record.Point = &place;
        m_Normal = normal;
        m_Cloud.AddPoint(m_Record, true);
    }

private:
    Cloud::GCloud& m_Cloud;
    GVector3 m_Centre;
    ScopeBase m_MoveBack;
    GVector3 m_Normal;
    Cloud::GCloudPointData m_Record;
};

short PatchOption(const Triangle& t, int options) {
    if (options & GPolyhedron::SampleFlat) return 0;
    const bool isSmooth = (options & GPolyhedron::SampleSmooth) || TriangleUtils::HasExactNormals(t);
    return isSmooth ? TriangleUtils::OnSmoothPatch : 0;
}

}  // namespace

SurfaceSamples SampleSurface(const GPolyhedron& mesh, double step, int options, unsigned maximumCount,
                             Thermometer* gauge, const std::vector<GPointDouble>& known) {
    std::vector<SurfaceSamples::Run> runs;
    std::vector<GPointDouble> places = known;
    General::ThermProgress progress(gauge, mesh.Triangles.size());
    // Under a limit, some ten times as many samples are enough to choose from. Small triangles keep a few of their own.
    const double enough = maximumCount == 0 ? 0.0 : std::sqrt(mesh.GetSurface() / (10.0 * maximumCount));
    for (const Triangle* t : mesh.Triangles) {
        const double spacing = enough > step ? std::clamp(std::sqrt(t->GetArea()), step, enough) : step;
        const std::size_t before = places.size();
        AppendSamples(*t, spacing, {}, PatchOption(*t, options), 0.0, places);
        if (places.size() > before) runs.push_back({t, places.size()});
        progress.Progress(1, ProgressMode::Increment);
        ThrowIfStopped(gauge);
    }

    const std::vector<bool> areRepeats = Partition::FindRepeats(places, Math::Utility::s_AbsoluteAccuracy, gauge);
    std::size_t from = known.size(), to = 0;
    for (SurfaceSamples::Run& run : runs) {
        for (; from < run.End; ++from)
            if (!areRepeats[from]) places[to++] = places[from];
        run.End = to;
    }
    places.resize(to);
    return {std::move(places), std::move(runs)};
}

std::vector<const MeshVertex*> VerticesOfTriangles(const GPolyhedron& mesh) {
    std::vector<const MeshVertex*> vertices;
    for (const MeshVertex* const v : mesh.Vertices)
        if (v->TriUsing || mesh.Triangles.empty()) vertices.push_back(v);  // others were left by a deleted part
    return vertices;
}

std::vector<const MeshVertex*> VerticesAtDifferentPlaces(const GPolyhedron& mesh) {
    std::vector<const MeshVertex*> vertices = VerticesOfTriangles(mesh);
    std::vector<GPointDouble> places;
    for (const MeshVertex* const v : vertices) places.push_back(v->Position);
    const std::vector<bool> areRepeats = Partition::FindRepeats(places, Math::Utility::s_AbsoluteAccuracy);
    std::size_t count = 0;
    for (std::size_t i = 0; i < vertices.size(); ++i)
        if (!areRepeats[i]) vertices[count++] = vertices[i];
    vertices.resize(count);
    return vertices;
}

void GPolyhedron::Sample(double step, Cloud::GCloud& cloud, int options, unsigned maximumCount,
                         Thermometer* progress) const {
    const bool withVertices = !(options & SampleWithoutVertices), isLimited = maximumCount != 0;
    if (options & SampleWithNormals) UpdateCompressedNormal(NormalUpdate::VerticesAndTriangles);
    if (isLimited && withVertices && maximumCount < VerticesOfTriangles(*this).size()) return cloud.Empty();

    CentredOutput output(cloud, GetCentroid(), options & SampleWithNormals);
    std::vector<GPointDouble> known;
    if (withVertices) {
        for (const MeshVertex* const v : VerticesAtDifferentPlaces(*this)) {
            known.push_back(v->Position);
            output.Add(v->Position, v->GetCompressedNormal());
        }
    }
    if (std::abs(step) > Math::Utility::ZERO_DBLE) {
        SampleSurface(*this, std::abs(step), options, maximumCount, progress, known)
            .ForEachTriangle([&](std::span<const GPointDouble> places, const GVector3& normal) {
                ThrowIfStopped(progress);
                for (const GPointDouble& p : places) output.Add(p, normal);
            });
    }
    if (isLimited && cloud.GetNumber() > maximumCount) cloud.Reduce(maximumCount, nullptr);
}

}  // namespace kyl::Data::Surface
