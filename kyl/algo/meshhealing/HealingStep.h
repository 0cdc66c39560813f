// The steps of which a healing is put together, and the words of its log. Below, t is the tolerance of the healing.
#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>

namespace kyl::Algo::MeshHealing::Details {

enum class HealingStep : std::uint8_t {
    MergeVerticesAndTriangle = 0,      // welds within t, and removes triangles that are there twice
    MeshAnalysis = 1,                  // labels chunks and parts anew, see MeshTriangleAnalysis
    MergeSimilarChunks = 2,            // see SuppressDoubleChunk
    MergeCommonBorders = 3,            // welds within 10 t, and closes T-junctions within 100 t, see MergeMeshes
    SuppressDegeneratedTriangles = 4,  // within t, see the algorithm of that name
    SplitTriangleByIntersections = 5,  // makes edges of the lines where the mesh crosses itself, see TrianglesSplit
    SmartMergeChunks = 6,              // drops sheets at non-manifold edges, see the algorithm; needs labels
    FillHoles = 7,                     // all that FillHoleVolumic can close, the outline of a sheet too
    Remesh = 8,                        // flips edges, see RemeshWithoutCloud
    ReorientNormals = 9,               // see MeshAlignNormals
};

enum class StepStatus : std::uint8_t { Ok = 0, Skip = 1, Fail = 2 };  // Skip: there was nothing to do

struct StepResult {
    StepStatus Status = StepStatus::Fail;
    std::string Message;  // empty, or a short reason
};

using OptionalLog = std::optional<std::reference_wrapper<std::ostream>>;

// What the steps of one healing share. While it is silent, nothing in it changes and threads may share it.
struct StepContext {
    OptionalLog LogStream = {};
    double Tolerance = 0.0;
    std::string Indent = {};  // stands before each text
    bool Silent = false;

    void WriteIndented(std::string_view text) const;
    void WriteIndentedLine(std::string_view text) const;  // ends the line, and flushes
    void IncreaseIndent();                                // by two blanks
    void DecreaseIndent();
};

std::string GetStepLabel(HealingStep step);            // "merge similar chunks"; empty for a value that is no step
std::string GetStatusLabel(StepStatus status);         // four characters
std::string FormatDuration(std::int64_t nanoseconds);  // "1.234 ms", in whole microseconds
std::size_t GetLabelWidth();                           // to which the log pads a step's label

}  // namespace kyl::Algo::MeshHealing::Details
