// A sample of an element's points is projected on each validated grid. One grid that agrees is enough: the others may
// show another layer of the object.
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Logger.h"
#include "kyl/scanner/grid/GridObjects_internal.h"
#include "kyl/scanner/grid/GridTable.h"

namespace kyl::Scanner {

namespace {

using ExitCode = IsMisaligned::ExitCode;
using Misalignment = IGridTable::Misalignment;
using Log::Verbosity;

template <class... Args>
void Report(Verbosity level, std::string_view format, const Args&... args) {
    DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(level, format, args...);
}

// Rounds down: a quarter of 10 is 2. A share that is zero, negative or NaN gives 0, and the cap
// keeps the conversion to unsigned defined for very large products.
unsigned ShareOf(unsigned count, double share) {
    return share > 0.0 ? unsigned(std::min(count * share, double(UINT32_MAX))) : 0;
}

// The test of one element against one grid.
struct Tally {
    // PercentageCheck is a fraction and counts twice: it sets how many points are sampled, and
    // which part of those must land on the grid. With 400 points, a check share of 0.25 and a
    // misaligned share of 0.5, 100 points are to be checked at a step of 4, 25 must project, and
    // more than 50 misaligned ones are an error. A share above 1 makes the step 0, which the
    // callers test for.
    Tally(unsigned pointCount, double iMaxDist, const IsMisalignedOptions& options)
        : nbPts(pointCount),
          nbPtsToCheck(ShareOf(nbPts, options.PercentageCheck)),
          step(nbPtsToCheck == 0 ? 0 : nbPts / nbPtsToCheck),
          minNbMisalignedPtsForError(ShareOf(nbPtsToCheck, options.PercentageMisaligned)),
          required(nbPtsToCheck * options.PercentageCheck),
          maxDist(iMaxDist),
          farDist(iMaxDist * options.TooFarFactor) {}

    bool Check(const GridHex& grid, const GPointDouble& p) {  // false for a point that is too far from it
        PointWithScore foot;
        // A point beside the grid counts as sampled but not as projected. Too many of them lead to
        // NotOverlapping rather than to Misaligned.
        if (!grid.ProjectOn(p, foot)) return true;
        ++nbProjected;
        const double square = (foot.point - p).SquareLength();
        if (square > farDist * farDist) return false;
        ++nbNear;
        // Only points beyond maxDist enter the sum, so the distance reported later is that of the
        // misaligned points, not of the whole sample. A point at exactly maxDist still agrees.
        if (square > maxDist * maxDist) squareSum += square, ++nbPtsMisaligned;
        return true;
    }

    // The order of the tests matters, as too few near points say nothing about alignment. With 25
    // required and a limit of 50: 20 projected points give NotOverlapping, 60 projected but 20
    // near give GridTooFar, and 60 near give Aligned up to 50 misaligned ones and Misaligned from
    // 51.
    Misalignment Verdict(const char* kind, std::uint32_t tag) const {
        if (required > nbProjected) return {{}, ExitCode::NotOverlapping};
        if (required > nbNear) return {{}, ExitCode::GridTooFar};
        IsMisaligned::Output output;
        // Without misaligned points the distance stays empty, which also avoids a division by
        // zero. An Aligned verdict can still carry a distance.
        if (nbPtsMisaligned > 0) output.rmsDistance = std::sqrt(squareSum / nbPtsMisaligned);
        if (nbPtsMisaligned <= minNbMisalignedPtsForError) return {output, ExitCode::Aligned};
        Report(Verbosity::Warning,
               "{} {} is off a grid ; nbPts = {}, nbPtsToCheck = {}, step = {}, nbPtsMisaligned = {}, "
               "minNbMisalignedPtsForError = {}",
               kind, tag, nbPts, nbPtsToCheck, step, nbPtsMisaligned, minNbMisalignedPtsForError);
        return {output, ExitCode::Misaligned};
    }

    // Members are initialised in the order of their declaration, and each share is computed from
    // those before it. Moving one changes what the constructor reads.
    const unsigned nbPts, nbPtsToCheck, step, minNbMisalignedPtsForError;
    const double required, maxDist, farDist;
    unsigned nbProjected = 0, nbNear = 0, nbPtsMisaligned = 0;
    double squareSum = 0.0;
};

Misalignment TestAgainst(const GridHex& grid, const StripeData& stripe, double iMaxDist,
                         const IsMisalignedOptions& options) {
    Tally tally(stripe.GetPointCount(), iMaxDist, options);
    if (tally.nbPtsToCheck == 0) return {{}, ExitCode::NotEnoughPoints};
    // A step of 0 would never advance, hence the test. Unlike in a tile, a point that is too far
    // isn't replaced by its neighbour. As the step is rounded down, slightly more points may be
    // visited than planned: 3 of 10 gives a step of 3 and visits 0, 3, 6 and 9.
    for (std::size_t i = 0; tally.step != 0 && i < tally.nbPts; i += tally.step)
        tally.Check(grid, stripe.GetPoints()[i]);
    return tally.Verdict("Stripe", stripe.TransientTag);
}

Misalignment TestAgainst(const GridHex& grid, const TileData& tile, double iMaxDist,
                         const IsMisalignedOptions& options) {
    Tally tally(tile.GetValidCount(), iMaxDist, options);
    if (tally.nbPtsToCheck == 0) return {{}, ExitCode::NotEnoughPoints};
    Report(Verbosity::Detail, "nbValidPts = {}, percentageCheck = {}, nbPtsToCheck = {}, step = {}", tally.nbPts,
           options.PercentageCheck, tally.nbPtsToCheck, tally.step);

    unsigned counted = 0;  // a point that is too far isn't: the next one is sampled in its place
    for (const TilePoint& p : tile.GetPoints()) {
        // Invalid points are passed over without being counted, because the step was derived from
        // the number of valid ones.
        if (!p.IsValid() || tally.step == 0) continue;
        // With a step of 4, the point at count 0 is checked and the next three are only counted.
        // If the check fails, the count stays at 0 and the next valid point is checked too. A tile
        // that is too far throughout thus has each valid point projected.
        if (counted % tally.step != 0 || tally.Check(grid, p.ToDouble())) ++counted;
    }
    const Misalignment verdict = tally.Verdict("Tile", tile.TransientTag);
    if (verdict.ExitCode == ExitCode::GridTooFar) {
        Report(Verbosity::Detail, "nbValidPts = {}, nbWellProjPts = {}, minWellNbProjPtsRequired = {}", tally.nbPts,
               tally.nbNear, tally.required);
    }
    return verdict;
}

// The grids are those of the element's kind, and finished ones unless the table holds the other kind.
template <class Object, class Element>
Misalignment TestAll(const std::vector<std::unique_ptr<IGridObject>>& grids, bool withFinished, const char* kind,
                     const Element& element, unsigned nbPts, double iMaxDist, double minCos,
                     const IsMisalignedOptions& options) {
    // With no grid there is nothing to contradict the element, so the first one passes as Aligned.
    if (grids.empty()) return {{}, ExitCode::Aligned};
    if (nbPts < options.MinNbPts) return {{}, ExitCode::NotEnoughPoints};

    Misalignment worst{{}, ExitCode::NoCompatibleGrid};
    // A reference into the result, so what the loop stores here is returned with worst.
    std::optional<double>& smallest = worst.Output.rmsDistance;
    for (std::size_t k = 0; k < grids.size(); ++k) {
        const IGridObject* const object = grids[k].get();
        const bool isOfKind =
            dynamic_cast<const Object*>(object) || (withFinished && dynamic_cast<const FinishedGridObject*>(object));
        // An open grid is still receiving elements and isn't compared, so the current pass can't
        // be tested against itself.
        if (!isOfKind || object->state == IGridObject::Open) continue;
        const bool isSeenAlike = !(minCos > Dot(element.Direction, object->grid->viewAxis));
        const Misalignment answer = isSeenAlike ? TestAgainst(*object->grid, element, iMaxDist, options)
                                                : Misalignment{{}, ExitCode::NoCompatibleGrid};
        Report(Verbosity::Detail, "IsMisaligned ExitCode {} {} with grid {} : {}", kind, element.TransientTag, k,
               unsigned(answer.ExitCode));
        // One Aligned grid ends the search. Otherwise the answers rank, from low to high, as
        // NoCompatibleGrid, NotOverlapping, GridTooFar and Misaligned, and the highest is kept
        // whatever the order of the grids.
        switch (answer.ExitCode) {
            case ExitCode::Aligned:
                return answer;
            case ExitCode::NoCompatibleGrid:
                break;
            case ExitCode::NotOverlapping:
                if (worst.ExitCode == ExitCode::NoCompatibleGrid) worst.ExitCode = ExitCode::NotOverlapping;
                break;
            case ExitCode::GridTooFar:
                if (worst.ExitCode != ExitCode::Misaligned) worst.ExitCode = ExitCode::GridTooFar;
                break;
            default:
                worst.ExitCode = ExitCode::Misaligned;
                // Keeps the distance to the nearest of the misaligned grids: 0.5 and then 0.3
                // leaves 0.3. The first value is compared with itself.
                if (const auto& rms = answer.Output.rmsDistance) smallest = std::min(*rms, smallest.value_or(*rms));
        }
    }
    // Logged once all grids have been tried. The warning from Verdict may appear for a single grid
    // even though another one then agrees.
    if (worst.ExitCode == ExitCode::Misaligned)
        Report(Verbosity::Error, "ERROR {} {} is misaligned ; nbPts = {}", kind, element.TransientTag, nbPts);
    return worst;
}

// A distance of -1 means that none was measured, which no real distance can be mistaken for.
ExitCode Unpacked(const Misalignment& result, double& distance) {
    distance = result.Output.rmsDistance.value_or(-1.0);
    return result.ExitCode;
}

}  // namespace

Misalignment GridTable::IsMisaligned(const StripeData* stripe, double iMaxDist, double minCos) {
    if (!stripe || !stripe->HasDirection) return {{}, ExitCode::InvalidInput};
    // Finished grids have no kind of their own. They take part unless the table is known to hold
    // tiles.
    return TestAll<StripeGridObject>(m_Grids, !Refuses(IGridObject::AcquisitionType::Stripe), "Stripe", *stripe,
                                     stripe->GetPointCount(), iMaxDist, minCos, m_Options);
}

Misalignment GridTable::IsMisaligned(const TileData* tile, double iMaxDist, double minCos) {
    Report(Verbosity::Detail, "iMaxDist = {}", iMaxDist);
    if (!tile || !tile->HasDirection) return {{}, ExitCode::InvalidInput};
    // The size of a tile is its number of valid points, so one that is mostly holes can fall below
    // MinNbPts.
    const Misalignment result = TestAll<TileGridObject>(m_Grids, !Refuses(IGridObject::AcquisitionType::Tile), "Tile",
                                                        *tile, tile->GetValidCount(), iMaxDist, minCos, m_Options);
    if (result.ExitCode == ExitCode::GridTooFar) {
        Report(Verbosity::Detail, "gridMerge : {}  gridTooFarDist : {}", m_Options.MaxMergingDist,
               m_Options.TooFarFactor * m_Options.MaxMergingDist);
    }
    return result;
}

ExitCode GridTable::IsMisaligned(const StripeData* stripe, double iMaxDist, double minCos, double& distance) {
    return Unpacked(IsMisaligned(stripe, iMaxDist, minCos), distance);
}

ExitCode GridTable::IsMisaligned(const TileData* tile, double iMaxDist, double minCos, double& distance) {
    return Unpacked(IsMisaligned(tile, iMaxDist, minCos), distance);
}

}  // namespace kyl::Scanner
