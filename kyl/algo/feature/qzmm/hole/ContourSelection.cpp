// A flat mesh of the points around a hole has two borders: that of the hole, and that of the patch. Where the scan has
// a gap they are one, of which only the stretch near the centre is the hole's.
#include <cmath>

#include "kyl/algo/toolbox/multiline/IsInside.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/data/line/ExtractMultilineClosestVertex.h"
#include "kyl/data/primitive/GBBox.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;

namespace {

// Shared by the checks for too few and too many contours. They differ in the exit code: fewer than
// two is bad input, more than two means that the edge points can't be extracted.
constexpr const char* Undecided = "impossible to determine which contour to use!";

// The middle of the bounding box, not the mean of the vertices, so denser points on one side don't
// pull it over. A missing side does shift it.
GPointDouble CenterOf(const Multiline& contour) { return contour.GetBoundingBox().GetCenter(); }

PointCloud VerticesOf(const Multiline& contour) {
    PointCloud points;
    points.Convert() += contour;
    return points;
}

// Guards the code that reads contours 0 and 1 by index and would run past the end of a shorter
// vector.
void RequireTwo(const std::vector<Multiline>& contours) {
    if (contours.size() < 2) throw E_QZMM_Exception(QZ_EXIT_CODE__BAD_INPUT_DATA, Undecided);
}

// Gives an index, which is 1 when both are equally long. As it can be only 0 or 1, a caller gets
// the longer contour as 1 minus it.
std::size_t ShorterOfTwo(const std::vector<Multiline>& contours) {
    RequireTwo(contours);
    return contours[1].GetLength() > contours[0].GetLength() ? 0 : 1;
}

}  // namespace

// Two concentric contours are settled by length: the shorter one is taken as the hole's. Two
// others are cut down to the one nearer to the expected centre, which is then treated like a
// contour that was found alone. The vector may therefore come back with one contour fewer.
PointCloud Steps::ProcessContourPointsToExtractPossibleFeaturePoints(
    const InputParameter& params, OutputInformation& output, const GPointDouble& center, double size,
    const GVector3& direction, double nominalPerimeter, std::vector<Multiline>& contours, bool checkCompatibility,
    bool analyseSingleContour, bool& warning) {
    // Stays true unless the perimeter check below clears it, so a result from a lone contour, or
    // one taken without that check, is reported with a warning.
    warning = true;
    if (contours.size() > 2) throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS, Undecided);

    PointCloud points;
    // The size test must come first, because the concentricity test throws when there are fewer
    // than two contours.
    if (contours.size() == 2 && AreTheContoursConcentric(params, contours, direction)) {
        double length = 0.0;
        points = GetShortestContourPoints(params, output, contours, direction, length);
        if (checkCompatibility)
            warning = CheckContourCompatibilityWithNominal(params, output, length, nominalPerimeter);
    } else if (!contours.empty()) {
        // After this exactly one contour is left, as the analysis of a single contour demands.
        if (contours.size() == 2) RemoveLessPossiblyValidContour(params, output, center, contours);
        points = analyseSingleContour ? FindMostPossiblePointsOfTheOnlyOneContour(params, size, direction, contours)
                                      : VerticesOf(contours[0]);
    }
    // Reached with no points when there were no contours, or when the single one yielded too few
    // near its centre.
    if (points.IsEmpty())
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS, "impossible to find possible contour points!");
    DumpOf(params).Cloud("New_EgdePointsUsedToCalculateTheCircle", points);
    return points;
}

// Compares squared distances from the given centre to the middles of the two bounding boxes, which
// gives the same order as the distances themselves. In a tie the second contour goes. Erasing
// invalidates references into the vector, so callers must read contour 0 afresh.
void Steps::RemoveLessPossiblyValidContour(const InputParameter& params, OutputInformation&, const GPointDouble& center,
                                           std::vector<Multiline>& contours) {
    RequireTwo(contours);
    LogStep(params, "remove the less possibly valid contour");
    const auto offCenter = [&](const Multiline& contour) { return (CenterOf(contour) - center).SquareLength(); };
    const auto farther = contours.begin() + (offCenter(contours[0]) > offCenter(contours[1]) ? 0 : 1);
    farther->Clear();
    contours.erase(farther);
}

// Also hands back the length, which the caller compares with the nominal perimeter. The contours
// themselves are left as they are.
PointCloud Steps::GetShortestContourPoints(const InputParameter& params, OutputInformation&,
                                           std::vector<Multiline>& contours, const GVector3&, double& length) {
    const Multiline& shorter = contours[ShorterOfTwo(contours)];
    length = shorter.GetLength();
    LogStep(params, "get the shortest contour");
    const PointCloud points = VerticesOf(shorter);
    LogDetail(params, "number of points in the shortest contour: {}", points.GetPointCount());
    return points;
}

// The test is one-sided: the centre of the longer contour has to lie in or on the shorter one. Two
// borders round the same hole pass it, while two separate pieces side by side fail.
bool Steps::AreTheContoursConcentric(const InputParameter& params, std::vector<Multiline>& contours,
                                     const GVector3& direction) {
    using namespace Algo::MultilineToolbox;
    const std::size_t i = ShorterOfTwo(contours);
    const Multiline &shorter = contours[i], &longer = contours[1 - i];
    DumpOf(params).Multiline("2contours_longestContour", longer);
    DumpOf(params).Multiline("2contours_shortestContour", shorter);
    LogStep(params, "check if the two contours are concentric");
    DumpPoint(params, "2contours_longestContourCenter", CenterOf(longer), {});
    DumpPoint(params, "2contours_shortestContourCenter", CenterOf(shorter), {});

    // Goes to the log and has no say in the result; the other test decides.
    const ExitCodeIsInside own = IsInside(shorter, CenterOf(shorter), direction, Orientation::Auto);
    const ExitCodeIsInside other = IsInside(shorter, CenterOf(longer), direction, Orientation::Auto);
    LogDetail(params, "is shortest contour center in shortest contour: {}", int(own));
    LogDetail(params, "is longest contour center in shortest contour: {}", int(other));
    const bool areConcentric = other == ExitCodeIsInside::Inside || other == ExitCodeIsInside::OnMultiline;
    LogStep(params, areConcentric
                        ? "the two contours seem concentric"
                        : "the two contours seem not concentric, impossible to ensure the shortest is the good choice");
    return areConcentric;
}

// Returns true when the contour does NOT fit, since the caller stores the result as its warning.
bool Steps::CheckContourCompatibilityWithNominal(const InputParameter& params, OutputInformation&,
                                                 double foundPerimeter, double nominalPerimeter) {
    LogStep(params, "check if contour is compatible with the nominal one");
    // One minus the relative error. For a nominal 100, a found 90 or 110 gives 0.9, and a found
    // 250 gives -0.5, so an overlong contour can push the ratio below zero.
    const double ratio = (nominalPerimeter - std::abs(foundPerimeter - nominalPerimeter)) / nominalPerimeter;
    LogDetail(params, "perimeter of the found contour: {:.5f}", foundPerimeter);
    LogDetail(params, "perimeter of the nominal feature: {:.5f}", nominalPerimeter);
    LogDetail(params, "compatibility ratio: {:.5f}", ratio);
    return params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MIN_SHAPE_COMPATIBILITY_RATIO) > ratio;
}

// Keeps the stretch of a merged border that belongs to the hole. It starts at the vertex closest
// to the centre and follows the contour both ways until it gets too far out. Points that come back
// within reach later on are left out, because they aren't connected to that stretch.
PointCloud Steps::FindMostPossiblePointsOfTheOnlyOneContour(const InputParameter& params, double size,
                                                            const GVector3& direction,
                                                            std::vector<Multiline>& contours) {
    if (contours.size() != 1)
        throw E_QZMM_Exception(QZ_EXIT_CODE__BAD_INPUT_DATA, "The number of contours is not consistent!");
    const Multiline& contour = contours[0];
    LogStep(params, "only one contour found: try to analyze it to get a 'good' possible contour");
    LogDetail(params, "get contour centroid");
    const GPointDouble center = CenterOf(contour);
    DumpPoint(params, "1contour_Centroid", center, {});

    const unsigned count = contour.GetPointCount();
    const unsigned start =
        Algo::Extraction::ExtractMultilineClosestVertex::Compute({contour, center, direction}).Output.VertexIndex;
    // Covers an empty contour as well as a search without a usable vertex. The empty result makes
    // the caller throw.
    if (start >= count) return {};
    LogDetail(params, "id of the closest contour point to centroid: {}", start);
    LogDetail(params, "nb points in contour: {}", count);

    // The expected size, widened by the safety ratio: a ratio of 1.2 and a size of 5 let the walk
    // go out to 6 from the centre.
    const double reach = params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__SAFETY_RATIO) * size;
    PointCloud kept;
    // The step is 64 bits wide so that the sum with the index can't overflow before the modulo.
    const auto walk = [&](std::uint64_t step) {
        unsigned i = start;
        // The start is kept before anything is tested, so both walks add it and it counts twice
        // towards the minimum below. Coming back to the start ends the walk on a contour that lies
        // wholly within reach.
        do {
            kept.AddPoint(contour[i]);
            i = unsigned((i + step) % count);
        } while (i != start && (contour[i] - center).SquareLength() < reach * reach);
        LogDetail(params, "nb points in the kept: {}", kept.GetPointCount());
    };
    LogDetail(params, "get contour points connected to the closest one (going through in a positive order)");
    DumpPoint(params, "1contour_ClosestPoint", contour[start], {});
    walk(1);
    LogDetail(params, "get contour points connected to the closest one (going through in a negative order)");
    // Adding count - 1 modulo count goes one vertex back: with 10 vertices, 0 leads to 9 and then
    // to 8. This avoids a negative index.
    walk(count - 1);
    DumpOf(params).Cloud("1contour_PossibleContourPoints", kept);

    const int fewest = params.GetIntValue(QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE);
    // Compares signed with unsigned by value; a plain comparison could turn a negative setting
    // into a huge minimum.
    if (std::cmp_greater_equal(kept.GetPointCount(), fewest)) return kept;
    LogStep(params, "not enough possible points found!");
    LogDetail(params, "minimum expected points: {}", fewest);
    return {};
}

}  // namespace kyl::Data::Feature::QZMM
