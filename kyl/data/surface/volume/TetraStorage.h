// The tetrahedra of a volume, or of some part of it. They stay where they are made, and go all at once.
#pragma once

#include <algorithm>
#include <cstddef>
#include <new>
#include <span>
#include <utility>
#include <vector>

#include "kyl/data/primitive/tetra/GTetrah.h"

namespace kyl::Data::Surface {

class TetraStorage {
public:
    using GTetrah = Primitive::GTetrah;

    TetraStorage() = default;
    TetraStorage(TetraStorage&& other) noexcept
        : m_Runs(std::exchange(other.m_Runs, {})), m_Unused(std::exchange(other.m_Unused, {})) {}
    TetraStorage& operator=(TetraStorage&&) = delete;
    ~TetraStorage();

    GTetrah* New() {
        if (m_Unused.empty()) Grow();
        GTetrah* const t = new (&m_Unused.front()) GTetrah;
        m_Unused = m_Unused.subspan(1);
        return t;
    }
    // Those that lie side by side, in the order in which they were made.
    std::size_t GetRunCount() const { return m_Runs.size(); }
    std::span<GTetrah> GetRun(std::size_t i) const {
        return {m_Runs[i], SizeOfRun(i) - (i + 1 == m_Runs.size() ? m_Unused.size() : 0)};
    }

private:
    // Each run is twice as long as the one before, up to half a megabyte: of the last one, some stays unused.
    static std::size_t SizeOfRun(std::size_t i) { return std::size_t(64) << std::min<std::size_t>(i, 7); }
    void Grow();

    std::vector<GTetrah*> m_Runs;
    std::span<GTetrah> m_Unused;  // at the end of the last run
};

}  // namespace kyl::Data::Surface
