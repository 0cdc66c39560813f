// The neighbours of a point, in cylindrical coordinates about its normal, sorted by whether they face as it does.
//
// An estimated normal can be wrong in two ways that show here. On the rim of a thin wall many neighbours face the other
// way: the mean of two normals may then suit more of them. And where the neighbours spread further along the axis than
// around it, the normal lies in the surface: one of the two other vectors of the frame is nearer to the true one.
#include <cassert>
#include <limits>
#include <map>

#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"

namespace kyl::Algo::Extraction::Details {

namespace {

constexpr double Largest = std::numeric_limits<double>::max();
constexpr double DefaultReach = 5.0;  // in mean distances

// Some of the neighbours, and how they spread.
struct Group {
    std::size_t Count = 0;
    GVector3 Offsets;
    // The minima start high and the maxima low, so that the first point sets them all. A group
    // without points keeps these start values, and its ranges then run backwards.
    double MaxRadius = 0.0, MinRadius = Largest, MinAngle = Largest, MaxAngle = -Largest, MaxAbsHeight = 0.0;

    void Add(const CylindricCoords& c, const GVector3& offset = {}) {
        ++Count;
        Offsets += offset;
        MaxRadius = std::max(MaxRadius, c.Radius), MinRadius = std::min(MinRadius, c.Radius);
        MaxAngle = std::max(MaxAngle, c.Angle), MinAngle = std::min(MinAngle, c.Angle);
        MaxAbsHeight = std::max(MaxAbsHeight, std::abs(c.Height));
    }
    // For use after a change of frame: the extremes depend on the axis and must be taken anew,
    // while the mean offset and the spacing in the neighbourhood are left alone.
    void WriteExtremes(Neighborhood& out) const {
        out.MaxRadius = MaxRadius, out.MinRadius = MinRadius;
        out.MaxAngle = MaxAngle, out.MinAngle = MinAngle;
        out.MaxAbsHeight = MaxAbsHeight;
    }
    void WriteAll(Neighborhood& out) const {
        assert(Count > 0);
        WriteExtremes(out);
        out.MeanOffset = Offsets / double(Count);
        // The neighbours fill a sector of a ring, and the root of the area per point is the
        // spacing. Radii from 1 to 3 over an angle of 2 radians give an area of 8. Two neighbours
        // that stand for one point each have 4 apiece, so the spacing is 2. A single neighbour
        // gives 0.
        const double sectorArea = (MaxRadius * MaxRadius - MinRadius * MinRadius) * 0.5 * (MaxAngle - MinAngle);
        out.MeanSpacing = std::sqrt(sectorArea / (double(Count) * out.PointsPerNeighbor));
    }
    // Higher than wide, and to both sides of the centre: not just a patch that lies above it.
    bool IsSeenEdgeOn(const Neighborhood& around) const {
        // Reads MeanOffset, so WriteAll must have filled the neighbourhood before. With a height
        // of 5 and a radius of 2, a mean offset of 1 along the axis is edge-on, while one of 4 is
        // a patch to one side, since the limit is 3. A group without points fails the first test.
        return MaxAbsHeight > MaxRadius &&
               std::abs(Dot(around.LocalAxis.Direction, around.MeanOffset)) < 0.6 * MaxAbsHeight;
    }
};

bool Conclude(const Neighborhood& around) {
    // Few neighbours are only worth a warning. The result is false just when none is left in
    // Neighbors, even if the reverse set has some.
    if (around.Neighbors.size() < 10)
        LogError("Warning not enough information to determinate the nature of this point");
    return !around.Neighbors.empty();
}

// Towards the mean of the axis and the normal of the nearest neighbour that faces the other way.
void TiltTowardsReverse(const Extractor& extractor, Neighborhood& around, Extractor::Controller timeOut) {
    GVector3 mean;
    double nearest = Largest;
    Watch watch(timeOut, 100);
    for (const CylindricCoords& c : around.ReverseNeighbors) {
        if (watch.IsLate()) break;
        // Height and radius are simply added, which is enough to rank the points.
        const double distance = std::abs(c.Height) + c.Radius;
        if (distance > nearest) continue;
        // A normal exactly opposite to the axis gives a sum near zero, which has no direction.
        // Such a point is passed over without lowering nearest, so that one further off can still
        // serve. For the axis (0, 0, 1) and the normal (0.8, 0, -0.6) the sum is (0.8, 0, 0.4).
        const GVector3 sum = extractor.GetNormalAt(c.Index) + around.LocalAxis.Direction;
        if (sum.SquareLength() >= s_AbsoluteAccuracySquare) nearest = distance, mean = sum;
    }
    // Beyond the hole threshold, the reverse side is too far away to say anything about a rim
    // here. The test also fails when no neighbour was usable, as nearest is then still at its
    // start value.
    if (!mean.IsValid() || !(nearest < extractor.m_HoleThreshold)) return;
    // ChangeMeanAxis takes the new axis only if more neighbours face it, so this may change
    // nothing. It gets no controller, since a pass cut short would leave points out.
    extractor.ChangeMeanAxis(around, mean.Normalized(), true, nullptr);
    if (around.ReverseNeighbors.size() > around.Neighbors.size())
        LogError(" ERROR : reverse neighborhood should be smaller than normal neighborhood");
}

// Replaces the frame. The texts are logged where a point is lost on the way out of the old one, or into the new one.
void Reframe(const Extractor& extractor, bool filter, Neighborhood& around, const Axis& axis, const char* lostOut,
             const char* lostIn) {
    std::vector<CylindricCoords> facing, reverse;
    Group group;
    for (const CylindricCoords& old : around.Neighbors) {
        const GPointDouble point = around.LocalAxis.ComputeCoord(old);
        const CylindricCoords c(point, axis, old.Index);
        // Both checks only log. The point is kept even when it has moved, and its index still
        // leads back to the cloud.
        if ((point - extractor.GetPoint(old.Index)).Length() > s_AbsoluteAccuracy) LogError(lostOut);
        if ((axis.ComputeCoord(c) - point).Length() > s_AbsoluteAccuracy) LogError(lostIn);
        if (!filter || Dot(extractor.GetNormalAt(old.Index), around.LocalAxis.Direction) >= 0.0) {
            facing.push_back(c);
            group.Add(c);
        } else {
            reverse.push_back(c);
        }
    }
    // The old axis may go only now, because the loop needs it to turn the old coordinates back
    // into points.
    around.LocalAxis = axis;
    around.Neighbors = CylindricCoordsSet(facing);
    around.ReverseNeighbors = CylindricCoordsSet(reverse);
    group.WriteExtremes(around);
}

}  // namespace

// ---- Gathering

bool Extractor::GenerateCylindricNeighborhood(const GPointDouble& point, const Axis& axis, const RadiusResultSet& found,
                                              Neighborhood& out, bool permute, bool filter, Controller timeOut) const {
    out.LocalAxis = axis;
    // The axis may come with an origin of its own, but the coordinates must be those about this
    // point.
    out.LocalAxis.Origin = point;
    std::vector<CylindricCoords> neighbors, reverse;
    neighbors.reserve(found.Results.size());
    Group facing, opposed;
    Watch watch(timeOut, 100);
    for (const KNNResult& result : found.Results) {
        if (watch.IsLate()) break;
        // The centre itself is usually among the results. It has no angle about the axis, so it is
        // left out, as are its duplicates.
        if (result.SquareDistance < s_AbsoluteAccuracySquare) continue;
        const CylindricCoords c(result.Point, out.LocalAxis, result.Index);
        const double cosine = Dot(GetNormalAt(result.Index), out.LocalAxis.Direction);
        const bool isOpposed = cosine < -s_AbsoluteAccuracy;
        (isOpposed ? opposed : facing).Add(c, result.Point - point);
        if (!isOpposed || !filter) neighbors.push_back(c);
        // With the filter, a cosine of 0.5 goes to Neighbors, -0.5 to the reverse set, and 0 to
        // both, because such a normal doesn't tell the side. Without the filter all go to
        // Neighbors, and -0.5 goes to the reverse set as well.
        if (isOpposed || (filter && cosine < s_AbsoluteAccuracy)) reverse.push_back(c);
    }
    out.Neighbors = CylindricCoordsSet(neighbors);
    out.ReverseNeighbors = CylindricCoordsSet(reverse);
    // WriteAll divides by the count, so a place without neighbours ends here, with both sets
    // empty. If there are only opposed points, the spread is measured on them.
    if (facing.Count + opposed.Count == 0) return false;
    (facing.Count > 0 ? facing : opposed).WriteAll(out);

    // One reverse point to six neighbours is enough to suspect a rim: beside 10 neighbours, 2
    // reverse ones pass and 1 doesn't. At most one of the two repairs is made, and the tilt has
    // precedence.
    if (filter && 6 * out.ReverseNeighbors.size() >= out.Neighbors.size())
        TiltTowardsReverse(*this, out, timeOut);
    else if (facing.IsSeenEdgeOn(out))
        CorrectCylindricCoordsByPermutation(out, permute, filter, nullptr);
    return Conclude(out);
}

bool Extractor::GenerateCylindricNeighborhood(const GPointDouble& point, const GVector3& normal,
                                              std::span<const KNNResult> found, Neighborhood& out, bool permute,
                                              bool filter, Controller timeOut) const {
    out.LocalAxis = Axis(point, normal);
    // Reverse points that are already in the result are kept and added to, with the coordinates
    // they have. So they should have been measured about this same axis. Neighbors, by contrast,
    // is replaced.
    std::vector<CylindricCoords> neighbors, reverse(out.ReverseNeighbors.begin(), out.ReverseNeighbors.end());
    Group facing;
    Watch watch(timeOut, 100);
    for (const KNNResult& result : found) {
        if (watch.IsLate()) break;
        if (result.SquareDistance < s_AbsoluteAccuracySquare) continue;
        const CylindricCoords c(result.Point, out.LocalAxis, result.Index);
        // Stricter than the overload above: a normal at right angles counts as opposed, and no
        // result goes into both sets. Without the filter nothing is opposed.
        const bool isOpposed = filter && Dot(GetNormalAt(result.Index), normal) <= 0.0;
        (isOpposed ? reverse : neighbors).push_back(c);
        if (!isOpposed) facing.Add(c, result.Point - point);
    }
    out.Neighbors = CylindricCoordsSet(neighbors);
    out.ReverseNeighbors = CylindricCoordsSet(reverse);
    // If no point faces the normal, the old extremes stay in the result. The edge-on test then
    // fails on the empty group, and Conclude returns false.
    if (facing.Count > 0) facing.WriteAll(out);
    if (facing.IsSeenEdgeOn(out)) CorrectCylindricCoordsByPermutation(out, permute, filter, nullptr);
    return Conclude(out);
}

bool Extractor::GenerateCylindricNeighborhood(const GPointDouble& point, const GVector3& normal,
                                              const RadiusResultSet& found, Neighborhood& out, bool permute,
                                              bool filter, Controller timeOut) const {
    return GenerateCylindricNeighborhood(point, Axis(point, normal), found, out, permute, filter, timeOut);
}

bool Extractor::GenerateCylindricNeighborhood(const GPointDouble& point, const GVector3& normal, double radius,
                                              Neighborhood& out, bool permute, bool filter, Controller timeOut) const {
    // PointsPerNeighbor goes to the search here and is read again by WriteAll for the spacing, so
    // it must not change in between.
    const RadiusResultSet found = SearchEvenly(point, radius, out.PointsPerNeighbor);
    return GenerateCylindricNeighborhood(point, normal, found, out, permute, filter, timeOut);
}

bool Extractor::GenerateCylindricNeighborhood(const GPointDouble& point, const RadiusResultSet& found,
                                              Neighborhood& out, bool permute, bool filter, Controller timeOut) const {
    // The place need not be a point of the cloud, so it borrows the normal of the nearest one.
    const GVector3 normal = GetNormalAt(FindNearest(point).Index);
    return GenerateCylindricNeighborhood(point, normal, found, out, permute, filter, timeOut);
}

bool Extractor::GenerateCylindricNeighborhood(const GPointDouble& point, double radius, Neighborhood& out, bool permute,
                                              bool filter, Controller timeOut) const {
    const RadiusResultSet found = SearchEvenly(point, radius, out.PointsPerNeighbor);
    return GenerateCylindricNeighborhood(point, found, out, permute, filter, timeOut);
}

bool Extractor::GenerateCylindricNeighborhood(const GPointDouble& point, Neighborhood& out, bool permute, bool filter,
                                              Controller timeOut) const {
    // On a full square grid some 80 points lie within five spacings. Even where half of them are
    // missing at a border, that is well above the 10 below which Conclude warns.
    return GenerateCylindricNeighborhood(point, DefaultReach * m_MeanDistance, out, permute, filter, timeOut);
}

bool Extractor::GenerateCylindricNeighborhood(Index index, const RadiusResultSet& found, Neighborhood& out,
                                              bool permute, bool filter, Controller timeOut) const {
    return GenerateCylindricNeighborhood(GetPoint(index), GetNormalAt(index), found, out, permute, filter, timeOut);
}

bool Extractor::GenerateCylindricNeighborhood(Index index, double radius, Neighborhood& out, bool permute, bool filter,
                                              Controller timeOut) const {
    return GenerateCylindricNeighborhood(GetPoint(index), GetNormalAt(index), radius, out, permute, filter, timeOut);
}

bool Extractor::GenerateCylindricNeighborhood(Index index, Neighborhood& out, bool permute, bool filter,
                                              Controller timeOut) const {
    return GenerateCylindricNeighborhood(index, DefaultReach * m_MeanDistance, out, permute, filter, timeOut);
}

// ---- Other axes

void Extractor::ChangeAxis(bool permute, bool filter, Neighborhood& around, const GVector3& vector, bool isDirection,
                           Controller timeOut) const {
    // Without permission to permute, the frame stays as it is, and callers get no sign of it. They
    // have to look at the extremes again.
    if (!permute || IsLate(timeOut)) return;
    Axis axis;
    axis.Initialize(around.LocalAxis.Origin, vector, isDirection);
    Reframe(*this, filter, around, axis, " - ERROR : point not found back",
            " - ERROR : cylindric coord conversion error");
}

void Extractor::ChangeAxis(bool permute, bool filter, Neighborhood& around, const GVector3& a, const GVector3& b,
                           Controller timeOut) const {
    if (!permute || IsLate(timeOut)) return;
    Axis axis;
    axis.Initialize(around.LocalAxis.Origin, a, b);
    const char* const lost = "ERROR : point not well computed";
    Reframe(*this, filter, around, axis, lost, lost);
}

void Extractor::ChangeMeanAxis(Neighborhood& around, const GVector3& vector, bool isDirection,
                               Controller timeOut) const {
    // All work goes into a copy, so that the neighbourhood is untouched if the new axis turns out
    // no better.
    Neighborhood trial;
    trial.MeanSpacing = around.MeanSpacing;
    trial.PointsPerNeighbor = around.PointsPerNeighbor;
    trial.LocalAxis.Initialize(around.LocalAxis.Origin, vector, isDirection);
    std::vector<CylindricCoords> facing, reverse;
    Group group;
    // Both sets are sorted anew, since a point from the reverse set may face the new axis. That is
    // how the number of neighbours can grow.
    for (const CylindricCoordsSet* const set : {&around.Neighbors, &around.ReverseNeighbors}) {
        Watch watch(timeOut, 20);
        for (const CylindricCoords& old : *set) {
            if (watch.IsLate()) break;
            const GPointDouble point = around.LocalAxis.ComputeCoord(old);
            if (const double miss = (point - GetPoint(old.Index)).SquareLength(); miss > s_AbsoluteAccuracy)
                LogError("ERROR : point not well found back : distance to pt {}", miss);
            const CylindricCoords c(point, trial.LocalAxis, old.Index);
            // Only the sign counts, so the vector needn't have unit length. The extractor's own
            // filter setting decides here, not an argument. When it is off, each point counts as
            // facing.
            const bool isFacing = !m_UseNormalFilter || Dot(GetNormalAt(old.Index), vector) >= 0.0;
            (isFacing ? facing : reverse).push_back(c);
            if (isFacing) group.Add(c);
        }
    }
    trial.Neighbors = CylindricCoordsSet(facing);
    // Of 40 facing and 20 reverse points, a new axis that 50 face is taken. One that 40 face
    // isn't, as a tie keeps the old axis.
    if (trial.Neighbors.size() <= around.Neighbors.size()) return;
    trial.ReverseNeighbors = CylindricCoordsSet(reverse);
    group.WriteExtremes(trial);
    around = std::move(trial);
}

void Extractor::CorrectCylindricCoordsByPermutation(Neighborhood& around, bool permute, bool filter,
                                                    Controller timeOut) const {
    if (!permute || IsLate(timeOut)) return;
    // ChangeAxis overwrites the frame in the neighbourhood. The copy keeps the second candidate a
    // vector of the first frame.
    const Axis first = around.LocalAxis;
    for (const GVector3& candidate : {first.U, first.V}) {
        ChangeAxis(permute, filter, around, candidate, true, timeOut);
        // Wider than high means that the surface now lies across the axis, as it should. If
        // neither candidate gets there, the neighbourhood keeps the last frame that was set, and
        // only the log tells.
        if (around.MaxRadius > around.MaxAbsHeight) {
            if (timeOut) ++timeOut->NbChangeAxis;
            return;
        }
    }
    LogError("No good axis correction found");
}

// ---- Layers

Extractor::EMultiLayerType Extractor::IsInMultiLayers(const Neighborhood& around, std::uint8_t& layerCount,
                                                      Neighborhood* flattened, Controller timeOut) const {
    layerCount = 1;
    std::map<double, GVector3> layers;  // the sums of their normals, by the height of their first points
    bool isNoisy = false;
    const auto join = [&](double height, const GVector3& normal) {
        // A layer stays at the height of its first point. With a spacing of 1 and like normals,
        // 0.4 joins the layer at 0, but 0.8 opens a new one, although it is near 0.4. So the
        // layers depend on the order of the neighbours.
        for (auto& [level, sum] : layers) {
            if (!(std::abs(level - height) < 0.5 * m_MeanDistance)) continue;
            if (Dot(normal, sum) >= 0.0) return void(sum += normal);
            // Near in height but facing the other way: the point can't join, and the layers run
            // into each other. The search goes on, as another layer within reach may still suit.
            isNoisy = true;
        }
        layers[height] = normal;
    };
    Watch watch(timeOut, 100);
    for (const CylindricCoords& c : around.Neighbors) {
        // On a time-out the count is still 1, and flattened hasn't been touched.
        if (watch.IsLate()) return eTimedOut;
        join(c.Height, GetNormalAt(c.Index));
    }
    if (IsLate(timeOut)) return eTimedOut;

    bool areOpposed = false;
    double meanHeight = 0.0;
    for (const auto& [level, sum] : layers) {
        // Each layer weighs the same, however many points it has: 90 points at height 0 and 10 at
        // height 2 give a mean of 1.
        meanHeight += level / double(layers.size());
        // Compares each layer with all of them, itself included. That does no harm, as a sum is
        // never opposed to itself.
        for (const auto& other : layers) areOpposed |= Dot(sum, other.second) < 0.0;
    }
    if (flattened) {
        flattened->LocalAxis = around.LocalAxis;
        flattened->MeanOffset = around.MeanOffset;
        flattened->MaxRadius = around.MaxRadius;
        flattened->PointsPerNeighbor = around.PointsPerNeighbor;
        // Copies each neighbour, so the source keeps its heights. The target set isn't cleared
        // first, so it should come in empty.
        for (CylindricCoords c : around.Neighbors) {
            c.Height = meanHeight;
            flattened->Neighbors.insert(c);
        }
    }
    // The count goes out as one byte, in which 256 would wrap to 0. Without neighbours there are
    // no layers, and that counts as one.
    layerCount = std::uint8_t(std::clamp<std::size_t>(layers.size(), 1, 255));
    const EMultiLayerType type = layerCount == 1 ? eSingleLayer : areOpposed ? eMultiLayersOpposite : eMultiLayers;
    // Noise is added to the type as a flag, so callers should test for it by its bits and not
    // compare the whole value.
    return isNoisy ? EMultiLayerType(type | eNoisyLayers) : type;
}

}  // namespace kyl::Algo::Extraction::Details
