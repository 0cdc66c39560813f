// Both kinds of frames are left-handed: the lattice's triangles, which turn clockwise, then face the scanner.
#include <functional>

#include "kyl/scanner/grid/GridObjects_internal.h"

namespace kyl::Scanner {

namespace {

GVector3 DirectionOf(const SensorData& element) {
    return element.HasDirection ? element.Direction.Normalized() : GVector3();
}

// Takes away the part of v along unit and scales the rest to length 1: (3, 0, 4) across (0, 0, 1)
// leaves (3, 0, 0), hence (1, 0, 0).
GVector3 UnitAcross(const GVector3& v, const GVector3& unit) {
    return unit.IsValid() ? (v - Dot(v, unit) * unit).Normalized() : GVector3();
}

bool IsMeasured(const TilePoint& p) { return p.IsValid() && p.ToDouble().IsValid(); }

std::unique_ptr<GridHex> MakeGrid(const GPointDouble& origin, const GVector3& x, const GVector3& y, const GVector3& z,
                                  double cellSize) {
    // The axes are the columns, so local (1, 0, 0) lands at origin + x. The grid wants the
    // inverse, which a null axis rules out; GridTable therefore checks viewAxis and frame before
    // it keeps a new grid.
    const Matrix3x4 localToWorld({x.x, y.x, z.x, x.y, y.y, z.y, x.z, y.z, z.z}, GVector3(origin));
    return std::make_unique<GridHex>(localToWorld.Inverse(), GVector3(cellSize, 0.0, 0.0));
}

// The first point from which the lattice reaches the others: a wild one may lie too far away. Their middle is the
// median of each coordinate.
GPointDouble OriginOf(const std::vector<GPointDouble>& points, double cellSize) {
    if (points.empty()) return {};
    GPointDouble middle;
    for (const std::size_t axis : {0, 1, 2}) {
        std::vector<double> coordinates;
        for (const GPointDouble& p : points) coordinates.push_back(p[axis]);
        // With an even count this is the upper of the two middle values: 0, 1, 2, 900 gives 2,
        // where the mean of 225.75 would follow the wild point.
        const auto half = coordinates.begin() + std::ptrdiff_t(coordinates.size() / 2);
        std::nth_element(coordinates.begin(), half, coordinates.end());
        middle[axis] = *half;
    }
    // Half the reach, because two points that are both this close to the middle are less than a
    // whole reach from one another.
    const double reach = 0.5 * GridHex::Reach * cellSize;
    const auto first =
        std::ranges::find_if(points, [&](const GPointDouble& p) { return (p - middle).Length() < reach; });
    // Medians taken axis by axis may lie far from all the points; then the middle itself has to
    // do.
    return first != points.end() ? *first : middle;
}

std::vector<GPointDouble> ValidPointsOf(const StripeData& stripe) {
    std::vector<GPointDouble> points;
    std::ranges::copy_if(stripe.GetPoints(), std::back_inserter(points), &GPointDouble::IsValid);
    return points;
}

std::vector<GPointDouble> ValidPointsOf(const TileData& tile) {
    std::vector<GPointDouble> points;
    for (const TilePoint& p : tile.GetPoints())
        if (IsMeasured(p)) points.push_back(p.ToDouble());
    return points;
}

// The first and the last point that are somewhere; both the origin when there is none.
std::pair<GPointDouble, GPointDouble> EndsOf(const StripeData& stripe) {
    const std::span<const GPointDouble> points = stripe.GetPoints();
    const auto first = std::ranges::find_if(points, &GPointDouble::IsValid);
    if (first == points.end()) return {};
    // The search from the back can't end at rend(), since a valid point was already found from the
    // front.
    return {*first, *std::find_if(points.rbegin(), points.rend(), std::mem_fn(&GPointDouble::IsValid))};
}

}  // namespace

StripeFrame::StripeFrame(const StripeData& other, const StripeData& reference) : Direction(DirectionOf(reference)) {
    const auto [first, last] = EndsOf(reference);
    Chord = UnitAcross(first - last, Direction);
    // From the reference to the other. It stays null when either position is missing, which
    // IsCompatible reports as NoDisplacement.
    if (other.HasPosition && reference.HasPosition) Motion = UnitAcross(other.Position - reference.Position, Direction);
}

StripeGridObject::StripeGridObject(const StripeData* newest, const StripeData* previous, double cellSize,
                                   double maxHoleSize, bool fillStripeEnds, bool limitGapToHoleSize)
    : IGridObject(nullptr, Open), frame(*newest, *previous) {
    // With Direction (0, 0, 1) and Chord (0, 1, 0), x is (-1, 0, 0), and x cross y is -z:
    // left-handed.
    grid = MakeGrid(OriginOf(ValidPointsOf(*previous), cellSize), Cross(frame.Direction, frame.Chord), frame.Chord,
                    frame.Direction, cellSize);
    // It holds a reference to the grid, so the grid has to be made first and must not be replaced
    // later.
    interpolator = std::make_unique<StripeGridInterpolator>(*grid, maxHoleSize, fillStripeEnds, limitGapToHoleSize);
}

bool StripeGridObject::Add(const StripeData& stripe) {
    for (const GPointDouble& p : stripe.GetPoints())
        if (p.IsValid()) grid->box.Update(p);
    return interpolator->Add(stripe);
}

bool TileGridObject::CanStartGrid(const TileData& tile) { return std::ranges::any_of(tile.GetPoints(), IsMeasured); }

TileGridObject::TileGridObject(const TileData& tile, double cellSize, double maxMergingDist)
    : IGridObject(nullptr, Open), direction(DirectionOf(tile)) {
    // The branchless orthonormal basis of Duff and others.
    const GVector3& d = direction;
    // The sign follows d.z, so that for a unit vector sign + d.z is at least 1 in size and the
    // division holds even for d.z = -1.
    const double sign = std::copysign(1.0, d.z), a = -1.0 / (sign + d.z), b = d.x * d.y * a;
    const GVector3 u(1.0 + sign * d.x * d.x * a, sign * b, -sign * d.x), w(b, sign + d.y * d.y * a, -d.y);
    // u, w and d are right-handed; negating w turns the frame left-handed.
    grid = MakeGrid(OriginOf(ValidPointsOf(tile), cellSize), u, -w, d, cellSize);
    interpolator = std::make_unique<TileGridInterpolator>(*grid, maxMergingDist);
}

bool TileGridObject::Add(const TileData& tile) {
    for (const TilePoint& p : tile.GetPoints())
        if (IsMeasured(p)) grid->box.Update(p.ToDouble());
    return interpolator->Add(tile);
}

}  // namespace kyl::Scanner
