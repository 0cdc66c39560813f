// A breadth-first walk over the faces gives neighbours numbers that are near each other, and so places in memory.
#include <stdexcept>

#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"
#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

VectorXu BreadthFirstOrder(const MatrixXu& faces, const VectorXu& opposites, const ProgressSink& progress) {
    constexpr std::size_t FacesPerReport = 10000;  // so that reports cost nothing
    VectorXu order;                                // its end is the queue
    Flags isReached(faces.cols());
    // The exchange gives the old mark, so a face enters the order once only, however many
    // neighbours lead to it.
    const auto reach = [&](std::uint32_t f) {
        if (!std::exchange(isReached[f], 1)) order.push_back(f);
    };
    // Each face is tried as a seed, so that pieces without a common edge are reached too. The
    // position in the queue carries on from one seed to the next.
    for (std::uint32_t seed = 0, next = 0; seed < faces.cols(); ++seed) {
        for (reach(seed); next < order.size(); ++next) {
            for (std::uint32_t k = 0; k < faces.rows(); ++k)
                if (const std::uint32_t e = opposites[faces.rows() * order[next] + k]; e != INVALID)
                    reach(e / faces.rows());
            const std::size_t left = faces.cols() - order.size();
            // With 30000 faces of which 10000 are not reached yet, it reports about 0.67.
            if (progress && left % FacesPerReport == 0)
                progress("Reordering mesh indices", 1.0f - float(left) / float(faces.cols()));
        }
    }
    return order;
}

// An entry that the order doesn't name is dropped.
void Rearrange(std::span<MatrixXf* const> attributes, const VectorXu& order) {
    for (MatrixXf* const values : attributes) {
        MatrixXf arranged;
        arranged.reserve(order.size());
        for (const std::uint32_t old : order) arranged.push_back((*values)[old]);
        *values = std::move(arranged);
    }
}

}  // namespace

// The first of the vertex attributes must be the positions. The sizes are checked before anything
// is changed, so the exception leaves the mesh as it was.
void reorder_mesh(MatrixXu& faces, std::span<MatrixXf* const> vertexAttributes,
                  std::span<MatrixXf* const> faceAttributes, const ProgressSink& progress) {
    const auto haveSize = [](std::span<MatrixXf* const> attributes, std::size_t size) {
        return std::ranges::all_of(attributes, [size](const MatrixXf* values) { return values->size() == size; });
    };
    if (vertexAttributes.empty() || !haveSize(vertexAttributes, vertexAttributes[0]->size()) ||
        !haveSize(faceAttributes, faces.cols())) {
        throw std::runtime_error("reorder_mesh: inconsistent input!");
    }
    const MatrixXf& positions = *vertexAttributes[0];
    const VectorXu faceOrder =
        BreadthFirstOrder(faces, build_directed_edges(faces, positions, {}, true).edgeToOpposite, progress);

    // Vertices are numbered as the faces in their new order first use them: if these are 7 3 9 and
    // 9 3 4, they become 0 1 2 and 2 1 3. A vertex that no face uses gets no number, and its
    // attributes vanish.
    VectorXu corners, vertexOrder, newNumbers(positions.size(), INVALID);
    corners.reserve(faces.size());
    for (const std::uint32_t f : faceOrder) {
        for (const std::uint32_t v : faces.col(f)) {
            if (newNumbers[v] == INVALID) {
                newNumbers[v] = std::uint32_t(vertexOrder.size());
                vertexOrder.push_back(v);
            }
            corners.push_back(newNumbers[v]);
        }
    }
    faces = MatrixXu(faces.rows(), std::move(corners));
    Rearrange(vertexAttributes, vertexOrder);
    Rearrange(faceAttributes, faceOrder);
}

}  // namespace kyl::Algo::FieldRemesher
