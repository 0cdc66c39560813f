// Cleans a scanner's stripes, one at a time. It drops spikes, sharp turns and points seen at a grazing angle, and cuts
// the rest into runs at gaps. With a deviation or a decimation length, each run is then smoothed, thinned or replaced
// by lines or a curve.
//
//     const StripeFilter filter(1.0, 3, -1.0, -1.0, 0.5, 0.05, 0.0, StripeFilter::Mode::Smooth, 0.0, 0.0, {});
//     StripeData clean;
//     for (const StripeData& raw : stripes)
//         if (filter.FilterStripe(raw, clean) == StripeFilter::Code::Done) ...
//
// Any number of threads may filter with one object, as long as none calls Init. Each gets its own working memory, which
// stays until the filter goes: only a stripe half as long again as those before takes more. Time is linear.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "kyl/scanner/sensor/StripeData.h"

namespace kyl::Scanner {

class StripeFilter {
public:
    // What becomes of a run. Lines are fitted in the plane of the line of sight and the stripe's last point.
    struct Mode {
        enum : unsigned {
            // With maxDeviation, points are smoothed and stay that near to the run; with decimationLength, some are
            // picked.
            Smooth = 0 << 7,
            // The vertices of a polyline, or without maxDeviation the run as it is.
            Polyline = 1 << 7,
            // The ends of separate lines, and edge points at their corners. In both modes a run needs three points to
            // give any, and with decimationLength, further points are spread along the lines.
            Lines = 2 << 7,
            // A cubic spline, sampled once for each point, and twice where two pieces meet. Its pieces are as long as
            // cubics fit, or the straight and the bent stretches of the polyline, or the polyline's segments.
            // Those that leave the points by more than maxDeviation are halved.
            Spline = 3 << 7,
            SplineByCurvature = 4 << 7,
            SplineBySegments = 5 << 7,
            Mask = 7 << 7,  // the two other values give no point
        };
    };
    struct Option {  // added to a mode
        enum : unsigned {
            ExtendEnds = 1,    // smoothing pulls the ends of a run onto a line through their neighbours
            GradualSteps = 2,  // decimation lets the length of its steps change gradually
            FineEnds = 4,      // its steps grow from the clean ends of a run: 1, 2, 4... points
            RandomSteps = 8,   // they vary, so that the points of stripes don't line up; but alike in each call
        };
    };
    struct Code {
        enum : short {
            Done = 0,              // also when no point is left
            CoincidentPoints = 1,  // two in a row, so that maxTurnAngle can't be tested
            NoScanner = 2,         // the stripe has neither a direction nor a position
        };
    };

    StripeFilter();  // all numbers 0: it only drops points at which the stripe turns back, and irregular ones
    StripeFilter(double maxGap, unsigned minPointCount, double maxTurnAngle, double minIncidenceAngle,
                 double smoothingLength = 0.0, double maxDeviation = 0.0, double decimationLength = 0.0,
                 unsigned options = 0, double fitTolerance = 0.0, double modeParameter = 0.0,
                 const std::optional<bool>& imposeHoleSize = {});
    StripeFilter(const StripeFilter& other);
    StripeFilter& operator=(const StripeFilter&) = delete;
    ~StripeFilter();

    // Lengths are in the unit of the points, angles in radians.
    //   maxGap             between neighbours of a run; 0 or less: any
    //   minPointCount      of a stripe and of a run. Spikes of up to one point less are jumped over
    //   maxTurnAngle       from one step to the next; 0 counts as a right angle; below 0 or from pi on: any
    //   minIncidenceAngle  between the stripe and the line of sight; tested only between 0 and pi / 2
    //   smoothingLength    in which the weight of a neighbour halves; 0: no smoothing
    //   maxDeviation       by which smoothing may move a point. A line grows while the squares of its points' distances
    //                      sum up to no more than its square, and a piece of Mode::Spline to a ninth of that: choose
    //                      it well above the noise. Lines and splines may exceed it next to a sharp corner
    //   decimationLength   the longest step that is made; 0: no decimation
    //   options            a Mode and any Options
    //   fitTolerance       Mode::Lines: shorter lines are left out
    //   modeParameter      Mode::Lines: corners with a smaller inner angle give edge points.
    //                      Mode::SplineByCurvature: what has a smaller radius is bent; 0: nothing is
    //   imposeHoleSize     false: a step of over three times the recent ones is a gap too. Without it, the default
    void Init(double maxGap, unsigned minPointCount, double maxTurnAngle, double minIncidenceAngle,
              double smoothingLength, double maxDeviation, double decimationLength, unsigned options,
              double fitTolerance, double modeParameter, const std::optional<bool>& imposeHoleSize);

    // Gives a Code. "out", which may be "in", gets the scanner and the tags in any case, and points only when it is
    // Done. The runs of "in" don't count. One or two points are kept as they are, unless minPointCount asks for more;
    // of more, those that aren't valid are dropped. A run's end is not clean when points were dropped there, and a lone
    // point is no run. Each point gets the extra value of the nearest one that it was made from; the other values are
    // 0.
    short FilterStripe(const StripeData& in, StripeData& out) const;

    // For each point of b, the index of a near one of a. The search goes on from the one before, forwards only and for
    // as long as it gets no farther away: a spike in a holds it up.
    static std::vector<unsigned> GetIndexCorrespondance(const StripeData& a, const StripeData& b);

    // True at the start. It is the opposite of the feature toggle "Stripe.Filter.Do.Not.Force.Hole.Size".
    static bool GetDefaultImposeHoleSize();
    static void SetDefaultImposeHoleSize(bool value);

private:
    struct State;
    std::unique_ptr<State> m_State;
};

}  // namespace kyl::Scanner
