// The extra data of one mesh vertex, triangle or polyline vertex: a single pointer, so that the many elements
// without extra data cost next to nothing.
//
// The holder owns its data. Type ids are those of GetFactoryTypeId<T>(); data come out as MeshExtraDataBase and are
// cast to the class that was asked for. A holder has no lock: one thread at a time while it changes.
#pragma once

#include <cstdint>
#include <memory>

namespace kyl::Data::ExtraData {

class MeshExtraDataBase;

class PrimitiveExtraData {
public:
    PrimitiveExtraData() = default;
    PrimitiveExtraData(const PrimitiveExtraData& other) : PrimitiveExtraData() { CopyExtraDataFrom(other); }
    PrimitiveExtraData& operator=(const PrimitiveExtraData& other) {
        CopyExtraDataFrom(other);
        return *this;
    }
    ~PrimitiveExtraData() {
        if (!IsEmpty()) Clear();
    }

    bool IsEmpty() const { return m_Head == End(); }

    void AddExtraData(MeshExtraDataBase& data);  // at the head; takes it over; it must be in no other holder
    // The datum added last with this id, or null.
    MeshExtraDataBase* GetExtraData(int id) { return IsEmpty() ? nullptr : Find(id); }
    const MeshExtraDataBase* GetExtraData(int id) const { return IsEmpty() ? nullptr : Find(id); }
    // One datum after the other, from the one added last; null at the end.
    const MeshExtraDataBase* GetFirst() const { return IsEmpty() ? nullptr : m_Head; }
    static const MeshExtraDataBase* GetNext(const MeshExtraDataBase& data);
    // These take that datum out, to destroy it or to hand it over.
    void DeleteExtraData(int id);
    std::unique_ptr<MeshExtraDataBase> DetachExtraData(int id);

    // Replaces the data by copies of the other's. Types that don't allow copies are left out.
    void CopyExtraDataFrom(const PrimitiveExtraData& other) {
        if (!IsEmpty() || !other.IsEmpty()) CopyFrom(other);
    }
    void TransferExtraData(PrimitiveExtraData& destination);  // moves all data there; what it held is destroyed

private:
    // The list ends with an all-ones pointer: a null link says that a datum is in no list.
    static MeshExtraDataBase* End() { return reinterpret_cast<MeshExtraDataBase*>(~std::uintptr_t{0}); }
    MeshExtraDataBase* Find(int id) const;
    void CopyFrom(const PrimitiveExtraData& other);
    void Clear();

    MeshExtraDataBase* m_Head = End();
};
static_assert(sizeof(PrimitiveExtraData) == 8);

}  // namespace kyl::Data::ExtraData
