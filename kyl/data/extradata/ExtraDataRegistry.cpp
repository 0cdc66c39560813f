// Copies of mesh elements look policies up from many threads while algorithms register their private classes: hence
// the lock. The tables are never destroyed, since static objects may still copy or drop extra data as the process ends.
#include "kyl/data/extradata/ExtraDataRegistry.h"

#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include <vector>

#include "kyl/data/extradata/ScanDirExtraData.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/foundation/AtLoad.h"

namespace kyl::Data::ExtraData::Details {
namespace {

template <class Policy>
class PolicyTable {
public:
    ExtraDataRegisterScope Add(int id, std::shared_ptr<Policy> policy) {
        const std::unique_lock lock(m_Mutex);
        if (!m_Policies.try_emplace(id, std::move(policy)).second) return {};
        return ExtraDataRegisterScope([this, id] {
            const std::unique_lock relock(m_Mutex);
            m_Policies.erase(id);
        });
    }
    std::shared_ptr<Policy> Get(int id) const {
        const std::shared_lock lock(m_Mutex);
        const auto found = m_Policies.find(id);
        return found == m_Policies.end() ? nullptr : found->second;
    }

private:
    mutable std::shared_mutex m_Mutex;
    std::unordered_map<int, std::shared_ptr<Policy>> m_Policies;
};

PolicyTable<IMeshExtraDataPolicy>& MeshPolicies() {
    static auto* const table = new PolicyTable<IMeshExtraDataPolicy>;
    return *table;
}

// The library's own classes. Their order decides in which order files list their data, so it must not change.
KYL_AT_LOAD(StoredTypes)
const std::vector<ExtraDataRegisterScope> ExtraDataRegistrations = [] {
    std::vector<ExtraDataRegisterScope> scopes;
    scopes.push_back(RegisterMeshExtraDataType<TriangleUVCoords>());
    scopes.push_back(RegisterMeshExtraDataType<MeshScanDirExtraData>());
    return scopes;
}();

}  // namespace

ExtraDataRegisterScope AddMeshExtraDataPolicy(int id, std::shared_ptr<IMeshExtraDataPolicy> policy) {
    return MeshPolicies().Add(id, std::move(policy));
}

std::shared_ptr<IMeshExtraDataPolicy> GetMeshExtraDataPolicy(int id) { return MeshPolicies().Get(id); }

}  // namespace kyl::Data::ExtraData::Details
