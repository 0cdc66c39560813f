// How far the surface around each point is from flat.
//
// The neighbours within a radius fall into a grid of cells around the point. Each cell keeps the one nearest to its
// middle, so a dense side weighs no more than a sparse one, and the work stays bounded. The least eigenvalue of their
// scatter matrix is the value: 0 on a plane, more on a curved or rough surface.
//
// A point has some hundred neighbours, and shares most of them with the points beside it. So the tree is searched once
// for a small group of points, and each of them only sorts that list into its cells, four neighbours at a time.
//
// Some values are always far out, at edges and among stray points. So the scale of the colours runs from the value
// below which lie 5 % of all to that above which lie 5 %.
#include <algorithm>
#include <array>
#include <cmath>
#include <Eigen/Eigenvalues>
#include <span>
#include <vector>

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/partition/KDTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud {

using General::GetFactoryTypeId;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Primitive::ColorValue;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr int Side = 8;  // of the grid, in cells
constexpr int CellCount = Side * Side * Side;
constexpr int MinimumCount = 8;  // of cells with a point

// ---- Groups of points that lie close together

struct Place {
    std::array<float, 3> Position;  // relative to the centre of the tree
    std::uint32_t GroupSize;        // for the first point of a group, else 0
    std::size_t Index;              // in the part

    GVector3 GetPosition() const { return {Position[0], Position[1], Position[2]}; }
};

GBBox BoxOf(std::span<const Place> places) {
    GBBox box;
    for (const Place& place : places) box.Update(GPointDouble(place.GetPosition()));
    return box;
}

// Halves the points across their longest side, again and again.
void FormGroups(std::span<Place> places, double greatestSide) {
    constexpr std::size_t GreatestGroup = 256, WorthAThread = 8192;  // points
    if (places.empty()) return;
    const GBBox box = BoxOf(places);
    const GVector3 sides = box.GetUpperPt() - box.GetLowerPt();
    const int axis = sides.x >= std::max(sides.y, sides.z) ? 0 : sides.y >= sides.z ? 1 : 2;
    std::size_t lowerCount = places.size() / 2;
    if (sides[axis] > greatestSide) {
        const double middle = box.GetLowerPt()[axis] + sides[axis] / 2.0;
        const auto upper = std::ranges::partition(places, [&](const Place& p) { return p.Position[axis] < middle; });
        lowerCount = places.size() - upper.size();
    } else if (places.size() <= GreatestGroup) {
        places[0].GroupSize = std::uint32_t(places.size());
        return;
    }
    const std::array halves{places.first(lowerCount), places.subspan(lowerCount)};
    const auto form = [&](std::span<Place> half) { FormGroups(half, greatestSide); };
    if (places.size() < WorthAThread) {
        std::ranges::for_each(halves, form);
    } else {
        TBBHelper::ParallelForEach(TBBHelper::MakeBlockedRange(halves, 1), form);
    }
}

// Group after group. Points that are nowhere are left out.
std::vector<Place> GroupPoints(const GCloud& cloud, const CloudPart& part, const GPointDouble& centre,
                               double greatestSide) {
    std::vector<Place> places(part.End - part.First);
    TBBHelper::ParallelForRange(Multithread::Indices(places), [&](const auto& chunk) {
        std::size_t i = *chunk.begin();
        for (const GPointDouble& point :
             CloudRange(cloud, part.First + i, part.First + *chunk.end(), Component::Coordinate())) {
            const GVector3 offset = point - centre;
            places[i] = {{float(offset.x), float(offset.y), float(offset.z)}, 0, i};
            ++i;
        }
    });
    std::erase_if(places, [](const Place& place) { return !GPointDouble(place.GetPosition()).IsValid(); });
    FormGroups(places, greatestSide);
    return places;
}

// ---- The value of a point

// What the scanner knew, by the index of a point in its part. Empty where it doesn't matter.
struct ScannerTables {
    std::span<const std::uint32_t> Stripes;
    std::span<const GVector3> Directions;
};

constexpr std::size_t Lanes = 4;  // numbers that the processor compares at once
using Float4 = float __attribute__((vector_size(16)));
using Int4 = std::int32_t __attribute__((vector_size(16)));

// The candidates of a group: the points within the radius of any of its members.
class Neighborhood final : private KDTree::Visitor {
public:
    Neighborhood(const KDTree& tree, double radius, const ScannerTables& scanner)
        : m_Tree(tree),
          m_Radius(radius),
          m_CellsPerLength(0.5 * Side / radius),
          // Keeps the values of tiny neighbourhoods away from 0.
          m_BaseWeight(radius >= 0.1 ? 1.0 : std::pow(10.0, 1.0 - std::floor(std::log10(radius)))),
          m_Scanner(scanner) {
        m_Nearest.fill(Empty);
    }

    void Gather(std::span<const Place> group) {
        const GBBox box = BoxOf(group);
        const GVector3 half = (box.GetUpperPt() - box.GetLowerPt()) / 2.0;
        m_Centre = GVector3(box.GetLowerPt()) + half;
        m_Candidates.clear();
        m_Quads.clear();
        // The tree rounds the centre to floats.
        const double reach = m_Radius + half.Length() + 1e-7 * m_Centre.Length();
        m_Tree.RadiusSearch(m_Tree.GetCentre() + m_Centre, reach * reach, *this);
    }

    // Of a member of the group; no value when it has too few neighbours.
    float Measure(const Place& place) {
        const GVector3 offset = place.GetPosition() - m_Centre;
        const std::uint32_t stripe = GetStripe(place.Index);
        const GVector3 direction = GetDirection(place.Index);
        if (m_Scanner.Stripes.empty() && !direction.IsValid()) {
            FillCells(offset, [](std::size_t) { return true; });
        } else {
            FillCells(offset, [&](std::size_t i) {
                const Candidate& other = m_Candidates[std::min(i, m_Candidates.size() - 1)];
                const bool isFromOtherSide = Dot(direction, other.Direction) < 0.0;
                return !isFromOtherSide && (m_Scanner.Stripes.empty() || other.Stripe != stripe);
            });
        }
        const std::span<const std::uint32_t> chosen = EmptyCells();
        if (chosen.size() < MinimumCount || !HasTwoStripes(chosen)) return ColorValue::NoValue;
        return GetLeastSpread(chosen, direction);
    }

private:
    struct Candidate {
        GVector3 Offset;     // from the centre of the group
        GVector3 Direction;  // to the scanner, or null
        std::uint32_t Stripe;
    };
    struct Quad {  // the offsets of four candidates, in cells
        Float4 X, Y, Z;
    };

    // A cell holds the bits of a squared distance, which are in the order of the distances, and then a candidate.
    static constexpr std::int64_t Empty = std::int64_t(INT32_MAX) << 32;

    std::uint32_t GetStripe(std::size_t i) const { return m_Scanner.Stripes.empty() ? 0 : m_Scanner.Stripes[i]; }
    GVector3 GetDirection(std::size_t i) const {
        return m_Scanner.Directions.empty() || !m_Scanner.Directions[i].IsValid() ? GVector3()
                                                                                  : m_Scanner.Directions[i];
    }

    void Visit(const KNNResult& point) override {
        constexpr Float4 FarAway = Float4{} + 100.0f * Side;
        const std::size_t lane = m_Candidates.size() % Lanes;
        const GVector3 offset = GVector3(point.Point) - m_Centre, inCells = offset * m_CellsPerLength;
        m_Candidates.push_back({offset, GetDirection(point.Index), GetStripe(point.Index)});
        if (lane == 0) m_Quads.push_back({FarAway, FarAway, FarAway});
        Quad& quad = m_Quads.back();
        quad.X[lane] = float(inCells.x), quad.Y[lane] = float(inCells.y), quad.Z[lane] = float(inCells.z);
    }

    // Nearly all the time goes here. There is no branch: what lies beyond the radius falls into some cell too, but
    // is never near enough to stay.
    template <class Counts>
    void FillCells(const GVector3& offset, const Counts& counts) {
        constexpr float Half = Side / 2;
        const GVector3 own = offset * m_CellsPerLength;
        const float ownX = float(own.x), ownY = float(own.y), ownZ = float(own.z);
        const auto rowOf = [](Float4 along, Float4& squareToMiddle) {
            const Int4 row = __builtin_convertvector(along + Half, Int4);
            const Float4 toMiddle = along - __builtin_convertvector(row, Float4) + (Half - 0.5f);
            squareToMiddle += toMiddle * toMiddle;
            return row & (Side - 1);
        };
        std::uint32_t candidate = 0;
        for (const Quad& quad : m_Quads) {
            const Float4 x = quad.X - ownX, y = quad.Y - ownY, z = quad.Z - ownZ;
            const Int4 isWithin = x * x + y * y + z * z < 0.999999f * Half * Half;  // then no row is rounded up to Side
            Float4 square{};
            const Int4 column = rowOf(x, square), row = rowOf(y, square), layer = rowOf(z, square);
            const Int4 cells = (layer * Side + row) * Side + column;
            const Int4 distances = isWithin ? Int4(square) : INT32_MAX;
#pragma GCC unroll 4
            for (std::size_t lane = 0; lane < Lanes; ++lane, ++candidate) {
                const std::int64_t offered = std::int64_t(distances[lane]) << 32 | candidate;
                std::int64_t& nearest = m_Nearest[std::uint32_t(cells[lane])];
                nearest = std::min(nearest, counts(candidate) ? offered : Empty);
            }
        }
    }

    // Gives the candidates that they held.
    std::span<const std::uint32_t> EmptyCells() {
        std::size_t count = 0;
        for (const std::int64_t nearest : m_Nearest) {
            m_Chosen[count] = std::uint32_t(nearest);
            count += nearest != Empty;
        }
        m_Nearest.fill(Empty);
        return {m_Chosen.data(), count};
    }

    // Neighbouring stripes lie a little above each other, and only several of them show the surface.
    bool HasTwoStripes(std::span<const std::uint32_t> chosen) const {
        const auto isOfAnother = [&](std::uint32_t i) {
            return m_Candidates[i].Stripe != m_Candidates[chosen[0]].Stripe;
        };
        return m_Scanner.Stripes.empty() || std::ranges::any_of(chosen, isOfAnother);
    }

    float GetLeastSpread(std::span<const std::uint32_t> chosen, const GVector3& direction) const {
        const bool hasDirection = direction.IsValid();
        CovarianceAccumulator sums;
        for (const std::uint32_t i : chosen) {
            const auto& [offset, otherDirection, stripe] = m_Candidates[i];
            sums.AddOffset(offset, hasDirection && otherDirection.IsValid() ? Dot(direction, otherDirection) : 1.0);
        }
        const auto [xx, xy, xz, yy, yz, zz] = sums.GetScatterMatrix();
        Eigen::Matrix3d scatter;
        scatter << xx, xy, xz, xy, yy, yz, xz, yz, zz;
        Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;
        return float(m_BaseWeight * std::abs(solver.computeDirect(scatter, Eigen::EigenvaluesOnly).eigenvalues()[0]));
    }

    const KDTree& m_Tree;
    const double m_Radius, m_CellsPerLength, m_BaseWeight;
    const ScannerTables& m_Scanner;

    GVector3 m_Centre;  // of the group, relative to that of the tree
    std::vector<Candidate> m_Candidates;
    std::vector<Quad> m_Quads;
    std::array<std::int64_t, CellCount> m_Nearest;  // to the middle of each cell
    std::array<std::uint32_t, CellCount> m_Chosen;
};

void MeasurePart(const GCloud& cloud, const CloudPart& part, double radius, const ScannerTables& scanner,
                 std::span<float> values, double share, General::Thermometer* progress) {
    General::Thermometer building(0.2 * share, progress);
    const KDTree tree = BuildTree(cloud, part);
    // Larger groups have too many candidates, smaller ones search too often.
    const std::vector<Place> places = GroupPoints(cloud, part, tree.GetCentre(), 0.6 * radius);
    building.ProgressUntilMaxi();

    General::Thermometer measuring(0.7 * share, progress);
    const auto measure = [&](const auto& chunk) {  // the groups that begin in it
        Neighborhood neighbours(tree, radius, scanner);
        for (const std::size_t first : chunk) {
            const auto group = std::span(places).subspan(first, places[first].GroupSize);
            if (!group.empty()) neighbours.Gather(group);
            for (const Place& place : group) values[place.Index] = neighbours.Measure(place);
        }
    };
    TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, places.size(), 2048), measure, &measuring);
}

// From the values to those that are shown.
struct Scale {
    float Low = 0.0f, High = 0.0f;  // 5 % of the values lie below and above
    bool IsMapped = false;          // onto 0 to 1, with more room for low values

    // The values are in any order, and end in any other.
    Scale(std::vector<float> values, bool isMapped) {
        const auto quantile = [&](double part) {
            const auto at = values.begin() + std::ptrdiff_t(part * double(values.size()));
            std::nth_element(values.begin(), at, values.end());
            return *at;
        };
        Low = quantile(0.05), High = quantile(0.95);
        IsMapped = isMapped && High > Low;
    }

    void Store(float value, ColorValue& stored) const {
        if (value == ColorValue::NoValue) {
            stored.SetCompressedValue(ColorValue::NoCode);
        } else if (IsMapped) {
            const float part = std::max((value - Low) / (High - Low), 0.0f);
            const float shown = std::log10((part + 0.11f) * 2.86f) + 0.5f;  // 0 for 0, 1 for 1
            stored.SetCompressedValue(std::clamp(shown, 0.0f, 1.0f), 0.0f, 1.0f);
        } else {
            stored.SetCompressedValue(std::clamp(value, Low, High), Low, High);
        }
    }
};

}  // namespace

short GCloud::ComputeFlatAndCurvedAreas(double radius, Thermometer* progress, unsigned flags) {
    const bool isMapped = flags & FlatAreasFlag::Mapped, perPatch = flags & FlatAreasFlag::PerPatch,
               useDirections = flags & FlatAreasFlag::UseDirections;
    if (GetNumber() == 0) return FlatAreasResult::EmptyCloud;
    SetValueType(*this, Intensity);
    if (m_Type != Intensity) return FlatAreasResult::NoIntensities;
    if (radius == 0.0) {
        radius = 12.0 * Algo::CloudToolbox::ComputeMeanDistance(PointCloud(this, Conversion::DontTakeOwnership()));
    }
    if (!(radius > 0.0)) return FlatAreasResult::NothingMeasured;

    std::vector<CloudPart> parts;
    if (perPatch) parts = FindPatches(*this);
    if (parts.empty()) parts.push_back({0, GetNumber()});
    std::vector<std::uint32_t> stripes;
    if (GetTotalAttributeCount(GetFactoryTypeId<Attribute::CloudStripe>(), false) > 1) {
        BuildStripeIndexTable(*this, stripes);
    }
    const std::vector<GVector3> directions = useDirections ? BuildScanDirTable() : std::vector<GVector3>();

    std::vector<float> values(GetNumber(), ColorValue::NoValue);
    for (const CloudPart& part : parts) {
        ScannerTables scanner;
        if (!stripes.empty()) scanner.Stripes = std::span(stripes).subspan(part.First);
        if (useDirections) scanner.Directions = std::span(directions).subspan(part.First);
        MeasurePart(*this, part, radius, scanner, std::span(values).subspan(part.First), 1.0 / double(parts.size()),
                    progress);
    }

    std::vector<float> known;
    std::copy_if(values.begin(), values.end(), std::back_inserter(known),
                 [](float value) { return value != ColorValue::NoValue; });
    if (known.empty()) return FlatAreasResult::NothingMeasured;
    const Scale scale(std::move(known), isMapped);

    General::Thermometer writing(0.1, progress);
    const CloudRange stored(*this, Component::WriteExtraData<ExtraData::CloudIntensityExtraData>());
    const auto write = [&](const auto& chunk) {
        std::size_t i = chunk.begin().GetPointIndex();
        for (ColorValue& value : chunk) scale.Store(values[i++], value);
    };
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(stored, 8192), write, &writing);

    const float margin = 1e-5f * (scale.High - scale.Low);
    SetValMin(scale.IsMapped ? 0.0f : std::max(scale.Low - margin, 0.0f));
    SetValMax(scale.IsMapped ? 1.0f : scale.High + margin);
    AutoCompact();
    return FlatAreasResult::Done;
}

}  // namespace kyl::Data::Cloud
