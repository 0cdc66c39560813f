// The curves of the band are Bézier curves (UJoinLine), sampled evenly. Their inner points make a regular strip of
// triangles. The contours have other points than the curves start from, so each is joined to the strip's nearer border
// by MeshFromContours. Last the whole is smoothed along its normals.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <map>

#include "kyl/algo/deformation/FacingPoints_internal.h"
#include "kyl/algo/deformation/KylJoinContour.h"
#include "kyl/algo/fusion/UJoinLine.h"
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/algo/polish/smoothing/OldMeshSmoothing.h"
#include "kyl/algo/polish/SmoothMultilineByBSpline.h"
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/algo/reconstruction/MeshFromContours.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NextCorner;
using Fusion::UJoinLine;
using Reconstruction::MeshFromContours;

namespace {

constexpr int MostSmoothingIterations = 200;  // of a contour that turns very unevenly; the others get fewer
constexpr double AnyDistance = -1.0;          // a tolerance with which a polyline takes repeated points

// Tangents that turn evenly need little smoothing: the iterations go by the coefficient of variation of the sines
// between neighbours.
int CountSmoothingIterations(const std::vector<GVector3>& tangents, bool isClosed) {
    assert(tangents.size() > 1);
    constexpr double NoTurning = 1e-5;  // a sine that rounding alone can make
    double sum = 0.0, sumOfSquares = 0.0, count = 0.0;
    const auto add = [&](const GVector3& a, const GVector3& b) {
        // The cosine is squared, so a tangent and its opposite count as no turning. The clamp
        // catches rounding that lifts the square a little above 1.
        const double squareSine = std::max(1.0 - Dot(a, b) * Dot(a, b), 0.0);
        sum += std::sqrt(squareSine), sumOfSquares += squareSine, ++count;
    };
    for (std::size_t k = 1; k < tangents.size(); ++k) add(tangents[k], tangents[k - 1]);
    if (isClosed) add(tangents.back(), tangents[1]);

    const double mean = sum / count, deviation = std::sqrt(std::max(sumOfSquares / count - mean * mean, 0.0));
    // Sines of 0.1 and 0.3 have a mean of 0.2 and a deviation of 0.1, which gives about 100
    // iterations. Equal sines give 0, and SmoothControlCurve then returns at once. A mean too
    // small to divide by gets the full number.
    return mean > NoTurning ? int(MostSmoothingIterations * std::min(deviation / mean, 1.0)) : MostSmoothingIterations;
}

// Smooths the polyline through one control point of all curves.
void SmoothControlCurve(std::vector<UJoinLine>& curves, int controlPoint, int iterations, Thermometer* progress) {
    using Smooth = Polish::SmoothMultilineByLaplacian;
    if (iterations == 0) return;
    Multiline line;
    for (const UJoinLine& curve : curves) {
        GPointDouble p;
        curve.GetControlPoint(controlPoint, p);
        // Each curve must give one point, even where neighbours coincide, since line[k] goes back
        // to curves[k] below.
        line.InsertBack(p, AnyDistance);
    }
    Smooth::InOut inOut{line};
    constexpr int IterationsBetweenStops = 10;  // so often a stop is asked for
    for (int done = 0; done < iterations; done += IterationsBetweenStops) {
        ThrowIfStopped(progress);
        const int some = std::min(iterations - done, IterationsBetweenStops);
        Smooth::Compute({.Intensity = unsigned(some), .Type = Smooth::Type::SecondOrder}, inOut);
    }
    // If the smoothing changed the number of points, index k would no longer stand for curve k, so
    // the curves keep the control points they had.
    if (line.GetPointCount() != curves.size()) return;
    for (unsigned k = 0; k < curves.size(); ++k) curves[k].SetControlPoint(controlPoint, line[k]);
}

// With fewer points than asked for when the curve is next to nothing.
Multiline SampleEvenly(const UJoinLine& curve, int count) {
    constexpr unsigned Oversampling = 6;  // points of a curve for each one that is kept
    Multiline line = curve.GetJunctionLine(count);
    Polish::SmoothMultilineByBSpline::InOut smoothed{line};
    Polish::SmoothMultilineByBSpline::Compute({.NumberOfSamples = Oversampling * count, .Intensity = 3}, smoothed);
    ResampleMultilineByNumberOfPoints::InOut resampled{line};
    ResampleMultilineByNumberOfPoints::Compute({unsigned(count)}, resampled);
    return line;
}

// A negative level would wrap to a huge unsigned number, so both callers check the sign first.
void Reorganize(Mesh& mesh, unsigned passes, int level, Thermometer* progress) {
    using Algo = Polish::ReorganizeAlgo<decltype(mesh.GetTriangles())>;
    Algo::Compute({.MaxIteration = passes, .NeighborLevel = unsigned(level), .Thermo = progress},
                  {mesh.GetTriangles()});
    ThrowIfStopped(progress);  // else it is no failure
}

// Turns a joint over if its free edges run along the border against the given way.
void OrientAlong(Mesh& joint, const Multiline& border, bool forwards) {
    // Points match by exact coordinates only; a corner that is off by rounding has no vote. Of
    // repeated points the first place is kept.
    std::map<GVector3, unsigned> placeOf;
    for (unsigned i = 0; i < border.GetPointCount(); ++i) placeOf.emplace(GVector3(border[i]), i);
    const auto follows = [&](unsigned i, unsigned j) {
        return j == i + 1 || (j == 0 && i + 1 == placeOf.size() && border.IsClosed());
    };
    int votes = 0;
    for (const Triangle* const t : std::as_const(joint).GetTriangles()) {
        for (int k = 0; k < 3; ++k) {
            const auto from = placeOf.find(GVector3(t->Corner(k))),
                       to = placeOf.find(GVector3(t->Corner(NextCorner(k))));
            if (t->Neighbor[k] || from == placeOf.end() || to == placeOf.end()) continue;
            votes += int(follows(from->second, to->second)) - int(follows(to->second, from->second));
        }
    }
    // The majority decides, so a few folded triangles can't turn the whole joint. A tie leaves it
    // as it is.
    if (forwards ? votes < 0 : votes > 0) joint.FlipTriangleRotation(true, true);
}

void AddAlong(GPolyhedron& target, std::unique_ptr<GPolyhedron> mesh, const GMultiLine* line, Thermometer* progress) {
    if (!mesh) return;
    ProgressStages stages(progress, {line ? 1.0 : 0.0, 2.0});
    Thermometer* const orienting = stages.Next();
    if (line) {
        // The wrappers only borrow: the unique_ptr still owns the mesh, and turning part turns
        // that very mesh.
        const Data::Conversion::DontTakeOwnership borrow;
        Mesh part(mesh.get(), borrow);
        KylJoinContour::OrientPolyOnLine(part, Mesh(&target, borrow), Multiline(const_cast<GMultiLine*>(line), borrow),
                                         orienting);
    }
    target.AddCompound(std::move(mesh), /*orient=*/0, stages.Next());
}

}  // namespace

// If the first side is free, the contours are meshed directly. Otherwise curves are built,
// sampled, made into a strip and joined to both contours. With fewer than two pairs the junction
// stays empty, and OrientPolyOnLine returns at once on it. A stop leaves by exception, so it can't
// be taken for an empty result.
Mesh KylJoinContour::GetJunction(Thermometer* progress) {
    Mesh junction;
    if (m_Sides[0].TangencyCondition == Condition::Free) {
        const std::array contours{m_Sides[0].Contour, m_Sides[1].Contour};
        junction =
            MeshFromContours::Compute({.Contours = contours, .UnflipOptimization = true, .ProgressBar = progress})
                .Output.OutputMesh;
        ThrowIfStopped(progress);  // else it is no failure
    } else if (PairCount() >= 2) {
        ProgressStages stages(progress, {0.05, 0.3, 0.325, m_LevelNeighbor > 0 ? 0.325 : 0.0});
        std::vector<Multiline> lines = BuildJunctionLines(stages.Next());
        junction = BuildJunctionMesh(std::move(lines), stages.Next());
        if (junction.IsEmpty()) return {};

        constexpr int AlongNormals = 2, NoFlips = -1;
        Polish::OldMeshSmoothing(junction.Convert(), /*factor=*/1.0, /*iterations=*/10, AlongNormals,
                                 /*maximumDisplacement=*/0.0, NoFlips, /*parallelTolerance=*/0.001, stages.Next(),
                                 /*lowAngle=*/61.0, /*highAngle=*/60.0);  // no angle lies between: nothing is split
        // Level 0 skips this pass over the whole, though BuildJoint still reorganizes its joints
        // at that level.
        if (m_LevelNeighbor > 0) Reorganize(junction, 1, m_LevelNeighbor, stages.Next());
    }
    // The bool serves as an index: 0 if the first side has a mesh, else 1. If neither has one, the
    // reference is empty and the junction keeps the way it faces.
    const Side& leading = m_Sides[m_Sides[0].Mesh.IsEmpty()];
    OrientPolyOnLine(junction, leading.Mesh, leading.Contour, nullptr);
    return junction;
}

std::vector<Multiline> KylJoinContour::BuildJunctionLines(Thermometer* progress) const {
    const std::array tangents{GetTangents(0, progress), GetTangents(1, progress)};

    std::vector<UJoinLine> curves;
    for (std::size_t k = 0; k < PairCount(); ++k)
        curves.emplace_back(m_Sides[0].PointOf(k), m_Sides[1].PointOf(k), tangents[0][k], tangents[1][k],
                            m_ShapeFactor);

    if (m_SmoothControlCurves) {
        int iterations[2] = {MostSmoothingIterations, MostSmoothingIterations};
        for (const int s : {0, 1})
            if (m_Sides[s].TangencyCondition != Condition::Free)
                iterations[s] = CountSmoothingIterations(tangents[s], m_Sides[s].Contour.IsClosed());
        // Entry 0 only makes the index equal the control point's number. Points 1 and 3 go by the
        // side they are next to, the middle one by the larger number: 40 and 120 give 40, 120,
        // 120.
        const int iterationsOf[] = {0, iterations[0], std::max(iterations[0], iterations[1]), iterations[1]};
        // The tasks share the curves without a lock, as each reads and writes its own control
        // point alone. All must be done before the curves are sampled.
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<int>(1, 4, 1), [&](int controlPoint) {
            SmoothControlCurve(curves, controlPoint, iterationsOf[controlPoint], progress);
        });
    }

    std::vector<Multiline> lines(curves.size());
    Multithread::TBBHelper::ParallelForEach(
        Multithread::Indices(curves), [&](std::size_t k) { lines[k] = SampleEvenly(curves[k], m_NumberPointOnCurve); },
        progress);
    return lines;
}

// How many points at either end of the curves are left to the joints: those that may lie amid the zigzag of a rim.
std::array<unsigned, 2> KylJoinContour::ChooseMargins(const std::vector<Multiline>& lines) const {
    // Needs at least one line and 4 points on a curve. With 3 points most would be 0, and
    // std::clamp would get a lower bound above the upper one.
    double length = 0.0;
    for (const Multiline& line : lines) length += line.GetLength();
    const double spacing = length / double(lines.size()) / (m_NumberPointOnCurve - 1);
    const unsigned most = unsigned(m_NumberPointOnCurve) / 2 - 1;  // two points stay for the strip
    // With 11 points, a spacing of 1 and a step of 2.5, a ragged side gives up ceil(2.5) = 3
    // points, within the limit of 11 / 2 - 1 = 4. Two such sides leave a strip 5 points wide. A
    // side that isn't ragged gives up just the outermost point.
    const auto choose = [&](const Side& side) {
        return side.IsRagged && spacing > 0.0 ? unsigned(std::clamp(std::ceil(m_Step / spacing), 1.0, double(most)))
                                              : 1u;
    };
    return {choose(m_Sides[0]), choose(m_Sides[1])};
}

Mesh KylJoinContour::BuildJunctionMesh(std::vector<Multiline> lines, Thermometer* progress) const {
    const bool isRing = m_Sides[0].Contour.IsClosed() && m_Sides[1].Contour.IsClosed();
    if (isRing) lines.pop_back();  // it is the first one again
    if (std::ranges::any_of(lines, &Multiline::IsEmpty)) return {};

    const std::array<unsigned, 2> margins = ChooseMargins(lines);
    const unsigned width = unsigned(m_NumberPointOnCurve) - margins[0] - margins[1], lineCount = unsigned(lines.size());
    std::vector<GPointDouble> points;
    std::array<Multiline, 2> borders;
    for (const Multiline& line : lines) {
        // Each line must give exactly width points, or the corner indices below would reach into
        // the wrong line. A shorter one repeats its last point: with 3 points, a margin of 1 and a
        // width of 4, places 1, 2, 2, 2 are taken. An empty one was turned away above, as its
        // count less 1 would wrap.
        for (unsigned i = 0; i < width; ++i) points.push_back(line[std::min(margins[0] + i, line.GetPointCount() - 1)]);
        borders[0].InsertBack(points[points.size() - width], 0.0);
        borders[1].InsertBack(points.back(), 0.0);
    }
    if (isRing) borders[0].Close(), borders[1].Close();

    std::vector<unsigned> corners;
    // In a ring of 5 lines j runs up to 5, and 5 % 5 = 0 ties the last line to the first. Open
    // lines end at j = 4.
    for (unsigned j = 1; j < lineCount + isRing; ++j) {
        const unsigned before = (j - 1) * width, here = j % lineCount * width;
        // Two triangles fill a cell. For a width of 4, j = 1 and i = 1 they are 0, 1, 4 and 5, 4,
        // 1. They run along their shared edge in opposite senses, so both face the same way.
        for (unsigned i = 1; i < width; ++i)
            corners.insert(corners.end(),
                           {before + i - 1, before + i, here + i - 1, here + i, here + i - 1, before + i});
    }
    Mesh strip(Reconstruction::MeshFromArrays(points, corners, /*addIndexExtraData=*/false, nullptr));
    Reconstruction::BuildNeighborhood(strip);
    return JoinToContours(strip.Convert(), borders, progress) ? strip : Mesh();
}

bool KylJoinContour::JoinToContours(GPolyhedron& strip, const std::array<Multiline, 2>& borders,
                                    Thermometer* progress) const {
    ProgressStages stages(progress, {1, 1});
    std::array<std::optional<Mesh>, 2> joints;
    // Each task writes its own entry of joints; the strip is changed only after both are done.
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<int>(0, 2, 1), [&, both = stages.Next()](int s) {
        Thermometer share(0.5, both);
        // A copy, as both sides may have the same contour, which keeps what it has computed.
        joints[s] = BuildJoint(m_Sides[s].Contour.Clone(), borders[s], both ? &share : nullptr);
        // The strip's triangles run along border 0 from each line to the one before, and along
        // border 1 to the next. A neighbour must take a shared edge the opposite way, hence
        // forwards on the first border and backwards on the second.
        if (joints[s]) OrientAlong(*joints[s], borders[s], /*forwards=*/s == 0);
    });

    Collection::TableSimpleDOf<GPolyhedron> parts;
    for (std::optional<Mesh>& joint : joints) {
        if (!joint) return false;
        if (!joint->IsEmpty()) parts.Add(new GPolyhedron(std::move(joint->Convert())));
    }
    Thermometer* const joining = stages.Next();
    ThrowIfStopped(joining);
    if (parts.empty()) return true;
    strip.AddCompound(parts, /*orient=*/0, joining);
    ThrowIfStopped(joining);
    strip.BadLinkRepair(/*withFreeEdges=*/true);
    ThrowIfStopped(joining);
    return true;
}

// Between a contour and a border of the strip. Empty when none is needed, and nothing on failure.
std::optional<Mesh> KylJoinContour::BuildJoint(const Multiline& contour, const Multiline& border,
                                               Thermometer* progress) const {
    using Code = MeshFromContours::ExitCode;
    ProgressStages stages(progress, {1, 1});
    Thermometer* const meshing = stages.Next();
    Mesh joint;
    if (m_WalkPairing) {
        joint = StripBetween(contour, border);
    } else {
        const auto [output, code] = MeshFromContours::Compute(
            {.Contours = {contour, border}, .UnflipOptimization = true, .ProgressBar = meshing});
        ThrowIfStopped(meshing);
        const bool needsNoJoint = code == Code::IdenticalContours || code == Code::NoTriangle;
        if (code != Code::Success && !needsNoJoint) return std::nullopt;
        joint = output.OutputMesh;
    }
    Thermometer* const flipping = stages.Next();
    if (m_LevelNeighbor >= 0 && !joint.IsEmpty()) Reorganize(joint, 10, m_LevelNeighbor, flipping);
    return joint;
}

// Returns 1 if there are no meshes or the number of lines differs from theirs. That happens before
// the swap, so the caller still owns them; after it they belong to this method.
short KylJoinContour::QuickFusion(GPolyhedron& target, Collection::TableSimpleOf<GPolyhedron>&& meshes,
                                  const Collection::TableSimpleOf<const GMultiLine>* lines, Thermometer* progress) {
    if (meshes.empty() || (lines && lines->size() != meshes.size())) return 1;
    Collection::TableSimpleDOf<GPolyhedron> owned;
    owned.Swap(meshes);
    // Without lines all go in at once. With them they go one by one, so each is turned to match a
    // target that already holds those before it.
    if (!lines) target.AddCompound(owned, /*orient=*/0, progress);
    for (unsigned i = 0; lines && i < owned.size(); ++i) {
        Thermometer share(1.0 / owned.size(), progress);
        // The null left behind keeps the owning table from deleting a mesh that has been passed
        // on. A null line is allowed: its mesh is added unturned.
        AddAlong(target, std::unique_ptr<GPolyhedron>(std::exchange(owned[i], nullptr)), (*lines)[i], &share);
    }
    target.BadLinkRepair(/*withFreeEdges=*/true);
    return 0;
}

// Takes ownership through the raw pointer, so the caller must not delete the mesh afterwards. A
// null one counts as success.
short KylJoinContour::QuickFusion(GPolyhedron& target, GPolyhedron* mesh, const GMultiLine* line,
                                  Thermometer* progress) {
    if (!mesh) return 0;
    AddAlong(target, std::unique_ptr<GPolyhedron>(mesh), line, progress);
    target.BadLinkRepair(/*withFreeEdges=*/true);
    return 0;
}

// Compares the normals of both surfaces' nearest triangles at points spread along the line, and
// turns the mesh if they disagree on the whole. A line of fewer than two points or an empty
// surface changes nothing.
void KylJoinContour::OrientPolyOnLine(Mesh& mesh, const Mesh& reference, const Multiline& line, Thermometer* progress) {
    constexpr unsigned MostSamples = 10;  // of each side, that tell which way it faces
    const unsigned count = line.GetPointCount();
    if (count < 2 || mesh.IsEmpty() || reference.IsEmpty()) return;
    // A point for which no triangle is found gives the zero vector, which adds nothing to the sum.
    const auto normalNear = [](const Mesh& surface, const GPointDouble& p) {
        const Triangle* const t = Projection::ProjectPointOnMesh::Compute({surface, p}).Output.ProjectionTriangle;
        return t ? t->GetNormal(0) : GVector3();
    };

    const unsigned samples = std::min(count, MostSamples);
    General::ThermProgress steps(progress, samples);
    double agreement = 0.0;
    // 25 points give a stride of 25 / 10 + 1 = 3 and so 9 samples; 5 points give a stride of 2 and
    // so 3. The + 1 keeps the number within MostSamples.
    for (unsigned i = 0; i < count; i += count / samples + 1) {
        agreement += Dot(normalNear(mesh, line[i]), normalNear(reference, line[i]));
        steps.Progress(1.0, ProgressMode::Increment);
    }
    if (agreement < 0.0) mesh.FlipTriangleRotation(true, true);
}

}  // namespace kyl::Algo::Deformation
