// Finds the middle of a painted marking, such as a line on a road, in a cloud with reflectances.
//
//     GPointDouble middle;
//     if (GetMedianPoint(cloud, picked, 0.5, MedianOption::LargestPart, middle, nullptr, FromColorValues) == 0) ...
//
// The reflectance comes from a source: FromColorValues, the intensities or other values of the cloud, or the type id of
// extra data that can be read as floats. Points without one, or with ColorValue::NoValue or NaN, are left aside.
// Nothing here throws, or changes the cloud.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Algo::Extraction::WhiteLineExtractor {

inline constexpr int FromColorValues = -1;

// ---- The middle (WhiteLineExtractor.cpp)

struct WhiteLineSubResults {  // each is written if the work gets so far
    GCloud WhiteLineCloud;
    GCloud BelowThresholdCloud;  // on request, and if there are such points
    GPolyhedron SmoothMesh;
    GMultiLine Contour;  // the longest border of that
};
struct MedianOption {  // added up
    enum : unsigned { LargestPart = 1, KeepBelowThreshold = 2, DarkPaint = 4 };
};
struct MedianResult {
    enum : unsigned {
        Found = 0,
        TooFewPoints = 1,  // under 10, here and below
        InvalidRadius = 2,
        SelectionFailed = 3,
        TooFewPointsInSphere = 4,
        NoThreshold = 5,
        TooFewWhitePoints = 6,
        NoMesh = 7,
        NoContour = 8,
        NoOpposedPoints = 9,
        Exception = 10,
    };
};
// The middle of the marking's width at a seed on or beside it; or the middle of its end, if that is nearer to the seed
// than its sides. The sphere of that radius should be some times as wide as the marking, and hold no other paint that
// is larger. On real roads, ask for LargestPart: without it, bright specks on the ground count as paint, and pull the
// middle far off. "median" is written only when Found; subResults may be null.
unsigned GetMedianPoint(const GCloud& cloud, const GPointDouble& seed, double radius, unsigned options,
                        GPointDouble& median, WhiteLineSubResults* subResults, int source);

// The points meshed in their best plane, without what spans their bays, and with a smooth border. Null on failure.
std::unique_ptr<GPolyhedron> CreateSmooth2DMeshFromCloud(const GCloud& cloud, GPointDouble& planePoint,
                                                         GVector3& planeNormal);

// ---- Paint and ground (WhiteLineCloud.cpp)

struct CloudOption {  // added up
    enum : unsigned { LargestPart = 1, DarkPaint = 2 };
};
struct CloudResult {
    enum : unsigned {
        Done = 0,
        SelectionFailed = 1,
        TooFewPointsInSphere = 2,
        NoThreshold = 3,
        TooFewWhitePoints = 4,
        Exception = 5,
    };
};
// Appends the places of the points in the sphere to "white" if they reach the threshold of those points, and else to
// "below", which may be null. They stay there after a failure. LargestPart works on all that "white" then holds: points
// belong together within twice their mean spacing, or from one scan line of the road to the next.
unsigned ExtractWhiteLineCloud(const GCloud& cloud, const GPointDouble& seed, double radius, unsigned options,
                               GCloud& white, GCloud* below, int source);

// The reflectances in the order of the points. Without any, min is the largest double and max the lowest.
std::vector<double> GetReflectanceHistogram(const GCloud& cloud, double& min, double& max, int source);

struct ThresholdResult {
    enum : unsigned { Found = 0, NoContrast = 1, InfiniteValue = 2, EmptyCloud = 3, Exception = 4 };
};
// What parts the reflectances best into two classes, by Otsu's method: the upper edge of the last dark one of 64 bins.
// It is written only when Found.
unsigned ComputeReflectThreshold(const GCloud& cloud, double& threshold, int source);

// ---- The outline (WhiteLineContour.cpp). A quadrilateral is a closed polyline of five points.

// Whether the marking ends in the sphere: the longest side differs from the diameter by more than a tenth of the
// radius. False for what is no quadrilateral.
bool IsLineExtremity(double radius, const GMultiLine& quadrilateral);
// The side opposite to that whose middle is nearest to the sphere. Empty for what is no quadrilateral.
GMultiLine GetExtremityEdge(const GPointDouble& seed, double radius, const GMultiLine& quadrilateral);
// Whether the point of the contour nearest to the seed lies on the edge.
bool IsClosestLineOfTheContour(const GPointDouble& seed, const GMultiLine& contour, const GMultiLine& edge);

struct OpposedResult {
    enum : unsigned { Found = 0, TooFewCrossings = 1, NoNearestPoint = 2, InvalidPlane = 3, IntersectionFailed = 4 };
};
// The point of a flat contour nearest to the seed, and where the line through both meets the contour again. They are
// written only when Found.
unsigned GetOpposedPointsOnContour(const GPointDouble& seed, const GMultiLine& contour, const GPointDouble& planePoint,
                                   const GVector3& planeNormal, std::pair<GPointDouble, GPointDouble>& opposed);

}  // namespace kyl::Algo::Extraction::WhiteLineExtractor
