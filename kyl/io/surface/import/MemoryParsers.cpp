// Hands out triangles that already lie in memory: in arrays as for OpenGL, as three points each, or as a set with
// indices. Triangles that name a missing vertex are left out and counted.
#include <algorithm>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/io/surface/import/FindAll_internal.h"
#include "kyl/io/surface/import/MemorySources.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/import/TriangleSoup_internal.h"

namespace kyl::IO::MeshImport {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// Both ways to read go through GetVertex and GetPosition, which hide the layout of the arrays.
// Next tests one triangle at a time. TakeAll tests all corners at once and, if one is bad, goes
// back to the base class, which calls Next, so both leave out the same triangles.
class GlArrays : public MeshLineParser {
public:
    explicit GlArrays(const GlPolyArrays& arrays) : m_Arrays(arrays) {
        Total = ExpectedTriangles = std::uint64_t(std::max(0, arrays.TriangleCount));
        // With more vertices than corners, VertexCount stays 0 and TakeAll hands out loose points
        // instead of copying all vertices: 4 vertices and 2 triangles give 4, as 4 <= 6, but 1000
        // vertices and 2 triangles give 0.
        if (m_Count <= 3 * Total) VertexCount = m_Count;
        if (!arrays.TextureCoordinates) return;
        for (std::size_t i = 0; i < 2 * m_Count; i += 2)
            m_Coordinates.push_back({double(arrays.TextureCoordinates[i]), double(arrays.TextureCoordinates[i + 1])});
        // The span is set once the vector is full, as growing it could move the numbers that the
        // span points to.
        TextureCoordinates = m_Coordinates;
    }
    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo& info) override {
        // A good triangle returns before ++ErrorCount, so only bad ones are counted. Consumed
        // moves on before the test, else a bad triangle would be read again and again.
        for (; Consumed < Total; ++ErrorCount) {
            std::uint32_t v[3];
            for (std::size_t k = 0; k < 3; ++k) v[k] = GetVertex(3 * Consumed + k);
            ++Consumed;
            if (std::any_of(v, v + 3, [this](std::uint32_t i) { return i >= m_Count; })) continue;
            for (std::size_t k = 0; k < 3; ++k) {
                corners[k].Position = GetPosition(v[k]);
                info.VertexNumbers[k] = v[k];
                info.TextureIndices[k] = std::int32_t(v[k]);
            }
            return true;
        }
        return false;
    }

    void TakeAll(TriangleSoup& soup, General::Thermometer* progress) override {
        LargeArray<std::uint32_t> corners(VertexCount > 0 ? 3 * Total : 0);
        // The test also stores: FindAll runs it for each corner, so the array is full afterwards.
        // Each call writes its own element only, so the cores don't collide.
        const auto isMissing = [&](std::size_t i) { return (corners[i] = GetVertex(i)) >= m_Count; };
        // Nothing has gone into the soup yet, so the base class can begin afresh when a corner is
        // bad or VertexCount is 0.
        if (corners.empty() || !FindAll(corners.size(), isMissing).empty())
            return MeshLineParser::TakeAll(soup, progress);
        soup.Corners = std::move(corners);
        soup.Points.resize(m_Count);
        ParallelForEach(Indices(soup.Points), [&](std::size_t i) { soup.Points[i] = GetPosition(i); });
        if (m_Coordinates.empty()) return;
        // Images and TextureIndices both get one entry for each triangle. Texture coordinates are
        // numbered like the vertices, so the corners serve as their indices too.
        soup.Images.assign(Total, nullptr);
        for (std::size_t i = 0; i < 3 * Total; i += 3)
            soup.TextureIndices.push_back(
                {std::int32_t(soup.Corners[i]), std::int32_t(soup.Corners[i + 1]), std::int32_t(soup.Corners[i + 2])});
    }

private:
    std::uint32_t GetVertex(std::size_t i) const {
        if (!m_Arrays.Indices) return std::uint32_t(i);
        const std::uint32_t v = m_Arrays.WideIndices ? static_cast<const std::uint32_t*>(m_Arrays.Indices)[i]
                                                     : static_cast<const std::uint16_t*>(m_Arrays.Indices)[i];
        // A 0 among one-based indices wraps round to 4294967295, which is above any m_Count and so
        // counts as a missing vertex.
        return m_Arrays.OneBased ? v - 1 : v;
    }
    GPointDouble GetPosition(std::size_t v) const {
        if (m_Arrays.DoubleVertices) {
            const double* const p = static_cast<const double*>(m_Arrays.Vertices) + 3 * v;
            return {p[0], p[1], p[2]};
        }
        const float* const p = static_cast<const float*>(m_Arrays.Vertices) + 3 * v;
        return {double(p[0]), double(p[1]), double(p[2])};
    }

    const GlPolyArrays& m_Arrays;
    // Must stay below m_Arrays, from which it is initialised.
    const std::size_t m_Count = std::size_t(std::max(0, m_Arrays.VertexCount));  // of vertices
    std::vector<std::array<double, 2>> m_Coordinates;
};

class PointTriples : public MeshLineParser {
public:
    explicit PointTriples(const Collection::TableClusterOf<GPointDouble>& points) : m_Points(points) {
        // The division drops a remainder: of 8 points, the last 2 are never read.
        Total = ExpectedTriangles = points.size() / 3;
    }
    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo&) override {
        if (Consumed == Total) return false;
        for (std::size_t k = 0; k < 3; ++k) corners[k].Position = m_Points[3 * Consumed + k];
        ++Consumed;
        return true;
    }

private:
    const Collection::TableClusterOf<GPointDouble>& m_Points;
};

class IndexedTriangles : public MeshLineParser {
public:
    explicit IndexedTriangles(IndexedTriangleSet& set) : m_Set(set) {
        Total = ExpectedTriangles = set.Triangles.size();
        if (set.HasValues) ValueType = 1;
        // A soup has no room for extra data. TakeAll therefore gives positions and corners only
        // and leaves Consumed alone, so that Next can follow from the first triangle.
        IsPlain = false;
    }
    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo& info) override {
        if (Consumed == Total) return false;
        TriangleRecord& record = m_Set.Triangles[Consumed++];
        info.Source = &record;
        for (int k = 0; k < 3; ++k) {
            const MeshVertex& v = m_Set.Vertices[record.Vertices[k]];
            CopyCorner(v, corners[k]);
            corners[k].Attrib = v.Attrib;
            corners[k].ExtraData = v.ExtraData;  // a copy, since this triangle may be left out
        }
        return true;
    }
    void TakeAll(TriangleSoup& soup, General::Thermometer*) override {
        // The points keep the order of the set, so the vertex numbers in the records hold for the
        // soup as well, provided that it was empty.
        for (std::size_t i = 0; i < m_Set.Vertices.size(); ++i) soup.Points.push_back(m_Set.Vertices[i].Position);
        for (std::size_t i = 0; i < m_Set.Triangles.size(); ++i)
            soup.Corners.insert(soup.Corners.end(), m_Set.Triangles[i].Vertices, m_Set.Triangles[i].Vertices + 3);
    }

private:
    IndexedTriangleSet& m_Set;
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenGlArrays(const GlPolyArrays& arrays) { return std::make_unique<GlArrays>(arrays); }
std::unique_ptr<MeshLineParser> OpenPointTriples(const void* points) {
    return std::make_unique<PointTriples>(*static_cast<const Collection::TableClusterOf<GPointDouble>*>(points));
}
std::unique_ptr<MeshLineParser> OpenIndexedTriangles(IndexedTriangleSet& set) {
    return std::make_unique<IndexedTriangles>(set);
}

}  // namespace kyl::IO::MeshImport
