// Measures a section: smooths and samples it, and finds its points. See DesignLine.h.
//
// The section should turn anticlockwise around the position's direction, as ClipSection leaves it. All functions share:
//   a, b        nominal points on the section. If it is an arc between them, and two steps long, it is sampled on the
//               fitted circle there, and only its flanks are smoothed
//   tolerance   how far the smoothing may move each coordinate; the smoothing parameter is searched to meet it. Give
//               five to ten times the noise of a scan's mesh, or three times the sag of the facets of one from CAD, and
//               at least 0.01. With less, the radius is that of the noise or the kinks; with this, it may be a tenth
//               off. ComputeArcBestFit is surer
//   parameter   null, or the smoothing parameter to take instead
//   step        between the samples, which start at the section's first point
// After a failure the results hold what was written until then, and their lists may differ in length.
#pragma once

#include <vector>

#include "kyl/algo/designline/DesignLine.h"

namespace kyl::Algo::DesignLine {

// ComputeSmoothingSplineSamples, with its codes, and ComputePointsAndDLM, whose codes become Failed. Or Exception.
// "twice" smooths the samples once more, if it can, and takes the first ones for the section.
int ComputeSectionResults(KylDLSectionResults& results, const GMultiLine& section, const KylDLSectionPosition& position,
                          const GPointDouble* a, const GPointDouble* b, double tolerance, const double* parameter,
                          double step, bool twice);
int ComputeNominalSectionResults(KylDLSectionResults& results, const GMultiLine& section,
                                 const KylDLSectionPosition& position, const GPointDouble& a, const GPointDouble& b,
                                 double tolerance, const double* parameter, double step, bool twice);
int ComputeMeasuredSectionResults(KylDLSectionResults& results, const GMultiLine& section,
                                  const KylDLSectionPosition& position, double tolerance, const double* parameter,
                                  double step, bool twice);

// Fills the samples of the results; the points may be null. On an arc, curvatures are positive and normals point
// outwards whatever the view. The codes are those of the next two, or CuttingFailed: the arc ends with the section.
int ComputeSmoothingSplineSamples(KylDLSectionResults& results, const GMultiLine& section, const GPointDouble* a,
                                  const GPointDouble* b, double tolerance, const double* parameter, double step,
                                  const GVector3& view);

// Replaces the first four. "deviation" brings the tolerance, and receives what was reached, which may be more; with
// "solve", the parameter receives the one that was found.
// Failed: no point, or an unfit length, step or tolerance. TooManyTrials. InvalidParameter.
int ComputeSmoothingSplineSamplesOnMultiline(GMultiLine& samples, GMultiLine& comb, std::vector<double>& curvatures,
                                             std::vector<GVector3>& normals, const GMultiLine& line, double& deviation,
                                             double& parameter, bool solve, double step, const GVector3& view);

// The circle with that normal through the section's vertices between two points: the surest way to the radius of a
// scanned rounding. Take points at its ends or just within, as noise spoils the radius of a short piece.
// The vertices are an arc when their root mean square deviation, times the circumference, is below a hundredth of their
// length. Those of a scan mostly aren't, and yet the circle holds. The pointers and the codes are those of
// ComputeArcInterval; also Failed, when no circle fits.
int ComputeArcBestFit(const GMultiLine& section, const GPointDouble& a, const GPointDouble& b, GVector3 normal,
                      bool& isArc, GPointDouble& centre, double& radius, GPointDouble* first, GPointDouble* second,
                      double* firstCoordinate, double* secondCoordinate);

}  // namespace kyl::Algo::DesignLine
