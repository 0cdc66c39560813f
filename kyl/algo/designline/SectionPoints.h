// The points of a rounded edge, read from the curvatures of a sampled section. See DesignLine.h.
#pragma once

#include <list>
#include <utility>
#include <vector>

#include "kyl/algo/designline/DesignLine.h"

namespace kyl::Algo::DesignLine {

// From the samples of the results: peak, REPs with their normals, the tangents' intersection, opening and lengths.
// NoPeak: the curvature has no positive one. Failed: a REP has fewer than three samples before it or four after it, or
// the tangents don't meet. What was found until then is written.
int ComputePoints(KylDLSectionResults& results, const KylDLSectionPosition& position);
// Also the DLM, on the section given, and what goes with it. NoPeak too when there is no curvature there.
int ComputePointsAndDLM(KylDLSectionResults& results, const KylDLSectionPosition& position, const GMultiLine& section);

// ---- Their steps. They give Success unless it says otherwise.

using CurvatureProfile = Collection::TableClusterBinOf<double>;
using Extrema = std::list<std::pair<unsigned, bool>>;  // samples in their order; in turn maxima, true, and minima

// With both ends of the profile. Two positive maxima count as the higher one unless the profile falls below half of
// that between them. NoPeak for a monotonic profile.
int ComputeLocalExtrema(const CurvatureProfile& curvatures, Extrema& extrema);

// Of the positive maxima; sample 0 without one.
int FindClosestMaximum(const Extrema& extrema, const GPointDouble& point, const GMultiLine& samples,
                       const CurvatureProfile& curvatures, unsigned& index, double& curvature);

// The middle of the plateau around a maximum, on which the profile stays within 5 % of it.
int FindMaxCurvaturePoint(unsigned index, const double& curvature, const CurvatureProfile& curvatures,
                          unsigned& middle);

// Where the flanks of a peak reach 0, or would if they went on as steeply as they fall below the threshold. The step
// isn't used.
int ComputeREPs(const CurvatureProfile& curvatures, double threshold, unsigned peak, const Extrema& extrema,
                double step, unsigned& left, unsigned& right);

// The mean of three differences, from two samples before to one after; 0 where there aren't so many.
void BuildMeanSlopes(const CurvatureProfile& curvatures, std::vector<double>& slopes);

// On the way, in either direction, up to the first negative curvature or to "to": the sample below the threshold at
// which the profile falls most steeply. Without one, "to".
unsigned SearchBestSlope(const std::vector<double>& slopes, unsigned from, unsigned to,
                         const CurvatureProfile& curvatures, double threshold);

enum RootFindingEnum { NoSignChange = 1, FlatSlope = 2, UnbalancedExtrema = 3, SteepCrossing = 4, RootFound = 5 };
// Looks for a change of sign on such a way. For the last two kinds, the index becomes that of the sample before it.
int CurvatureRootFinding(unsigned from, unsigned to, const CurvatureProfile& curvatures,
                         const std::vector<double>& slopes, const Extrema& extrema, double unused, unsigned& index,
                         RootFindingEnum& kind);

}  // namespace kyl::Algo::DesignLine
