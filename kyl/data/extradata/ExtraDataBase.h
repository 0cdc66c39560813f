// The bases of all extra data: what points, vertices and triangles may carry besides their geometry.
//
// Each kind of extra data is a class of its own, known by its type id (GetPID, or GetFactoryTypeId<T>() without an
// object) and, in files, by its label, the static GetStaticType(). Clouds store bare values, so the object of a cloud
// class only carries one value around. Mesh elements carry the objects themselves, see PrimitiveExtraData.
#pragma once

#include "kyl/platform/Factory.h"
#include "kyl/platform/Pool.h"

namespace kyl::Data::ExtraData {

class ExtraDataBase : public General::IFactoryProduct {};

// Base of the cloud class T, whose values are of type V.
template <class T, class V>
class CloudExtraData : public ExtraDataBase {
public:
    using Value = V;
    int GetPID() const override { return General::GetFactoryTypeId<T>(); }
    virtual void* GetValuePointer() = 0;  // to the V that the object carries
};

// A datum of a mesh vertex, triangle or polyline vertex. While a PrimitiveExtraData holds it, it is part of a list.
class MeshExtraDataBase : public ExtraDataBase {
public:
    int GetPID() const final { return m_Id; }  // kept, since elements are asked for their data all the time

protected:
    explicit MeshExtraDataBase(int id) : m_Id(id) {}
    // Copies take the values only: a new datum is in no list, an assigned one stays where it is.
    MeshExtraDataBase(const MeshExtraDataBase& other) : ExtraDataBase(), m_Id(other.m_Id) {}
    MeshExtraDataBase& operator=(const MeshExtraDataBase&) { return *this; }

private:
    friend class PrimitiveExtraData;
    MeshExtraDataBase* m_Next = nullptr;  // null: in no list
    const int m_Id;
};

// Base of the mesh class T.
template <class T>
class MeshExtraData : public MeshExtraDataBase {
public:
    MeshExtraData() : MeshExtraDataBase(General::GetFactoryTypeId<T>()) {}

    // There are as many of them as triangles and vertices, so they come from the same pools.
    static void* operator new(std::size_t size) { return PooledObject::operator new(size); }
    static void* operator new(std::size_t size, const std::nothrow_t&) noexcept try {
        return PooledObject::operator new(size);
    } catch (...) {
        return nullptr;
    }
    static void operator delete(void* block, std::size_t size) noexcept { PooledObject::operator delete(block, size); }
    static void operator delete(void* block, const std::nothrow_t&) noexcept { operator delete(block, sizeof(T)); }
};

}  // namespace kyl::Data::ExtraData
