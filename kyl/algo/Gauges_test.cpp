// What a user sees of long operations: a bar that moves evenly, and a Cancel button that is answered.
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numbers>
#include <random>

#include "kyl/algo/boolean/MeshBoolean.h"
#include "kyl/algo/deformation/KylJoinContour.h"
#include "kyl/algo/deformation/MeshOffset.h"
#include "kyl/algo/deformation/MultilineContourOffset.h"
#include "kyl/algo/deformation/reduction/ReduceDeviation.h"
#include "kyl/algo/deformation/remesh/Remesh.h"
#include "kyl/algo/deformation/SubdivideMesh.h"
#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/algo/segmentation/cloud/CloudExplode.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/surface/import/MeshLineParser.h"
#include "kyl/io/surface/stl/STL.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/GaugeJudge.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Algo {
namespace {

using namespace Testing;

// Stays within 0.05 above and below zero. The scattered cloud and the regular mesh both take their
// heights from here, so they describe the same terrain.
double Height(double x, double y) { return 0.05 * std::sin(12.0 * x) * std::cos(9.0 * y); }

// A fixed seed gives the same points in each run, so the work behind a bar doesn't change from one
// run to the next. Each x is drawn before its y, in an order the language guarantees.
PointCloud Terrain(int count) {
    Random random(1);
    std::uniform_real_distribution<double> next(0.0, 1.0);
    PointCloud cloud;
    for (int i = 0; i < count; ++i) {
        const double x = next(random), y = next(random);
        cloud.AddPoint({x, y, Height(x, y)});
    }
    return cloud;
}

// Prepares all inputs first, so that making them takes no part in what is judged, then puts each
// operation through the same two checks. An operation is a function that takes a gauge and hands
// it on to the algorithm; what the algorithm returns is ignored.
TEST(Gauges, MoveEvenlyAndHeedStops) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "its checks take other shares of the time";
#endif
    const TempFolder folder;
    const std::string file = folder / "terrain.stl";
    const PointCloud cloud = Terrain(20'000), parts = Terrain(300'000);
    const Mesh mesh(Shapes::Patch(250, 250, [](double u, double v) { return GPointDouble(u, v, Height(u, v)); }));
    // The same mesh is saved in three formats for the reading cases below. Without these files
    // those cases would judge nothing, so a failure to write ends the test.
    ASSERT_EQ(mesh.Convert().SaveStlBin(file, nullptr), 0);
    ASSERT_EQ(mesh.Convert().SaveBinaryPly(folder / "terrain.ply", nullptr), 0);
    ASSERT_EQ(mesh.Convert().SaveObj(folder / "terrain.obj", nullptr, true, "terrain", nullptr, false), 0);
    // Reads by the format it is given. The mesh and the number of triangles left out are dropped,
    // as only the movement of the gauge matters.
    const auto read = [&](const char* name, IO::MeshImport::MeshImportFormat format, Thermometer* gauge) {
        int leftOut = 0;
        GPolyhedron::ReadExplodedPoly(folder / name, "", leftOut, gauge, unsigned(format), 0.0, true);
    };
    // Two equal circles, one straight above the other at a height of 1: joining them gives a tube.
    const std::array rims{Polylines::Circle(1.0, 600), Polylines::Circle(1.0, 600, {0.0, 0.0, 1.0})};
    // Two spheres in a single mesh, the second shifted by about 0.73, for the removal of
    // self-intersections. The union takes the same two shapes as separate meshes.
    const Mesh balls(Shapes::Together(Shapes::Sphere(6), Shapes::Moved(Shapes::Sphere(6), {0.7, 0.2, 0.1})));
    const Mesh ball(Shapes::Sphere(6)), beside(Shapes::Moved(Shapes::Sphere(6), {0.7, 0.2, 0.1}));
    // A closed outline with 40 teeth, whose radius swings between 0.9 and 1.1. With 10,000
    // corners, each tooth has about 250.
    const Multiline gear = Polylines::Curve(10'000, [](double t) {
        const double angle = 2.0 * std::numbers::pi * t, radius = 1.0 + 0.1 * std::sin(40.0 * angle);
        return GPointDouble(radius * std::cos(angle), radius * std::sin(angle), 0.0);
    });

    struct Case {
        const char* name;
        GaugeJudge::Operation operation;
        // How far the bar may be off, as handed to ExpectEven. Cases that name no number of their
        // own get this one; those that do are stricter, but for the file that is reduced while it
        // is read.
        double mostOff = 0.25;
    };
    // The functions refer to the inputs above instead of copying them, so the table is of use only
    // while those exist.
    const Case cases[] = {
        {"Mesh3D",
         [&](Thermometer* gauge) { Reconstruction::Mesh3D::Compute({.CloudOfPoints = cloud, .ProgressBar = gauge}); },
         0.15},
        {"Mesh3D within a deviation",
         [&](Thermometer* gauge) {
             // The terrain spans 0.1 from its lowest to its highest possible point, so the
             // deviation allowed is a two-hundredth of that.
             Reconstruction::Mesh3D::Compute(
                 {.CloudOfPoints = parts, .DeviationError = 5e-4, .MiniAverageDist = -0.03, .ProgressBar = gauge});
         },
         0.15},
        {"CloudExplode",
         [&](Thermometer* gauge) { Segmentation::CloudExplode::Compute({.Cloud = &parts, .ProgressBar = gauge}); }},
        {"STL",
         [&](Thermometer* gauge) {
             IO::Surface::Experimental::STL::Load({.FilePath = IO::FilePath(file), .ProgressBar = gauge});
         }},
        {"PLY", [&](Thermometer* gauge) { read("terrain.ply", IO::MeshImport::MeshImportFormat::Ply, gauge); }},
        {"OBJ", [&](Thermometer* gauge) { read("terrain.obj", IO::MeshImport::MeshImportFormat::Obj, gauge); }},
        {"STL, reduced while it is read",
         [&](Thermometer* gauge) {
             int leftOut = 0;
             GPolyhedron::ReadExplodedPolyAndReduce(file, "", leftOut, gauge,
                                                    unsigned(IO::MeshImport::MeshImportFormat::Stl), 0.0, 1e-3, 0,
                                                    nullptr, nullptr);
         },
         0.5},
        {"KylJoinContour",
         [&](Thermometer* gauge) {
             using Deformation::KylJoinContour;
             KylJoinContour(rims, {}, KylJoinContour::Tangency::FirstAlongNormal, 1.0, 2, 0,
                            KylJoinContour::Pairing::OwnPoints, KylJoinContour::SmoothControlCurves, 0)
                 .GetJunction(gauge);
         }},
        {"RepairNonManifoldMesh",
         [&](Thermometer* gauge) {
             // The repair works in place. A fresh clone in each call means that no run starts from
             // a mesh that an earlier one has already repaired, which would leave it less to do.
             // The cloning counts as part of the operation.
             Mesh copy = mesh.Clone();
             MeshRepair::RepairNonManifoldMesh::InOut inOut{&copy};
             MeshRepair::RepairNonManifoldMesh::Compute({.TheThermometer = gauge}, inOut);
         }},
        {"SubdivideMesh",
         [&](Thermometer* gauge) {
             // Cloned in each call, as a mesh that is already subdivided would have no long edges
             // left to split.
             Mesh copy = mesh.Clone();
             Deformation::SubdivideMesh::InOut inOut{&copy};
             Deformation::SubdivideMesh::Compute({.SizeMax = 0.003, .SplitFree = true, .Thermo = gauge}, inOut);
         }},
        {"ReduceDeviation",
         [&](Thermometer* gauge) {
             Mesh copy = mesh.Clone();
             // InOut takes the clone itself, so the reduction changes the copy and leaves the
             // shared mesh whole for the cases after it.
             Deformation::ReduceDeviation::InOut inOut{copy};
             Deformation::ReduceDeviation::Compute({.Deviation = 1e-4, .ProgressBar = gauge}, inOut);
         },
         0.12},
        {"Remesh",
         [&](Thermometer* gauge) {
             Mesh copy = mesh.Clone();
             Deformation::Remesh::InOut inOut{copy};
             Deformation::Remesh::Compute({.IsProjectionNeeded = true, .TargetEdgeLength = 0.008, .ProgressBar = gauge},
                                          inOut);
         }},
        {"MeshSmoothing in place",
         [&](Thermometer* gauge) {
             Polish::MeshSmoothing::Compute({.Intensity = 15, .Thermo = gauge}, {mesh.Clone()});
         }},
        {"MeshSmoothing",
         [&](Thermometer* gauge) {
             Polish::MeshSmoothing::Compute({.Intensity = 5, .NeighborLevel = 2, .Thermo = gauge}, {mesh.Clone()});
         }},
        {"RemoveSelfIntersection", [&](Thermometer* gauge) { balls.Convert().RemoveSelfIntersection(gauge); }},
        {"MultilineContourOffset",
         [&](Thermometer* gauge) {
             // The side point, 9 from the centre, is well outside the gear, which reaches 1.1 at
             // most.
             Deformation::MultilineContourOffset::Compute(
                 {.Contour = gear, .SidePt = GPointDouble(9, 0, 0), .DistOffset = 0.01, .ProgressBar = gauge});
         }},
        {"MeshUnion",
         [&](Thermometer* gauge) {
             Boolean::MeshUnion::Compute({ball, beside, gauge});
         }},
        {"MeshOffset",
         [&](Thermometer* gauge) {
             Deformation::MeshOffset::Compute({.MeshToBeOffset = mesh, .Offset = 0.01, .ProgressBar = gauge});
         }},
    };
    for (const auto& [name, operation, mostOff] : cases) {
        // Names the case in each failure, since the checks themselves are made inside the judge
        // and are the same for all.
        SCOPED_TRACE(name);
        GaugeJudge judge(operation);
        // The limit applies to the evenness alone; the answer to a stop is checked without one.
        judge.ExpectEven(mostOff);
        judge.ExpectHeedsStops();
    }
}

}  // namespace
}  // namespace kyl::Algo
