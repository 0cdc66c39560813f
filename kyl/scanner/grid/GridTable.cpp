// Stripes or tiles are written into a grid of cells as they are scanned. A finished grid gets its holes filled, and is
// merged with the earlier ones where they overlap. Meshes are made of single grids, so that only those that have
// changed need a new one.
#include "kyl/scanner/grid/GridTable.h"

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"
#include "kyl/scanner/grid/GridFinalize.h"
#include "kyl/scanner/grid/GridObjects_internal.h"
#include "kyl/scanner/grid/HoleFiller.h"
#include "kyl/scanner/grid/merge/GridMergeTable.h"

namespace kyl::Scanner {

using AcquisitionType = IGridObject::AcquisitionType;

// The caller owns the result.
IGridTable* IGridTable::Create(double cellSize) { return new GridTable(cellSize); }

IGridTable* IGridTable::Create(double cellSize, GridOptions options) { return new GridTable(cellSize, options); }

GridTable::GridTable(Collection::TableSimpleDOf<GridHex>& grids, GridOptions options, AcquisitionType type)
    : m_AcquisitionType(type), m_Options(options) {
    ReplaceGrids(grids);
}

// Takes the grids out of the given table, which is empty afterwards, and drops null entries.
void GridTable::ReplaceGrids(Collection::TableSimpleDOf<GridHex>& grids) {
    std::vector<std::unique_ptr<IGridObject>> objects;
    while (!grids.empty()) {
        std::unique_ptr<GridHex> grid(grids.RemoveFirst());
        if (grid) objects.push_back(std::make_unique<FinishedGridObject>(std::move(grid)));
    }
    // It points into m_Grids, so it has to go before the old objects do.
    m_Receiver = nullptr;
    m_Grids = std::move(objects);
    // Grids started later then get the cell size of the last one. An empty table keeps the size it
    // had.
    if (!m_Grids.empty()) m_CellSize = m_Grids.back()->grid->cellSize;
}

void GridTable::Transform(const Matrix3x4& motion) {
    for (const auto& object : m_Grids) {
        object->grid->Transform(motion);
        // A mesh handed out earlier lies where the grid was, so the grid counts as changed. An
        // open one stays open.
        if (object->state == IGridObject::Meshed) object->state = IGridObject::Validated;
    }
}

// ---- Scanning

GridElementInsertion GridTable::IsCompatible(const StripeData* stripe, double minCos) {
    using enum GridElementInsertion;
    if (Refuses(AcquisitionType::Stripe)) return WrongAcquisitionType;
    if (!stripe || stripe->GetPointCount() < 2 || stripe->GetRunCount() == 0) return InvalidElement;
    if (!stripe->HasDirection || !stripe->Direction.IsValid()) return InvalidOrientation;
    // With fewer than two stripes since the last validation there is no motion to compare with
    // yet.
    if (m_Grids.empty() || m_StripeCount < 2) return Compatible;

    const std::span<const GPointDouble> now = stripe->GetPoints(), before = LastStripe(0).GetPoints();
    // More than 90 degrees between the lines from first to last point. If DropWildPoints has made
    // an end NaN, the comparison is false and the stripe passes on to the other tests.
    if (Dot(now.back() - now.front(), before.back() - before.front()) < 0.0) return Reversed;
    // The last stripe is the reference: step.Direction and step.Chord are its own, and only
    // step.Motion involves the new stripe.
    const StripeFrame step(*stripe, LastStripe(0));
    if (!step.Motion.IsValid()) return NoDisplacement;

    const StripeFrame start = m_Receiver ? m_Receiver->frame : StripeFrame();
    // Seen from behind, it would overwrite the front of the object with its back.
    if (Dot(stripe->Direction, start.Direction) < std::min(minCos, 0.0)) return DirectionChanged;
    // A change is too large when the cosine falls below minCos: with 0.9, a tilt of 30 degrees
    // (0.87) is too much and one of 20 degrees (0.94) isn't. The sign is ignored.
    const bool isTilted = minCos > std::abs(Dot(step.Direction, start.Direction));
    const bool isTurned = minCos > std::abs(Dot(step.Chord, start.Chord));
    // While the motion goes on as at the start, a single excess ends the grid: with minCos 0.9,
    // cosines of 0.95 and 0.8 give DirectionChanged. If both are 0.8, or the motion has turned
    // back, the test below decides instead.
    if (Dot(step.Motion, start.Motion) >= 0.0 && !(isTilted && isTurned))
        return isTilted || isTurned ? DirectionChanged : Compatible;

    // The scanner doesn't move as it did. What counts then is whether the stripe moves with it.
    GVector3 ahead = Cross(start.Chord, start.Direction);
    // The cross product may point either way along the starting direction of travel; the sign is
    // chosen to agree with the present motion.
    if (Dot(ahead, step.Motion) < 0.0) ahead = -ahead;
    // One end is enough, since a stripe that pivots moves one end forward while the other stands
    // still or goes back.
    const bool advances =
        Dot(now.front() - before.front(), ahead) > 0.0 || Dot(now.back() - before.back(), ahead) > 0.0;
    return advances ? Compatible : Backward;
}

GridElementInsertion GridTable::IsCompatible(const TileData* tile, double minCos) {
    using enum GridElementInsertion;
    if (Refuses(AcquisitionType::Tile)) return WrongAcquisitionType;
    if (!tile || tile->GetPoints().empty()) return InvalidElement;
    if (!tile->HasDirection || !tile->Direction.IsValid() || !tile->HasPosition || !tile->Position.IsValid())
        return InvalidOrientation;
    if (m_Grids.empty()) return Compatible;
    // Null when the last grid is from stripes or was finished elsewhere. The cosine is then 0, so
    // a positive minCos asks for a new grid. A tile grid is compared even after its validation.
    const auto* const current = dynamic_cast<const TileGridObject*>(m_Grids.back().get());
    const double cosine = current ? Dot(tile->Direction, current->direction) : 0.0;
    return cosine >= minCos ? Compatible : DirectionChanged;
}

namespace {

// A spike of a single point that is far taller than wide was never on the surface. Joined to the stripes beside its
// own, it would cover a long strip that nobody scanned. The end of a stripe has one neighbour only, and long steps are
// usual where points on flat parts were left out: so it has to lie much farther away.
void DropWildPoints(StripeData& stripe, double cellSize) {
    constexpr double TallestSpike = 100.0;                 // times its width
    constexpr double LeastHeight = 10.0, LeastStep = 1e4;  // in cells
    const std::span<GPointDouble> points = stripe.GetPoints();
    // The stripe must not be empty, or this wraps around; AddStripe lets in only those with two
    // points or more. With exactly two the loop doesn't run, as there is no third to judge by.
    const std::size_t last = points.size() - 1;
    // The first point comes last: beside a wild second one it would itself seem to lie far away.
    for (std::size_t k = 1; k <= last + 1 && last > 1; ++k) {
        // For five points the order is 1, 2, 3, 4, 0.
        const std::size_t i = k % (last + 1);
        const bool isEnd = i == 0 || i == last;
        // At an end both are the same neighbour, so the width is 0 and only LeastStep decides.
        const GPointDouble &before = points[i == 0 ? 1 : i - 1], &after = points[i == last ? last - 1 : i + 1];
        const double height = std::min((points[i] - before).Length(), (points[i] - after).Length());
        // With cells of 0.5, an inner point 6 away from neighbours that are 0.04 apart goes: 6
        // exceeds both 4 and 5. If they are 0.1 apart it stays, as 6 is below 10. Beside a point
        // already dropped the comparison is with NaN and false, so one spike doesn't take its
        // neighbours along. Overwriting keeps the number and order of the points.
        if (height > TallestSpike * (after - before).Length() && height > (isEnd ? LeastStep : LeastHeight) * cellSize)
            points[i] = {NAN, NAN, NAN};
    }
}

}  // namespace

bool GridTable::AddStripe(const StripeData* stripe) {
    if (Refuses(AcquisitionType::Stripe) || !stripe || stripe->GetPointCount() < 2) return false;
    // The interpolator works on this copy and still points to it during the next call. That holds
    // because the next stripe goes into another slot of the ring; the caller's stripe is neither
    // changed nor needed any longer.
    m_LastStripes[m_WritePosition] = *stripe;
    DropWildPoints(m_LastStripes[m_WritePosition], m_CellSize);
    m_WritePosition = (m_WritePosition + 1) % RingSize;
    m_StripeCount = std::min(m_StripeCount + 1, RingSize);
    // The first stripe is only remembered; a grid needs two for its frame.
    if (m_StripeCount < 2) return false;

    if (!m_Receiver) {
        auto started =
            std::make_unique<StripeGridObject>(&LastStripe(0), &LastStripe(1), m_CellSize, m_Options.MaxHoleSize,
                                               m_Options.FillStripeEnds, m_Options.LimitGapToHoleSize);
        // Nothing could ever be written into a grid without a frame. The next two stripes may have one.
        if (!started->grid->viewAxis.IsValid() || !started->grid->frame.IsValid()) return false;
        // The older stripe goes in first, so that the newest, added at the end, has one to be
        // joined to. Later calls add only the newest.
        started->Add(LastStripe(1));
        m_Grids.push_back(std::move(started));
        // The object keeps its address when the vector grows, so this stays good until m_Grids
        // gives the object up.
        m_Receiver = static_cast<StripeGridObject*>(m_Grids.back().get());
        m_AcquisitionType = AcquisitionType::Stripe;
    }
    // MergeCurrentGrid marks the receiver as validated without closing it, and MeshGrids may then
    // mark it as meshed. New samples make that mesh stale.
    if (m_Receiver->state == IGridObject::Meshed) m_Receiver->state = IGridObject::Validated;
    return m_Receiver->Add(LastStripe(0));
}

bool GridTable::AddTile(const TileData* tile) {
    if (Refuses(AcquisitionType::Tile) || !tile) return false;
    auto* const current = m_Grids.empty() ? nullptr : dynamic_cast<TileGridObject*>(m_Grids.back().get());
    // An open tile grid takes the tile whatever its direction; asking IsCompatible first is up to
    // the caller. Once validated, it takes no more, and a new grid begins.
    if (current && current->state == IGridObject::Open) return current->Add(*tile);

    if (!TileGridObject::CanStartGrid(*tile)) return false;
    auto started = std::make_unique<TileGridObject>(*tile, m_CellSize, m_Options.MaxMergingDist);
    if (!started->grid->viewAxis.IsValid() || !started->grid->frame.IsValid()) return false;
    // Written before the move below, which leaves started null.
    const bool isWritten = started->Add(*tile);
    m_Grids.push_back(std::move(started));
    m_AcquisitionType = AcquisitionType::Tile;
    return isWritten;
}

std::vector<StripeData*> GridTable::GetLastStripes() {
    std::vector<StripeData*> stripes;
    // From the oldest to the newest: a count of 3 gives ages 2, 1, 0. The pointers lead into the
    // ring, whose slots later calls of AddStripe overwrite.
    for (unsigned age = m_StripeCount; age-- > 0;) stripes.push_back(&LastStripe(age));
    return stripes;
}

// ---- Closing and merging grids

void GridTable::ValidateCurrentGrid(PointCloud* cloud, Thermometer*) {
    // Done even when there is no grid, so that the next stripe isn't joined to one from before
    // this call.
    m_StripeCount = 0;
    m_Receiver = nullptr;
    if (m_Grids.empty()) return;
    m_Grids.back()->state = IGridObject::Validated;
    GridHex& grid = *m_Grids.back()->grid;
    if (!m_Options.NoCurvature) grid.ComputeCurvature();
    if (cloud) grid.SetQuality(cloud->Convert());
    // Holes come last, after curvature and quality were computed from the grid as it was scanned.
    if (m_Options.MaxHoleSize != 0.0) HoleFiller(&grid, m_Options.MaxHoleSize, m_Options.MaxTriangleFactor).FillAll();
}

// True for an empty table; meshed grids count as valid too.
bool GridTable::AreGridsValid() const {
    return std::ranges::none_of(m_Grids, [](const auto& object) { return object->state == IGridObject::Open; });
}

// Takes the grids before first as merged with one another already, and merges the rest in one by
// one, in their order. The answer has an entry for each grid in the table, nonzero where the merge
// changed it.
std::vector<std::uint32_t> GridTable::MergeFrom(std::size_t first) {
    Collection::TableSimpleOf<GridHex> merged;
    for (std::size_t k = 0; k < first; ++k) merged.Add(m_Grids[k]->grid.get());
    GridMergeTable table(m_Options);
    table.SetAlreadyMergedGrids(merged);
    for (std::size_t k = first; k < m_Grids.size(); ++k) table.MergeInto(*m_Grids[k]->grid);
    // A member isn't moved on return by itself; without std::move the vector would be copied.
    return std::move(table.updatedGrids);
}

void GridTable::MergeCurrentGrid() {
    if (m_Grids.empty()) return;
    MergeFrom(m_Grids.size() - 1);
    // Which grids were changed isn't looked at here, so all of them will be meshed anew. Open ones
    // count as validated from now on.
    for (const auto& object : m_Grids) object->state = IGridObject::Validated;
}

void GridTable::Transfer(IGridTable&& other) {
    // Throws std::bad_cast if the other is a different implementation.
    GridTable& source = dynamic_cast<GridTable&>(other);
    if (&source == this || source.m_Grids.empty()) return;
    const std::size_t ownCount = m_Grids.size();
    if (ownCount == 0 || !m_AcquisitionType) m_AcquisitionType = source.m_AcquisitionType;
    m_Grids.insert(m_Grids.end(), std::move_iterator(source.m_Grids.begin()), std::move_iterator(source.m_Grids.end()));
    source.m_Grids.clear();
    // The source's receiver now belongs to this table, and the own one is no longer the last grid.
    // The next stripes start a new grid here.
    m_Receiver = source.m_Receiver = nullptr;
    if (m_Options.NoMergeOnTransfer) return;

    // The own grids count as merged already, so only those that came over are merged in. Unlike in
    // MergeCurrentGrid, unchanged grids keep their state and their meshes.
    const std::vector<std::uint32_t> updated = MergeFrom(ownCount);
    for (std::size_t k = 0; k < m_Grids.size(); ++k)
        if (updated[k]) m_Grids[k]->state = IGridObject::Validated;
}

// ---- Results

// A null object gives an empty mesh. Grids count as meshed only once the caller has their meshes.
unsigned GridTable::MeshGrids(const std::vector<IGridObject*>& objects, bool withScores, std::vector<Mesh>& out,
                              Thermometer* progress) {
    return RunAlgorithm(1u, [&] {
        // Sized beforehand, so that each task writes only its own slot and needs no lock.
        std::vector<Mesh> meshes(objects.size());
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, objects.size(), 1), [&](std::size_t k) {
            Thermometer share(1.0 / double(objects.size()), progress);
            if (!objects[k]) return;
            meshes[k] = Mesh(objects[k]->grid->CreateGPoly({.MaxTriangleFactor = m_Options.MaxTriangleFactor,
                                                            .WithScanningScore = withScores,
                                                            .Progress = &share,
                                                            .QualityWithCurvature = !m_Options.NoCurvature}));
        });
        // Appended once all are done: if meshing throws, neither out nor the states have changed.
        out.insert(out.end(), meshes.begin(), meshes.end());
        // An open grid stays open, so GetAllPolys gives it a new mesh on the next call as well.
        for (IGridObject* const object : objects)
            if (object && object->state != IGridObject::Open) object->state = IGridObject::Meshed;
        return 0u;
    });
}

unsigned GridTable::GetAllPolys(std::vector<Mesh>& out, bool onlyChanged, bool withScores, Thermometer* progress) {
    std::vector<IGridObject*> objects;
    // Unchanged grids become null rather than being left out, so that the k-th new mesh belongs to
    // the k-th grid: with the second of three unchanged, the result is mesh, empty, mesh.
    for (const auto& object : m_Grids)
        objects.push_back(onlyChanged && object->state == IGridObject::Meshed ? nullptr : object.get());
    return MeshGrids(objects, withScores, out, progress);
}

unsigned GridTable::GetAllValidPolys(std::vector<Mesh>& out, bool withScores, Thermometer* progress) {
    std::vector<IGridObject*> objects;
    // Open grids are left out altogether, so positions in the result may differ from those in the
    // table.
    for (const auto& object : m_Grids)
        if (object->state != IGridObject::Open) objects.push_back(object.get());
    return MeshGrids(objects, withScores, out, progress);
}

unsigned GridTable::GetAllValidClouds(std::vector<PointCloud>& out, Thermometer* progress) {
    return RunAlgorithm(1u, [&] {
        General::ThermProgress steps(progress, double(m_Grids.size()));
        // One after another, and into out directly: clouds made before an exception stay there.
        // The states don't change, as only meshes count for them.
        for (const auto& object : m_Grids) {
            if (object->state != IGridObject::Open) {
                PointCloud cloud;
                object->grid->ToCloud(cloud.Convert(), GridHex::EToCloudMode::Surface, !m_Options.NoCurvature);
                out.push_back(cloud);
            }
            steps.Progress(1.0, ProgressMode::Increment);
        }
        return 0u;
    });
}

Mesh GridTable::FinalizeMesh(const PointCloud& cloud, FinalizeOptions options, Thermometer* progress) {
    return Mesh(GridFinalize::Finalize(*this, cloud, options, progress));
}

}  // namespace kyl::Scanner
