// The ears of a hole while it is being filled, by numbers that they keep: 0 is that of the first cell.
//
// Fillers remember their verdicts on ears, or they would take cubic time. This tells them which verdicts a change of
// the border makes void: those next to it, and those of ears that were blocked by a vertex there.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "kyl/data/surface/volume/KylContTriExtList.h"

namespace kyl::Algo::Reconstruction::Details {

class HoleEars {
public:
    using KylContTriExtCell = Data::Surface::KylContTriExtCell;

    explicit HoleEars(Data::Surface::KylContTriExtList& border);

    bool IsLeft(std::uint32_t ear) const { return m_Ears[ear].Cell; }
    std::uint32_t GetCountAtFirst() const { return std::uint32_t(m_Ears.size()); }
    KylContTriExtCell& Cell(std::uint32_t ear) const { return *m_Ears[ear].Cell; }  // the one before its corner
    std::uint32_t Next(std::uint32_t ear) const { return m_Ears[ear].Next; }

    void WaitFor(std::uint32_t ear, const KylContTriExtCell* blocker) { m_Waiting[blocker].push_back(ear); }

    // These give the ears to be judged again, until the next call.
    const std::vector<std::uint32_t>& Cut(std::uint32_t ear);             // takes its corner out of the border
    const std::vector<std::uint32_t>& CornerReplaced(std::uint32_t ear);  // by another vertex

private:
    struct Ear {
        KylContTriExtCell* Cell;  // null once it is gone
        std::uint32_t Prev, Next;
    };

    Data::Surface::KylContTriExtList& m_Border;
    std::vector<Ear> m_Ears;
    std::unordered_map<const KylContTriExtCell*, std::vector<std::uint32_t>> m_Waiting;
    std::vector<std::uint32_t> m_Changed;
};

}  // namespace kyl::Algo::Reconstruction::Details
