// The section of a hem is a U of which often only a few points were measured. So the fit gets no more poles than the
// points can carry, and starts from the junction curve between the two ends. Where even five poles are too many, points
// of a junction curve stand in for the missing ones. In the end all is brought to one form, a cubic of eight poles.
#include <algorithm>
#include <memory>

#include "kyl/algo/fusion/UJoinLine.h"
#include "kyl/data/line/KylSrfBSpline3DCurve.h"

namespace kyl::Data::Line {

using Algo::Fusion::UJoinLine;
using Curve = KylSrfBSpline3DCurve;
using Points = std::vector<GPointDouble>;

namespace {

constexpr int FewestPoles = 5, MostPoles = 8;  // of the curve through a section
constexpr double JunctionShape = 0.8f;         // how far the tangents reach; no reason known
constexpr int GuessedPoints = 32;              // that stand for a short section
constexpr unsigned BothEnds = Curve::FixStart | Curve::FixEnd | Curve::PolylineStart;

struct Section {
    Points Data;
    GVector3 StartTangent, EndTangent;

    UJoinLine Junction() const { return {Data.front(), Data.back(), StartTangent, EndTangent, JunctionShape}; }

    std::unique_ptr<Curve> Fit(const Points& points, int poleCount, unsigned moreOptions = 0,
                               const Points& startPoles = {}) const {
        const int degree = poleCount == FewestPoles ? 4 : 3;  // five poles are those of the junction, a quartic
        return std::unique_ptr<Curve>(Curve::ApproxCurve(
            poleCount, degree, points.data(), int(points.size()), BothEnds | Curve::StartTangentDirection | moreOptions,
            nullptr, nullptr, &StartTangent, &EndTangent, startPoles.empty() ? nullptr : startPoles.data()));
    }
};

Points SamplesOf(UJoinLine junction, int count) {
    Points samples(std::size_t(count), GPointDouble{});
    junction.GetJunctionLine(samples.data(), count);
    return samples;
}

// One for every other point; fewer when the opening of the U is narrow beside the spacing of the points.
int AffordablePoles(const Points& p) {
    const int byCount = std::min(int(p.size()) / 2 + 1, MostPoles);
    if (byCount < FewestPoles) return byCount;
    const double byOpening = 3.0 * (p.back() - p.front()).Length() / (p[2] - p[1]).Length() + 1.0;
    return byOpening < byCount ? int(byOpening) : byCount;
}

// The first three points give way to a junction that leads smoothly into the others.
Points WithGuessedStart(const Section& section) {
    const Points& p = section.Data;
    const int count = int(p.size()), guessed = GuessedPoints - (count - 3);
    if (guessed < 2) return p;
    const std::unique_ptr<Curve> rest(Curve::ApproxCurve(
        /*iPoleCount=*/count / 2, /*iDegree=*/count / 2 - 1, &p[2], count - 2, BothEnds, /*oRmsDeviation=*/nullptr,
        /*oMaxDeviation=*/nullptr, /*iStartTangent=*/nullptr, &section.EndTangent));
    if (!rest) return p;
    const GVector3 backwards = (rest->PoleGet(0) - rest->PoleGet(1)).Normalized();
    Points points = SamplesOf({p[0], p[2], section.StartTangent, backwards, JunctionShape}, guessed);
    points.insert(points.end(), p.begin() + 3, p.end());
    return points;
}

Points JunctionPoles(const Section& section, int poleCount) {
    constexpr int Samples = 20;  // of a junction, to which a curve is fitted
    UJoinLine junction = section.Junction();
    Points poles;
    if (poleCount == FewestPoles) {
        for (GPointDouble pole; junction.GetControlPoint(int(poles.size()), pole) == 0;) poles.push_back(pole);
    } else if (const std::unique_ptr<Curve> curve = section.Fit(SamplesOf(junction, Samples), poleCount)) {
        for (short i = 0; i < poleCount; ++i) poles.push_back(curve->PoleGet(i));
    }
    return poles;
}

}  // namespace

Curve* Curve::HemLineFitSplineOnSection(const GPointDouble* iPoints, int iPointCount, double* oValue) {
    if (iPointCount < 2) return nullptr;
    const GPointDouble* const last = iPoints + iPointCount - 1;
    const Section section{Points(iPoints, last + 1), (iPoints[1] - iPoints[0]).Normalized(),
                          (last[-1] - last[0]).Normalized()};

    const int poleCount = AffordablePoles(section.Data);
    if (poleCount < FewestPoles) {
        const bool hasMiddle = iPointCount >= 6;
        if (oValue) *oValue = hasMiddle ? 0.12 : 0.1;
        const Points points = hasMiddle ? WithGuessedStart(section) : SamplesOf(section.Junction(), GuessedPoints);
        return section.Fit(points, MostPoles).release();
    }

    // What callers are told of the fit, by the number of its poles.
    constexpr double ValueOfPoles[] = {0.2, 0.4, 0.7, 1.0};
    if (oValue) *oValue = ValueOfPoles[poleCount - FewestPoles];
    std::unique_ptr<Curve> curve = section.Fit(section.Data, poleCount, 0, JunctionPoles(section, poleCount));
    if (!curve || poleCount == MostPoles) return curve.release();

    Points samples(GuessedPoints + 1);
    for (std::size_t i = 0; i < samples.size(); ++i) curve->GetPoint(double(i) / GuessedPoints, samples[i]);
    return section.Fit(samples, MostPoles, EndTangentDirection).release();
}

}  // namespace kyl::Data::Line
