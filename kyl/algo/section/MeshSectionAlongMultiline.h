// Cuts a mesh by planes that stand across a polyline, at given arc lengths. Each plane costs a pass over the whole
// mesh, unless that has its search octree.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Section {

struct MeshSectionAlongMultiline {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Data::Line::Multiline& Multiline;
        const std::vector<double>& Distances;  // rising, from 0 to the polyline's length
        std::optional<double> Limit = {};      // only points nearer than this to the plane's origin are kept
        std::uint32_t MinClosedLine = 0;       // polylines with fewer points are dropped, open ones too
        std::uint32_t MinOpenedLine = 0;       // not read
        bool InterpolateOnSegment = false;     // planes turn gradually along a segment; else they are square to it
        bool ComputeExtraInformations = false;
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        std::vector<std::vector<Multiline>> Sections;  // for each distance; may be empty
        // The extra informations:
        std::vector<GPointDouble> PlaneOrigins;
        std::vector<Multiline> CurvePieces;   // the polyline, cut at all planes but the first
        std::vector<Multiline> PlaneNormals;  // segments of length 1 from the origins
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidMultiline = 2,  // it has no segment
        InvalidDistances = 3,  // none; or one lies beyond the end, by at most the absolute accuracy
        InvalidLimit = 4,      // 0 or less
        SectionFailed = 5,     // the distances are out of order, or off the polyline
        UnexpectedError = 6,   // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Section
