// Better triangles between the same vertices, by flips of edges: towards small angles between neighbours, and corners
// of 60 degrees.
//
//     using Algo = ReorganizeAlgo<MeshRangeImpl<Triangle, 0>>;
//     Algo::InOut all{mesh.GetTriangles()};
//     const auto [output, exitCode] = Algo::Compute({.MaxIteration = 5}, all);
//
// No vertex moves, and no triangle is made or deleted. Marked edges stay, and so do those towards triangles that take
// no part. The search octree of the mesh follows. The Scratch pointers of the triangles given are used, and end as
// null.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/MeshRange.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"
#include "kyl/platform/Span.h"

namespace kyl::Collection {
template <class T>
class TableClusterOf;
}
namespace kyl::Data::Surface::Details {
class CrossingSearch;
}
namespace kyl::General {
class ThermProgress;
}  // namespace kyl::General

namespace kyl::Algo::Polish {

struct iS3_ReorgInfoTri;

// The records of ReorganizeAlgo, which are the same for all ranges.
struct ReorganizeRecords {
    struct Input {
        std::uint32_t MaxIteration = 10;  // passes over the triangles; they end sooner when nothing changes any more
        std::uint32_t NeighborLevel =
            2;  // so many flips in a row may make things worse, if the next ones make up for it
        Unit::Radian MinTriangleAngle{1.0471975511965978e-4};  // at the ends of a new edge
        Math::Algebra::GVector3 Direction = {};                // that new triangles face; null: any
        bool FillUpdatedTriangles = false;
        General::Thermometer* Thermo = nullptr;
    };

    struct Output {
        std::vector<Data::Primitive::Triangle*> UpdatedTriangles;  // if asked for: each once, by rising address
    };

    enum class ExitCode : std::uint32_t {
        Success = 0,
        NothingDone = 1,      // no triangle, or none of a mesh
        DirectionNotMet = 2,  // some triangle still faces away from it; the flips stay, and the output is filled
        Interrupted = 3,      // by an exception or a requested stop; the flips so far stay
    };
};

// Range: MeshRangeImpl<Triangle, 0>, Span<Triangle*> or Span<Triangle* const>.
template <class Range>
class ReorganizeAlgo : public ReorganizeRecords {
public:
    struct InOut {
        Range Triangles;  // of one mesh. Only the selected ones take part
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, const InOut& ioParam);
};

struct ReorganizeResult {
    enum : short {
        Done = 0,
        DirectionNotMet = 1,
        NothingDone = 2,  // or interrupted
    };
};
// The same in an older form, for lists and for the table of a mesh. The angle is the sine of the smallest one, and the
// pointers may be null. "updated" keeps what it held, and has each triangle once.
short Reorganize(Collection::Span<Data::Primitive::Triangle* const> triangles, unsigned maximumPasses,
                 unsigned neighbourLevel, double minimumAngle, std::vector<Data::Primitive::Triangle*>* updated,
                 General::Thermometer* progress, const Math::Algebra::GVector3* direction);

// For few triangles: passes over them in the order given, on one thread. Those that were changed are appended to
// "updated". The progress counts up to the square root of triangles times passes. With a table of records, element i
// becomes that of triangle i and stays attached to it. An exception ends the work, and is reported. With a search in
// which all triangles of the mesh are, no flip makes some that cross others or lie on them; the search follows.
void Reorganise2(const Data::Surface::GPolyhedron& mesh, Collection::Span<Data::Primitive::Triangle* const> triangles,
                 unsigned maximumPasses, unsigned neighbourLevel, double minimumAngle,
                 std::vector<Data::Primitive::Triangle*>* updated = nullptr, bool onlySelected = false,
                 General::ThermProgress* progress = nullptr, const Math::Algebra::GVector3* direction = nullptr,
                 Collection::TableClusterOf<iS3_ReorgInfoTri>* records = nullptr,
                 Data::Surface::Details::CrossingSearch* crossings = nullptr);

}  // namespace kyl::Algo::Polish
