#include "kyl/data/surface/volume/CurrentExtraction.h"

#include <algorithm>

namespace kyl::Algo::Reconstruction::FindSurface {

CurrentExtraction::CurrentExtraction() {
    constexpr std::size_t usual = 16;  // faces; few vertices have more
    faces.reserve(usual);
    vertices.reserve(usual);
    m_Filed.reserve(2 * usual);
    m_FacesOnly.reserve(2 * usual);
}

CurrentExtraction::GTetFace* CurrentExtraction::AddFace(std::unique_ptr<GTetFace> face) {
    GTetFace* const f = face.get();
    m_Centre = f->GetVertex(0);
    for (const int corner : {1, 2}) {
        TetraVertex* const v = f->GetVertex(corner);
        const auto position = std::find(vertices.begin(), vertices.end(), v) - vertices.begin();
        if (position == std::ssize(vertices)) vertices.push_back(v);
        const auto edge = static_cast<std::uint32_t>(2 * position + corner - 1);
        m_Filed.push_back({edge, static_cast<std::uint32_t>(m_Filed.size()), f});
    }
    m_IsSorted = false;
    faces.push_back(std::move(face));
    return f;
}

Collection::Span<CurrentExtraction::GTetFace* const> CurrentExtraction::GetFaces(const TetraVertex* a,
                                                                                 const TetraVertex* b) const {
    SortIfNeeded();
    const auto position = std::find(vertices.begin(), vertices.end(), b == m_Centre ? a : b) - vertices.begin();
    const auto edge = static_cast<std::uint32_t>(2 * position + (b == m_Centre ? 0 : 1));
    const auto first = std::find_if(m_Filed.begin(), m_Filed.end(), [&](const FiledFace& f) { return f.Edge >= edge; });
    const auto last = std::find_if(first, m_Filed.end(), [&](const FiledFace& f) { return f.Edge > edge; });
    return {m_FacesOnly.data() + (first - m_Filed.begin()), static_cast<std::size_t>(last - first)};
}

void CurrentExtraction::SortIfNeeded() const {
    if (m_IsSorted) return;
    std::sort(m_Filed.begin(), m_Filed.end(), [](const FiledFace& f, const FiledFace& g) {
        if (f.Edge != g.Edge) return f.Edge < g.Edge;
        return f.Face->Value != g.Face->Value ? f.Face->Value > g.Face->Value : f.Arrival < g.Arrival;
    });
    m_FacesOnly.clear();
    for (const FiledFace& f : m_Filed) m_FacesOnly.push_back(f.Face);
    m_IsSorted = true;
}

void CurrentExtraction::Clear() {
    m_Filed.clear();
    m_FacesOnly.clear();
}

}  // namespace kyl::Algo::Reconstruction::FindSurface
