// Each kind of feature is drawn by a pen in its own plane: arcs by chords of equal angles, sides in equal pieces. A
// deviation is first turned into a number of points.
#include "kyl/data/feature/DiscretizeToMultiline.h"

#include <algorithm>
#include <numbers>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/line/ValidPoints_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/WasNegative_internal.h"

namespace kyl::Algo::Feature {

using namespace Data::Feature;
using Data::Feature::Details::OutlinePen;
using Math::Algebra::Point2D;
using std::numbers::pi;
using ExitCode = DiscretizeToMultiline::ExitCode;

namespace {

Multiline Draw(const FCircle& circle, unsigned count) {
    OutlinePen pen(circle);
    const unsigned chords = count == 0 ? 359 : count - 1;
    pen.Arc({0.0, 0.0}, circle.Radius, 0.0, circle.ArcAngle * pi / 180.0, chords);
    Multiline line = pen.Open();
    if (circle.ArcAngle == 360.0 && !line.IsClosed()) {  // chords near the accuracy: the last point was dropped
        if (line.GetPointCount() > 1) line.RemoveBack();
        line.Close();
    }
    return line;
}

Multiline Draw(const FLine& segment, unsigned count) {
    using Deformation::ResampleMultilineByNumberOfPoints;
    Multiline line{segment.GetStart(), segment.GetEnd()};
    if (count > 2) {
        ResampleMultilineByNumberOfPoints::InOut resampled{line};
        ResampleMultilineByNumberOfPoints::Compute({.NumberOfPoints = count}, resampled);
    }
    return line;
}

Multiline Draw(const FRegularPolygon& polygon, unsigned count) {
    const unsigned sides = polygon.DiscretizeNumber(0.0);
    const double radius = polygon.Size / (2.0 * std::cos(pi / sides));
    const auto corner = [&](unsigned i) {
        const double angle = 2.0 * pi * i / sides;
        return Point2D{radius * std::cos(angle), radius * std::sin(angle)};
    };
    OutlinePen pen(polygon);
    for (unsigned i = 0; i < sides; ++i) pen.Side(corner(i), corner(i + 1), std::max(count / sides, 1u));
    return pen.Closed();
}

Multiline Draw(const FRoundSlot& slot, unsigned count) {
    const double r = slot.Width / 2.0, a = (slot.Length - slot.Width) / 2.0;
    const bool hasMiddle = count % 2 == 0;  // both ends get as many points: an odd one out lies on the first side
    OutlinePen pen(slot);
    if (count <= 6) {
        pen.Side({a, r}, {-a, r}, hasMiddle ? 2 : 1);
        for (const Point2D& corner : {Point2D{-a, r}, Point2D{-a, -r}, Point2D{a, -r}}) pen.Point(corner);
    } else if (Math::Utility::EqualR(slot.Length, slot.Width)) {
        pen.Arc({0.0, 0.0}, r, pi / 2.0, 2.0 * pi, count - 1);
    } else {
        if (hasMiddle) pen.Point({0.0, r});
        const unsigned chordsPerEnd = (count - 1) / 2 - 1;
        pen.Arc({-a, 0.0}, r, pi / 2.0, pi, chordsPerEnd);
        pen.Arc({a, 0.0}, r, -pi / 2.0, pi, chordsPerEnd);
    }
    return pen.Closed();
}

Multiline Draw(const FSquareSlot& slot, unsigned count) {
    const double x = slot.Length / 2.0, y = slot.Width / 2.0;
    const Point2D corners[4] = {{x, y}, {x, -y}, {-x, -y}, {-x, y}};
    OutlinePen pen(slot);
    for (int i = 0; i < 4; ++i) pen.Side(corners[i], corners[(i + 1) % 4], std::max(count / 4, 1u));
    return pen.Closed();
}

// Null when there is nothing to draw.
const GFeature* FeatureOf(const DiscretizeToMultiline::Curve& curve) {
    const GFeature* const feature = std::visit([](const GFeature* f) { return f; }, curve);
    const bool hasNoSides = feature && feature->Type == GFeatureType::RegularPolygon && !feature->DiscretizeNumber(0.0);
    return hasNoSides ? nullptr : feature;
}

// DiscretizeNumber rounds down the chords of a whole circle. A polyline has one point more; that of a slot begins both
// ends anew, and may have a point in the middle of a side.
unsigned CountWithin(const GFeature& feature, double deviation) {
    const unsigned count = feature.DiscretizeNumber(deviation);
    if (deviation == 0.0) return count;
    return count + (feature.Type == GFeatureType::Circle ? 2 : feature.Type == GFeatureType::RoundSlot ? 5 : 0);
}

Result<Multiline, ExitCode> Run(const DiscretizeToMultiline::InputDiscretizeByNumberOfPoints& iParam) {
    if (!FeatureOf(iParam.Feature) || WasNegative(iParam.NumberOfPoints)) return {{}, ExitCode::InvalidInput};
    const auto draw = [&](const auto* feature) { return Draw(*feature, iParam.NumberOfPoints); };
    Multiline line = std::visit(draw, iParam.Feature);
    if (!Data::Line::HasOnlyValidPoints(line)) return {{}, ExitCode::InvalidInput};
    return {std::move(line), ExitCode::Success};
}

}  // namespace

Result<Multiline, ExitCode> DiscretizeToMultiline::Compute(const InputDiscretizeByNumberOfPoints& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

Result<Multiline, ExitCode> DiscretizeToMultiline::Compute(const InputDiscretizeByDeviation& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, [&] {
        const GFeature* const feature = FeatureOf(iParam.Feature);
        return Run({iParam.Feature, feature ? CountWithin(*feature, iParam.Deviation) : 0});
    });
}

}  // namespace kyl::Algo::Feature
