/*
 * Keeps a list of subsets without duplicates under a mutex. Each change also stores the new length
 * in an atomic before the lock is released, which lets size() and IsShared() answer without
 * waiting.
 */
#include "kyl/data/cloud/storage/SubsetUsers.h"

#include <algorithm>

namespace kyl::Data::Cloud {

// The newest users leave first, most of the time: hence the searches from the end.

bool SubsetUsers::Add(GCloudSubset& subset) {
    const std::lock_guard lock(m_Mutex);
    if (std::find(m_Subsets.rbegin(), m_Subsets.rend(), &subset) != m_Subsets.rend()) return false;
    m_Subsets.push_back(&subset);
    m_Count.store(m_Subsets.size(), std::memory_order_release);
    return true;
}

bool SubsetUsers::Remove(GCloudSubset& subset) {
    const std::lock_guard lock(m_Mutex);
    const auto found = std::find(m_Subsets.rbegin(), m_Subsets.rend(), &subset);
    if (found == m_Subsets.rend()) return false;
    // The base of a reverse iterator lies one past its element: for a match at index 2 it is 3,
    // and prev leads back to 2.
    m_Subsets.erase(std::prev(found.base()));
    m_Count.store(m_Subsets.size(), std::memory_order_release);
    return true;
}

std::vector<GCloudSubset*> SubsetUsers::GetAll() const {
    const std::lock_guard lock(m_Mutex);
    return m_Subsets;
}

}  // namespace kyl::Data::Cloud
