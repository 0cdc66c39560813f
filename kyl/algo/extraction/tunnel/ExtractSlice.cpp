// The wall is traced from coarse to fine. The turn is cut into ten sections, and each selects the average point that
// stands for the wall in it. As that depends on where the walk round the ring starts, all ten starts vote. Then the
// sections are halved, level by level: one that holds a selection of the level before keeps it, the others follow their
// neighbour. Selections of like radii make lines, and lines that the cheapest ring doesn't need lose their selections:
// they lie on what stands inside, or on what is seen through an opening.
#include "kyl/algo/extraction/tunnel/ExtractSlice.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>

#include "kyl/algo/extraction/tunnel/SelPrcTunnelExtract.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/math/CompressedVector32Bits.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
namespace {

using Data::ExtraData::CloudNormalExtraData;
using Data::ExtraData::CloudScanDirExtraData;
using std::numbers::pi;

constexpr std::uint32_t SeedSections = 10;  // around the tunnel; then their number is doubled until it suffices
// A hundred to each degree, which holds one average point of the wall. It bounds the work for steps that are far too
// small.
constexpr double MostSections = 36'000.0;
// Below this length, the sum of two unit edges has no direction but that of rounding errors.
constexpr double StraightEnough = 1e-6;

// Radii and angles share a grid whose cells suit a tunnel in metres. One that is far too wide for that comes in another
// unit, such as millimetres, and its metre is taken to be about half its radius. A power of two rounds nothing.
double FindMetre(double radius) {
    constexpr double WidestInMetres = 100.0;
    return radius > WidestInMetres ? std::exp2(std::floor(std::log2(radius / 2.0))) : 1.0;
}

GPointDouble InCuttingPlane(const GPointDouble& polar) {
    return {polar.x * std::cos(polar.y), 0.0, polar.x * std::sin(polar.y)};
}
GVector3 RadialPart(const GPointDouble& local) { return {local.x, 0.0, local.z}; }

// Bisects the corner of the ring at a point, outwards. All lie in the cutting plane, in the frame of the slice.
GVector3 RingNormal(const GVector3& before, const GVector3& point, const GVector3& after) {
    const GVector3 back = (before - point).Normalized(), forth = (after - point).Normalized();
    GVector3 normal = back + forth;
    if (normal.Length() < StraightEnough) normal = Cross(forth - back, GVector3::YDir);
    return (Dot(normal, point) < 0.0 ? -normal : normal).Normalized();
}

}  // namespace

ExtractSlice::ExtractSlice(double position, const GVector3& direction, const GPointDouble& center,
                           const Partition::Octree3D::VoxBaseMulti* octree, const ExtractSliceParameters* parameters)
    : m_Position(position), m_Direction(direction), m_Center(center), m_Octree(octree), m_Parameters(parameters) {
    Matrix3x3 rotation;
    rotation.InitFromVect(direction, 1, GVector3::ZDir, 2);
    m_MatrixWorld2Local = Matrix3x4(rotation, -(rotation * GVector3(center)));
    m_MatrixLocal2World = Matrix3x4(rotation.Transpose(), GVector3(center));
}

ExtractSlice::ExtractSlice(ExtractSlice&&) noexcept = default;
ExtractSlice& ExtractSlice::operator=(ExtractSlice&&) noexcept = default;
ExtractSlice::~ExtractSlice() = default;

// ---- Collecting the points

bool ExtractSlice::Init(Thermometer* progress) {
    if (!m_Octree || !m_Octree->GetRoot() || !m_Direction.IsValid()) return false;
    Partition::Octree3D::VoxOcExplo3D root;
    root.Initialize(m_Octree->GetRoot(), false, m_Octree->rootCentre, m_Octree->rootSide);

    SelPrcTunnelExtract procedure(m_Center, m_Direction, m_MatrixWorld2Local);
    Partition::Selection::Select(root, procedure, {.Progress = progress});
    const double radius = procedure.ComputeMaxRho();
    if (procedure.GetNbPointsInSlab() == 0 || !(radius > 0.0)) return false;
    m_MaxRho = radius;
    m_Metre = FindMetre(radius);
    ComputeDistancesToUse();

    Matrix3x4 inMetres;
    inMetres.InitScale(GPointDouble(), 1.0 / m_Metre);
    m_AveragePoints = std::make_unique<AveragePoints>(m_AveragePointParameters.get(), inMetres * m_MatrixWorld2Local,
                                                      true, m_Parameters->ComputationMethod);
    procedure.StartAccumulation(m_NbAngularSections * m_Parameters->NbPointsPerAngularSection, m_AveragePoints.get());
    Partition::Selection::SelectedComp bound;
    Partition::Selection::Select(root, procedure, {.Best = &bound, .Progress = progress});
    procedure.FinishAccumulation();
    return true;
}

void ExtractSlice::ComputeDistancesToUse() {
    const double sections = std::clamp(m_MaxRho * 2.0 * pi / m_Parameters->Step, 0.0, MostSections);
    m_NbAngularSections = std::max(std::uint32_t(sections), m_Parameters->MinNbAngularSections);

    const double byRadius = m_MaxRho / m_Metre * m_Parameters->RelativeAverageSpacing;
    const double spacing = std::min(Degree, byRadius), groupingDistance = 2.0 * spacing;
    const double closeTolerance = m_Parameters->IsClosenessFixed ? 3.0 * spacing : 0.33 * std::max(Degree, byRadius);
    m_AllowedGapDistanceToMergeConsecutiveLines = m_Parameters->RelativeAllowedGap * groupingDistance;
    m_AveragePointParameters =
        std::make_unique<AveragePointParameters>(m_Parameters, spacing, groupingDistance, closeTolerance);
}

// ---- Tracing the wall

double ExtractSlice::ExtractLine(Thermometer*) {
    assert(m_AveragePoints);
    const PolarLines lines = ComputeExteriorLinesInPolarCoord();
    m_AveragePoints.reset();
    m_AveragePointParameters.reset();
    return ComputeFinalExteriorLine(lines) ? m_Metre * ComputeExteriorLineError(lines) : 0.0;
}

PolarLines ExtractSlice::ComputeExteriorLinesInPolarCoord() {
    PolarLines lines = ComputeExteriorLinesInOneDirection();
    MergePossibleExteriorLines(lines);
    return lines;
}

PolarLines ExtractSlice::ComputeExteriorLinesInOneDirection() {
    Sections sections = ComputeSeeds();
    PolarLines lines;
    do {
        sections = RefineAngularSections(sections);
        lines = BuildLinesFromSections(sections);
        MergePossibleExteriorLines(lines);
        UnselectAveragePointsAccordingToExteriorLines(sections, lines);
    } while (sections.size() < m_NbAngularSections);

    m_ExteriorPoints.clear();
    for (const auto& section : sections)
        if (section->HasSelectedPoint())
            m_ExteriorPoints.push_back(section->GetSelectedPointInEuclideanCoordinates() * m_Metre);
    return lines;
}

ExtractSlice::Sections ExtractSlice::ComputeSeeds() {
    m_AveragePointParameters->SelectionMode = AveragePointParameters::Selection::Plain;
    Sections sections, ballots;
    for (std::uint32_t i = 0; i < SeedSections; ++i) {
        sections.push_back(m_AveragePoints->GetAngularSection(2.0 * pi / SeedSections, i, false));
        sections.back()->RemoveNotEnoughRepresentedGroup();
        ballots.push_back(std::make_unique<AveragePoints>(m_AveragePointParameters.get(), Matrix3x4(), false,
                                                          AveragePoint_ComputationMethod::Median));
    }

    // After each walk the first section moves to the end, a full turn higher.
    for (std::uint32_t start = 0; start < SeedSections; ++start) {
        for (std::uint32_t i = 0; i < SeedSections; ++i) {
            AveragePoints& section = *sections[i];
            section.SelectMostRepresentativePoint(std::span(sections).first(i));
            if (section.HasSelectedPoint())
                ballots[(start + i) % SeedSections]->AddPointInGrid(section.GetSelectedPoint());
        }
        for (const auto& section : sections) {
            section->UnselectPoint();
            section->RestoreAllGroups();
        }
        sections.front()->SetOnTop(true);
        std::rotate(sections.begin(), sections.begin() + 1, sections.end());
    }

    for (std::uint32_t i = 0; i < SeedSections; ++i) {
        sections[i]->SetOnTop(false);
        ballots[i]->ComputeAveragePointsFromGrid();
        ballots[i]->GatherAveragePointsInGroup(nullptr, nullptr);
        if (const GPointDouble* const seed = ballots[i]->GetBestSeed()) sections[i]->SetSelectedPoint(*seed);
    }
    return sections;
}

ExtractSlice::Sections ExtractSlice::RefineAngularSections(const Sections& coarse) const {
    std::vector<GPointDouble> seeds;
    for (const auto& section : coarse)
        if (section->HasSelectedPoint()) seeds.push_back(section->GetSelectedPoint());

    const std::uint32_t count = std::min(m_NbAngularSections, 2 * std::uint32_t(coarse.size()));
    const double width = 2.0 * pi / count;
    Sections fine;
    auto seed = seeds.begin();
    for (std::uint32_t i = 0; i < count; ++i) {
        auto section = m_AveragePoints->GetAngularSection(width, i, false);
        const double end = (i + 1) * width - pi;
        if (seed != seeds.end() && seed->y <= end) section->SetSelectedPoint(*seed);
        while (seed != seeds.end() && seed->y <= end) ++seed;
        section->RemoveNotEnoughRepresentedGroup();
        if (!section->HasSelectedPoint()) section->SelectMostRepresentativePoint(fine);
        fine.push_back(std::move(section));
    }
    return fine;
}

// The radius of a wall may change the more from one section to the next, the wider they are.
PolarLines ExtractSlice::BuildLinesFromSections(const Sections& sections) const {
    const double factor = m_Parameters->IsClosenessFixed ? 1.0 : m_NbAngularSections / double(sections.size());
    PolarLines lines;
    for (std::size_t i = 0; i < sections.size(); ++i) {
        if (!sections[i]->HasSelectedPoint()) continue;
        const bool goesOn =
            i > 0 && sections[i - 1]->HasSelectedPoint() && sections[i]->IsCloseTo(sections[i - 1], factor);
        if (!goesOn) lines.emplace_back();
        lines.back().push_back(sections[i]->GetSelectedPoint());
    }
    return lines;
}

void ExtractSlice::MergePossibleExteriorLines(PolarLines& lines) const {
    const double gap = m_AllowedGapDistanceToMergeConsecutiveLines;
    MergeConsecutiveLinesWithAcceptableGap(lines, gap);
    if (m_Parameters->NbEndVerticesToJoin > 0) {
        JoinOverlappingConsecutiveLines(lines, gap, m_Parameters->NbEndVerticesToJoin);
    } else {
        MergeConsecutiveLinesWithAcceptableGap(lines, gap);
    }
    MergeWhileMinimizingImpliedError(lines);
}

void ExtractSlice::UnselectAveragePointsAccordingToExteriorLines(Sections& sections, const PolarLines& lines) {
    PolarLine vertices;
    for (const PolarLine& line : lines) vertices.insert(vertices.end(), line.begin(), line.end());
    auto vertex = vertices.begin();
    for (const auto& section : sections) {
        if (section->HasSelectedPoint() && vertex != vertices.end() && vertex->IsEqual(section->GetSelectedPoint())) {
            ++vertex;
        } else {
            section->UnselectPoint();
        }
    }
    assert(vertex == vertices.end());
}

bool ExtractSlice::ComputeFinalExteriorLine(const PolarLines& lines) {
    auto ring = std::make_unique<GMultiLine>();
    for (const PolarLine& line : lines)
        for (const GPointDouble& polar : line) ring->InsertLast(ConvertPolarToEuclideanPoint(polar), 0.0);
    ring->Close();
    if (ring->GetPointCount() <= 3) return false;
    m_ComputedLine = std::move(ring);
    return true;
}

double ExtractSlice::ComputeExteriorLineError(const PolarLines& lines) {
    double error = 0.0;
    for (const PolarLine& line : lines) {
        for (std::size_t i = 1; i < line.size(); ++i) {
            const GPointDouble onArc = InCuttingPlane((line[i - 1] + line[i]) * 0.5);
            const GPointDouble onChord = (InCuttingPlane(line[i - 1]) + InCuttingPlane(line[i])) * 0.5;
            error = std::max(error, (onArc - onChord).Length());
        }
    }
    return error;
}

GPointDouble ExtractSlice::ConvertPolarToEuclideanPoint(const GPointDouble& polar) const {
    return m_MatrixLocal2World * (InCuttingPlane(polar) * m_Metre);
}

// ---- Handing out the points

void ExtractSlice::AddExteriorPointsToCloud(GCloud& cloud, bool projectOnSlice) const {
    GPointDouble position;
    Math::Algebra::CompressedVector32Bits normal;
    GVector3 towardsCenter;
    Data::Cloud::GCloudPointData data;
    data.Point = &position;
    data.AddExtraData<CloudNormalExtraData>(normal);
    data.AddExtraData<CloudScanDirExtraData>(towardsCenter);

    const std::size_t n = m_ExteriorPoints.size();
    const auto radial = [&](std::size_t i) { return RadialPart(m_ExteriorPoints[i % n]); };
    for (std::size_t i = 0; i < n; ++i) {
        position = m_MatrixLocal2World * (projectOnSlice ? GPointDouble(radial(i)) : m_ExteriorPoints[i]);
        normal.VectorSet(m_MatrixLocal2World * RingNormal(radial(i + n - 1), radial(i), radial(i + 1)));
        towardsCenter = m_MatrixLocal2World * -radial(i).Normalized();
        cloud.AddPoint(data, true);
    }
}

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
