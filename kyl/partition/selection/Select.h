// Selections: which elements of a search tree lie in a shape, and which one is the nearest, the lowest, the first hit.
//
// A selection procedure knows the shape. It answers two questions: what about this cell, what about this element. The
// walk, which is the same for all procedures, opens only the cells whose elements the first answer leaves undecided:
//
//     SelPrcTriPnt3 nearest(p, 0.01, 0.0, nullptr, 0.0);
//     SelectedComp best;
//     Select(ConstructVoxOcExplo3D(mesh), nearest, nullptr, nullptr, &best, nullptr);
//     if (best.m_Comp) Use(*static_cast<Triangle*>(best.m_Comp));
//
// A procedure is a class derived from SelectProc3D with these members:
//
//     SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
//     SelProc_CompSelectedOutput CompSelected(void* comp, const GCloudSubset* subset, SelectedComp* current);
//
// The first may write the cell's score, and then the cell with the smallest score comes next; otherwise the walk goes
// depth first. The second may write the element, its score and its subset into the current record, which is what "best"
// gets in the end; a procedure that looks for one element writes only what beats the record's score. For points of
// clouds, CompSelected(const PointInfo& point, SelectedComp* current) may stand in its place; or a procedure takes
// whole leaves by "int SelectPointsInVoxel(VoxOcExplo3D* leaf)", which ends the walk with 1 or 2. Where a leaf holds
// hundreds of triangles, a procedure may know better than to ask for each: see SelPrcTriPnt2. "static constexpr int
// ElementTable = 0" makes the walk take the first table of leaves with two tables, as in trees of segments, instead of
// the second, which holds triangles.
//
// The source of a procedure includes SelectWalk.h and instantiates Select for it; so do callers with procedures of
// their own. Procedures for the points of clouds also serve GCloud::ApplySelectionProcedure: see
// ApplySelectionProcedure.h.
#pragma once

#include <limits>

#include "kyl/Fwd.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/platform/Span.h"

namespace kyl::Collection {
template <class T>
class TableClusterOf;
}
namespace kyl::Data::Cloud {
class GCloudSubset;
}

namespace kyl::Partition::Selection {

using Octree3D::VoxOcExplo3D;

// About a cell.
enum SelProc_VoxSelectedOutput : int {
    SelProc_VoxExplore = 0,  // look closer
    SelProc_VoxStopIn = 1,   // end the walk
    SelProc_VoxStopOut = 2,
    SelProc_VoxAllIn = 3,  // all elements below are selected
    SelProc_VoxAllOut = 4,
};

// About an element.
enum SelProc_CompSelectedOutput : int {
    SelProc_CompIgnore = 0,   // neither selected nor rejected
    SelProc_CompStopIn = 1,   // selected, and ends the walk
    SelProc_CompStopOut = 2,  // ends the walk, and empties the current record
    SelProc_CompIn = 3,
    SelProc_CompOut = 4,
};

struct SelectedComp {
    void* m_Comp = nullptr;  // the point, triangle or segment, as the tree lists it
    double m_Score = std::numeric_limits<double>::max();
    const Data::Cloud::GCloudSubset* m_Subset = nullptr;  // of a point
};
using SelectedList = Collection::TableClusterOf<SelectedComp>;

struct LightSelectedComp {  // a point
    void* m_Comp = nullptr;
    const Data::Cloud::GCloudSubset* m_Subset = nullptr;
};

struct SelectProc {
    virtual ~SelectProc() = default;
};
struct SelectProc3D : SelectProc {};

// How a walk ended.
struct SelectResult {
    enum : int {
        Undecided = 0,  // nothing was selected or rejected; or both, without "best"
        Found = 1,      // a test ended the walk; or some was selected, and some rejected or there is no list "selected"
        NotFound = 2,   // a test ended the walk without success; or all was rejected, without a list "selected"
        // All start cells were decided at once: the lists stay as they are, and "best" too.
        RootIn = 3,  // at least one as selected
        RootOut = 4,
        // With a list "selected":
        AllIn = 5,   // all that was tested is selected
        AllOut = 6,  // all that was tested is rejected
        EmptyTree = 7,
    };
    static constexpr bool HasFound(int result) { return result == Found || result == RootIn || result == AllIn; }
};

// Walks from some cells downwards, and appends the elements to the lists, in which one may stand several times when it
// lies in several leaves. Lists, "best" and thermometer may be null. With "best", the walk ends when no cell can beat
// what was found. Returns a SelectResult.
template <class Procedure>
int Select(Collection::Span<VoxOcExplo3D> starts, Procedure& procedure, SelectedList* selected, SelectedList* rejected,
           SelectedComp* best, General::Thermometer* thermometer);

template <class Procedure>
int Select(const VoxOcExplo3D& start, Procedure& procedure, SelectedList* selected, SelectedList* rejected,
           SelectedComp* best, General::Thermometer* thermometer) {
    VoxOcExplo3D cell = start;
    return Select(Collection::Span<VoxOcExplo3D>(&cell, 1), procedure, selected, rejected, best, thermometer);
}

}  // namespace kyl::Partition::Selection
