// Cut, flatten, judge, and cut again. The mesh is cut along its feature lines, and each region is flattened by LSCM.
//
//   - A region of very many triangles is halved first, as the time to flatten one grows faster than its size.
//   - A region whose areas come out too unevenly is cut in two, between its most and its least shrunken triangle; or
//     halved, where that would take little off. So is one whose image folds over.
//   - One that can't be flattened at all is cut along feature lines of its own. If that doesn't divide it, regions are
//     merged less and less readily. In the end it is halved, as a closed disc whose rim is too finely cut for lines.
//
// So each repair works on fewer triangles, or with a larger divisor. The regions wait in a list rather than on the
// stack, since cuts may take off little at a time. Each round of the list runs in parallel.
#include "kyl/algo/parametrization/UVUnwrapper.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/algo/parametrization/ConformalMap_internal.h"
#include "kyl/algo/parametrization/Log_internal.h"
#include "kyl/algo/parametrization/Manifoldize.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Algo::Parametrization::Details {

using namespace Multithread;
using Data::ExtraData::TriangleUVCoords;
using General::GetFactoryTypeId;

namespace {

constexpr double LargestAreaRatio = 2.0;  // between the scales of a chart's triangles: beyond, textures look smeared
constexpr std::uint32_t MostTriangles = 100'000;  // of a chart
constexpr double FlatAngle = 1e-6;           // below it, feature lines would follow the rounding of the coordinates
constexpr double LastMergeDivisor = 2048.0;  // after so many halvings of it, the region itself is halved

bool IsRegionValid(const Mesh& mesh) {
    const GPolyhedron& chart = mesh.Convert();
    return chart.HasTopologicalError(nullptr) == GPolyhedron::ExitCodeTopologicalError::NoError &&
           std::ranges::all_of(chart.Triangles, [](const Triangle* t) { return ComputeUVArea(*t) > 0.0; });
}

// Whether a triangle's image lies on its neighbours, face down. Rounding turns slivers, but those hold no texel.
bool IsFolded(const Mesh& mesh) {
    constexpr double texel = 1e-6;  // of the unit square
    return std::ranges::any_of(mesh.Convert().Triangles, [](const Triangle* t) {
        const auto* const uv =
            static_cast<const TriangleUVCoords*>(t->ExtraData.GetExtraData(GetFactoryTypeId<TriangleUVCoords>()));
        return Cross(uv->GetCoords(1) - uv->GetCoords(0), uv->GetCoords(2) - uv->GetCoords(0)) < -2 * texel;
    });
}

std::vector<Mesh> FlattenOneByOne(const Mesh& mesh) {
    std::vector<Mesh> parts;
    for (Mesh& single : Individualize(mesh))
        if (FlattenSingleTriangle(single.GetTriangle(0))) parts.push_back(single);
    Say(Verbosity::Progress, "ComputeLSCM: individualizing region, yielded {} parts.", parts.size());
    return parts;
}

}  // namespace

// ---- Single triangles, and their areas

double ComputeUVArea(const Triangle& t) {
    const auto* const uv =
        static_cast<const TriangleUVCoords*>(t.ExtraData.GetExtraData(GetFactoryTypeId<TriangleUVCoords>()));
    return uv ? AreaInFloats({uv->GetCoords(0), uv->GetCoords(1), uv->GetCoords(2)}) : 0.0;
}

AreaTextureRatio ComputeMinMaxAreaTextureRatio(const Mesh& mesh) {
    AreaTextureRatio result;
    double least = std::numeric_limits<double>::max(), greatest = -least;
    for (const Triangle* t : mesh.Convert().Triangles) {
        const double area = t->GetNormal(0).Length() / 2, uvArea = ComputeUVArea(*t);
        if (!(area > 0.0 && uvArea > 0.0)) {
            Say(Verbosity::Warning, "ComputeMinMaxAreaTextureRatio: invalid area, {:.5f} and {:.5f}.", area, uvArea);
            continue;
        }
        const double ratio = area / uvArea;
        if (ratio < least) least = ratio, result.MinTriangle = t;
        if (ratio > greatest) greatest = ratio, result.MaxTriangle = t;
    }
    result.Ratio = greatest / least;
    return result;
}

bool FlattenSingleTriangle(Triangle& t) {
    const GVector3 normal = t.GetNormal(1), axis(normal.y, -normal.x, 0.0);
    Matrix3x3 toPlane;
    if (axis.SquareLength() > 0.0) toPlane.InitRot(axis, std::acos(std::clamp(normal.z, -1.0, 1.0)), /*radians*/ 0);
    GPointDouble corners[3];
    GBBox box;
    for (int k = 0; k < 3; ++k) box.Update(corners[k] = GPointDouble(toPlane * (t.Corner(k) - t.Corner(0))));
    const GVector3 extent = box.GetDiagonal();
    if (!(extent.x > 0.0 && extent.y > 0.0)) return false;

    const int type = GetFactoryTypeId<TriangleUVCoords>();
    if (!t.ExtraData.GetExtraData(type)) t.ExtraData.AddExtraData(*new TriangleUVCoords);
    for (unsigned short k = 0; k < 3; ++k) {
        const GVector3 place = corners[k] - box.GetLowerPt();
        static_cast<TriangleUVCoords*>(t.ExtraData.GetExtraData(type))
            ->SetCoords(k, {place.x / extent.x, place.y / extent.y});
    }
    return true;
}

// ---- Cutting

bool UVUnwrapper::CutAlongFeatures() {
    const bool isFlat = std::ranges::max(m_HalfEdgeInfo, {}, &EdgeInfo::Angle).Angle < FlatAngle;
    if (m_Mesh.GetTriangleCount() == 1 || (isFlat && !IsRetry())) {
        AddSeed(&m_Mesh.GetTriangle(0));
        GrowRegions(0.0);
    } else if (DetectFeatureLines()) {
        ThrowIfStopped();
        ComputeFeatureSeedPoints();
        ThrowIfStopped();
        GrowRegions(std::ranges::max(m_Seeds, {}, &RegionSeed::MaxValue).MaxValue / m_MergeDivisor);
    } else {
        Say(Verbosity::Warning, "Unwrap: no feature detected.");
        return false;
    }
    ThrowIfStopped();
    if (ConsolidateRegions()) return true;
    Say(Verbosity::Error, "Unwrap: regions meshing failed.");
    return false;
}

bool UVUnwrapper::CutByArea() {
    const AreaTextureRatio extremes = ComputeMinMaxAreaTextureRatio(m_Mesh);
    if (extremes.MinTriangle) {
        ThrowIfStopped();
        AddSeed(extremes.MinTriangle);
        if (extremes.MaxTriangle != extremes.MinTriangle) AddSeed(extremes.MaxTriangle);
        GrowRegionsByAngle();
        ThrowIfStopped();
        if (ConsolidateRegions()) return true;
    }
    Say(Verbosity::Error, "UnwrapByArea: regions meshing failed.");
    return false;
}

bool UVUnwrapper::CutInHalf() {
    const auto& triangles = m_Mesh.Convert().Triangles;
    const auto farthestFrom = [&](const Triangle* t) {
        return *std::ranges::max_element(
            triangles, {}, [&](const Triangle* other) { return (other->Corner(0) - t->Corner(0)).SquareLength(); });
    };
    const Triangle* const first = farthestFrom(triangles[0]);
    const Triangle* second = farthestFrom(first);
    if (second == first) second = triangles[first == triangles[0] ? 1 : 0];  // all lie in one place
    AddSeed(first);
    AddSeed(second);
    GrowRegionsEvenly();
    ThrowIfStopped();
    if (ConsolidateRegions()) return true;
    Say(Verbosity::Error, "Unwrap: halving a region failed.");
    return false;
}

// ---- Flattening

void UVUnwrapper::HandOver(std::vector<Candidate>& candidates) {
    for (const Mesh& chart : m_Charts) candidates.push_back({chart, m_Charts.size() == 1, m_MergeDivisor});
    m_Charts.clear();
}

// Where a surface bends all over, the way across the flattest edges may close one of the two regions in at once.
bool UVUnwrapper::IsCutLopsided(const std::vector<Candidate>& parts) {
    std::uint32_t least = std::numeric_limits<std::uint32_t>::max(), all = 0;
    for (const Candidate& part : parts) {
        least = std::min(least, part.Chart.GetTriangleCount());
        all += part.Chart.GetTriangleCount();
    }
    return least < all / 32;  // a larger share cuts boxes into more charts
}

std::optional<UVUnwrapper::Outcome> UVUnwrapper::Flatten(Candidate& candidate) const {
    Mesh& chart = candidate.Chart;
    Outcome outcome;
    const auto cut = [&](bool (UVUnwrapper::*method)()) {
        UVUnwrapper parts(chart);
        parts.m_Flattened = m_Flattened;
        if (!(parts.*method)()) return false;
        parts.HandOver(outcome.Candidates);
        return true;
    };
    if (chart.GetTriangleCount() > MostTriangles)
        return cut(&UVUnwrapper::CutInHalf) ? std::optional(outcome) : std::nullopt;

    const LSCM::ExitCode code = Details::ComputeLSCM({chart}, [this] { ThrowIfStopped(); });
    ThrowIfStopped();
    if (code != LSCM::ExitCode::Success && code != LSCM::ExitCode::InvalidMesh)
        Say(Verbosity::Warning, "ComputeLSCM: LSCM region: LSCM code {}.", int(code));
    const bool isFlat = code == LSCM::ExitCode::Success && IsRegionValid(chart);
    if (isFlat && ComputeMinMaxAreaTextureRatio(chart).Ratio <= LargestAreaRatio) {
        if (!IsFolded(chart))
            outcome.Charts.push_back(chart);
        else if (!cut(&UVUnwrapper::CutInHalf))
            return {};
    } else if (chart.GetTriangleCount() == 1) {
        if (FlattenSingleTriangle(chart.GetTriangle(0)))
            outcome.Charts.push_back(chart);
        else
            Say(Verbosity::Warning, "ComputeLSCM: dropped a triangle.");
    } else if (isFlat) {
        if (!cut(&UVUnwrapper::CutByArea)) return {};
        if (IsCutLopsided(outcome.Candidates)) {
            outcome.Candidates.clear();
            if (!cut(&UVUnwrapper::CutInHalf)) return {};
        }
    } else {
        for (Mesh& piece : Manifoldize(chart)) {
            if (candidate.IsWholeMesh && candidate.MergeDivisor >= LastMergeDivisor) {
                UVUnwrapper halves(piece);
                halves.m_Flattened = m_Flattened;
                if (piece.GetTriangleCount() > 1 && halves.CutInHalf() && halves.m_Charts.size() > 1) {
                    for (const Mesh& half : halves.m_Charts)  // one that can't be flattened either is halved at once
                        outcome.Candidates.push_back({half, true, candidate.MergeDivisor});
                    continue;
                }
                for (const Mesh& single : FlattenOneByOne(piece)) outcome.Charts.push_back(single);
                continue;
            }
            UVUnwrapper again(piece);
            again.m_Flattened = m_Flattened;
            if (candidate.IsWholeMesh) again.m_MergeDivisor = 2 * candidate.MergeDivisor;
            if (!again.CutAlongFeatures()) return {};
            again.HandOver(outcome.Candidates);
        }
    }
    return outcome;
}

bool UVUnwrapper::ComputeLSCM() {
    std::vector<Candidate> candidates;
    HandOver(candidates);
    while (!candidates.empty()) {
        std::vector<std::optional<Outcome>> outcomes(candidates.size());
        const std::size_t grain =
            DebugTool::Dump().IsActivated() ? candidates.size() : 1;  // dumps need a single thread
        TBBHelper::ParallelForEach(Indices(0, candidates.size(), grain), [&](std::size_t i) {
            ThrowIfStopped();
            outcomes[i] = Flatten(candidates[i]);
            if (!m_Flattened || !outcomes[i]) return;
            for (const Mesh& chart : outcomes[i]->Charts)
                m_Flattened->Progress(chart.GetTriangleCount(), ProgressMode::Increment);
        });
        candidates.clear();
        for (const auto& outcome : outcomes) {
            if (!outcome) return false;
            m_Charts.insert(m_Charts.end(), outcome->Charts.begin(), outcome->Charts.end());
            candidates.insert(candidates.end(), outcome->Candidates.begin(), outcome->Candidates.end());
        }
    }
    return true;
}

void UVUnwrapper::ThrowIfStopped() const {
    if (m_Flattened) m_Flattened->Progress(0, ProgressMode::Increment);
}

std::optional<std::vector<Mesh>> UVUnwrapper::Unwrap(General::ThermProgress* flattened) {
    KYL_TRACE(m_Mesh);
    m_Flattened = flattened;
    DebugTool::Dump().Mesh("Unwrap_Internal_Mesh", m_Mesh);
    if (m_Mesh.IsEmpty() || !CutAlongFeatures()) return {};
    if (!ComputeLSCM()) {
        Say(Verbosity::Error, "Unwrap: ComputeLSCM failed.");
        return {};
    }
    std::uint32_t count = 0;
    for (const Mesh& chart : m_Charts) count += chart.GetTriangleCount();
    if (count != m_Mesh.GetTriangleCount())
        Say(Verbosity::Error, "Unwrap: {} triangles in input, {} in output.", m_Mesh.GetTriangleCount(), count);
    return std::move(m_Charts);
}

std::vector<Mesh> UVUnwrapper::UnwrapByArea() {
    if (!CutByArea()) return {};
    if (ComputeLSCM()) return std::move(m_Charts);
    Say(Verbosity::Error, "UnwrapByArea: ComputeLSCM failed.");
    return {};
}

}  // namespace kyl::Algo::Parametrization::Details
