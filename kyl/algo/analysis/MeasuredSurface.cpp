// A gap is the radius around each foot that leaves nearly no place between them uncovered. It is measured at samples of
// the feet, on a disc around each: with a wider radius, what is covered grows much as long as there are gaps, but then
// only at the border of the scan. So the points along a line of a scanner don't hide that the next line is far away.
#include "kyl/algo/analysis/MeasuredSurface_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <ranges>
#include <span>
#include <tuple>

#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/ChosenOf_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/PerThread.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::Analysis::Inspection_internal {

using Data::Primitive::MeshVertex;
using Data::Primitive::PointOnMesh;
using Data::Surface::GPolyhedron;
using Multithread::Indices;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::KNNResultSet;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

// With fewer feet no gap can be told from chance, and more of them take longer and show no more.
constexpr std::size_t FewestFeet = 40, MostFeet = 1'000'000;
// Places where gaps and noise are measured: only their quantiles are taken.
constexpr std::size_t FeetPerSample = 32, FewestSamples = 100, MostSamples = 3000;
// In gaps. Of points in no order, one in a thousand has no other within the reach; the spacing is that of a grid.
constexpr double Reach = 1.9, Spacing = 1.4;
// The least cosine between normals: a wall beside a face is another one. What has points of its own needs only to tell
// them from those on the other side of a thin sheet.
constexpr double SameFace = 0.2, SameSide = -0.2;
constexpr double Cancelled = 1e-6;  // the normals around a vertex where two faces lie back to back
constexpr double NoPlace = std::numeric_limits<double>::quiet_NaN();

// Of the values, which change their order.
double Quantile(std::vector<double>& values, double share) {
    const auto at = values.begin() + std::ptrdiff_t(share * double(values.size()));
    std::ranges::nth_element(values, at);
    return *at;
}

// A scan of the whole may lie beside the far denser one of a detail. Then one foot in so many leaves places out.
void AddSamplesToThinPlaces(const std::vector<std::size_t>& feet, const std::vector<GPointDouble>& places,
                            std::vector<std::size_t>& samples) {
    constexpr double MostCells = 12.0, Sides = 6.0;      // along each axis; of a body
    constexpr std::size_t MostStrays = 8, FarFewer = 4;  // feet in a cell, and than in others
    constexpr std::size_t InEachCell = 8;
    Data::Primitive::GBBox box;
    for (const std::size_t foot : feet) box.Update(places[foot]);
    const double cells = std::clamp(std::floor(std::sqrt(double(feet.size() / FeetPerSample) / Sides)), 1.0, MostCells);
    const double size = box.GetMaxDimension(), scale = size > 0.0 ? 0.999 * cells / size : 0.0;
    const auto cellOf = [&](std::size_t foot) {
        const GVector3 at = (places[foot] - box.GetLowerPt()) * scale;
        return std::size_t((std::floor(at.x) * cells + std::floor(at.y)) * cells + std::floor(at.z));
    };
    const Collection::PackedLists<std::size_t> feetOfCells(std::size_t(cells * cells * cells), [&](const auto& add) {
        for (const std::size_t foot : feet) add(cellOf(foot), foot);
    });
    std::vector<std::size_t> sampleCounts(feetOfCells.size());
    for (const std::size_t sample : samples) ++sampleCounts[cellOf(sample)];
    const auto isUsed = [&](std::size_t cell) { return !feetOfCells[cell].empty(); };
    const auto usedCells =
        std::size_t(std::ranges::count_if(std::views::iota(std::size_t(0), feetOfCells.size()), isUsed));
    const std::size_t fewest = std::clamp(feet.size() / usedCells / FarFewer, std::size_t(1), MostStrays);
    for (std::size_t cell = 0; cell < feetOfCells.size(); ++cell) {
        const std::span<const std::size_t> inside = feetOfCells[cell];
        if (inside.size() < fewest) continue;
        for (std::size_t i = sampleCounts[cell]; i < InEachCell; ++i)
            samples.push_back(inside[i * inside.size() / InEachCell]);
    }
}

struct VertexNormal {
    GVector3 Sum;
    double LeastCosine = SameFace;  // that tells the faces around the vertex from others
};

// On a knife edge, the mean normal lies across both faces, which are the vertex's own all the same.
std::vector<VertexNormal> VertexNormalsOf(const GPolyhedron& mesh) {
    constexpr double Rounding = 0.01;
    std::vector<VertexNormal> normals(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles) {
        const GVector3 normal = t->GetNormal(1);
        for (const MeshVertex* const v : t->Vertex) normals[v->TableIndex].Sum += normal;
    }
    for (const Triangle* const t : mesh.Triangles) {
        const GVector3 normal = t->GetNormal(1);
        for (const MeshVertex* const v : t->Vertex) {
            auto& [sum, least] = normals[v->TableIndex];
            const double length = sum.Length(), cosine = length > Cancelled ? Dot(normal, sum) / length : 0.0;
            least = std::clamp(cosine - Rounding, SameSide, least);
        }
    }
    return normals;
}

}  // namespace

void MeasuredSurface::Expect(std::size_t count) {
    m_PointsPerFoot = std::max<std::size_t>(1, (count + MostFeet - 1) / MostFeet);
    const std::size_t blocks = (count + m_PointsPerFoot - 1) / m_PointsPerFoot;
    m_Places.assign(blocks, {NoPlace, NoPlace, NoPlace});
    m_Feet.resize(blocks);
}

void MeasuredSurface::Keep(std::size_t i, const PointOnMesh& foot, double value) {
    m_Places[i] = foot.Foot;
    // What has its foot on an edge, and not straight below, lies beside the face, as a table does. It tells nothing of
    // how far the part is from that.
    constexpr double Straight = 0.999;
    const GVector3 normal = foot.Face->GetNormal(1);
    const double distance = foot.Way.Length();
    const bool isBeside =
        foot.Where != Triangle::Location::Inside && std::abs(Dot(foot.Way, normal)) < Straight * distance;
    m_Feet[i] = {normal, float(value), isBeside ? 0.0f : float(distance), foot.Face->TableIndex, isBeside};
}

void MeasuredSurface::Set(std::size_t index, const PointOnMesh& foot, double value) {
    const std::size_t block = index / m_PointsPerFoot;
    if (index % m_PointsPerFoot == ChosenOf(block, m_PointsPerFoot)) Keep(block, foot, value);
}

void MeasuredSurface::Add(const PointOnMesh& foot, double value) {
    m_Places.emplace_back();
    m_Feet.emplace_back();
    Keep(m_Feet.size() - 1, foot, value);
}

void MeasuredSurface::Finish(Thermometer* progress) {
    std::vector<std::size_t> feet;
    std::vector<double> distances;
    for (std::size_t i = 0; i < m_Places.size(); ++i) {
        if (!m_Places[i].IsValid()) continue;
        feet.push_back(i);
        distances.push_back(m_Feet[i].Distance);
    }
    if (feet.size() < FewestFeet) return;
    m_Tree = KDTree(m_Places);
    constexpr double Most = 0.95;  // the rest may be strays
    m_Farthest = Quantile(distances, Most);

    const std::size_t count =
        std::clamp(feet.size() / FeetPerSample, std::min(feet.size(), FewestSamples), MostSamples);
    std::vector<std::size_t> samples;
    for (std::size_t i = 0; i < count; ++i)
        samples.push_back(feet[i * feet.size() / count + ChosenOf(i, feet.size() / count)]);
    AddSamplesToThinPlaces(feet, m_Places, samples);
    std::vector<double> measured(samples.size()), noise(samples.size());
    const auto measure = [&](std::size_t i) {
        measured[i] = MeasureGap(samples[i]);
        noise[i] = MeasureNoise(samples[i]);
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, samples.size(), 16), measure, progress);
    m_Noise = Quantile(noise, 0.5);
    std::vector<GPointDouble> places;
    std::vector<double> gaps;
    std::vector<bool> isThin;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        if (!(measured[i] > 0.0)) continue;
        isThin.push_back(i >= count);
        places.push_back(m_Places[samples[i]]);
        gaps.push_back(measured[i]);
    }
    if (gaps.empty()) return;

    // That of a lone point is wide: so the median of the samples around counts.
    constexpr unsigned SamplesAround = 5;
    m_Samples = KDTree(places);
    KNNResultSet near(SamplesAround);
    std::vector<double> around;
    for (std::size_t i = 0; i < places.size(); ++i) {
        const auto isAlike = [&](const KNNResult& other) { return isThin[other.Index] == isThin[i]; };
        m_Samples.KnnSearch(places[i], near, false, isAlike);
        around.clear();
        for (const KNNResult& sample : near.GetResults()) around.push_back(gaps[sample.Index]);
        m_Gaps.push_back(Quantile(around, 0.5));
    }

    const auto even = std::size_t(std::ranges::count(isThin, false));  // these are as dense as the feet
    if (even > 0) gaps.resize(even);
    m_Spacing = Spacing * Quantile(gaps, 0.5) / std::sqrt(double(m_PointsPerFoot));
}

double MeasuredSurface::MeasureGap(std::size_t foot) const {
    constexpr int Places = 120;         // spread over the disc
    constexpr double Disc = 6.0;        // times the radius
    constexpr double More = 1.5;        // times the radius
    constexpr double Saturated = 1.15;  // at a straight border, a tenth more is covered
    constexpr double Growth = 1.2;      // of the radius from try to try
    constexpr double MostGrowth = 100.0;
    constexpr unsigned Crowd = 5000;      // of feet, which take long
    constexpr unsigned Pile = 2 * Crowd;  // in one step: all points beyond a corner of the model have their feet there
    constexpr double GoldenAngle = 2.399963229728653;
    constexpr unsigned Neighbors = 4;
    if (m_Feet[foot].IsBeside) return 0.0;  // these only make a line
    const GPointDouble& middle = m_Places[foot];
    const GVector3& up = m_Feet[foot].Normal;
    KNNResultSet nearest(Neighbors);
    m_Tree.KnnSearch(middle, nearest, false, [](const KNNResult& other) { return other.SquareDistance > 0.0; });
    if (nearest.GetResults().empty()) return 0.0;

    const GVector3 along = GVector3::FindOrthogonal(up), across = Cross(up, along);
    const double start = 0.5 * std::sqrt(nearest.GetResults().back().SquareDistance);
    std::vector<std::array<double, 2>> feet;
    for (double radius = start; radius < MostGrowth * start && feet.size() < Crowd; radius *= Growth) {
        Feet around((Disc + More) * radius, Pile);
        m_Tree.RadiusSearch(middle, around, true,
                            [&](const KNNResult& other) { return Dot(m_Feet[other.Index].Normal, up) > SameFace; });
        if (around.Results.size() == Pile) return 0.0;
        feet.clear();
        for (const KNNResult& other : around.Results)
            feet.push_back({Dot(other.Point - middle, along), Dot(other.Point - middle, across)});
        int covered = 0, coveredByMore = 0;
        for (int i = 0; i < Places; ++i) {
            const double away = Disc * radius * std::sqrt((i + 0.5) / Places), angle = GoldenAngle * i;
            const double x = away * std::cos(angle), y = away * std::sin(angle);
            double square = NoLimit;
            for (const auto& [u, v] : feet) square = std::min(square, Square(u - x) + Square(v - y));
            covered += square < Square(radius);
            coveredByMore += square < Square(More * radius);
        }
        if (coveredByMore <= Saturated * covered) return radius;
    }
    return 0.0;
}

// A standard deviation of the values around a foot, whatever the part deviates there.
double MeasuredSurface::MeasureNoise(std::size_t foot) const {
    constexpr unsigned Neighbors = 16;
    constexpr double DeviationInMedians = 1.4826;  // of a normal distribution
    KNNResultSet near(Neighbors);
    m_Tree.KnnSearch(m_Places[foot], near, false, [&](const KNNResult& other) {
        return Dot(m_Feet[other.Index].Normal, m_Feet[foot].Normal) > SameFace;
    });
    std::vector<double> values;
    for (const KNNResult& other : near.GetResults()) values.push_back(m_Feet[other.Index].Value);
    if (values.empty()) return 0.0;  // its triangle has no area, so no normal either
    const double middle = Quantile(values, 0.5);
    for (double& value : values) value = std::abs(value - middle);
    return DeviationInMedians * Quantile(values, 0.5);
}

// The widest near by: where a dense and a sparse scan meet, samples of the dense one are nearer.
double MeasuredSurface::GapAt(const GPointDouble& place) const {
    constexpr unsigned SamplesAround = 6;
    thread_local PerThread<KNNResultSet> kept;
    KNNResultSet& near = *kept;
    near.Init(SamplesAround);
    m_Samples.KnnSearch(place, near, false);
    double gap = 0.0;
    for (const KNNResult& sample : near.GetResults()) gap = std::max(gap, m_Gaps[sample.Index]);
    return gap;
}

const MeasuredSurface::Feet& MeasuredSurface::FeetAround(const GPointDouble& place, const GVector3& normal,
                                                         const Search& search) const {
    const GVector3 up = normal.Length() > Cancelled ? normal.Normalized() : GVector3();
    const double reach = search.Gaps * GapAt(place);
    const Filter isOnFace = [&](const KNNResult& foot) {
        return Dot(m_Feet[foot.Index].Normal, up) > search.LeastCosine;
    };
    thread_local PerThread<Feet> kept;
    Feet& found = *kept;
    found.MaximumCount = search.Most;
    if (!FindNear(place, reach, isOnFace, found) && !FindAllAround(place, reach, isOnFace, found) &&
        !FindBesideEdge(place, up, reach, isOnFace, found))
        found.Results.clear();
    return found;
}

bool MeasuredSurface::FindNear(const GPointDouble& place, double reach, const Filter& isOnFace, Feet& found) const {
    found.SquareRadius = Square(reach);
    m_Tree.RadiusSearch(place, found, false, isOnFace);
    return !found.Results.empty();
}

// Chance leaves a few wider gaps, and at the border of a mesh more. Unlike beside a scan, there are feet on all sides
// of them, or on half.
bool MeasuredSurface::FindAllAround(const GPointDouble& place, double reach, const Filter& isOnFace,
                                    Feet& found) const {
    constexpr double Wider = 1.8;
    constexpr double OneSided = 0.75;  // the mean of the directions: 0.64 for a half circle
    constexpr unsigned Enough = 64;    // to tell the sides, also where fewer do for what is near
    found.SquareRadius = Square(Wider * reach);
    found.MaximumCount = std::max(found.MaximumCount, Enough);
    m_Tree.RadiusSearch(place, found, false, isOnFace);
    GVector3 sum;
    for (const KNNResult& foot : found.Results) sum += (m_Places[foot.Index] - place).Normalized();
    return found.Results.size() > 2 && sum.Length() < OneSided * double(found.Results.size());
}

// The faces of a part that is too small end before the edges of its model. So on both sides of an edge, feet are
// missing as far as the part deviates.
bool MeasuredSurface::FindBesideEdge(const GPointDouble& place, const GVector3& normal, double reach,
                                     const Filter& isOnFace, Feet& found) const {
    constexpr double Bent = 0.9;       // the greatest cosine between two faces
    constexpr double Diagonal = 1.5;   // to a corner of a face
    constexpr double Farthest = 10.0;  // times the reach: a search among still more feet would take long
    const auto tells = [&](const KNNResult& foot) {
        return foot.SquareDistance < Square(reach + Diagonal * m_Feet[foot.Index].Distance);
    };
    found.SquareRadius = Square(reach + std::min(Diagonal * m_Farthest, Farthest * reach));
    m_Tree.RadiusSearch(place, found, false, [&](const KNNResult& foot) { return tells(foot) && isOnFace(foot); });
    if (found.Results.empty()) return false;

    const GVector3& face = m_Feet[found.Results[0].Index].Normal;
    Feet beyond(std::sqrt(found.SquareRadius), 1);
    m_Tree.RadiusSearch(place, beyond, false, [&](const KNNResult& foot) {
        const GVector3& other = m_Feet[foot.Index].Normal;
        return tells(foot) && Dot(other, face) < Bent && Dot(other, normal) > SameSide;
    });
    return !beyond.Results.empty();
}

std::optional<double> MeasuredSurface::ValueAt(const GPointDouble& place, const GVector3& normal,
                                               double leastCosine) const {
    constexpr unsigned Enough = 64;  // feet: the mean has an eighth of their noise
    const Feet& found = FeetAround(place, normal, {Enough, Reach, leastCosine});
    double weights = 0.0, values = 0.0;
    for (const KNNResult& foot : found.Results) {
        const double weight = 1.0 - std::sqrt(foot.SquareDistance / found.SquareRadius);
        weights += weight;
        values += weight * m_Feet[foot.Index].Value;
    }
    return weights > 0.0 ? std::optional(values / weights) : std::nullopt;
}

void MeasuredSurface::Complete(GPolyhedron& mesh, Thermometer* progress) const {
    if (!IsKnown()) return;
    const std::vector<VertexNormal> normals = VertexNormalsOf(mesh);
    const auto complete = [&](const auto& chunk, ValueRange range) {
        for (const std::uint32_t i : chunk) {
            MeshVertex& v = *mesh.Vertices[i];
            const auto& [normal, leastCosine] = normals[i];
            if (!v.Colour.HasValue()) {
                if (const auto value = ValueAt(v.Position, normal, leastCosine)) v.Colour.SetValueFloat(float(*value));
            }
            if (v.Colour.HasValue()) range.Add(v.Colour.GetValueFloat());
        }
        return range;
    };
    const ValueRange range =
        TBBHelper::ParallelReduce(Indices(0, mesh.Vertices.size()), ValueRange(), complete, ValueRange::Join, progress)
            .OrZero();
    mesh.SetGradientRange(range.Min, range.Max);
}

std::vector<bool> MeasuredSurface::FindHidingFaces(const GPolyhedron& mesh, double longestEdge,
                                                   Thermometer* progress) const {
    constexpr double Wide = 2.0 * Reach;                     // chance leaves no such gaps
    constexpr double FarBeyondNoise = 5.0, Rounding = 1e-6;  // standard deviations; of all lengths
    constexpr double TowardsCorner = 0.8;
    struct Part {  // of a face, as wide as an edge may be
        std::uint32_t Face;
        std::array<std::int32_t, 3> Cell;
        double Off;  // what was measured there, from what the corners show
    };
    std::vector<Part> parts;
    for (std::size_t i = 0; i < m_Feet.size(); ++i) {
        const GPointDouble& place = m_Places[i];
        if (!place.IsValid() || m_Feet[i].IsBeside) continue;
        const Triangle& t = *mesh.Triangles[m_Feet[i].Face];
        if (!(t.LongestEdge() > longestEdge)) continue;
        Part& part = parts.emplace_back(m_Feet[i].Face);
        const GVector3 cell = (place - t.Corner(0)) / longestEdge;
        part.Cell = {std::int32_t(std::floor(cell.x)), std::int32_t(std::floor(cell.y)),
                     std::int32_t(std::floor(cell.z))};
        part.Off = m_Feet[i].Value;
        const std::array<double, 3> weights = PointOnMesh::Inside(place, t, place).Weights();
        for (std::size_t k = 0; k < 3; ++k)
            if (weights[k] > 0.0) part.Off -= weights[k] * t.Vertex[k]->Colour.GetValueFloat();
    }
    const auto keyOf = [](const Part& part) { return std::tie(part.Face, part.Cell); };
    std::ranges::sort(parts, {}, keyOf);

    const double exact = Rounding * (Data::Surface::BoxOfTriangles(mesh).GetMaxDimension() + m_Farthest);
    std::vector<bool> areHiding(mesh.Triangles.size());
    std::vector<std::uint32_t> others;  // whose corners show what was measured, if it was measured everywhere
    for (auto part = parts.begin(); part != parts.end();) {
        const std::uint32_t face = part->Face;
        for (; part != parts.end() && part->Face == face;) {
            const auto first = part;
            double off = 0.0;
            for (; part != parts.end() && keyOf(*part) == keyOf(*first); ++part) off += part->Off;
            const auto count = double(part - first);
            if (std::abs(off) > FarBeyondNoise * m_Noise * std::sqrt(count) + exact * count) areHiding[face] = true;
        }
        if (!areHiding[face]) others.push_back(face);
    }
    std::vector<char> haveGaps(others.size());
    const auto look = [&](std::size_t i) {
        const Triangle& t = *mesh.Triangles[others[i]];
        const GPointDouble middle = (t.Corner(0) + t.Corner(1) + t.Corner(2)) / 3.0;
        const auto isGap = [&](const GPointDouble& p) {
            return FeetAround(p, t.GetNormal(1), {2, Wide, SameFace}).Results.empty();
        };
        haveGaps[i] = isGap(middle);
        for (int k = 0; k < 3 && !haveGaps[i]; ++k)
            haveGaps[i] = isGap(middle + TowardsCorner * (t.Corner(k) - middle));
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, others.size(), 64), look, progress);
    for (std::size_t i = 0; i < others.size(); ++i) areHiding[others[i]] = haveGaps[i];
    return areHiding;
}

}  // namespace kyl::Algo::Analysis::Inspection_internal
