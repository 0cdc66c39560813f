/*
 * Writes the indented log of a healing and puts its steps, states and durations into words.
 * StepContext holds the stream and the current indent, and does nothing while it is silent. The
 * labels are derived from one table of names, which also sets the width of their column.
 */
#include "kyl/algo/meshhealing/HealingStep.h"

#include <algorithm>
#include <ostream>

#include <fmt/format.h>

namespace kyl::Algo::MeshHealing::Details {
namespace {

// Indexed by the value of HealingStep, so the order has to match the enum.
constexpr std::string_view StepNames[] = {
    "MergeVerticesAndTriangle",
    "MeshAnalysis",
    "MergeSimilarChunks",
    "MergeCommonBorders",
    "SuppressDegeneratedTriangles",
    "SplitTriangleByIntersections",
    "SmartMergeChunks",
    "FillHoles",
    "Remesh",
    "ReorientNormals",
};
constexpr std::string_view OneIndent = "  ";

bool IsCapital(char c) { return c >= 'A' && c <= 'Z'; }

}  // namespace

void StepContext::WriteIndented(std::string_view text) const {
    if (LogStream && !Silent) LogStream->get() << Indent << text;
}

void StepContext::WriteIndentedLine(std::string_view text) const {
    if (LogStream && !Silent) LogStream->get() << Indent << text << std::endl;
}

void StepContext::IncreaseIndent() {
    if (!Silent) Indent += OneIndent;
}

void StepContext::DecreaseIndent() {
    // Undoes one IncreaseIndent, provided that Silent has not changed in between. An empty indent
    // stays empty.
    if (!Silent) Indent.erase(0, OneIndent.size());
}

std::string GetStepLabel(HealingStep step) {
    std::string label;
    if (std::size_t(step) >= std::size(StepNames)) return label;
    for (const char c : StepNames[std::size_t(step)]) {
        if (IsCapital(c) && !label.empty()) label += ' ';
        label += IsCapital(c) ? char(c - 'A' + 'a') : c;
    }
    return label;
}

std::string GetStatusLabel(StepStatus status) {
    return status == StepStatus::Ok ? " OK " : status == StepStatus::Skip ? "SKIP" : "FAIL";
}

std::string FormatDuration(std::int64_t nanoseconds) {
    // Cuts off what is below a microsecond: 1234567 ns gives 1.234 ms, and 999 ns counts as 0.
    const std::int64_t wholeMicroseconds = nanoseconds / 1000;
    const auto value = double(wholeMicroseconds);
    if (value < 1e3) return fmt::format("{} µs", value);
    return value < 1e6 ? fmt::format("{} ms", value / 1e3) : fmt::format("{} s", value / 1e6);
}

std::size_t GetLabelWidth() {
    constexpr std::size_t Margin = 7;  // for the dots and a gap
    std::size_t longest = 0;
    for (const std::string_view name : StepNames)
        longest = std::max(longest, name.size() + std::size_t(std::ranges::count_if(name, IsCapital)));
    // SplitTriangleByIntersections is the longest, with 28 letters and 4 capitals, which makes 32
    // + 7 = 39.
    return longest + Margin;
}

}  // namespace kyl::Algo::MeshHealing::Details
