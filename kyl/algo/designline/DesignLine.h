// A design line follows a rounded edge of a surface. It is measured on sections across it: the radius of the rounding,
// where that ends on both sides, and the sharp corner that it replaces.
//
//     ComputeSectionPositions(positions, line, nullptr, &step, nullptr, nullptr, nullptr);      // Sections.h
//     for (const KylDLSectionPosition* p : positions) {
//         ComputeRawSection(raw, *p, mesh);
//         ClipSection(section, raw, *p, 20.0);                                                  // SectionClipping.h
//         ComputeMeasuredSectionResults(results, section, *p, tolerance, nullptr, 0.1, false);  // SectionResults.h
//     }
//
// The radius depends on the tolerance, and SectionResults.h tells which to take.
//
// A nominal section is cut from the reference, a measured one from the surface under inspection. The fixed lengths of
// these functions assume millimetres. They keep no state, so threads may each measure sections of their own.
#pragma once

#include <vector>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::DesignLine {

struct Code {  // what the functions return
    enum : int {
        Success = 0,
        Failed = 1,
        Exception = 2,
        NoPeak = 4,  // of curvature
        SectionFailed = 5,
        ChainingFailed = 6,
        CuttingFailed = 7,
        NotOnSection = 8,
        Stalled = 9,
        TooManyTrials = 10,
        InvalidParameter = 11,  // of the smoothing: not from 0 to 1
    };
};

struct KylDLSectionPosition {
    GPointDouble Point;  // on the design line
    GVector3 Direction;  // its unit tangent there: the normal of the section's plane
};

// REP is for radius end point, where the rounding ends: on the smoothed section, whose flanks bend a little before
// that. So the arc is longer than the rounding itself. DLM is for the point of the section that marks the design line.
struct KylDLSectionResults {
    // ---- The samples. All four lists have one entry for each.
    GMultiLine SmoothedSection;
    GMultiLine CurvatureComb;                          // the samples, moved along their normals by their curvatures
    Collection::TableClusterBinOf<double> Curvatures;  // positive where it turns anticlockwise around the direction
    std::vector<GVector3> Normals;                     // in the plane, of length 1
    double SampleStep = 0.0;                           // along the raw section
    double SmoothingParameter = 0.0;                   // from 0, straight, to 1, through all vertices
    double MaxDeviation = 0.0;                         // of the smoothed samples from the raw section
    bool IsArc = false;                                // those between two nominal points lie on a fitted circle

    // ---- The points.
    GPointDouble PeakPoint;            // of the curvature, nearest to the position
    GPointDouble TangentIntersection;  // of those at the REPs
    GPointDouble DLMPoint;             // its projection on the section
    // Between the sampling of an arc and ComputePoints, x holds the index of its first sample, and that after its last.
    GPointDouble LeftREP, RightREP;
    double OpeningAngle = 0.0;  // between the two flanks, in radians: pi where they lie in one line
    double DLMRadius = 0.0;     // at the sample nearest to the tangents' intersection
    double PeakRadius = 0.0;
    double ArcLength = 0.0;  // from REP to REP
    double ChordLength = 0.0;
    double DLMDistance = 0.0;     // from the tangents' intersection to that sample
    double SharpnessIndex = 0.0;  // 100 sin(opening / 2) (pi - opening) / (2 DLMRadius)
    GVector3 LeftNormal, RightNormal;
};

}  // namespace kyl::Algo::DesignLine
