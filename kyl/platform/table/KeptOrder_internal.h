// Brings the elements of a table back into their order after many were removed. Each removal moves the last element
// into the gap: soon neighbours in the table lie anywhere in memory, and every later loop waits for that.
//
//     const KeptOrder order(mesh.Triangles);
//     ...  // removes some, and adds none
//     order.Restore();
#pragma once

#include <algorithm>
#include <cassert>
#include <cstddef>
#include <vector>

namespace kyl::Collection {

template <class Table>
class KeptOrder {
public:
    explicit KeptOrder(Table& table) : m_Table(table), m_Before(table.begin(), table.end()) {}

    // What still stands in its slot has never moved: only the last element ever does. The others come from the end.
    void Restore() const {
        assert(m_Table.size() <= m_Before.size());
        std::vector<typename Table::value_type> ordered, moved;
        ordered.reserve(m_Table.size());
        for (std::size_t i = 0; i < m_Table.size(); ++i)
            (m_Table[i] == m_Before[i] ? ordered : moved).push_back(m_Table[i]);
        std::sort(moved.begin(), moved.end());
        for (std::size_t i = m_Table.size(); i < m_Before.size(); ++i)
            if (std::binary_search(moved.begin(), moved.end(), m_Before[i])) ordered.push_back(m_Before[i]);
        assert(ordered.size() == m_Table.size());
        for (std::size_t i = 0; i < ordered.size(); ++i) m_Table.SetElm(i, ordered[i]);
    }

private:
    Table& m_Table;
    std::vector<typename Table::value_type> m_Before;
};

}  // namespace kyl::Collection
