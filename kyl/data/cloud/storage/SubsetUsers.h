// The subsets that use something together: a block of points, or a container of values. What more than one of them uses
// must be copied before one of them writes to it.
#pragma once

#include <atomic>
#include <cstddef>
#include <mutex>
#include <vector>

namespace kyl::Data::Cloud {

class GCloudSubset;

// Any thread may do anything at any time. Copies of the owner start without users.
class SubsetUsers {
public:
    SubsetUsers() = default;
    SubsetUsers(const SubsetUsers&) {}
    SubsetUsers& operator=(const SubsetUsers&) { return *this; }

    bool Add(GCloudSubset& subset);     // false when it is there already
    bool Remove(GCloudSubset& subset);  // false when it isn't there

    std::size_t size() const { return m_Count.load(std::memory_order_acquire); }
    bool IsShared() const { return size() > 1; }
    std::vector<GCloudSubset*> GetAll() const;  // in the order in which they came

private:
    mutable std::mutex m_Mutex;
    std::vector<GCloudSubset*> m_Subsets;
    std::atomic<std::size_t> m_Count{0};
};

}  // namespace kyl::Data::Cloud
