// Erosion, dilatation, opening and closing of labels on the triangles of a mesh: takes specks away, and fills gaps.
//
// Each triangle keeps a list of labels in its MeshMorphoOpResultExtraData. The first call makes the lists, with one
// label each, from another extra data. Later calls go on from the lists, as long as every triangle has one.
//
// The neighbourhood of a triangle is all that lies within so many steps across edges, itself included. It ends at free
// edges: the border of the mesh erodes nothing.
#pragma once

#include <cstdint>
#include <functional>

#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Segmentation {

class MeshExtraDataMorphologicalOperation {
public:
    enum class Operation : std::uint32_t {
        Erosion = 0,     // a triangle keeps the labels that its whole neighbourhood has
        Dilatation = 1,  // it gets all labels of its neighbourhood, each once, ascending
        Opening = 2,     // erosion, then dilatation
        Closing = 3,     // dilatation, then erosion
    };
    struct Input {
        int ExtraDataID = -1;  // the type id of the first labels' source; required in later calls too
        std::function<unsigned(const Data::ExtraData::MeshExtraDataBase&)> ExtraDataToLabel;  // on this thread
        std::uint32_t NumberOfRings = 1;                                                      // steps across edges
        MeshExtraDataMorphologicalOperation::Operation Operation = {};
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    // A call that is refused, or whose function throws, leaves the mesh as it was.
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoLabelFunction = 2,
        ResultDataNotAdded = 3,
        InvalidExtraDataID = 4,
        MissingExtraData = 5,  // on some triangle
        UnknownOperation = 6,
        Failure = 7,
    };

    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Segmentation
