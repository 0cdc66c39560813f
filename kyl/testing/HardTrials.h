// Runs a test's body on each case of HardInput.h, and checks what holds for every operation: no exception is swallowed
// on the way, a mesh is as sound afterwards as before, and a cloud or a polyline is still in order.
//
//     OnHardMeshes([](Mesh& mesh, const HardCase& c) {
//         const auto [output, code] = Offset::Compute({mesh, 0.1});
//         if (c.Succeeds(code == Offset::ExitCode::Success, {"empty"})) c.ExpectSound(output.Mesh);
//     });
#pragma once

#include <functional>
#include <initializer_list>
#include <source_location>
#include <string>
#include <string_view>
#include <vector>

#include "kyl/math/GVector3.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"

namespace kyl::Testing {

struct HardCase {
    using Names = std::initializer_list<std::string_view>;

    std::string name;
    GPointDouble origin;  // where it lies, and about how large it is, without its stray points
    double size = 1.0;
    std::size_t doubledEdges = 0;  // that the mesh came with

    bool Is(Names names) const;
    GPointDouble At(double x, double y, double z) const { return origin + GVector3(x, y, z) * size; }
    // Expects success in all cases but those named, and failure in these. Passes "succeeded" on.
    bool Succeeds(bool succeeded, Names unless = {},
                  std::source_location caller = std::source_location::current()) const;
    void ExpectSound(AnyMesh result, std::source_location caller = std::source_location::current()) const;
};

// Meshes and clouds come twice: without a search octree, and with one. One mesh has triangles turned over, as in files.
void OnHardMeshes(const std::function<void(Mesh& mesh, const HardCase& c)>& body);
void OnHardClouds(const std::function<void(PointCloud& cloud, const HardCase& c)>& body);
void OnHardLines(const std::function<void(Multiline& line, const HardCase& c)>& body);

bool IsFinite(const GPointDouble& p);
bool IsFinite(const GVector3& v);
bool IsFinite(const GMultiLine& line);
std::vector<GPointDouble> FinitePointsOf(const GCloud& cloud);
// Each point of the whole is in one of the parts.
void ExpectDivided(const GCloud& whole, const GCloud& a, const GCloud& b,
                   std::source_location caller = std::source_location::current());

}  // namespace kyl::Testing
