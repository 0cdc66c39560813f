// A gap is the radius around each foot that leaves nearly no place between them uncovered. It is measured at samples of
// the feet, on a disc around each: with a wider radius, what is covered grows much as long as there are gaps, but then
// only at the border of the scan. So the points along a line of a scanner don't hide that the next line is far away.
#include "kyl/algo/analysis/MeasuredSurface_internal.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <iterator>
#include <limits>
#include <ranges>
#include <span>
#include <utility>

#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/PerThread.h"
#include "kyl/platform/table/DisjointSets.h"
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

constexpr std::size_t FewestFeet = 40, MostFeet = 1'000'000;
constexpr std::size_t FeetPerSample = 32, FewestSamples = 100, MostSamples = 3000;
// In gaps. Of points in no order, one in a thousand has no other within the reach; the spacing is that of a grid.
constexpr double Reach = 1.9, Spacing = 1.4;
// The least cosine between normals: a wall beside a face is another one. What has points of its own needs only to tell
// them from those on the other side of a thin sheet.
constexpr double SameFace = 0.2, SameSide = -0.2;
constexpr double Step = 4.0;        // gaps, and deviations of noise: no farther apart do points hang together
constexpr double Cancelled = 1e-6;  // the normals around a vertex where two faces lie back to back
constexpr double NoPlace = std::numeric_limits<double>::quiet_NaN();

// Of the values, which change their order.
double Quantile(std::vector<double>& values, double share) {
    const auto at = values.begin() + std::ptrdiff_t(share * double(values.size()));
    std::ranges::nth_element(values, at);
    return *at;
}

// One of each block of points, in no rhythm that the lines of a scanner could have, too.
std::size_t ChosenOf(std::size_t block, std::size_t size) { return (block * 0x9E3779B97F4A7C15 >> 32) % size; }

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

// For each of the far points, the piece of those that hang together with it, or NoPiece when some of them aren't far.
// Steps are by point, and 0 for the others. Pieces are numbered in the order of their first points.
constexpr std::uint32_t NoPiece = std::numeric_limits<std::uint32_t>::max();
std::vector<std::uint32_t> FindPieces(std::span<const GPointDouble> points, const std::vector<double>& steps,
                                      const std::vector<std::size_t>& far, Thermometer* progress) {
    constexpr unsigned Neighbors = 64;  // mostly all within a step
    const KDTree tree(points);
    const auto others = std::uint32_t(points.size());  // are all one piece
    Collection::DisjointSets sets(others + 1);
    const auto join = [&](std::size_t i) {
        thread_local PerThread<Partition::Octree3D::RadiusResultSet> kept;
        auto& near = *kept;
        near.SquareRadius = Square(steps[far[i]]);
        near.MaximumCount = Neighbors;
        tree.RadiusSearch(points[far[i]], near, false);
        for (const KNNResult& point : near.Results)
            sets.unite_lock_free(std::uint32_t(far[i]), steps[point.Index] > 0.0 ? std::uint32_t(point.Index) : others);
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, far.size(), 64), join, progress);

    std::uint32_t count = 0;
    std::vector<std::uint32_t> numbers(points.size() + 1, NoPiece), pieces;  // by root; by far point
    for (const std::size_t point : far) {
        const std::uint32_t root = sets.find(std::uint32_t(point));
        if (numbers[root] == NoPiece && root != sets.find(others)) numbers[root] = count++;
        pieces.push_back(numbers[root]);
    }
    return pieces;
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

void MeasuredSurface::Expect(std::size_t count, std::size_t faceCount) {
    m_PointsPerFoot = std::max<std::size_t>(1, (count + MostFeet - 1) / MostFeet);
    if (m_PointsPerFoot > 1) m_FarthestOnFaces.assign(faceCount, 0.0f);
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
    m_Feet[i] = {normal,
                 float(value),
                 isBeside ? 0.0f : float(distance),
                 Math::Algebra::GPointSimple(GPointDouble(foot.Way)),
                 foot.Face->TableIndex,
                 isBeside};
}

void MeasuredSurface::Set(std::size_t index, const PointOnMesh& foot, double value) {
    const std::size_t block = index / m_PointsPerFoot;
    if (index % m_PointsPerFoot == ChosenOf(block, m_PointsPerFoot)) return Keep(block, foot, value);
    const auto distance = float(foot.Way.Length());
    const std::atomic_ref farthest(m_FarthestOnFaces[foot.Face->TableIndex]);
    float former = farthest.load(std::memory_order_relaxed);
    while (former < distance && !farthest.compare_exchange_weak(former, distance, std::memory_order_relaxed)) {
    }
}

void MeasuredSurface::Add(std::size_t number, std::uint32_t source, const PointOnMesh& foot, double value) {
    m_Numbers.push_back(number);
    m_Sources.push_back(source);
    m_Places.emplace_back();
    m_Feet.emplace_back();
    Keep(m_Feet.size() - 1, foot, value);
}

std::size_t MeasuredSurface::NumberOf(std::size_t foot) const {
    return m_Numbers.empty() ? foot * m_PointsPerFoot + ChosenOf(foot, m_PointsPerFoot) : m_Numbers[foot];
}

bool MeasuredSurface::IsStray(std::size_t number) const { return std::ranges::binary_search(m_Strays, number); }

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
    constexpr double AllButStrays = 0.95;
    m_Farthest = Quantile(distances, AllButStrays);

    const std::size_t count =
        std::clamp(feet.size() / FeetPerSample, std::min(feet.size(), FewestSamples), MostSamples);
    std::vector<std::size_t> samples;
    for (std::size_t i = 0; i < count; ++i) samples.push_back(feet[i * feet.size() / count]);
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

    // That of a stray is wide: so the median of the samples around counts.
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
    if (IsKnown()) RemoveStrays(feet, progress);
}

// Points away from the surface of which only a few hang together mostly belong to no part. With them, the deviations
// around their feet would tell nothing, nor would colours that reach from the least value to the greatest.
void MeasuredSurface::RemoveStrays(const std::vector<std::size_t>& feet, Thermometer* progress) {
    constexpr double Farthest = 1e5;  // gaps: a tree that reaches farther is too coarse to tell points apart
    const auto distanceOf = [this](std::size_t foot) { return GVector3(GPointDouble(m_Feet[foot].Way)).Length(); };
    const auto stepFor = [this](double gap) { return Step * (gap + m_Noise); };
    const double narrowest = stepFor(std::ranges::min(m_Gaps));
    std::vector<double> steps(m_Places.size());  // of what lies away from the surface, or 0
    const auto measureStep = [&](std::size_t i) {
        const double distance = distanceOf(feet[i]);
        const double step = distance > narrowest ? stepFor(GapAt(m_Places[feet[i]])) : 0.0;
        steps[feet[i]] = distance > step ? step : 0.0;
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, feet.size()), measureStep, progress);
    std::vector<std::size_t> far;
    std::ranges::copy_if(feet, std::back_inserter(far), [&](std::size_t foot) { return steps[foot] > 0.0; });
    double farthest = 0.0;
    if (!far.empty()) {
        std::vector<GPointDouble> points(m_Places.size(), {NoPlace, NoPlace, NoPlace});
        for (const std::size_t foot : feet) {
            const double share = std::min(1.0, Farthest * narrowest / distanceOf(foot));
            points[foot] = m_Places[foot] + GVector3(GPointDouble(m_Feet[foot].Way)) * share;
        }
        const std::vector<bool> areStrays =
            TellStrays(far, FindPieces(points, steps, far, progress), feet.size(), progress);
        for (std::size_t i = 0; i < far.size(); ++i) {
            const std::size_t foot = far[i];
            if (!areStrays[i]) {
                farthest = std::max(farthest, distanceOf(foot));
                continue;
            }
            m_Strays.push_back(NumberOf(foot));
            m_FacesOfStrays.push_back(m_Feet[foot].Face);
            m_Places[foot] = {NoPlace, NoPlace, NoPlace};
        }
    }
    if (!m_Strays.empty()) m_Tree = KDTree(m_Places);
    if (m_PointsPerFoot > 1)  // strays may be among the points whose feet weren't kept
        m_Reach = 2.0 * std::max(farthest, stepFor(std::ranges::max(m_Gaps)));
}

// A few points may be all that was seen of a pin. Then they are as dense as others, and unlike a cloud of dust, they
// lie over a place that no others measured.
std::vector<bool> MeasuredSurface::TellStrays(const std::vector<std::size_t>& far,
                                              const std::vector<std::uint32_t>& pieces, std::size_t footCount,
                                              Thermometer* progress) const {
    constexpr std::uint32_t Few = 20, Fewest = 3;  // points, or triangles: two strays may lie near each other by chance
    constexpr double LargestShare = 0.02;          // a sparse scan has no point to lose
    struct Piece {
        GPointDouble First;
        double Extent = 0.0;
        std::uint32_t Points = 0, Items = 0, LastSource = NoPiece;
    };
    std::vector<Piece> found;
    for (std::size_t i = 0; i < far.size(); ++i) {
        if (pieces[i] == NoPiece) continue;
        const GPointDouble point = m_Places[far[i]] + GVector3(GPointDouble(m_Feet[far[i]].Way));
        if (pieces[i] == found.size()) found.push_back({point});
        Piece& piece = found[pieces[i]];
        piece.Extent = std::max(piece.Extent, (point - piece.First).Length());
        const std::uint32_t source = m_Sources.empty() ? std::uint32_t(far[i]) : m_Sources[far[i]];
        piece.Items += std::exchange(piece.LastSource, source) != source;
        ++piece.Points;
    }
    const auto isSmall = [&](const Piece& piece) {
        return piece.Items < Few && piece.Points < LargestShare * double(footCount);
    };
    const double step = Step * (m_Spacing * std::sqrt(double(m_PointsPerFoot)) + m_Noise);  // as nearly everywhere
    const auto mayBeReal = [&](const Piece& piece) {
        return piece.Items >= Fewest && piece.Extent < step * piece.Points;
    };
    std::vector<bool> areStrays, isInSmallPiece(m_Places.size());
    for (std::size_t i = 0; i < far.size(); ++i) {
        areStrays.push_back(pieces[i] != NoPiece && isSmall(found[pieces[i]]));
        isInSmallPiece[far[i]] = areStrays[i];
    }

    std::vector<char> isSeenAlone(found.size());
    const auto look = [&](std::size_t i) {
        if (!areStrays[i] || !mayBeReal(found[pieces[i]])) return;
        const GPointDouble& place = m_Places[far[i]];
        Feet others(Reach * GapAt(place), 1);
        m_Tree.RadiusSearch(place, others, false, [&](const KNNResult& foot) {
            return !isInSmallPiece[foot.Index] && Dot(m_Feet[foot.Index].Normal, m_Feet[far[i]].Normal) > SameSide;
        });
        if (others.Results.empty()) std::atomic_ref(isSeenAlone[pieces[i]]).store(true, std::memory_order_relaxed);
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, far.size(), 64), look, progress);
    for (std::size_t i = 0; i < far.size(); ++i)
        if (areStrays[i] && isSeenAlone[pieces[i]]) areStrays[i] = false;
    return areStrays;
}

double MeasuredSurface::MeasureGap(std::size_t foot) const {
    constexpr int Places = 40;          // spread over the disc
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

// A standard deviation of the heights around a foot, whatever the part deviates there.
double MeasuredSurface::MeasureNoise(std::size_t foot) const {
    constexpr unsigned Neighbors = 16;
    constexpr double DeviationInMedians = 1.4826;  // of a normal distribution
    KNNResultSet near(Neighbors);
    m_Tree.KnnSearch(m_Places[foot], near, false, [&](const KNNResult& other) {
        return Dot(m_Feet[other.Index].Normal, m_Feet[foot].Normal) > SameFace;
    });
    std::vector<double> heights;
    for (const KNNResult& other : near.GetResults())
        heights.push_back(Dot(GVector3(GPointDouble(m_Feet[other.Index].Way)), m_Feet[other.Index].Normal));
    if (heights.empty()) return 0.0;  // its triangle has no area, so no normal either
    const double middle = Quantile(heights, 0.5);
    for (double& height : heights) height = std::abs(height - middle);
    return DeviationInMedians * Quantile(heights, 0.5);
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
    if (found.Results.size() != 1) return !found.Results.empty();

    // The only one far around is that of a stray.
    constexpr double Alone = 1.5;
    Feet others(Alone * reach, 2);
    m_Tree.RadiusSearch(m_Places[found.Results[0].Index], others, false, isOnFace);
    return others.Results.size() > 1;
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
    constexpr unsigned Enough = 64;
    const Feet& found = FeetAround(place, normal, {Enough, Reach, leastCosine});
    double weights = 0.0, values = 0.0;
    for (const KNNResult& foot : found.Results) {
        const double weight = 1.0 - std::sqrt(foot.SquareDistance / found.SquareRadius);
        weights += weight;
        values += weight * m_Feet[foot.Index].Value;
    }
    return weights > 0.0 ? std::optional(values / weights) : std::nullopt;
}

void MeasuredSurface::ForgetStrays(GPolyhedron& mesh) const {
    const auto forget = [&mesh](std::uint32_t face) {
        for (MeshVertex* const v : mesh.Triangles[face]->Vertex) v->Colour.SetValueFloat(NoValue);
    };
    std::ranges::for_each(m_FacesOfStrays, forget);
    for (std::uint32_t face = 0; face < m_FarthestOnFaces.size(); ++face)
        if (m_FarthestOnFaces[face] > m_Reach) forget(face);
}

void MeasuredSurface::Complete(GPolyhedron& mesh, Thermometer* progress) const {
    if (!IsKnown()) return;
    constexpr double OwnReach = 1.3 * Reach;  // at the border of a mesh, feet lie on one side only
    const std::vector<VertexNormal> normals = VertexNormalsOf(mesh);
    const auto complete = [&](const auto& chunk, ValueRange range) {
        for (const std::uint32_t i : chunk) {
            MeshVertex& v = *mesh.Vertices[i];
            const auto& [normal, leastCosine] = normals[i];
            if (!v.Colour.HasValue()) {
                if (const auto value = ValueAt(v.Position, normal, leastCosine)) v.Colour.SetValueFloat(float(*value));
            } else if (FeetAround(v.Position, normal, {2, OwnReach, SameSide}).Results.empty()) {
                v.Colour.SetValueFloat(NoValue);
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

bool MeasuredSurface::HasHiddenGaps(const GPolyhedron& mesh, double longestEdge, Thermometer* progress) const {
    constexpr double Wide = 2.0 * Reach;  // chance leaves no such gaps
    std::atomic<bool> hasGaps = false;
    const auto look = [&](const Triangle* t) {
        const auto hasValue = [](const MeshVertex* v) { return v->Colour.HasValue(); };
        if (hasGaps || !(t->LongestEdge() > longestEdge) || std::ranges::none_of(t->Vertex, hasValue)) return;
        const GPointDouble middle = (t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0;
        if (FeetAround(middle, t->GetNormal(1), {2, Wide, SameFace}).Results.empty()) hasGaps = true;
    };
    TBBHelper::ParallelForEach(TBBHelper::MakeBlockedRange(mesh.Triangles, 64), look, progress);
    return hasGaps;
}

}  // namespace kyl::Algo::Analysis::Inspection_internal
