// Vertices that are known by their exact place, for many threads at once.
#pragma once

#include <array>
#include <cstddef>
#include <mutex>
#include <unordered_set>
#include <utility>

#include "kyl/data/surface/boolean/arrangement/ExactPlaces_internal.h"

namespace kyl::Data::Surface::Details {

class PlaceTable {
public:
    // The same one for equal places. It stays as long as the table.
    const ExactPlace* Keep(ExactPlace place) {
        Shard& shard = m_Shards[ExactPlace::Hash()(place) >> 32 & (m_Shards.size() - 1)];
        const std::lock_guard lock(shard.Mutex);
        return &*shard.Places.insert(std::move(place)).first;
    }

private:
    struct Shard {  // so that threads seldom wait for each other
        std::mutex Mutex;
        std::unordered_set<ExactPlace, ExactPlace::Hash> Places;
    };
    std::array<Shard, 256> m_Shards;
};

}  // namespace kyl::Data::Surface::Details
