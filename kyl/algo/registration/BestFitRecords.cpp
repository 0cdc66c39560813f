// What the registration keeps of each component, and the pairs of points that it brings together. From these follows
// the best rigid motion, either towards the partners themselves or onto the planes through them (point to plane).
#include "kyl/algo/registration/BestFitRecords_internal.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <cmath>
#include <numeric>

#include "kyl/data/cloud/fit/NormalEquations_internal.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Algo::Registration {

using Approximation::MatrixFit;

// The component must be a cloud, a mesh or a polyline, for what is neither of the first two is
// cast to a polyline. A mesh must have been prepared, since its triangles are searched through
// that structure. The other two also work without prepared data, but then have no octree here. The
// record owns none of what these raw pointers refer to, so the component and its data must outlive
// it.
BestFitComponent::BestFitComponent(Data::GComp& prepared, std::size_t index, const Matrix3x4& placement)
    : m_pComponent(&prepared), m_Index(index), m_Type(KindOf(&prepared)) {
    Place(placement);
    if (const auto* const data = static_cast<const BestFitData*>(prepared.m_pBestFitData)) {
        m_pCloud = data->m_pSampledCloud.get();
        m_pOctree = data->m_pOctree.get();
        m_pTriangleSearch = data->m_pSearchOctree.get();
    }
    if (m_Type == ComponentKind::Cloud) {
        m_pCloud = static_cast<GCloud*>(&prepared);
        m_Oriented = m_pCloud->IsScanningDirectionDefinedOnAllPoints();
    } else if (m_Type == ComponentKind::Mesh) {
        assert(m_pTriangleSearch);
        m_Oriented = true;
    } else {
        m_Polyline.emplace(Multiline(static_cast<GMultiLine*>(&prepared), Data::Conversion::DontTakeOwnership()));
    }
    // Comes after the branches, because a cloud sets its points only there. For a mesh that is
    // only searched the count stays 0.
    if (m_pCloud) m_PointCount = m_pCloud->GetNumber();
}

// The surface is built once and shared through the prepared data, so that a later fit of the same
// component finds it there. Without such data it lives as long as the records that hold it. Until
// this has run, HasNormals takes any cloud for a surface, even one that turns out to be a curve.
void BestFitComponent::PrepareSearch() {
    if (m_Type != ComponentKind::Cloud || m_pSurface) return;
    auto* const data = static_cast<BestFitData*>(m_pComponent->m_pBestFitData);
    m_pSurface = data && data->m_pSurface ? data->m_pSurface : std::make_shared<CloudSurface>(*m_pCloud);
    if (data) data->m_pSurface = m_pSurface;
}

bool BestFitGroup::HoldsFirst() const {
    return std::ranges::any_of(m_Members, [](const BestFitComponent* member) { return member->m_Index == 0; });
}

// With an accuracy of 0.001 this gives 10, 0.1 or 0.001. Any precision other than the first two
// counts as the finest.
double BestFitContext::GoodEnoughDistance() const {
    if (m_Precision == MatrixFit::BestFitPrecision::Coarse) return 10'000.0 * m_Accuracy;
    if (m_Precision == MatrixFit::BestFitPrecision::Medium) return 100.0 * m_Accuracy;
    return m_Accuracy;
}

// MotionOntoSurfaces takes no freedoms, centre, axis or growth, so a fit restricted by these has
// to use BestMotion. A centre alone is no obstacle.
bool BestFitSettings::MaySlide() const {
    return m_Freedoms == MatrixFit::AllFreedoms && !(m_pCenter && m_pAxis) &&
           m_Mode != MatrixFit::BestFitMode::EachOnFirstWithScale;
}

// ---- Placements

const BestFitGroup& MovingSide(const BestFitGroup& iMoving, const BestFitGroup& iReference) {
    return iMoving.HoldsFirst() ? iReference : iMoving;
}

// Each member has room for one saved placement, so a second call overwrites the first. Restoring
// needs the same two groups in the same order, or it would pick the other side.
void SaveGroupMatrices(const BestFitGroup& iMoving, const BestFitGroup& iReference) {
    for (BestFitComponent* member : MovingSide(iMoving, iReference).m_Members)
        member->m_SavedMatrix = member->Placement();
}

void RestoreGroupMatrices(const BestFitGroup& iMoving, const BestFitGroup& iReference) {
    for (BestFitComponent* member : MovingSide(iMoving, iReference).m_Members) member->Place(member->m_SavedMatrix);
}

void ApplyGroupCorrection(const BestFitGroup& iMoving, const BestFitGroup& iReference, const Matrix3x4& iCorrection) {
    // The correction takes the moving group onto the reference. If the former has to stay, the
    // inverse on the other side gives the same relative position: instead of a shift by +2, the
    // reference shifts by -2.
    const Matrix3x4 motion = iMoving.HoldsFirst() ? iCorrection.Inverse() : iCorrection;
    for (BestFitComponent* member : MovingSide(iMoving, iReference).m_Members) member->Move(motion);
}

// The length of the displacement is a convex function of the place, so no point within the box
// moves farther than its farthest corner. The bits of i choose the corner: 5 takes x and z from b,
// and y from a.
double LargestMove(const Matrix3x4& motion, const GPointDouble& a, const GPointDouble& b) {
    double largest = 0.0;
    for (int i = 0; i < 8; ++i) {
        const GPointDouble corner(i & 1 ? b.x : a.x, i & 2 ? b.y : a.y, i & 4 ? b.z : a.z);
        largest = std::max(largest, (motion * corner - corner).Length());
    }
    return largest;
}

// ---- Pairs

BestFitPair::BestFitPair(const GPointDouble& point, std::span<const Partner> partners, std::size_t index,
                         const GVector3& normal)
    : Source(point), SourceNormal(normal), Index(index) {
    assert(!partners.empty());
    GVector3 way;
    for (const Partner& partner : partners) {
        way += partner.Point - point;
        HasNormal &= partner.Normal.has_value();
        // Normals are turned to the side of the sum so far, or opposite ones would cancel out: (0,
        // 0, 1) and (0, 0, -1) give (0, 0, 1). The first partner thus decides the side. One
        // partner without a normal ends the summing.
        if (HasNormal) Normal += Dot(Normal, *partner.Normal) < 0.0 ? -*partner.Normal : *partner.Normal;
    }
    way /= double(partners.size());
    Target = point + way;
    if (HasNormal) Normal = Normal.Normalized();
    // This is the distance to the mean partner, not the mean distance: two partners 1 away on
    // opposite sides give 0.
    SquareLength = way.SquareLength();
}

// Two parallel passes with a running sum between them keep the order without locks. If points 0, 2
// and 3 of four find a pair, the flags 0 1 0 1 1 become the places 0 1 1 2 3: point 2 goes to
// place 1, and point 1 is skipped since its place equals the next. The function is called from
// many threads at once.
BestFitPairs::BestFitPairs(std::size_t pointCount, const std::function<std::optional<BestFitPair>(std::size_t)>& find,
                           Thermometer* progress) {
    LargeArray<BestFitPair> pairs(pointCount);          // some stay empty
    std::vector<std::uint32_t> places(pointCount + 1);  // of each one among those found, and behind it
    const auto findPair = [&](std::size_t i) {
        const std::optional<BestFitPair> pair = find(i);
        if (pair) pairs[i] = *pair, places[i + 1] = 1;
    };
    ForEachSample(pointCount, findPair, progress);
    std::partial_sum(places.begin(), places.end(), places.begin());

    const std::size_t count = places.back();
    if (count == 0) return;
    // The first place above 0 stands just behind the first point that found a pair.
    const auto first = std::ranges::upper_bound(places, 0u) - places.begin() - 1;
    const bool haveNormals = pairs[std::size_t(first)].HasNormal;
    for (auto* const points : {&m_Sources, &m_Targets}) points->resize(count);
    m_SourceNormals.resize(count);
    if (haveNormals) m_Normals.resize(count);
    LargeArray<double> squares(count);
    LargeArray<std::size_t> indices(count);
    ForEachSample(pointCount, [&](std::size_t i) {
        const std::size_t place = places[i];
        if (place == places[i + 1]) return;
        const BestFitPair& pair = pairs[i];
        assert(pair.HasNormal == haveNormals);
        m_Sources[place] = pair.Source;
        m_Targets[place] = pair.Target;
        m_SourceNormals[place] = pair.SourceNormal;
        if (haveNormals) m_Normals[place] = pair.Normal;
        squares[place] = pair.SquareLength;
        indices[place] = pair.Index;
    });
    // Done in order on one thread, since Measure changes shared sums; so the result doesn't depend
    // on how the tasks were spread.
    for (std::size_t k = 0; k < count; ++k) Measure(squares[k], indices[k]);
}

void BestFitPairs::Add(const GPointDouble& point, std::span<const Partner> partners, std::size_t index,
                       const GVector3& normal) {
    if (partners.empty()) return;
    const BestFitPair pair(point, partners, index, normal);
    m_Sources.push_back(pair.Source);
    m_SourceNormals.push_back(pair.SourceNormal);
    m_Targets.push_back(pair.Target);
    if (pair.HasNormal) m_Normals.push_back(pair.Normal);
    Measure(pair.SquareLength, index);
}

void BestFitPairs::Measure(double squareLength, std::size_t index) {
    m_Sum += std::sqrt(squareLength);
    m_SquareSum += squareLength;
    // The largest square starts at -1, so even a first pair of length 0 sets the index. Among
    // equals the earliest stays.
    if (squareLength > m_LargestSquare) m_LargestSquare = squareLength, m_LargestIndex = index;
}

// Lengths of 3 and 4 give an Rms of about 3.54, a mean of 3.5 and a maximum of 4.
BestFitStatistics BestFitPairs::Statistics() const {
    assert(Count() > 0);
    const double n = double(Count());
    return {std::sqrt(m_SquareSum / n), m_Sum / n, std::sqrt(m_LargestSquare), double(m_LargestIndex)};
}

// Where the centre can't move freely. A small turn about it and a growth take a point along the ways of its arm. What
// is then left for all points together, they move as far as they may: so it doesn't matter how far off the centre lies.
Matrix3x4 BestFitPairs::BestMotionAbout(const GPointDouble& centre, unsigned freedoms, const GVector3* axis,
                                        bool scales) const {
    const GVector3 along = axis ? axis->Normalized() : GVector3();
    // With an axis only the part along it is free, whatever the freedoms say about moves.
    const auto freePartOf = [&](GVector3 move) {
        if (axis) return Dot(move, along) * along;
        for (unsigned i = 0; i < 3; ++i)
            if (!(freedoms & (MatrixFit::MoveX << i))) move[i] = 0.0;
        return move;
    };
    const auto waysOf = [](const GVector3& arm) {
        return std::array{Cross(GVector3::XDir, arm), Cross(GVector3::YDir, arm), Cross(GVector3::ZDir, arm), arm};
    };
    GVector3 meanArm, meanWay;
    for (std::size_t i = 0; i < Count(); ++i) {
        meanArm += (m_Sources[i] - centre) / double(Count());
        meanWay += (m_Targets[i] - m_Sources[i]) / double(Count());
    }
    // The ways are linear in the arm, so those of the mean arm are the means of all ways.
    const auto meanWays = waysOf(meanArm);
    Approximation::NormalEquations<4> equations;
    for (std::size_t i = 0; i < Count(); ++i) {
        auto ways = waysOf(m_Sources[i] - centre);
        // Taking off the free part of the mean removes the common shift from the unknowns. In
        // blocked directions the full way remains, and there the distance from the centre counts.
        for (std::size_t k = 0; k < ways.size(); ++k) ways[k] -= freePartOf(meanWays[k]);
        const GVector3 way = m_Targets[i] - m_Sources[i] - freePartOf(meanWay);
        for (unsigned j = 0; j < 3; ++j) equations.Add(-way[j], {ways[0][j], ways[1][j], ways[2][j], ways[3][j]});
    }
    constexpr unsigned AllTurns = 7, Growth = 8;
    const unsigned turns = freedoms / MatrixFit::TurnX & AllTurns;
    // The mask names the unknowns to leave out. If only the second turn is allowed, turns is 2 and
    // every bit but that one is set; with growth, bit 8 is cleared too.
    const auto step = equations.Solve(~((std::has_single_bit(turns) ? turns : AllTurns) | (scales ? Growth : 0)));
    const GVector3 turn(step[0], step[1], step[2]);
    Matrix3x4 turned, motion;
    // The three turns form one vector, with the axis as its direction and the angle as its length.
    // A null vector has no direction, so the matrix then stays the identity.
    if (turn.IsValid()) turned.InitRot(centre, turn.Normalized(), turn.Length(), 0);
    motion.InitScale(centre, 1.0 + step[3]);
    motion = motion * turned;
    const GPointDouble middle = centre + meanArm;
    // The shift is found last, from the finished motion rather than its linear form, so that in
    // the free directions the mean of the points lands exactly on the mean of their partners.
    motion.t += freePartOf(middle + meanWay - motion * middle);
    return motion;
}

Matrix3x4 BestFitPairs::BestMotion(const BestFitContext& context) const {
    const bool scales = context.m_Mode == MatrixFit::BestFitMode::EachOnFirstWithScale;
    // Turn bits lie above the move bits, so the comparison asks whether any turn is allowed.
    if (context.m_pCenter && context.m_Freedoms >= MatrixFit::TurnX &&
        (context.m_pAxis || context.m_Freedoms != MatrixFit::AllFreedoms))
        return BestMotionAbout(*context.m_pCenter, context.m_Freedoms, context.m_pAxis, scales);
    Matrix3x4 motion;
    const auto copy = [](const auto& points) { return std::vector<GPointDouble>(points.begin(), points.end()); };
    MatrixFit::InitBestAlign(motion, copy(m_Targets), copy(m_Sources), scales ? MatrixFit::Similar : MatrixFit::Rigid,
                             context.m_Freedoms, context.m_pCenter, context.m_pAxis);
    return motion;
}

// Needs a normal for each pair, as the arrays are matched by position. The motion since the start
// goes in second, hence the second result is taken.
Matrix3x4 BestFitPairs::MotionOntoSurfaces(const Matrix3x4& sinceStart, Reach& reach) const {
    const PointsOnPlanes contact{
        .Points = m_Sources, .Places = m_Targets, .Normals = m_Normals, .PointNormals = m_SourceNormals};
    const Matrix3x4 motions[] = {Matrix3x4(), sinceStart};
    return MotionsOntoPlanes(std::span(&contact, 1), motions, reach)[1];
}

}  // namespace kyl::Algo::Registration
