// An octree in which each leaf holds one element. A cell is halved until two elements part, and the root's is doubled
// until a new point lies inside.
//
// An equal position must lead to the same leaf for ever. So a cell has the same centre, to the last bit, however far
// the tree has grown around it: the centres of the former roots are remembered, as those computed down from a large
// root would be rounded. And the root's cell doesn't own its upper borders, as with the cells inside.
//
// Elements near to a point are mostly in its own leaf, as long as leaves are large beside the tolerance. Where the box
// of the tolerance around the point sticks out of the cell, the leaves at the corners and at the centres of its sides
// and edges are looked at: 26 probes at most instead of a walk through all leaves that it touches.
#include "kyl/partition/VoxBaseAccur.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>

#include "kyl/data/primitive/LineVertex.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/math/Tolerances.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

using Data::Primitive::LineVertex;

namespace {

const GPointDouble& PositionOf(const GPointDouble& p) { return p; }
const GPointDouble& PositionOf(const Data::Primitive::VertexBase& v) { return v.Position; }

// Computed as Cell::Parent computes the centre of a larger cell.
bool Owns(const Cell<3>& cell, const GPointDouble& p) {
    for (int a = 0; a < 3; ++a)
        if (!(p[a] >= cell.Centre[a] - 2 * cell.Quarter && p[a] < cell.Centre[a] + 2 * cell.Quarter)) return false;
    return true;
}

// Whether smaller cells can have two points, which differ, in different children.
bool CanPart(const Cell<3>& cell, const GPointDouble& p, const GPointDouble& q) {
    for (int a = 0; a < 3; ++a)
        if (p[a] != q[a] && cell.Centre[a] + cell.Quarter > cell.Centre[a]) return true;
    return false;
}

double ToleranceOrDefault(double tolerance) {
    return tolerance == 0.0 ? Math::Utility::s_AbsoluteAccuracy : std::max(0.0, tolerance);
}

}  // namespace

template <class T>
struct VoxBaseAccur<T>::Place {
    Cell<3> cell;
    std::size_t root;  // its position among the roots, or beyond them for all other cells
};

template <class T>
VoxBaseAccur<T>::~VoxBaseAccur() {
    if (m_DeletePoints) DelPoints();
    delete m_Root;
}

template <class T>
void VoxBaseAccur<T>::DelPoints() {
    for (T* const element : m_Unplaced) delete element;
    m_Unplaced.clear();
    if (!m_Root) return;
    m_Root->ForEachLeaf([](VoxOctree3D& leaf) {
        delete static_cast<T*>(leaf.element);
        leaf.PointerDel();
    });
}

template <class T>
void VoxBaseAccur<T>::Init(const T& p, double side, int copy) {
    // Beside large coordinates a small cell would be empty.
    const GPointDouble& at = PositionOf(p);
    const double farthest = std::max({std::abs(at.x), std::abs(at.y), std::abs(at.z)});
    side = std::max({side, 1e-15 * farthest, 1e-30});

    m_Roots.assign(1, Cell<3>{at, side / 4});
    std::unique_ptr<T> own(copy ? new T(p) : nullptr);
    m_Root = new VoxOctree3D(copy ? own.get() : const_cast<T*>(&p), VoxelType::OneElement);
    own.release();
}

// ---- Cells and descents

template <class T>
typename VoxBaseAccur<T>::Place VoxBaseAccur<T>::RootPlace() const {
    return {m_Roots.back(), m_Roots.size() - 1};
}

// Its upper borders included.
template <class T>
bool VoxBaseAccur<T>::IsInRoot(const GPointDouble& p) const {
    return Owns(m_Roots.back(), p) || m_Roots.back().Contains(p);
}

template <class T>
typename VoxBaseAccur<T>::Place VoxBaseAccur<T>::PlaceOf(const Cell<3>& cell) const {
    const auto root = std::find_if(m_Roots.begin(), m_Roots.end(), [&](const Cell<3>& r) {
        return r.Quarter == cell.Quarter && r.Centre.x == cell.Centre.x && r.Centre.y == cell.Centre.y &&
               r.Centre.z == cell.Centre.z;
    });
    return {cell, std::size_t(root - m_Roots.begin())};
}

template <class T>
typename VoxBaseAccur<T>::Place VoxBaseAccur<T>::ChildPlace(const Place& place, int child) const {
    if (place.root - 1 < m_Roots.size() - 1) {  // not for the first root, nor for other cells
        const Cell<3>& former = m_Roots[place.root - 1];
        if (place.cell.ChildAt(former.Centre) == child) return {former, place.root - 1};
    }
    return {place.cell.Child(child), m_Roots.size()};
}

template <class T>
VoxOctree3D* VoxBaseAccur<T>::Descend(VoxOctree3D* node, Place& place, const GPointDouble& p, int& child,
                                      std::vector<VoxOctree3D*>* path) const {
    for (;;) {
        if (path) path->push_back(node);
        child = place.cell.ChildAt(p);
        if (!node->IsInternal() || !node->children[child]) return node;
        place = ChildPlace(place, child);
        node = node->children[child];
    }
}

template <class T>
VoxOctree3D* VoxBaseAccur<T>::WhichVoxel(const T& p, int& octant, double& quarter, GPointDouble& centre,
                                         VoxOctree3D* start, std::vector<VoxOctree3D*>* path) const {
    if (path) path->clear();
    if (!m_Root) return nullptr;
    const GPointDouble& at = PositionOf(p);
    Place place = start ? PlaceOf({centre, quarter}) : RootPlace();
    VoxOctree3D* node = nullptr;
    if (Owns(place.cell, at) || place.cell.Contains(at)) {
        node = Descend(start ? start : m_Root, place, at, octant, path);
    } else {
        octant = place.cell.SlotTowards(at);
    }
    quarter = place.cell.Quarter;
    centre = place.cell.Centre;
    return node;
}

// ---- Searching

// First the leaves below the node in whose cell p lies, then all others. "matches" judges the elements found.
template <class T>
template <class Match>
T* VoxBaseAccur<T>::FindAround(const GPointDouble& p, double tolerance, VoxOctree3D* node, const Place& place,
                               const Match& matches) const {
    // On each axis, for the probes below and above p: whether they leave the cell, and whether they change its half.
    constexpr int Offsets[] = {0, -1, 1};
    const double half = 2 * place.cell.Quarter;
    bool leaves[3][3] = {}, enters[3][3] = {};
    bool isAnyLeaving = false, isAnyAbove = false;
    for (int a = 0; a < 3; ++a) {
        const double centre = place.cell.Centre[a], low = p[a] - tolerance, high = p[a] + tolerance;
        leaves[a][1] = low < centre - half;
        leaves[a][2] = high > centre + half;
        enters[a][1] = !leaves[a][1] && p[a] >= centre && low <= centre;
        enters[a][2] = !leaves[a][2] && p[a] <= centre && high >= centre;
        isAnyLeaving |= leaves[a][1] || leaves[a][2];
        isAnyAbove |= enters[a][2];
    }

    // Calls probe(position, whether it leaves the cell, whether it changes the half) until it returns an element.
    const auto forEachProbe = [&](const auto& probe) -> T* {
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j)
                for (int k = 0; k < 3; ++k) {
                    const GPointDouble position =
                        p + GVector3(tolerance * Offsets[i], tolerance * Offsets[j], tolerance * Offsets[k]);
                    T* const found = probe(position, leaves[0][i] || leaves[1][j] || leaves[2][k],
                                           enters[0][i] || enters[1][j] || enters[2][k]);
                    if (found) return found;
                }
        return nullptr;
    };
    const auto look = [&](VoxOctree3D* start, Place from, const GPointDouble& position) -> T* {
        int child;
        const VoxOctree3D* const leaf = Descend(start, from, position, child, nullptr);
        if (leaf->IsInternal()) return nullptr;
        T* const element = static_cast<T*>(leaf->element);
        return matches(*element) ? element : nullptr;
    };

    if (node->IsInternal()) {
        T* const found = forEachProbe([&](const GPointDouble& position, bool isLeaving, bool isEntering) {
            return isEntering && !isLeaving ? look(node, place, position) : nullptr;
        });
        if (found) return found;
    }
    if (!isAnyLeaving && !isAnyAbove) return nullptr;

    // All probes take the same way down to the smallest cell around them.
    VoxOctree3D* start = m_Root;
    Place from = RootPlace();
    const GVector3 reach(tolerance, tolerance, tolerance);
    while (start->IsInternal()) {
        const int child = from.cell.ChildAt(p - reach);
        if (child != from.cell.ChildAt(p + reach)) break;
        if (!start->children[child]) return nullptr;
        from = ChildPlace(from, child);
        start = start->children[child];
    }
    bool isOn = isAnyAbove;  // from the first probe that leaves the cell on
    return forEachProbe([&](const GPointDouble& position, bool isLeaving, bool) -> T* {
        isOn |= isLeaving;
        if (!isOn || !IsInRoot(position)) return nullptr;
        if (!node->IsInternal() && Owns(place.cell, position)) return nullptr;  // that leaf is known
        return look(start, from, position);
    });
}

template <class T>
T* VoxBaseAccur<T>::GetPoint(const T& p, double tolerance) const {
    tolerance = ToleranceOrDefault(tolerance);
    const GPointDouble& at = PositionOf(p);
    if (!m_Root || !IsInRoot(at)) return nullptr;
    const auto matches = [&](const T& element) {
        const GVector3 d = PositionOf(element) - at;
        return std::abs(d.x) < tolerance && std::abs(d.y) < tolerance && std::abs(d.z) < tolerance;
    };
    Place place = RootPlace();
    int child;
    VoxOctree3D* const node = Descend(m_Root, place, at, child, nullptr);
    if (!node->IsInternal() && matches(*static_cast<T*>(node->element))) return static_cast<T*>(node->element);
    return FindAround(at, tolerance, node, place, matches);
}

// ---- Changes

template <class T>
T* VoxBaseAccur<T>::Insert(const T& p, double tolerance, int copy, int* isNew) {
    tolerance = ToleranceOrDefault(tolerance);
    int ignored;
    int& answer = isNew ? *isNew : ignored;
    answer = 1;
    const GPointDouble& at = PositionOf(p);
    if (!at.IsValid()) {
        std::unique_ptr<T> own(copy ? new T(p) : nullptr);
        T* const element = copy ? own.get() : const_cast<T*>(&p);
        answer = m_Unplaced.insert(element).second;
        own.release();
        return element;
    }
    if (!m_Root) {
        Init(p, float(std::min<double>(tolerance, std::numeric_limits<float>::max())), copy);
        return static_cast<T*>(m_Root->element);
    }
    GrowTowards(at);

    const auto matches = [&](const T& element) {
        const double square = (PositionOf(element) - at).SquareLength();
        return square < tolerance * tolerance || square == 0.0;
    };
    Place place = RootPlace();
    int child;
    VoxOctree3D* const node = Descend(m_Root, place, at, child, nullptr);
    T* const neighbour = node->IsInternal() ? nullptr : static_cast<T*>(node->element);
    T* found = neighbour && matches(*neighbour) ? neighbour : FindAround(at, tolerance, node, place, matches);
    if (!found) {
        found = Store(p, copy, node, place);
        if (found != neighbour) return found;
    }
    answer = 0;
    return found;
}

template <class T>
void VoxBaseAccur<T>::GrowTowards(const GPointDouble& p) {
    while (!Owns(m_Roots.back(), p)) {
        const int slot = m_Roots.back().SlotTowards(p);
        auto parent = std::make_unique<VoxOctree3D>();
        m_Roots.push_back(m_Roots.back().Parent(slot));
        parent->children[slot] = m_Root;
        m_Root = parent.release();
    }
}

// Below a node that holds another element, or lacks the child for this one. Returns the other element when they lie too
// close for any cell to part them: only where the tolerance is lost in the rounding of the coordinates.
template <class T>
T* VoxBaseAccur<T>::Store(const T& p, int copy, VoxOctree3D* node, Place place) {
    std::unique_ptr<T> own(copy ? new T(p) : nullptr);
    T* const element = copy ? own.get() : const_cast<T*>(&p);
    auto leaf = std::make_unique<VoxOctree3D>(element, VoxelType::OneElement);
    const GPointDouble& at = PositionOf(p);
    if (!node->IsInternal()) {
        // What comes in place of the leaf is built beside the tree. If memory runs out, nothing has changed.
        T* const other = static_cast<T*>(node->element);
        const GPointDouble& otherAt = PositionOf(*other);
        VoxOctree3D branch;
        VoxOctree3D* fork = &branch;
        int child;
        while ((child = place.cell.ChildAt(otherAt)) == place.cell.ChildAt(at)) {
            if (!CanPart(place.cell, at, otherAt)) return other;
            fork = fork->children[child] = new VoxOctree3D;
            place = ChildPlace(place, child);
        }
        fork->children[child] = new VoxOctree3D(other, VoxelType::OneElement);
        node->Swap(branch);
        node = fork == &branch ? node : fork;
    }
    node->children[place.cell.ChildAt(at)] = leaf.release();
    own.release();
    return element;
}

template <class T>
int VoxBaseAccur<T>::RemovePoint(T p, int deletePoint) {
    const GPointDouble& at = PositionOf(p);
    if (!m_Root || !Owns(m_Roots.back(), at)) return 1;
    Place place = RootPlace();
    int child;
    std::vector<VoxOctree3D*> path;
    const VoxOctree3D* const node = Descend(m_Root, place, at, child, &path);
    if (node->IsInternal()) return 1;
    T* const element = static_cast<T*>(node->element);
    const GPointDouble& there = PositionOf(*element);
    if (there.x != at.x || there.y != at.y || there.z != at.z) return 1;
    if (deletePoint) delete element;
    if (VoxOctree3D::Remove(path, nullptr)) {
        delete m_Root;
        m_Root = nullptr;
    }
    return 0;
}

template class VoxBaseAccur<GPointDouble>;
template class VoxBaseAccur<LineVertex>;
template class VoxBaseAccur<MeshVertex>;

}  // namespace kyl::Partition::Octree3D
