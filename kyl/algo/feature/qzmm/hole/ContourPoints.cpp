// The points that tell the outline of a hole or a stud. Where the scanner saw its wall, they are a band of that wall.
// Where it saw only the sheet, they are the innermost points of the sheet, which lie up to a spacing outside the edge.
#include <algorithm>
#include <cmath>
#include <limits>
#include <set>
#include <utility>

#include "kyl/algo/analysis/ComputeSignedDistanceToFeature.h"
#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/feature/qzmm/NormalFilter_internal.h"
#include "kyl/algo/feature/qzmm/Skins_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;
using General::KylStringUtils::FormatBraces;

namespace {

// The shared way out when a step leaves nothing to take an edge from. It never returns, so callers
// such as Project can go straight on with their result.
[[noreturn]] void ThrowNoEdge(const char* message) {
    throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS, message);
}

// Nothing that lies before the edge in some direction from the centre.
PointCloud WithoutDust(const PointCloud& cloud, const GPointDouble& center, const FPlane& plane) {
    // The limit is a share, so it grows with the cloud: of 2000 points it is 100, of 400 it is 20.
    constexpr double LeastPiece = 0.05;  // of the points
    constexpr double Sector = 10.0 * Degree;
    return WithoutSmallPieces(cloud, LeastPiece, [&](const GPointDouble& p) {
        // The key is the number of the sector around the centre, measured from XDir towards YDir.
        // It must be rounded with floor, not cut off: 25 degrees gives 2 and -5 degrees gives -1,
        // whereas truncation would put -5 and 5 into the same sector 0.
        return std::floor(std::atan2(Dot(p - center, plane.YDir), Dot(p - center, plane.XDir)) / Sector);
    });
}

// The result is never empty, since an empty projection throws here. The input cloud stays as it
// is, so a caller can check the flat copy and still return the points in space.
PointCloud Project(const InputParameter& params, const PointCloud& cloud, const GPointDouble& origin,
                   const GVector3& normal) {
    LogStep(params, "project inner points on the best plane");
    PointCloud projected;
    cloud.Convert().ProjectOnPlane(origin, normal, projected.Convert(), nullptr);
    LogDetail(params, "points projected on the best plane: {} points", projected.GetPointCount());
    DumpOf(params).Cloud("ProjectedPoints", projected);
    if (projected.IsEmpty()) ThrowNoEdge("no projected points");
    return projected;
}

// A collar of sheet metal has two skins. That which faces the axis is preferred; a stud has only the other.
PointCloud OneSkinOf(const InputParameter& params, PointCloud wall, const GFeature& feature, const GPointDouble& center,
                     const GVector3& axis) {
    // Two passes with the same centre and axis: the first, with the flag false, takes both skins
    // from the wall; the second, with the flag true, takes from that result the skin that faces
    // the axis. So inner is drawn from both, never from the raw wall.
    LogStep(params, "filter the points to keep only the one having a normal pointing to the nominal point");
    PointCloud both, inner;
    Steps::SeparateCloudWithTheoreticalNormal(params, wall.Convert(), feature, center, axis, false, &both.Convert(),
                                              nullptr);
    LogDetail(params, "nb inner points after filtering (both sides): {}", both.GetPointCount());
    DumpOf(params).Cloud("InnerPoints_after_filtering__both_sides", both);
    if (both.IsEmpty())
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_POINTS, "no inner points found after filtering");

    Steps::SeparateCloudWithTheoreticalNormal(params, both.Convert(), feature, center, axis, true, &inner.Convert(),
                                              nullptr);
    LogDetail(params, "nb inner points after filtering (only pointing to): {}", inner.GetPointCount());
    DumpOf(params).Cloud("InnerPoints_after_filtering__only_pointing_to", inner);
    // At or below the minimum size the inner skin is too thin to use, and both skins are kept:
    // with a minimum of 10, ten points return both, eleven return inner. The comparison is by
    // cmp_less_equal because the count is unsigned while the parameter may be negative.
    if (std::cmp_less_equal(inner.GetPointCount(), params.GetIntValue(QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE))) {
        LogDetail(params,
                  "inner points are contained in only one layer (pointing to the opposite of the nominal axis)");
        return both;
    }
    // This chooses just the text of the log. Equal counts mean that the second pass dropped
    // nothing, so there was a single skin.
    LogDetail(params, inner.GetPointCount() == both.GetPointCount()
                          ? "inner points are contained in only one layer (pointing to the nominal axis)"
                          : "inner points are contained in (at least) two layers");
    return inner;
}

// Where the wall is taken as deep as the sheet is thick, its points include the far skin, and would be fitted too wide.
// That is a thin layer that holds many points, and covers far more of the plane than the wall below it.
PointCloud WithoutFarSkin(const PointCloud& wall, const FPlane& plane) {
    // The layer scales with the depth of the points: heights from 0 to 3 give a layer 0.3 thick.
    constexpr double Thickness = 0.1;   // of the layer, in depths of the wall
    constexpr double LeastShare = 0.3;  // of the points
    constexpr double FarMore = 2.0;
    const auto heightOf = [&](const GPointDouble& p) { return Dot(p - plane.Center, plane.Normal); };
    std::vector<double> heights;
    for (const GPointDouble& p : wall)
        if (p.IsValid()) heights.push_back(heightOf(p));
    const double spacing = Algo::CloudToolbox::ComputeMeanDistance(wall);
    // Empty heights must leave before front() and back() are read. Written as a negation, the test
    // on the spacing also catches NaN; the spacing is a divisor further down.
    if (heights.empty() || !(spacing > 0.0)) return wall;
    std::ranges::sort(heights);
    const double thickness = Thickness * (heights.back() - heights.front());
    std::size_t fullest = 0;
    double bottom = 0.0;
    // A window of one thickness slides over the sorted heights to find the layer with the most
    // points. As the heights ascend, end never has to go back, so the search is linear after the
    // sort.
    for (std::size_t first = 0, end = 0; first < heights.size(); ++first) {
        while (end < heights.size() && heights[end] <= heights[first] + thickness) ++end;
        // On a tie the lowest layer stays, as the comparison is strict. The variable bottom is the
        // height of the lowest point in that layer, not a border between layers.
        if (end - first > fullest) fullest = end - first, bottom = heights[first];
    }
    if (double(fullest) < LeastShare * double(heights.size())) return wall;

    // The layer is widened by one thickness on either side, so that noise at its borders isn't
    // taken for wall. With a thickness of 0.3 and bottom at 2.7, heights from 2.4 to 3.3 belong to
    // the skin and the rest is wall.
    const auto isWall = [&](const GPointDouble& p) {
        const double height = heightOf(p);
        return height < bottom - thickness || height > bottom + 2.0 * thickness;
    };
    // A set counts a square once, however many points fall into it. Points stacked along a steep
    // wall therefore cover few squares, and those spread over a skin cover many.
    std::set<std::pair<double, double>> covered, coveredByWall;  // squares of the plane, as wide as the spacing
    std::size_t left = 0;
    for (const GPointDouble& p : wall) {
        if (!p.IsValid()) continue;
        const GVector3 place = (p - plane.Center) / spacing;
        left += isWall(p);
        (isWall(p) ? coveredByWall : covered)
            .emplace(std::floor(Dot(place, plane.XDir)), std::floor(Dot(place, plane.YDir)));
    }
    // Both conditions must hold. Of 1000 points more than 300 must lie outside the layer, or too
    // little wall would remain; and if those cover 100 squares, the layer must cover more than
    // 200. If all heights are equal, nothing lies outside and the wall is returned whole.
    const bool isSkin = double(left) > LeastShare * double(heights.size()) &&
                        double(covered.size()) > FarMore * double(coveredByWall.size());
    if (!isSkin) return wall;
    const auto marks = Cloud::MarkWhere(wall.Convert(), nullptr, isWall, Cloud::Component::Coordinate());
    return Cloud::SplitByMarks(wall.Convert(), marks).Marked;
}

// Seen from the centre, an end of a long slot is narrower than a run of polar sections. It would give no point, and the
// slot come out far too short. The feature is the slot enlarged by R1.
bool IsLongSlot(const InputParameter& params, const GFeature& feature) {
    constexpr double LargestRatio = 5.0;  // of length to width at which a run of 10 degrees surely fits into the end
    if (feature.Type != GFeatureType::RoundSlot && feature.Type != GFeatureType::SquareSlot) return false;
    // The margin is taken off both dimensions to compare the slot itself, since it lowers the
    // ratio of a slender shape. With 56 by 12 and an R1 of 2, 54 > 5 * 10 holds, though 56 > 5 *
    // 12 would not.
    const double margin = params.IsParameterDefined(QZ_COMPUTATION_STRATEGY__R1)
                              ? params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__R1)
                              : 0.0;
    return feature.GetSecondDimension() - margin > LargestRatio * (feature.GetFirstDimension() - margin);
}

// The default 0 lets the shape decide and 1 forces signed distances for any feature. Another value
// forces the search by sectors, even for a long slot.
bool IsMeasuredBySignedDistance(const InputParameter& params, const GFeature& feature) {
    constexpr int ByShape = 0, BySignedDistance = 1;
    const int method = IntOr(params, QZ_COMPUTATION_STRATEGY__FORCE_FEATURE_POINT_EXTRACTION_METHOD, ByShape);
    return method == BySignedDistance || (method == ByShape && IsLongSlot(params, feature));
}

}  // namespace

// Cuts the wall out of the cloud, thins it by the filters, then checks what is left. The checks
// can refuse the points by an exception; warning is cleared only once they have passed. The points
// returned are those in space, not their projection.
PointCloud Steps::GetFeatureContourPointsOnMeasurableData(bool betweenPlanes, const InputParameter& params,
                                                          OutputInformation& output, const PointCloud& cloud,
                                                          const PointCloud& ringBand, const GFeature& feature,
                                                          bool isInner, const GVector3& direction, const FPlane& plane,
                                                          InputParameterId firstOffset, InputParameterId secondOffset,
                                                          InputParameterId inversion, bool& warning) {
    DumpOf(params).Cloud("pointsToFilterBwSurfaces", cloud);
    DumpOf(params).Cloud("ringBandToUseToComputeSurfaces", ringBand);
    PointCloud wall = betweenPlanes ? GetPointCloudBetweenPlane2AndPlane3(params, cloud, feature, isInner, plane,
                                                                          firstOffset, secondOffset, inversion)
                                    : GetPointCloudBetweenSurface2AndSurface3(params, cloud, ringBand, plane, isInner,
                                                                              firstOffset, secondOffset, inversion);
    DumpOf(params).Cloud("SelectedCloudBWH1H2", wall);

    // A planar feature brings its own direction; for the others the normal of the plane serves.
    // The same axis must go to the skin filter, the projection and the check of the repartition,
    // or they would judge the points differently.
    const GVector3 axis = feature.IsPlanar() ? direction : plane.Normal;
    if (!params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__DO_NOT_FILTER_CLOUD)) {
        // The far skin goes first, because its test rests on shares of points and covered squares,
        // which the later filters would change.
        if (feature.IsPlanar()) wall = WithoutFarSkin(wall, plane);
        // Skins are told apart by their normals, so a cloud without normals keeps both.
        if (HasNormals(wall)) wall = OneSkinOf(params, wall, feature, plane.Center, axis);
        wall = WithoutDust(wall, plane.Center, plane);
    }

    // The flat copy serves just to judge how the points lie around the centre. It also stops the
    // run if the filters left nothing.
    const PointCloud projected = Project(params, wall, plane.Center, axis);
    LogStep(params, "compute the point repartition");
    ArePointsWellLocatedAroundCenter(params, output, projected, plane.Center, axis, plane.XDir);
    LogStep(params, "check point cloud used to best fit the measurable feature");
    CheckDensityWithKdTree(params, output, wall, true);
    warning = false;
    DumpOf(params).Cloud("finalSelectedPointsBwH1H2", wall);
    return wall;
}

// An empty result means that no closest points could be had, and it is up to the caller to find
// another way. If projected is given, it receives the flat points with the dust still in them.
PointCloud Steps::GetFeatureContourPointsOnUnMeasurableData(const InputParameter& params, OutputInformation& output,
                                                            const PointCloud& cloud, const FPlane& plane,
                                                            const GFeature& feature, const GVector3& direction,
                                                            bool& warning, PointCloud* projected) {
    PointCloud flat = Project(params, cloud, plane.Center, plane.Normal);
    LogStep(params, "extract closest points from origin");
    // The sectors are laid around the nominal centre, not the centre of the plane, as the closest
    // points are sought from there too.
    const PointCloud sheet = WithoutDust(flat, feature.Center, plane);
    // The route by signed distances doesn't receive warning, so the flag keeps the value it had on
    // entry.
    const PointCloud closest = IsMeasuredBySignedDistance(params, feature)
                                   ? ExtractClosestPointsWithSignedDistance(params, output, sheet, feature)
                                   : ExtractClosestPointsFromOrigin(params, output, sheet, feature, direction, warning);
    // The flat points may be moved away here because sheet, which the search used, is a cloud of
    // its own.
    if (projected) projected->Convert() = std::move(flat.Convert());
    if (!closest.IsEmpty()) LogDetail(params, "use closest points");
    return closest;
}

// Tries the closest points first and meshes the sheet if there are none. In the second case the
// edge is looked for among the free borders of the mesh.
PointCloud Steps::GetFeatureContourPointsOnUnMeasurableDataUsingClosestPointOrMesh(
    const InputParameter& params, OutputInformation& output, const PointCloud& cloud, const FPlane& plane,
    const GFeature& feature, const GVector3& direction, double nominalPerimeter, bool checkCompatibility,
    bool analyseSingleContour, bool& warning) {
    constexpr double ScatteredArea = 0.1;  // of a mesh in pieces: the points lie along the edge, and cover no sheet

    const PointCloud closest =
        GetFeatureContourPointsOnUnMeasurableData(params, output, cloud, plane, feature, direction, warning, nullptr);
    if (!closest.IsEmpty()) return closest;

    // Projected anew from the whole cloud: the first attempt was given no place to leave its flat
    // points.
    const PointCloud flat = Project(params, cloud, plane.Center, plane.Normal);
    LogStep(params, "mesh the projected points");
    const Mesh mesh = Compute2DMesh(params, output, flat, direction, false, false);
    if (mesh.IsEmpty()) ThrowNoEdge("no vertices in the mesh of projected points");
    LogDetail(params, "number of pieces in the mesh: {}", mesh.CountPieces(false));
    LogDetail(params, "number of triangles in the mesh: {}", mesh.GetTriangleCount());
    LogDetail(params, "number of vertices in the mesh: {}", mesh.GetVertexCount());
    DumpOf(params).Mesh("MeshOnPlane", mesh);
    // Both conditions are needed. Three pieces with a total area of 0.04 return the flat points as
    // they are, while a single piece of that area goes on to the contours.
    if (mesh.CountPieces(false) > 1 && mesh.ComputeSurface() < ScatteredArea) {
        LogDetail(params, "use all the projected points");
        warning = false;
        return flat;
    }

    LogStep(params, "extract contours on the mesh");
    std::vector<Multiline> contours = Algo::Extraction::ExtractMeshAllFreeContour::Compute({mesh}).Output.Contours;
    if (contours.empty()) ThrowNoEdge("no contours found in the mesh of projected points");
    LogDetail(params, "number of contours found: {}", contours.size());
    for (std::size_t i = 0; i < contours.size(); ++i)
        DumpOf(params).Multiline(FormatBraces("FeatureContours_{}", i), contours[i]);

    // The radius, or half the width; but half the length of a square slot.
    const double size =
        feature.Type == GFeatureType::SquareSlot ? feature.GetSecondDimension() : feature.GetFirstDimension();
    // Several contours are normal, such as the hole and the outer border of the sheet. The nominal
    // centre, size and perimeter are handed on so that the right one can be chosen.
    return ProcessContourPointsToExtractPossibleFeaturePoints(params, output, feature.Center, size, direction,
                                                              nominalPerimeter, contours, checkCompatibility,
                                                              analyseSingleContour, warning);
}

// ---- By signed distances: long shapes, which sectors around the centre would cover unevenly

namespace {

using SignedDistance = Algo::Analysis::ComputeSignedDistanceToFeature;

struct Innermost {
    // Starting at infinity lets the first point of a section win without a special case, and marks
    // a section that got no point.
    double Distance = std::numeric_limits<double>::infinity();
    GPointDouble Point;

    bool IsFound() const { return std::isfinite(Distance); }
};

// Calls visit(section, point, distance) for the points of a side, those inside first.
void ForEachPoint(const SignedDistance::Output& measured, std::size_t side, const auto& visit) {
    for (const auto* const part : {&measured.NegativeSides[side], &measured.PositiveSides[side]}) {
        std::size_t i = 0;
        for (const GPointDouble& p : part->Points) {
            // Points, SectionIndices and Distances run in parallel, so i must advance for skipped
            // points as well. An index outside the sections is skipped; a negative one becomes
            // huge by the cast and is skipped too.
            const auto section = std::size_t(part->SectionIndices[i]);
            if (section < measured.Sides[side].Sections.size()) visit(section, p, part->Distances[i]);
            ++i;
        }
    }
}

void DumpSide(const InputParameter& params, const SignedDistance::Output& measured, std::size_t side) {
    const auto& sections = measured.Sides[side].Sections;
    std::vector<PointCloud> clouds(sections.size());
    ForEachPoint(measured, side, [&](std::size_t k, const GPointDouble& p, double) { clouds[k].AddPoint(p); });

    // The last point of the outline repeats the first, so there is one corner fewer than points. A
    // section lists the corners at which its edges start: of 4 corners, a section ending at corner
    // 3 is closed with corner (3 + 1) % 4 = 0.
    const unsigned cornerCount = measured.Outline.GetPointCount() - 1;
    for (std::size_t k = 0; k < sections.size(); ++k) {
        std::vector<GPointDouble> piece;
        for (const std::uint32_t v : sections[k]) piece.push_back(measured.Outline[v % cornerCount]);
        if (!piece.empty()) piece.push_back(measured.Outline[(sections[k].back() + 1) % cornerCount]);
        const std::string name = FormatBraces("side{}--segment-{}-{}", side, k + 1, sections.size());
        DumpOf(params).Multiline(name, Multiline(piece));
        if (!clouds[k].IsEmpty()) DumpOf(params).Cloud(name, clouds[k]);
    }
    DumpOf(params).Cloud(FormatBraces("incloud-side{}", side), measured.NegativeSides[side].Points);
    DumpOf(params).Cloud(FormatBraces("outcloud-side{}", side), measured.PositiveSides[side].Points);
}

}  // namespace

// Splits each side of the outline into sections and keeps one point for each section that has any.
// The share of sections with a point then tells whether the scan covers the edge well enough.
PointCloud Steps::ExtractClosestPointsWithSignedDistance(const InputParameter& params, OutputInformation& output,
                                                         const PointCloud& cloud, const GFeature& feature) {
    LogStep(params, "get points close to the nominal center with signed distance method");
    // A negative number is raised to 0 before the cast, which would otherwise turn -1 into about
    // four billion sections.
    const auto count = [&](InputParameterId id, int otherwise) {
        return std::uint32_t(std::max(IntOr(params, id, otherwise), 0));
    };
    const double least = IsOn(params, QZ_COMPUTATION_STRATEGY__FORCE_MIN_PERCENTAGE_OF_POINT_REPARTITION)
                             ? params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MIN_PERCENTAGE_OF_POINT_REPARTITION)
                             : 0.95;
    GPointDouble low, high;
    feature.GetBoundingBox(low, high);
    // The tolerance follows the size of the feature: a bounding box of 40 by 30 has a diagonal of
    // 50, which gives 0.025.
    const auto [measured, code] = SignedDistance::Compute(
        {.Feature = feature,
         .Cloud = cloud,
         .NumberOfSectionsX = count(QZ_COMPUTATION_STRATEGY__FORCE_NUMBER_OF_SEGMENTS_ALONG_X, 3),
         .NumberOfSectionsY = count(QZ_COMPUTATION_STRATEGY__FORCE_NUMBER_OF_SEGMENTS_ALONG_Y, 5),
         .Tolerance = 0.0005 * (high - low).Length()});
    // A failed measurement is no error here. The empty cloud lets the caller fall back on the
    // mesh.
    if (code != SignedDistance::ExitCode::Success) return {};
    DumpOf(params).Multiline("discreetFeature", measured.Outline);

    PointCloud selected;
    std::vector<double> coverages;  // of the sides that the outline has
    for (std::size_t side = 0; side < measured.Sides.size(); ++side) {
        // Sides without length are left out of coverages, so its size tells below whether the
        // outline has all its sides.
        if (measured.Sides[side].Length == 0.0) continue;
        std::vector<Innermost> sections(measured.Sides[side].Sections.size());
        ForEachPoint(measured, side, [&](std::size_t k, const GPointDouble& p, double distance) {
            // Distances are negative inside the outline, so the least one lies deepest in the
            // hole: -0.3 wins over 0.1. Of equal distances the first visited stays.
            if (distance < sections[k].Distance) sections[k] = {distance, p};
        });
        for (const Innermost& section : sections)
            if (section.IsFound()) selected.AddPoint(section.Point);
        const auto covered = std::ranges::count_if(sections, &Innermost::IsFound);
        // Without sections the quotient would be 0 / 0, a NaN that never compares below the limit;
        // 0.0 makes such a side count as uncovered.
        coverages.push_back(sections.empty() ? 0.0 : double(covered) / double(sections.size()));
        if (IsOn(params, QZ_GLOBAL_STRATEGY__DEBUG_MODE) && IsOn(params, QZ_GLOBAL_STRATEGY__LOG_IN_FILE))
            DumpSide(params, measured, side);
    }

    // Each of four sides must be covered; fewer count together.
    LogStep(params,
            "Verifying the pc of recovering per segment to check whether the data for this segment is trustable :");
    double sum = 0.0;
    for (const double coverage : coverages) {
        LogStep(params, " -  segment with {}% recovering", coverage);
        sum += coverage;
    }
    // With all sides present the worst one decides: 1, 1, 1 and 0.8, a point in 4 of 5 sections,
    // fail the default of 0.95. Otherwise the sum decides, which is 0 when no side has a length,
    // so min never sees an empty list. If ManageException returns, the points found are still
    // handed back.
    if ((coverages.size() == measured.Sides.size() ? std::ranges::min(coverages) : sum) < least) {
        ManageException(params, output, QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA,
                        "points are not well-distributed per segment.");
    }
    DumpOf(params).Cloud("SelectedFeaturePoints", selected);
    return selected;
}

}  // namespace kyl::Data::Feature::QZMM
