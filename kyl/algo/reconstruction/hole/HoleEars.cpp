/*
 * Keeps a ring of numbers beside the linked list of border cells; a cut unlinks the corner in
 * both, so the numbers of the other ears stay valid.
 */
#include <cassert>

#include "kyl/algo/reconstruction/hole/HoleEars_internal.h"

namespace kyl::Algo::Reconstruction::Details {

HoleEars::HoleEars(Data::Surface::KylContTriExtList& border) : m_Border(border) {
    const std::uint32_t count = border.Count;
    m_Ears.reserve(count);
    KylContTriExtCell* cell = border.First;
    for (std::uint32_t i = 0; i < count; ++i, cell = cell->Next)
        m_Ears.push_back({cell, (i + count - 1) % count, (i + 1) % count});
}

const std::vector<std::uint32_t>& HoleEars::CornerReplaced(std::uint32_t ear) {
    const std::uint32_t corner = Next(ear);
    m_Changed = {m_Ears[ear].Prev, ear, corner};
    for (const std::uint32_t near : {ear, corner, Next(corner)}) {
        // Taking the list out makes these verdicts void just once: an ear that is still blocked
        // has to wait again.
        const auto waiting = m_Waiting.extract(m_Ears[near].Cell);
        if (!waiting) continue;
        for (const std::uint32_t blocked : waiting.mapped())
            if (m_Ears[blocked].Cell) m_Changed.push_back(blocked);
    }
    return m_Changed;
}

const std::vector<std::uint32_t>& HoleEars::Cut(std::uint32_t ear) {
    const std::uint32_t corner = Next(ear), after = Next(corner);
    assert(m_Border.Count > 3 && m_Ears[ear].Cell->Next == m_Ears[corner].Cell);
    // Must come first, as it needs the corner's cell and the old links. Cut(1) of five ears gets
    // 0, 1 and 2, whose triangles use the vertex of 2; then 2 itself is struck out.
    CornerReplaced(ear);
    std::erase(m_Changed, corner);
    m_Border.RemoveCell(m_Ears[corner].Cell);
    m_Ears[corner].Cell = nullptr;
    m_Ears[ear].Next = after;
    m_Ears[after].Prev = ear;
    return m_Changed;
}

}  // namespace kyl::Algo::Reconstruction::Details
