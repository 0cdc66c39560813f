/*
 * Tests triangles in parallel over ranges of table indices, comparing the square of the longest
 * edge with the square of the given length. Each range gathers a list of its own, and the lists
 * are then joined from left to right, so no lock is needed and the order doesn't depend on the
 * threads. Compute traces the input and passes it to Run through RunAlgorithm.
 */
#include "kyl/algo/selection/SelectTrianglesByEdgeLength.h"

#include "kyl/data/surface/edit/TriangleToolbox.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Selection {

using ExitCode = SelectTrianglesByEdgeLength::ExitCode;
using Operator = SelectTrianglesByEdgeLength::ComparisonOperator;

namespace {

Result<SelectTrianglesByEdgeLength::Output, ExitCode> Run(const SelectTrianglesByEdgeLength::Input& iParam) {
    using List = std::vector<unsigned>;
    const Mesh& mesh = iParam.Mesh;
    DebugTool::Dump().Mesh("SelectTrianglesByEdgeLength_Mesh", mesh);
    // Put as a negation because a NaN fails the comparison too and is turned away here.
    if (!(iParam.EdgeLength >= 0.0)) return {{}, ExitCode::NegativeEdgeLength};

    // Squares on both sides spare a root for each triangle: a length of 3 gives 9, and a longest
    // edge of exactly 3 passes with either operator.
    const double squareLimit = iParam.EdgeLength * iParam.EdgeLength;
    const auto gather = [&](const auto& indices, List list) {
        for (const unsigned i : indices) {
            const double square = TriangleToolbox::LongestEdgeAndIndex(mesh.GetTriangle(i)).first;
            if ((iParam.Operator == Operator::GreaterOrEqual && square >= squareLimit) ||
                (iParam.Operator == Operator::LowerOrEqual && square <= squareLimit))
                list.push_back(i);
        }
        return list;
    };
    // Left must stay in front: {1, 4} and {6} give {1, 4, 6}, which keeps the output ascending.
    const auto join = [](List left, const List& right) {
        left.insert(left.end(), right.begin(), right.end());
        return left;
    };
    const auto all = Multithread::Indices<unsigned>(0, mesh.GetTriangleCount());
    return {{Multithread::TBBHelper::ParallelDeterministicReduce(all, List(), gather, join, iParam.ProgressBar)},
            ExitCode::Success};
}

}  // namespace

Result<SelectTrianglesByEdgeLength::Output, ExitCode> SelectTrianglesByEdgeLength::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.EdgeLength, iParam.Operator);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Selection
