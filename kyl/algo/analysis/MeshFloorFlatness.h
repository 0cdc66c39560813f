// How flat a meshed floor is, within the length of a ruler: CloudFloorFlatness for the vertices of a mesh.
//
// The planes are fitted to vertices alone, so the triangles should be well shorter than the ruler.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis {

struct MeshFloorFlatness {
    struct Input {
        double RulerLength = 0.0;  // in mesh units; above 0
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        // Its vertices get the heights as values, compressed beside their colours if they have some; those that no
        // plane measures get ColorValue::NoValue, or no step. The gradient range holds all heights measured. A failure
        // changes nothing.
        Data::Surface::Mesh& Mesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoSearchTree = 2,        // see Mesh::CreateSpaceTree
        InvalidRulerLength = 3,  // also one so short beside the mesh that 32 bits can't number the cylinders
        NothingMeasured = 4,     // no cylinder holds three vertices that span a plane
        UnexpectedError = 5,     // also when the user stops it
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Analysis
