// One run of a case of gap or flush on a contour, and the steps that the five cases share.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/data/feature/section/FContour.h"

namespace kyl::Algo::DesignLine {
struct KylDLSectionResults;
}

namespace kyl::Data::Feature::QZMM {

using Algo::DesignLine::KylDLSectionResults;
using ContourPointPair = std::array<ContourPoint, 2>;

// Ends the run, also a forced one: there is nothing to go on with.
[[noreturn]] void ThrowNoValue(const char* message);
// A critical error on the way from a scan to its sections: "processing 'NAME': cannot ...".
[[noreturn]] void ThrowCannot(const InputParameter& params, const std::string& what);

double MaxDeviationOf(const InputParameter& params);  // 0 when it isn't given
// Of the scan that is sectioned, to either side of the plane. (PanelSections.cpp)
double HalfSlabThickness(const InputParameter& params);

inline std::string ToText(const GPointDouble& p) { return ToText(GVector3(p)); }
unsigned ClosestVertex(const Multiline& line, const GPointDouble& point);  // the first; throws without one

struct CaseRun {
    FContour& Feature;
    const InputParameter& Params;
    OutputInformation& Output;
    bool IsReporting = true;    // false when the caller gave no parameters
    int Master = 0, Gauge = 1;  // indices of the sections
    // The radius end points of each section, REP1 first, if this run found them: the output data may be older.
    std::array<std::optional<ContourPointPair>, 2> Reps = {};
    std::array<double, 2> Noise = {};  // of each section: how far its vertices lie from its spline

    ContourSection& Panel(int index) const { return Feature.getContour().Sections[index]; }
    const Multiline& Section(int index) const { return Panel(index).Section; }
    const MasterPoint& Origin() const { return Feature.getContour().MasterPoint; }
    const ContourPoint& Rep1(int index) const { return RepsOf(index)[0]; }
    const ContourPoint& Rep2(int index) const { return RepsOf(index)[1]; }
    const ContourPointPair& RepsOf(int index) const;  // throws without them
    bool IsRefined() const { return Params.GetBooleanValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ON_REFINED_SPLINE); }
    ContourData* Display() const { return Output.ContourOutputs ? &*Output.ContourOutputs : nullptr; }

    void Report(const char* message) const;  // a failure that a forced run gets over

    void LogPoint(std::string_view format, const GPointDouble& p) const { LogStep(Params, format, ToText(p)); }
    void LogVector(std::string_view format, const GVector3& v) const { LogStep(Params, format, ToText(v)); }
    void LogPointAndVector(std::string_view format, const GPointDouble& p, const GVector3& v) const {
        LogStep(Params, format, ToText(p), ToText(v));
    }
};

// ---- Smoothing (SmoothedSection.cpp). Codes are 0, those of the spline, or these.
struct SmoothingCode {
    enum : int { Unusable = 1, TooFewSamples = 5 };  // unusable is also a spline with ripples or a cusp
};
// Resamples the panel's polyline in place, and gives the samples of its spline. The plane's normal becomes the master
// point's, and the two below turn it over along with the normals and curvatures.
int ComputeSmoothedSectionCore(const CaseRun& run, int index, GVector3& planeNormal, KylDLSectionResults& results);
// The spline becomes the panel's section, with normals that agree with the rough point's.
void StoreSmoothedSection(const CaseRun& run, int index, const ContourPoint& rough, KylDLSectionResults& results,
                          GVector3& planeNormal);
// Both, with normals that face the other panel's reference point. A forced run goes on with what a failure left.
int ComputeSmoothedSection(const CaseRun& run, int index, const std::array<GPointDouble, 2>& references,
                           GVector3& planeNormal, KylDLSectionResults& results);

// ---- The frames (CaseFrame.cpp). They prepare the sections, run the case, and store what it found.
// A case gives its value, and its two gap points by section.
using Case = double (*)(const CaseRun& run, ContourPointPair& gapPoints);
int ComputeContourCase(CaseRun& run, Case measure);
int ComputeCaseAroundMasterPoint(CaseRun& run, Case measure);  // looks for no bend on the master section

inline constexpr int NoSection = -1;
int FindMasterSectionIndex(const FContour::Contour& contour);
// The last vertex at which the distance from the start still grew, on the way to the end. None if the two are one.
std::optional<unsigned> FindFarthestVertex(const Multiline& line, unsigned start, unsigned end);
// The spline follows noise, too. A bend is only one if it swings out farther than the section is noisy: by the height
// of its arc, which follows from the length of that and the angle by which it turns, in radians.
bool StandsOut(double length, double turn, double noise);
// The middle of the sharply bent run of vertices that is nearest to the point. Runs that look like noise count only
// when there are no others.
GPointDouble FindHighCurvatureMiddle(const Multiline& line, const GPointDouble& point,
                                     const Collection::TableClusterBinOf<double>& curvatures, double noise = 0.0);

// ---- Lines and searches on smoothed sections (ReferenceLines.cpp)
inline constexpr double ReferenceLength = 3.0;  // of a stretch that gives a trustworthy line

struct ReferenceLine {
    GPointDouble Point;   // the middle of the stretch that it was fitted to
    GVector3 Direction;   // of length 1
    double Length = 0.0;  // of that stretch, for the lines of MA and MD

    GPointDouble Foot(const GPointDouble& p) const { return Point + Direction * Dot(p - Point, Direction); }
    double Distance(const GPointDouble& p) const { return (p - Foot(p)).Length(); }
};

struct LinearSegment {  // vertex indices
    unsigned End = 0, Rep1 = 0;
};
LinearSegment FindLinearSegmentFromRep1(const CaseRun& run);                       // on the master's top
ReferenceLine FitReferenceLine(const CaseRun& run, const LinearSegment& segment);  // points to the bend
ReferenceLine FitMasterLineFromRep2(const CaseRun& run);                           // on the master's flange
ReferenceLine FitMasterLineAroundMasterPoint(const CaseRun& run);  // its ends become the master's REP output data

// An offset above 0 leads towards the start of the section, and at most to it.
GPointDouble ComputeOffsetPointOnGaugeSection(const CaseRun& run, const GPointDouble& gaugePoint, double offset);
void CheckGapPointsNearSections(const CaseRun& run, const GPointDouble& master, const GPointDouble& gauge);
GVector3 GetSectionNormalAtPoint(const CaseRun& run, const GPointDouble& point, int index);
std::pair<unsigned, unsigned> FindRepVertexIndices(const CaseRun& run, int index);  // the smaller one first

}  // namespace kyl::Data::Feature::QZMM
