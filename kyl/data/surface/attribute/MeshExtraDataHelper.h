// Owns the working records that an algorithm attaches to the triangles or the vertices of a mesh.
//
// The records lie in one table, and the elements only borrow them. But an element deletes what it carries: Detach it
// before it is deleted.
#pragma once

#include <type_traits>

#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::ExtraData {

template <class T, class Element>
class MeshExtraDataHelper {
public:
    explicit MeshExtraDataHelper(Surface::Mesh& mesh) : m_Mesh(mesh) {}  // the handle outlives the helper
    ~MeshExtraDataHelper() {
        Multithread::TBBHelper::InvokeInIsolatedTBBContext([this] { Clear(); });
    }
    MeshExtraDataHelper(const MeshExtraDataHelper&) = delete;
    MeshExtraDataHelper& operator=(const MeshExtraDataHelper&) = delete;

    // Gives a new record to each element for which takesPart(element) holds, in place of the former ones.
    template <class Predicate>
    void Attach(Predicate takesPart) {
        Clear();
        for (Element* const e : Elements())
            if (takesPart(e)) e->ExtraData.AddExtraData(*m_Records.New());
    }
    static void Detach(Element* e) {  // its record stays in the table
        (void)e->ExtraData.DetachExtraData(General::GetFactoryTypeId<T>()).release();
    }
    void Clear() {  // detaches and destroys all records
        if (m_Records.empty()) return;
        const auto elements = Elements();
        Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(elements),
                                                [](Element* e) { Detach(e); });
        m_Records.Clear();
    }

private:
    auto Elements() {
        if constexpr (std::is_same_v<Element, Primitive::Triangle>)
            return m_Mesh.GetTriangles();
        else
            return m_Mesh.GetVertices();
    }

    Surface::Mesh& m_Mesh;
    Collection::TableClusterOf<T> m_Records{0, 1024};
};

}  // namespace kyl::Data::ExtraData
