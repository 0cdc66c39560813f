// The vertices that wait for the surface extraction, in the order of StlComparExtrSfr1.
//
// A heap that holds the values which decide, so that it seldom looks at a vertex. The extraction block of a vertex
// knows its place there: a vertex is in one set at a time.
#pragma once

#include <cstddef>
#include <vector>

namespace kyl::Data::Primitive {
class TetraVertex;
}

namespace kyl::Data::Surface {

class SeedSet {
public:
    using TetraVertex = Primitive::TetraVertex;

    bool empty() const { return m_Heap.empty(); }
    std::size_t size() const { return m_Heap.size(); }
    TetraVertex* front() const { return m_Heap.front().Vertex; }

    void insert(TetraVertex* v);  // one that is there moves to where its fan quality belongs now
    void erase(TetraVertex* v);   // if it is there

private:
    struct Entry {
        double Quality, X;
        TetraVertex* Vertex;
        bool IsBefore(const Entry& other) const;
    };
    std::size_t Find(const TetraVertex* v) const;  // the size, when it isn't there
    void Settle(Entry entry, std::size_t gap);
    void Put(const Entry& entry, std::size_t place);

    std::vector<Entry> m_Heap;
};

}  // namespace kyl::Data::Surface
