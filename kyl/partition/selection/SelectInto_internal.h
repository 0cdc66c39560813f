// The walk of Select.h and Select2D.h as the library itself calls it: what a caller wants from it stands by name.
//
//     Select(root, procedure);  // which keeps what it finds
//     Select(root, nearest, {.Best = &best});
//
// The cell to start from may also stand in braces.
#pragma once

#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelectInto {
    SelectedList* Selected = nullptr;
    SelectedList* Rejected = nullptr;
    SelectedComp* Best = nullptr;
    General::Thermometer* Progress = nullptr;
};

template <class Start = Octree3D::VoxOcExplo3D, class Procedure>
int Select(const Start& start, Procedure& procedure, const SelectInto& into = {}) {
    return Select(start, procedure, into.Selected, into.Rejected, into.Best, into.Progress);
}

}  // namespace kyl::Partition::Selection
