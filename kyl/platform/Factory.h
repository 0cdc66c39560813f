// The product factory: names, creates and identifies the classes of extra data and of attributes.
//
// A class gets two identities: a type id, an int that is valid in this process only and is never stored, and a label,
// the name under which its data stand in files. All members may be called from any thread, also before main.
#pragma once

#include <string>
#include <typeinfo>

#include "kyl/platform/Memory.h"

namespace kyl::Collection {
template <class T>
class TableClusterOf;
}

namespace kyl::General {

class IFactoryProduct : public AllocatedObject {
public:
    virtual ~IFactoryProduct() = default;
    virtual int GetPID() const = 0;  // the type id of the object's own class
};

using ProductTable = Collection::TableClusterOf<IFactoryProduct*>;

// The two functions that make the products of one class. The caller owns what they make.
struct ProductAllocator {
    using CreateFunction = IFactoryProduct* (*)();                              // null when there is no memory
    using CreateArrayFunction = bool (*)(unsigned count, ProductTable& table);  // true: the table now holds count

    ProductAllocator(CreateFunction create, CreateArrayFunction createArray)
        : Create(create), CreateArray(createArray) {}

    CreateFunction Create;
    CreateArrayFunction CreateArray;
};

class IFactory {
public:
    static IFactory& GetInstance();  // lives as long as the process

    // Returns the type id. A class that is registered again keeps its id, its label and its functions.
    // Ids count up from 0 in the order in which classes are first registered or asked for.
    int Register(const std::type_info& type, const std::string& label, const ProductAllocator& allocator);

    int GetTypeId(const std::type_info& type);      // a class not registered yet gets its id now
    int GetTypeId(const std::string& label) const;  // -1: unknown; several classes with one label: the first registered
    const std::string* GetLabel(int id) const;      // null: no class is registered under this id
    bool IsKnown(int id) const { return GetLabel(id) != nullptr; }

    IFactoryProduct* Create(int id) const;                                             // null: unknown id or no memory
    bool Create(const std::string& label, unsigned count, ProductTable& table) const;  // false for an unknown label

    IFactory(const IFactory&) = delete;
    IFactory& operator=(const IFactory&) = delete;

private:
    IFactory();

    struct Registry;
    Registry* const m_Registry;
};

// The type id of T; a load from memory after the first call.
template <class T>
int GetFactoryTypeId() {
    static const int id = IFactory::GetInstance().GetTypeId(typeid(T));
    return id;
}

}  // namespace kyl::General
