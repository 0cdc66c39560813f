// A hole lies only about where it should, so ten seeds are spread around its nominal circle. When none of them finds it
// on a mesh, more are tried: many where an octree makes them cheap, else the ten in between.
#include <cmath>
#include <optional>

#include "kyl/algo/extraction/shape/ExtractCircleFromMesh.h"
#include "kyl/algo/extraction/shape/ExtractCircleFromMultiline.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data {

namespace {

using Seeds = Collection::TableSimpleDOf<GPointDouble>;

struct Circle {
    GPointDouble Centre;
    double Radius;
    GVector3 Normal;  // of length 1
};

struct Sampling {
    double Start, Step;  // in degrees
};
// Coarse puts seeds at 0, 36, ... 324 degrees and InBetween at 18, 54, ... 342, so the two
// together cover the circle every 18 degrees. Fine steps by 2, and passes over the places of
// Coarse again.
constexpr Sampling Coarse{0.0, 36.0}, InBetween{18.0, 36.0}, Fine{0.0, 2.0};

template <class Extraction>
std::optional<Circle> Extract(const typename Extraction::Input& input) {
    const auto [output, code] = Extraction::Compute(input);
    if (code != Extraction::ExitCode::Success) return {};
    return Circle{output.Circle.Center, output.Circle.Radius, output.Circle.Normal};
}

// CircleExtract lets only these two types through, so the cast to a reference doesn't throw when
// called from there.
std::optional<Circle> CircleAt(GComp& component, const GPointDouble& seed) {
    using namespace Algo::Extraction;
    if (auto* const mesh = dynamic_cast<GPolyhedron*>(&component))
        return Extract<ExtractCircleFromMesh>({Mesh(mesh, Conversion::DontTakeOwnership()), seed});
    auto& line = dynamic_cast<GMultiLine&>(component);
    return Extract<ExtractCircleFromMultiline>({Multiline(&line, Conversion::DontTakeOwnership()), seed});
}

Seeds SeedsAround(const Circle& nominal, const GPointDouble* seed, const Sampling& sampling) {
    using Math::Extraction::CircleSampling;
    Seeds seeds;
    // It goes first, since BestMatch takes the seeds in order and may stop early.
    if (seed) seeds.Add(new GPointDouble(*seed));
    const auto sampleFrom = [&](const GPointDouble* reference) {
        return Math::Extraction::CircleSample(nominal.Centre, nominal.Normal, nominal.Radius, sampling.Start,
                                              sampling.Step, reference, seeds);
    };
    // A seed on the axis can't serve as the reference, so the circle is sampled again without one.
    // The seed itself stays in the list.
    if (sampleFrom(seed) == CircleSampling::ReferenceOnAxis) sampleFrom(nullptr);
    return seeds;
}

// Keeps the match whose radius is nearest to the nominal one; among equals, the first stays. Gives
// nothing when no seed leads to a match.
std::optional<Circle> BestMatch(GComp& component, const Circle& nominal, const Seeds& seeds) {
    const auto errorOf = [&](const Circle& circle) { return std::abs(circle.Radius - nominal.Radius); };
    std::optional<Circle> best;
    for (const GPointDouble* const seed : seeds) {
        const std::optional<Circle> found = CircleAt(component, *seed);
        if (!found) continue;
        const double error = errorOf(*found), cosine = std::abs(Dot(found->Normal, nominal.Normal));
        // For a nominal radius of 10, the centre may be off by 20, the radius may lie from 7.5 to
        // 12.5, and the normal may tilt by about 41 degrees. The cosine is taken without its sign,
        // so a normal may point to either side.
        const bool matches = (found->Centre - nominal.Centre).Length() <= 2.0 * nominal.Radius &&
                             error <= 0.25 * nominal.Radius && cosine >= 0.75;
        if (!matches || (best && error >= errorOf(*best))) continue;
        best = found;
        // For a nominal 11.4, a circle of 10.5 is smaller and off by 0.9, less than 1.14. So the
        // search ends there, even if a later seed would lead to one of 11.5.
        if (found->Radius < nominal.Radius && error < nominal.Radius / 10.0 && cosine > 0.95) break;
    }
    return best;
}

}  // namespace

// The nominal centre, radius and normal come together or not at all, and the seed may be missing
// only when they are there. The outputs are written only on Found; an exception becomes a return
// value.
int GCompHelper::CircleExtract(GComp* component, const GPointDouble* seed, const GPointDouble* nominalCentre,
                               const double* nominalRadius, const GVector3* nominalNormal, GPointDouble& centre,
                               double& radius, GVector3& normal, char*) try {
    const auto* const mesh = dynamic_cast<GPolyhedron*>(component);
    if (!mesh && !dynamic_cast<GMultiLine*>(component)) return CircleResult::WrongArguments;
    if (!nominalCentre != !nominalRadius || !nominalCentre != !nominalNormal) return CircleResult::WrongArguments;

    std::optional<Circle> found;
    if (nominalCentre) {
        const Circle nominal{*nominalCentre, *nominalRadius, nominalNormal->Normalized()};
        const Seeds seeds = SeedsAround(nominal, seed, Coarse);
        // The list can be empty only when the caller gave no seed, as with a nominal radius of 0.
        if (seeds.empty()) return CircleResult::NoSeed;
        found = BestMatch(*component, nominal, seeds);
        if (!found && mesh) {
            const bool hasOctree = mesh->OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait);
            found = BestMatch(*component, nominal, SeedsAround(nominal, seed, hasOctree ? Fine : InBetween));
        }
    } else {
        if (!seed) return CircleResult::NoSeed;
        found = CircleAt(*component, *seed);
    }
    if (!found) return CircleResult::NotFound;
    centre = found->Centre, radius = found->Radius, normal = found->Normal;
    return CircleResult::Found;
} catch (...) {
    HandleException();
    return CircleResult::Exception;
}

}  // namespace kyl::Data
