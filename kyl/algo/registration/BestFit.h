// Registers clouds, meshes and polylines onto each other by iterated closest points (ICP).
//
//     const std::vector<BestFit::Component> components{model, scan};
//     const auto [output, code] = BestFit::Compute({.Components = components, .MaxDistance = 0.5});
//     if (code == BestFit::ExitCode::Success) scan.Transform(output.Matrices[1]);
//
// It refines a rough placement, such as that of MatrixFit::BestFitInertia or of picked points, and moves nothing
// itself. From more than some 20 degrees off, or 3 with flat parts and thin walls, or half the way to the next tooth of
// a gear, it may end in a wrong place, with Success: it can't tell that from two shapes that differ. The RMS deviation
// is then mostly well above the noise of the points. But those of one side of a thin wall fit either side, unless they
// have scanning directions: give the cloud the scanner's place, by GCloud::NewPatch. And a plate fits anywhere in its
// plane, but for the points of its narrow sides, so it must start nearer to its place than the MaxDistance. Sides lower
// than four spacings of the points, or a thirtieth of the plate's length, may not show: then it stays off as it
// started, or slides by some spacings. Component 0 keeps its placement. Points find no partner on the border or a sharp
// edge of a mesh, at the end of a polyline, or where the normals differ by more than 45 degrees, nor beyond the border
// of a cloud.
//
// MaxDistance need only cover the way to go. A smaller one gives a closer result where the fit seeks a scale, lacks a
// freedom, or goes onto a polyline: there strays within it pull to the end.
//
// On a plane, a tube or a ball nothing holds components along the surface. Nor does anything hold a part along its
// table if it was scanned from straight above: however high its ribs are, no point lies on their walls. There
// components keep the place where they start, whatever the noise says; and so does what only details below the noise
// would hold, such as the ripples of a heap in two sparse scans, whose normals are rough. Where the fit can't slide, as
// with a scale, a lacking freedom or polylines, noise may still move them: hold what is known with the freedoms below.
// Two clouds that share only a flat face or two may still slide along them, by up to a spacing of their points or so;
// and a part by some spacings, if it was scanned without its walls.
//
// Bring scans of rooms and streets to an even spacing first, by CloudReduceNeighborhood. Near the scanner the points
// lie dense and outweigh all others, so that a hall may end some degrees askew.
//
// Scans from all around an object go AllTogether, each with its scanner's place, by GCloud::NewPatch. Without these
// places, opposite scans may pair with each other's walls from behind, and end apart by the thickness of these or more,
// with Success, even if they start in the right place. And a component that hardly overlaps its partner may wander far
// off, with Success, too. Its RMS deviation is then some times that of the others.
//
// Two faults don't even show in the RMS deviation. Many scans from straight above may end some millimetres apart
// AllTogether, also if they start in the right place: scan from about 45 degrees, and neighbours from the same side, so
// that they share walls. And in a street, a turn of a spinning laser with 16 rings may end some decimetres off, if the
// laser has moved by more than 10 m since the other one.
//
// No other thread may use the components meanwhile: they carry working data.
#pragma once

#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Registration {

struct BestFit {
    using Component = std::variant<PointCloud, Mesh, Multiline>;
    using FitMode = Approximation::MatrixFit::BestFitMode;
    using FitPrecision = Approximation::MatrixFit::BestFitPrecision;

    struct Input {
        const std::vector<Component>& Components;
        double MaxDistance = 0.0;  // of a pair, beyond the offset; 0: a hundredth of the size of all together
        // Fits onto a surface so far above a mesh, as the centres of a probe's ball lie. Needs a mesh among the first
        // two components, and another mode than AllTogether.
        double Offset = 0.0;
        int Mode = FitMode::EachOnFirst;  // AllTogether is for scans that overlap each other, and not all the first
        int Precision = FitPrecision::Fine;
        // Else normals must face the same way, where they have a side: on meshes, and on clouds with scanning
        // directions.
        bool IgnoreOrientation = false;
        bool Reserved1 = false, Reserved2 = false;  // not read
        bool ComputeMaxDeviation = false;           // either one gives both outputs
        bool ComputeMaxDeviationIndex = false;
        // Unless all six are free, it turns only about a Centre that is given; see MatrixFit::InitBestAlign.
        bool FreeTranslationX = true, FreeTranslationY = true, FreeTranslationZ = true;
        bool FreeRotationX = true, FreeRotationY = true, FreeRotationZ = true;
        std::optional<GPointDouble> Centre = {};
        std::optional<GVector3> Axis = {};     // the only direction in which the centre may move; nothing without one
        std::vector<Matrix3x4> Matrices = {};  // where each component starts; empty: where it is
        General::Thermometer* Thermometer = nullptr;
    };
    // One entry for each component. The deviations are of all pairs of the last pass. They are 0 for a component that
    // formed none: the first one, unless AllTogether, and then those that overlap no other.
    struct Output {
        std::vector<Matrix3x4> Matrices;  // from its own coordinates into the common frame
        std::vector<double> RmsDeviation;
        std::vector<double> MeanDeviation;
        std::vector<double> MaxDeviation;  // these two are empty unless asked for
        // Of the point, in a cloud of fewer than 10,000 that takes part whole; else only a place in the walk over it.
        std::vector<double> MaxDeviationIndex;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoComponents = 1,
        // A single component, or one twice; a wrong number of matrices; a misplaced offset; a length that isn't finite.
        InvalidInput = 2,
        PairingFailed = 3,    // no point of a component found a partner; with AllTogether, of any
        ExceptionRaised = 4,  // or a stop was requested
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Registration
