// The registry of extra data: finds the policy of a class by its type id.
//
// The library registers its own classes when it is loaded. An algorithm registers its private ones for the time of
// one run and keeps the scope that it gets:
//
//     const auto registration = Details::RegisterMeshExtraDataType<MyExtraData>();
//
// All functions may be called from any thread. A look-up takes no lock, so it can be done for each datum. Policies are
// kept until the process ends: what a look-up returns stays valid.
#pragma once

#include <functional>
#include <memory>
#include <typeindex>

#include "kyl/data/extradata/CloudExtraDataPolicy.h"
#include "kyl/data/extradata/MeshExtraDataPolicy.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::ExtraData {

// Takes a registration back when it is destroyed. The first one of an id decides on the policy; later ones are refused,
// but the policy stays registered until all of their scopes are gone. So runs of one algorithm may overlap.
class ExtraDataRegisterScope {
public:
    ExtraDataRegisterScope() = default;
    ExtraDataRegisterScope(bool registered, std::function<void()> remove)
        : m_Remove(std::move(remove)), m_Registered(registered) {}

    bool IsRegistered() const { return m_Registered; }  // false: refused

private:
    ScopeBase m_Remove;
    bool m_Registered = false;
};

namespace Details {

// The functions that a class gives to the factory.
template <class T>
General::IFactoryProduct* CreateProduct() {
    return new (std::nothrow) T();
}
// All elements that the table held are overwritten, not deleted.
bool CreateProducts(General::ProductAllocator::CreateFunction create, unsigned count, General::ProductTable& table);
template <class T>
bool CreateProductArray(unsigned count, General::ProductTable& table) {
    return CreateProducts(CreateProduct<T>, count, table);
}
template <class T>
int RegisterProduct() {  // returns the type id
    return General::IFactory::GetInstance().Register(typeid(T), T::GetStaticType(),
                                                     {CreateProduct<T>, CreateProductArray<T>});
}

[[nodiscard]] ExtraDataRegisterScope AddMeshExtraDataPolicy(int id, std::shared_ptr<IMeshExtraDataPolicy> policy);
[[nodiscard]] ExtraDataRegisterScope AddCloudExtraDataPolicy(int id, std::shared_ptr<ICloudExtraDataPolicy> policy);
[[nodiscard]] ExtraDataRegisterScope RegisterCloudExtraDataConversionPolicy(
    int id, const std::type_index& valueType, std::shared_ptr<ICloudExtraDataPolicy> policy);

// Null when there is none.
std::shared_ptr<IMeshExtraDataPolicy> GetMeshExtraDataPolicy(int id);
std::shared_ptr<ICloudExtraDataPolicy> GetCloudExtraDataPolicy(int id);
const ICloudExtraDataPolicy* GetCloudExtraDataConversionPolicy(int id, const std::type_index& valueType);
template <class V>
const ICloudExtraDataConversionPolicy<V>* GetCloudExtraDataConversionPolicy(int id) {
    return dynamic_cast<const ICloudExtraDataConversionPolicy<V>*>(GetCloudExtraDataConversionPolicy(id, typeid(V)));
}

template <class T>
[[nodiscard]] ExtraDataRegisterScope RegisterMeshExtraDataType() {
    static const auto policy = std::make_shared<MeshExtraDataPolicy<T>>();  // one for all runs
    return AddMeshExtraDataPolicy(RegisterProduct<T>(), policy);
}

}  // namespace Details
}  // namespace kyl::Data::ExtraData
