// The entry to ExtractNetworkFromMultilines for those who hold their polylines in tables.
#include <memory>

#include "kyl/algo/extraction/network/ExtractNetworkFromMultilines.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/ToMultilines.h"

namespace kyl::Data::Line {

// Runs the extraction on the converted lines and copies the resulting network into the caller's
// tables. A null cycles, selected or nodes switches off the matching part of the computation as
// well as its output. The contours are filled first, because nodes and cycles refer to them by
// index; selected comes last, as it picks from the finished cycles.
short GMultiLine::ContoursFromLines_Private(const MultiLineList& lines, MultiLineTable& contours, CycleTable* cycles,
                                            Collection::TableSimpleOf<MultiLineList>* selected, GPolyhedron* mesh,
                                            double accuracy, Thermometer* progress, int merge,
                                            std::vector<Node>* nodes) {
    using Algo::Extraction::ExtractNetworkFromMultilines;
    constexpr short Done = 0, Failed = 5;

    // Stays empty without a mesh; else it only wraps the caller's mesh, which remains the
    // caller's.
    std::optional<Mesh> surface;
    if (mesh) surface.emplace(mesh, Conversion::DontTakeOwnership());
    auto [network, code] = ExtractNetworkFromMultilines::Compute({.Multilines = Conversion::ToMultilines(lines),
                                                                  .Mesh = surface,
                                                                  .AccuracyIntersection = accuracy,
                                                                  .MergeOption = merge != 0,
                                                                  .ComputeLoops = cycles != nullptr,
                                                                  .ComputeSegmentNormals = selected != nullptr,
                                                                  .ComputeNodes = nodes != nullptr,
                                                                  .ProgressBar = progress});

    contours.Clear();
    contours.Reserve(std::uint32_t(network.Multilines.size()));
    // Each edge must keep its position: the indices in Nodes and Loops count on edge 2 of the
    // network being contours[2].
    for (Multiline& edge : network.Multilines) contours.Add(new GMultiLine(std::move(edge.Convert())));

    if (nodes) {
        nodes->clear();
        for (const auto& [place, edges] : network.Nodes) {
            Node& node = nodes->emplace_back(place, std::vector<GMultiLine*>());
            // The same object as in contours, not a copy.
            for (const std::size_t edge : edges) node.second.push_back(contours[edge]);
        }
    }
    if (cycles) {
        cycles->DeleteAll();
        cycles->Reserve(std::uint32_t(network.Loops.size()));
        for (const std::vector<std::size_t>& loop : network.Loops) {
            auto cycle = std::make_unique<MultiLineList>();
            for (const std::size_t edge : loop) cycle->Add(contours[edge]);
            cycles->Add(cycle.release());
        }
    }
    if (selected) {
        selected->Clear();
        // Entries are shared with cycles, whose order is that of network.Loops: a 1 here selects
        // (*cycles)[1].
        for (const std::size_t loop : network.NegativeTurnLoops) selected->Add((*cycles)[loop]);  // none without cycles
    }
    // By now the tables have been replaced, even when the result is Failed.
    return code == ExtractNetworkFromMultilines::ExitCode::Success ? Done : Failed;
}

}  // namespace kyl::Data::Line
