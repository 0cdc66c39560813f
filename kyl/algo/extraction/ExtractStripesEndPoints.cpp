/*
 * Cuts each stripe of a cloud into continuous runs and collects the places where one run stops or
 * the next begins. Compute refuses unusable input first, then groups the points by stripe, filters
 * each stripe into a shared buffer and hands this to AddInnerEnds before the next stripe is
 * filtered.
 */
#include "kyl/algo/extraction/ExtractStripesEndPoints.h"

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/scanner/filter/StripeFilter.h"
#include "kyl/scanner/sensor/ExtractStripes.h"

namespace kyl::Algo::Extraction {

namespace {

constexpr unsigned LeastPointsOfRun = 3;  // shorter ones have no direction
constexpr double AnyAngle = -1.0;

// A stripe with runs A to B and C to D gives B and C; a single run over the whole stripe gives
// nothing. The outer ends are told by position, not by index, and without runs no front or back is
// read.
void AddInnerEnds(const Scanner::StripeData& stripe, PointCloud& ends) {
    for (unsigned i = 0; i < stripe.GetRunCount(); ++i) {
        const auto run = stripe.GetRun(i);
        if (GVector3(run.front()).nequals(GVector3(stripe.GetPoints().front()))) ends.AddPoint(run.front());
        if (GVector3(run.back()).nequals(GVector3(stripe.GetPoints().back()))) ends.AddPoint(run.back());
    }
}

}  // namespace

Result<ExtractStripesEndPoints::Output, ExtractStripesEndPoints::ExitCode> ExtractStripesEndPoints::Compute(
    const Input& iParam) {
    KYL_TRACE(iParam.InitialCloud, iParam.ContinuityThreshold);
    const PointCloud& cloud = iParam.InitialCloud;
    DebugTool::Dump().Cloud("ExtractionStripesEndPoints_Cloud", cloud);
    // Negated so that NaN, which fails every such comparison, is refused too.
    if (!(iParam.ContinuityThreshold >= 0.0)) return {{}, ExitCode::InvalidThreshold};
    if (cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (cloud.GetAttributeCount<Data::Cloud::Attribute::CloudStripe>() == 0) return {{}, ExitCode::NoStripe};
    Scanner::StripeGroups groups;
    if (!Scanner::ExtractStripes(cloud, groups)) return {{}, ExitCode::NoStripe};

    const Scanner::StripeFilter filter(iParam.ContinuityThreshold, LeastPointsOfRun, AnyAngle, AnyAngle);
    Output output;
    Scanner::StripeData filtered;
    for (auto* const group : groups) {
        for (Scanner::StripeData* const stripe : *group) {
            // The filter wants a line of sight, although with these settings it makes no use of it.
            if (!stripe->HasDirection && !stripe->HasPosition) stripe->HasPosition = true;
            filter.FilterStripe(*stripe, filtered);
            AddInnerEnds(filtered, output.EndPoints);
        }
    }
    return {output, ExitCode::Success};
}

}  // namespace kyl::Algo::Extraction
