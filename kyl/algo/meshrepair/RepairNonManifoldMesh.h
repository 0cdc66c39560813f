// Takes the faulty triangles out of a mesh, and fills the holes that they leave.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshRepair {

struct RepairNonManifoldMesh {
    struct Input {
        bool RepairOnlyTopologicalError = false;         // leaves triangles alone that only cross each other
        General::Thermometer* TheThermometer = nullptr;  // may be null
    };
    struct InOut {
        Data::Surface::Mesh* Mesh = nullptr;
    };
    struct Output {
        std::vector<Data::Line::Multiline> UnfilledContours;
        std::uint32_t ChangedVertexCount = 0;  // removed with the triangles, and added by the filling
    };
    enum class ExitCode {
        Success = 0,
        NothingToRepair = 1,
        NotAllFilled = 2,     // the faulty triangles are gone
        UnexpectedError = 3,  // also after a stop, which may leave holes once triangles are gone
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::MeshRepair
