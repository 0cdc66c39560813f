// How far the surface around each point is from flat.
//
// The neighbours within a radius fall into a grid of cells around the point. Each cell keeps the one nearest to its
// middle, so a dense side weighs no more than a sparse one, and the work stays bounded. The least eigenvalue of their
// scatter matrix is the value: 0 on a plane, more on a curved or rough surface.
//
// Some values are always far out, at edges and among stray points. So the scale of the colours runs from the value
// below which lie 5 % of all to that above which lie 5 %.
#include <algorithm>
#include <array>
#include <cmath>
#include <Eigen/Eigenvalues>
#include <vector>

#include "kyl/algo/toolbox/CloudToolbox.h"
#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/CloudNormals.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/KDTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud {

using General::GetFactoryTypeId;
using Math::Algebra::GPointDouble;
using Math::Algebra::GVector3;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Primitive::ColorValue;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr int Side = 8;          // of the grid, in cells
constexpr int MinimumCount = 8;  // of cells with a point

// What the scanner knew. Empty tables where it doesn't matter.
struct ScannerTables {
    std::vector<std::uint32_t> Stripes;  // by point index
    std::vector<GVector3> Directions;    // by the point's place in its part
};

class Neighbourhood final : public KDTree::Visitor {
public:
    // First: the point index of the first point in the tree.
    Neighbourhood(double radius, const ScannerTables& scanner, std::size_t first)
        : m_SquareRadius(radius * radius),
          m_CellsPerLength(0.5 * Side / radius),
          // Keeps the values of tiny neighbourhoods away from 0.
          m_BaseWeight(radius >= 0.1 ? 1.0 : std::pow(10.0, 1.0 - std::floor(std::log10(radius)))),
          m_Scanner(scanner),
          m_First(first) {
        m_SquareDistances.fill(Empty);
    }

    // Of a point by its index; no value when there are too few neighbours.
    float Measure(const KDTree& tree, std::size_t index, const GPointDouble& point) {
        m_Centre = point - tree.GetCentre();
        m_Corner = m_Centre * m_CellsPerLength - GVector3(0.5 * Side, 0.5 * Side, 0.5 * Side);
        m_Direction = m_Scanner.Directions.empty() ? GVector3() : m_Scanner.Directions[index - m_First];
        m_HasDirection = m_Direction.IsValid();
        m_OwnStripe = m_Scanner.Stripes.empty() ? 0 : m_Scanner.Stripes[index];
        for (int i = 0; i < m_Count; ++i) m_SquareDistances[m_Filled[i]] = Empty;
        m_Count = 0;
        tree.RadiusSearch(point, m_SquareRadius, *this);
        return m_Count >= MinimumCount && HasTwoStripes() ? GetLeastSpread() : ColorValue::NoValue;
    }

    // Called some hundred times for each point.
    void Visit(const KNNResult& point) override {
        if (!m_Scanner.Stripes.empty() && GetStripe(point) == m_OwnStripe) return;
        if (m_HasDirection && GetWeight(point) < 0.0) return;  // seen from the other side

        const GVector3 place = GVector3(point.Point) * m_CellsPerLength - m_Corner;
        const auto cellAt = [](double x) { return std::clamp(int(x), 0, Side - 1); };
        const int x = cellAt(place.x), y = cellAt(place.y), z = cellAt(place.z);
        const auto squareDistance = float((place - GVector3(x + 0.5, y + 0.5, z + 0.5)).SquareLength());
        const auto cell = std::size_t((z * Side + y) * Side + x);
        if (squareDistance >= m_SquareDistances[cell]) return;
        if (m_SquareDistances[cell] == Empty) m_Filled[m_Count++] = std::uint16_t(cell);
        m_SquareDistances[cell] = squareDistance;
        m_Points[cell] = point;
    }

private:
    static constexpr std::size_t CellCount = Side * Side * Side;
    static constexpr float Empty = 2e37f;

    std::uint32_t GetStripe(const KNNResult& point) const { return m_Scanner.Stripes[m_First + point.Index]; }
    double GetWeight(const KNNResult& point) const {
        if (!m_HasDirection) return m_BaseWeight;
        const GVector3& direction = m_Scanner.Directions[point.Index];
        return direction.IsValid() ? m_BaseWeight * Dot(m_Direction, direction) : m_BaseWeight;
    }

    // Neighbouring stripes lie a little above each other, and only several of them show the surface.
    bool HasTwoStripes() const {
        const auto begin = m_Filled.begin(), end = begin + m_Count;
        return m_Scanner.Stripes.empty() || std::any_of(begin, end, [&](std::size_t cell) {
                   return GetStripe(m_Points[cell]) != GetStripe(m_Points[*begin]);
               });
    }

    float GetLeastSpread() const {
        Eigen::Vector3d sum = Eigen::Vector3d::Zero();
        Eigen::Matrix3d products = Eigen::Matrix3d::Zero();
        double weights = 0.0;
        for (int i = 0; i < m_Count; ++i) {
            const KNNResult& point = m_Points[m_Filled[i]];
            const GVector3 d = GVector3(point.Point) - m_Centre;
            const double weight = GetWeight(point);
            const Eigen::Vector3d offset(d.x, d.y, d.z), weighted = weight * offset;
            sum += weighted;
            products += weighted * offset.transpose();
            weights += weight;
        }
        if (weights != 0.0) products -= sum * sum.transpose() / weights;
        Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;
        return float(std::abs(solver.computeDirect(products, Eigen::EigenvaluesOnly).eigenvalues()[0]));
    }

    const double m_SquareRadius, m_CellsPerLength, m_BaseWeight;
    const ScannerTables& m_Scanner;
    const std::size_t m_First;

    // Of the point that is measured.
    GVector3 m_Centre;     // relative to that of the tree
    GVector3 m_Corner;     // of the grid, in cells
    GVector3 m_Direction;  // to the scanner
    bool m_HasDirection = false;
    std::uint32_t m_OwnStripe = 0;

    std::array<float, CellCount> m_SquareDistances;  // of the point in each cell from the cell's middle, in cells
    std::array<KNNResult, CellCount> m_Points;
    std::array<std::uint16_t, CellCount> m_Filled;  // the cells that hold a point
    int m_Count = 0;
};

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
    const bool isMapped = flags & 1, perPatch = flags & 2, useDirections = flags & 4;
    if (GetNumber() == 0) return 1;
    SetType(Intensity, 0.0f, 0.0f, nullptr, true);
    if (m_Type != Intensity) return 2;
    if (radius == 0.0) {
        radius = 12.0 * Algo::CloudToolbox::ComputeMeanDistance(PointCloud(this, Conversion::DontTakeOwnership()));
    }

    std::vector<CloudPart> parts;
    if (perPatch) SplitIntoPatches(*this, parts);
    if (parts.empty()) parts.push_back({nullptr, 0, GetNumber()});
    ScannerTables scanner;
    if (GetTotalAttributeCount(GetFactoryTypeId<Attribute::CloudStripe>(), false) > 1) {
        BuildStripeIndexTable(*this, scanner.Stripes);
    }

    std::vector<float> values(GetNumber(), ColorValue::NoValue);
    const double share = 1.0 / double(parts.size());
    for (const CloudPart& part : parts) {
        const GCloud& cloud = part.Cloud ? *part.Cloud : *this;
        General::Thermometer building(0.2 * share, progress);
        if (useDirections) scanner.Directions = cloud.BuildScanDirTable();
        const KDTree tree(cloud);
        building.ProgressUntilMaxi();
        General::Thermometer measuring(0.7 * share, progress);
        const auto measure = [&](const auto& chunk) {
            Neighbourhood neighbours(radius, scanner, part.First);
            std::size_t i = *chunk.begin();
            for (const GPointDouble& point :
                 CloudRange(std::as_const(*this), i, *chunk.end(), Component::Coordinate())) {
                values[i] = neighbours.Measure(tree, i, point);
                ++i;
            }
        };
        TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(part.First, part.End, 2048), measure, &measuring);
    }

    std::vector<float> known;
    std::copy_if(values.begin(), values.end(), std::back_inserter(known),
                 [](float value) { return value != ColorValue::NoValue; });
    if (known.empty()) return 3;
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
    return 0;
}

}  // namespace kyl::Data::Cloud
