// How the segment grids store segments: each stands in every leaf whose closed cell it crosses. A leaf of more than two
// segments is split, unless the one that came last is long beside the cell: where many segments meet in one point,
// splitting would never part them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/partition/Cells.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Partition::Segment {

// Node is VoxOctree2D or VoxOctree3D, whose leaves list segments in their first table. A segment has P0, P1, Dir and
// Length. It is long when it is so many quarters of a cell's side.
template <int Axes, int Long, class Node, class Seg>
struct SegmentTree {
    using Box = Cell<Axes>;

    // The borders of neighbours are computed from either side, and a segment along them could fall into the gap that
    // rounding leaves. So cells are a little wider, by this part of the accuracy.
    static constexpr double Margin = 0.01;

    // Whether a segment crosses the cell, widened by so many accuracies.
    static bool Meets(const Seg& seg, const Box& cell, double margin = Margin) {
        const double side = 4 * cell.Quarter + 2 * margin * Math::Utility::s_AbsoluteAccuracy;
        double range[2];
        return LineMeetsCell<Axes>(cell.Centre, side, seg.P0, seg.Dir, range) && range[0] <= seg.Length &&
               range[1] >= 0.0;
    }

    static void Insert(Seg* seg, const Box& cell, Node& node) {
        if (!node.IsInternal()) {
            AddToLeaf(seg, cell, cell.Quarter, node);
            return;
        }
        for (int i = 0; i < Box::ChildCount; ++i) {
            const Box childCell = cell.Child(i);
            if (!Meets(*seg, childCell)) continue;
            if (!node.children[i]) node.children[i] = NewLeaf().release();
            Node& child = *node.children[i];
            child.IsInternal() ? Insert(seg, childCell, child) : AddToLeaf(seg, childCell, cell.Quarter, child);
        }
    }

    // Inserts many segments below a node without children. The tree is the same as if they came one by one, but no leaf
    // is made only to be split.
    static void InsertAll(std::vector<Seg*> segments, const Box& cell, Node& node) {
        Fill(segments, 0, cell, cell.Quarter, node);
    }

    // True when the node was left without segments and deleted. An end may have moved a little since the segment was
    // inserted, so it's looked for around its place as well.
    static bool Remove(const Seg* seg, const Box& cell, Node* node) {
        if (!node->IsInternal()) {
            TableOf(*node).RemoveElm(static_cast<const void*>(seg), 1);
            if (!TableOf(*node).empty()) return false;
        } else {
            bool isEmpty = true;
            for (int i = 0; i < Box::ChildCount; ++i) {
                Node*& child = node->children[i];
                if (!child) continue;
                const Box childCell = cell.Child(i);
                if (Meets(*seg, childCell, 10.0) && Remove(seg, childCell, child)) child = nullptr;
                isEmpty &= !child;
            }
            if (!isEmpty) return false;
        }
        delete node;
        return true;
    }

    // Also holds the border of the box.
    static Box RootAround(const Math::Algebra::GPointDouble& low, const Math::Algebra::GPointDouble& high) {
        const double e = Math::Utility::s_AbsoluteAccuracy;
        return {(low + high) / 2 + Math::Algebra::GVector3(e, e, e), ((high - low).Length() + 2 * e) / 4};
    }

    // Adds a segment wherever it lies: the root, which may be null, grows until it holds both ends.
    static void InsertAndGrow(Seg* seg, Box& rootCell, Node*& root) {
        if (!seg->P0.IsValid() || !seg->P1.IsValid()) return;  // no cell would hold it
        if (!root) {
            root = new Node;
            rootCell = RootAround(seg->P0, seg->P1);
        }
        const auto contains = [&](const Math::Algebra::GPointDouble& p) {
            return Box{rootCell.Centre, rootCell.Quarter + Margin * Math::Utility::s_AbsoluteAccuracy / 2}.Contains(p);
        };
        for (const Math::Algebra::GPointDouble* end : {&seg->P0, &seg->P1}) {
            while (!contains(*end)) {
                const int slot = rootCell.SlotTowards(*end);
                Node* const parent = new Node;
                parent->children[slot] = root;
                root = parent;
                rootCell = rootCell.Parent(slot);
            }
        }
        Box cell = rootCell;
        int child;
        Node* const node = Descend(root, cell, seg->P0, &seg->P1, child, [](Node*) {});
        Insert(seg, cell, *node);
    }

    static Collection::TableSimple& TableOf(Node& leaf) {
        if constexpr (Axes == 2) return leaf.table;
        if constexpr (Axes == 3) return leaf.tables[0];
    }

private:
    static constexpr std::uint32_t MostInLeaf = 2;  // before it may be split

    static void MakeLeaf(Node& node) {
        if constexpr (Axes == 2) node.PointerTableCreate();
        if constexpr (Axes == 3) node.TablesCreate();
    }
    static std::unique_ptr<Node> NewLeaf() {
        auto leaf = std::make_unique<Node>();
        MakeLeaf(*leaf);
        return leaf;
    }

    // Takes the segments from "first" on off the list. They reach the node in this order.
    static void Fill(std::vector<Seg*>& segments, std::size_t first, const Box& cell, double quarter, Node& node) {
        const auto begin = segments.begin() + std::ptrdiff_t(first), end = segments.end();
        const auto splitting =
            end - begin <= std::ptrdiff_t(MostInLeaf) || !cell.CanBeHalved()
                ? end
                : std::find_if(begin + MostInLeaf, end, [&](const Seg* seg) { return !IsLong(*seg, quarter); });
        if (splitting == end) {
            MakeLeaf(node);
            for (auto seg = begin; seg != end; ++seg) TableOf(node).Add(*seg);
        } else {
            std::reverse(begin, splitting + 1);  // as a leaf that is split hands on what it holds
            const std::size_t last = segments.size();
            for (int i = 0; i < Box::ChildCount; ++i) {
                const Box childCell = cell.Child(i);
                for (std::size_t k = first; k < last; ++k)
                    if (Meets(*segments[k], childCell)) segments.push_back(segments[k]);
                if (segments.size() == last) continue;
                node.children[i] = new Node;
                Fill(segments, last, childCell, cell.Quarter, *node.children[i]);
            }
        }
        segments.resize(first);
    }

    static void AddToLeaf(Seg* seg, const Box& cell, double quarter, Node& leaf) {
        TableOf(leaf).Add(seg);
        if (TableOf(leaf).size() <= MostInLeaf || IsLong(*seg, quarter) || !cell.CanBeHalved()) return;
        Node full;
        full.Swap(leaf);
        for (std::uint32_t i = TableOf(full).size(); i-- > 0;) Insert(static_cast<Seg*>(TableOf(full)[i]), cell, leaf);
    }

    static bool IsLong(const Seg& seg, double quarter) {
        return std::max(seg.Length, Math::Utility::s_AbsoluteAccuracy) >= Long * quarter;
    }
};

}  // namespace kyl::Partition::Segment
