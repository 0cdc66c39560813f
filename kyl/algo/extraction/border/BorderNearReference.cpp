// Borders of the cloud that answer to known ones, such as those of a nominal mesh. The known border only says where to
// look for a seed; from there the march is on its own, for at most twice that border's length.
#include <limits>

#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"
#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction::Details {

namespace {

// A mesh without triangles gets a box whose two corners coincide. Stretch then finds all three
// axes flat and sends each point to the middle of the target box.
GBBox BoxOf(const MeshCore& mesh) {
    return mesh.Triangles.empty() ? GBBox({}, {}) : Data::Surface::BoxOfTriangles(mesh);
}

// To the same place in the other box; along an axis on which its own is flat, to the middle.
GPointDouble Stretch(const GPointDouble& point, const GBBox& from, const GBBox& to) {
    const GVector3 size = from.GetDiagonal();
    GPointDouble stretched;
    // On an axis from 0 to 10, the point 2.5 has part 0.25 and lands at 110 on an axis from 100 to
    // 140. The part isn't clamped, so a point outside its own box lands outside the other.
    for (std::size_t a = 0; a < 3; ++a) {
        // The limit goes with the diagonal: where that is 1000 long, an extent up to 0.001 is
        // flat. This keeps a tiny divisor from throwing the point far off.
        const double part =
            std::abs(size[a]) > 1e-6 * size.Length() ? (point[a] - from.GetLowerPt()[a]) / size[a] : 0.5;
        stretched[a] = to.GetLowerPt()[a] + part * to.GetDiagonal()[a];
    }
    return stretched;
}

}  // namespace

// Tries one seed after another until a walk gives a border that is long enough, and returns null
// if none does. Borders are measured in the scale of the reference, places and seeds in the
// working scale.
Extractor::Border Extractor::ExtractNearestBorder(const Multiline& reference, const GPointDouble& boxCorner1,
                                                  const GPointDouble& boxCorner2, double timeOutInMinutes,
                                                  Thermometer* progress, IndexSet* flagged, const DrawCallback* draw,
                                                  double searchRadius) {
    if (reference.IsEmpty() || m_PointCount == 0) return nullptr;
    const auto start = TimeOutControler::Clock::now();
    const TimeOutControler timeOut(&start, &timeOutInMinutes);
    const double length = reference.GetLength();
    // A closed reference ends on the vertex where it begins, and that one should have a single
    // turn.
    const Index count = reference.GetPointCount() - (reference.IsClosed() ? 1 : 0);
    const Index spread = count < 100 ? count : 32;  // vertices of a round, each round one further on

    IndexSet tested, corrected, failed;
    // Only vertices that yield a seed count as tries. From 100 vertices on, the search gives up
    // after 33 of them.
    for (Index k = 0, seedsTried = 0; k < count && seedsTried <= spread && !timeOut.HasTimedOut(); ++k) {
        // With 320 vertices, the first round takes 10, 20 and so on round to 0, and the second 11,
        // 21 and so on. So the early tries lie all around the reference. Below 100 vertices, one
        // round takes each of them once.
        const auto vertex = unsigned(((k % spread + 1) * count / spread + k / spread) % count);
        const GPointDouble place = Stretch(reference[vertex], {boxCorner1, boxCorner2}, m_Box);
        const Index seed = GetNearestPointIndexAtBorder(place, &tested, true, true, searchRadius);
        if (seed == NoPoint()) continue;
        ++seedsTried;
        if (draw)
            (*draw)(GetPointFromWorkingScale(place), 0xFF0000, 20.0,
                    "seed " + std::to_string(k) + " / " + std::to_string(count));

        const GPointDouble seedPoint = GetPoint(seed);
        // FollowBorder writes to m_Borders and m_MarchStatistics when it is given no list.
        // ExtractNearestBorders runs this function in parallel, so each try has a list of its own.
        std::vector<Border> borders;
        const Border border = WalkBorder(*this, {.Seed = &seedPoint,
                                                 .Draw = draw,
                                                 .TimeOutInMinutes = timeOutInMinutes,
                                                 .Progress = progress,
                                                 .Borders = &borders,
                                                 .Corrected = &corrected,
                                                 .Failed = &failed,
                                                 .MaximumLength = 2.0 * length});
        // For a reference of length 80, a border of 10 is still refused. The negated test also
        // refuses a length that isn't a number.
        if (!border || !(border->GetLength() > length / 8.0)) continue;  // that of a gap beside the one that is meant
        // Both sets have gathered over all tries, so marks from refused borders go along. Without
        // a result, flagged stays as it was.
        if (flagged) flagged->merge(corrected), flagged->merge(failed);
        return border;
    }
    return nullptr;
}

Extractor::Border Extractor::ExtractNearestBorder(const Multiline& reference, const GPolyhedron& mesh,
                                                  double timeOutInMinutes, Thermometer* progress, IndexSet* flagged,
                                                  const DrawCallback* draw, double searchRadius) {
    // The box of the whole mesh counts, not that of the reference. So a hole keeps its place
    // relative to the part.
    const auto [lower, upper] = BoxOf(CoreOf(mesh)).GetLowerAndUpperPoints();
    return ExtractNearestBorder(reference, lower, upper, timeOutInMinutes, progress, flagged, draw, searchRadius);
}

bool Extractor::ExtractNearestBorders(const std::vector<const Multiline*>& references, const GPolyhedron& mesh,
                                      std::vector<Border>& borders, bool correctBorders, std::vector<IndexSet>* flagged,
                                      double timeOutInMinutes, Thermometer* progress) {
    ResetBorders();
    const double smallestHole = GetDistanceInWorkingScale(ComputeMinimalHoleRadiusInNominalMesh(mesh));
    // With a spacing of 1 and a threshold of 3, a smallest hole of 2 gives 3, and one of 40 gives
    // 15. The cap comes last, so it wins over a larger threshold as well.
    const double radius = std::min(std::max(smallestHole, m_HoleThreshold), 15.0 * m_MeanDistance);
    const GBBox box = BoxOf(CoreOf(mesh));
    if (flagged) flagged->assign(references.size(), {});
    // Both lists have their full size before the parallel loop starts. Each task then writes to
    // element i only and needs no lock. An element stays null where no border was found.
    borders.assign(references.size(), nullptr);
    TBBHelper::ParallelForEach(Indices(0, references.size(), 1), [&](std::size_t i) {
        Thermometer share(1.0 / double(references.size()), progress);
        borders[i] = ExtractNearestBorder(*references[i], box.GetLowerPt(), box.GetUpperPt(), timeOutInMinutes, &share,
                                          flagged ? &(*flagged)[i] : nullptr, nullptr, radius);
        if (borders[i] && correctBorders) CorrectBorderLine(borders[i], nullptr);
    });
    return std::ranges::any_of(borders, [](const Border& border) { return border != nullptr; });
}

bool Extractor::ExtractNearestBorders(const std::vector<Multiline>& references, const GPolyhedron& mesh,
                                      std::vector<Border>& borders, bool correctBorders, std::vector<IndexSet>* flagged,
                                      double timeOutInMinutes, Thermometer* progress) {
    std::vector<const Multiline*> pointers;
    for (const Multiline& reference : references) pointers.push_back(&reference);
    return ExtractNearestBorders(pointers, mesh, borders, correctBorders, flagged, timeOutInMinutes, progress);
}

double Extractor::ComputeMinimalHoleRadiusInNominalMesh(const GPolyhedron& mesh) const {
    // The handle only borrows the mesh and must not delete it.
    const Mesh handle(const_cast<GPolyhedron*>(&mesh), Data::Conversion::DontTakeOwnership());
    const auto [output, code] = ExtractMeshAllFreeContour::Compute({handle});
    double shortest = std::numeric_limits<double>::max();
    for (const Multiline& contour : output.Contours) shortest = std::min(shortest, contour.GetLength());
    // Takes the shortest contour for a circle and its length for the circumference. Without
    // contours the result is huge, and ExtractNearestBorders cuts it down to its cap.
    return shortest / FullTurn;
}

}  // namespace kyl::Algo::Extraction::Details
