// Products are created inside parallel loops, so the way from an id to its class takes no lock: classes stand in
// blocks that never move, each twice as large as the one before, and a class is complete before it is published.
#include "kyl/platform/Factory.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <typeindex>
#include <unordered_map>

namespace kyl::General {
namespace {

struct ProductClass {
    std::string label;
    ProductAllocator allocator{nullptr, nullptr};
    std::atomic<bool> registered{false};  // the two above are then final
};

}  // namespace

struct IFactory::Registry {
    mutable std::shared_mutex mutex;  // guards the two maps and the making of ids
    std::unordered_map<std::type_index, int> idOfType;
    std::unordered_map<std::string, int> idOfLabel;

    // Block 0 holds id 0, block b the ids from 2^(b-1) to 2^b - 1. Block 32, that of the negative ids, stays empty.
    std::array<std::atomic<ProductClass*>, 33> blocks{};

    ProductClass& At(int id) const {
        const unsigned place = unsigned(id);
        return blocks[std::bit_width(place)].load(std::memory_order_acquire)[place - std::bit_floor(place)];
    }

    const ProductClass* Find(int id) const {
        if (!blocks[std::bit_width(unsigned(id))].load(std::memory_order_acquire)) return nullptr;
        const ProductClass& product = At(id);
        return product.registered.load(std::memory_order_acquire) ? &product : nullptr;
    }

    // The mutex is held alone.
    int IdOf(const std::type_info& type) {
        const unsigned next = unsigned(idOfType.size());
        std::atomic<ProductClass*>& block = blocks[std::bit_width(next)];
        if (!block.load(std::memory_order_relaxed))
            block.store(new ProductClass[std::max(1u, std::bit_floor(next))], std::memory_order_release);
        return idOfType.try_emplace(type, int(next)).first->second;
    }
};

IFactory::IFactory() : m_Registry(new Registry) {}

// Never destroyed: static objects of any source may still ask it while the process ends.
IFactory& IFactory::GetInstance() {
    static IFactory* const factory = new IFactory;
    return *factory;
}

int IFactory::Register(const std::type_info& type, const std::string& label, const ProductAllocator& allocator) {
    std::unique_lock lock(m_Registry->mutex);
    const int id = m_Registry->IdOf(type);
    ProductClass& product = m_Registry->At(id);
    if (!product.registered.load(std::memory_order_relaxed)) {
        product.label = label;
        product.allocator = allocator;
        m_Registry->idOfLabel.try_emplace(label, id);
        product.registered.store(true, std::memory_order_release);
    }
    return id;
}

int IFactory::GetTypeId(const std::type_info& type) {
    {
        std::shared_lock lock(m_Registry->mutex);
        const auto found = m_Registry->idOfType.find(type);
        if (found != m_Registry->idOfType.end()) return found->second;
    }
    std::unique_lock lock(m_Registry->mutex);
    return m_Registry->IdOf(type);
}

int IFactory::GetTypeId(const std::string& label) const {
    std::shared_lock lock(m_Registry->mutex);
    const auto found = m_Registry->idOfLabel.find(label);
    return found == m_Registry->idOfLabel.end() ? -1 : found->second;
}

const std::string* IFactory::GetLabel(int id) const {
    const ProductClass* const product = m_Registry->Find(id);
    return product ? &product->label : nullptr;
}

IFactoryProduct* IFactory::Create(int id) const {
    const ProductClass* const product = m_Registry->Find(id);
    return product ? product->allocator.Create() : nullptr;
}

bool IFactory::Create(const std::string& label, unsigned count, ProductTable& table) const {
    const ProductClass* const product = m_Registry->Find(GetTypeId(label));
    return product && product->allocator.CreateArray(count, table);
}

}  // namespace kyl::General
