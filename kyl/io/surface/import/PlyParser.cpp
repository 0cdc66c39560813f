// Hands out the triangles of a PLY file, whose faces may have any number of corners. Convex faces are cut into fans on
// all cores, and the others one after the other.
#include <algorithm>
#include <array>
#include <optional>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/io/surface/import/FaceCutter_internal.h"
#include "kyl/io/surface/import/FindAll_internal.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/import/TriangleSoup_internal.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::MeshImport {

using Multithread::TBBHelper::BreakableParallelForRange;
using Multithread::TBBHelper::MakeBlockedRange;

namespace {

// The whole file is read at first: its faces name vertices that may stand anywhere.
class Ply : public MeshLineParser {
public:
    Ply(const FilePath& path, General::Thermometer* progress) {
        // Opened only to throw when that fails, before the loader starts; the result isn't kept.
        OpenToRead(path, EFileOpenMode::BinaryRead);
        // After a failure there are no faces, so that Next and TakeAll give nothing.
        if (LoaderPLY::PLYFileLoader(path).LoadPolyPLY(m_Vertices, m_Faces, progress) != 0) m_Faces = {};
        // Progress is counted in faces here, as NextFace does with Consumed. For faces with more
        // than three corners the expected number is too low.
        Total = ExpectedTriangles = m_Faces.GetCount();
        VertexCount = m_Vertices.Points.size();
        if (m_Vertices.ValueType == 0) return;
        ValueType = m_Vertices.ValueType;
        ValueMin = m_Vertices.Min;
        ValueMax = m_Vertices.Max;
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo& info) override {
        std::array<std::uint32_t, 3> v;
        if (!NextTriangle(v)) return false;
        for (std::size_t i = 0; i < 3; ++i) {
            corners[i].Position = m_Vertices.Points[v[i]];
            // Below VertexCount, since NextTriangle passes only vertices that exist; callers may
            // use it as an index.
            info.VertexNumbers[i] = v[i];
            if (!m_Vertices.Values.empty()) corners[i].Colour = m_Vertices.Values[v[i]];
        }
        return true;
    }

    // Takes the quickest way that fits: the indices as they are when all faces are triangles, else
    // all faces cut side by side. If a vertex is missing or a face can't be cut, the triangles
    // come one by one, which drops and counts the bad ones.
    void TakeAll(TriangleSoup& soup, General::Thermometer*) override {
        if (m_Faces.Indices.empty()) return;
        const bool isWhole = !IsAnyVertexMissing();
        if (isWhole && m_Faces.Ends.empty()) {
            soup.Corners = std::move(m_Faces.Indices);
        } else if (!isWhole || !CutAll(soup.Corners)) {
            soup.Corners.clear();
            for (std::array<std::uint32_t, 3> v; NextTriangle(v);)
                soup.Corners.insert(soup.Corners.end(), v.begin(), v.end());
        }
        // Points without corners would be taken for triangles of three points each, so they stay
        // here.
        if (soup.Corners.empty()) return;
        // Moved last, since the cutting above needs the places. Afterwards this source is used up.
        soup.Points = std::move(m_Vertices.Points);
        soup.Colours = std::move(m_Vertices.Values);
    }

private:
    bool IsAnyVertexMissing() const {
        // An empty result lets the search go on; a value breaks it off.
        const auto find = [this](const auto& chunk) {
            return std::any_of(chunk.begin(), chunk.end(), [this](std::uint32_t i) { return !HasVertex(i); })
                       ? std::optional(true)
                       : std::nullopt;
        };
        return BreakableParallelForRange(MakeBlockedRange(m_Faces.Indices), find).has_value();
    }
    bool HasVertex(std::uint32_t i) const { return i < m_Vertices.Points.size(); }

    // Each face has two triangles less than corners, so that their places are known before. Only those that aren't
    // convex are cut one after the other. False when a face can't be cut.
    bool CutAll(LargeArray<std::uint32_t>& corners) {
        const std::size_t count = m_Faces.GetCount();
        const auto isShort = [this](std::size_t face) { return m_Faces.GetFace(face).size() < 3; };
        // A shorter face would spoil the reckoning of places below, which takes two from each
        // face's corners.
        if (!FindAll(count, isShort).empty()) return false;
        // A triangle, a quadrangle and a pentagon have 12 indices, which gives 3 * (12 - 2 * 3) =
        // 18 corners, or 1 + 2 + 3 triangles.
        corners.resize(3 * (m_Faces.Indices.size() - 2 * count));
        const auto getTriangles = [&](std::size_t face) {
            const std::size_t first = face == 0 ? 0 : m_Faces.GetEnd(face - 1);
            // For that pentagon, face 2, there are 7 indices before it, so it starts at corner 3 *
            // (7 - 4) = 9.
            return corners.begin() + std::ptrdiff_t(3 * (first - 2 * face));
        };
        // The search does the work as well: it writes each convex face and returns only the
        // others. This can run on all cores, as each face writes to its own places.
        const std::vector<std::size_t> hard = FindAll(count, [&](std::size_t i) {
            const std::span<const std::uint32_t> face = m_Faces.GetFace(i);
            if (!IndexedFaceCutter::IsFan(face, m_Vertices.Points)) return true;
            auto corner = getTriangles(i);
            // A pentagon 0 to 4 gives 0 1 2, 0 2 3 and 0 3 4.
            for (std::size_t k = 2; k < face.size(); ++k)
                for (const std::uint32_t v : {face[0], face[k - 1], face[k]}) *corner++ = v;
            return false;
        });
        // Not m_Cutter: if this fails, NextTriangle must still start at the first face.
        IndexedFaceCutter cutter;
        for (const std::size_t i : hard) {
            if (!cutter.Begin(m_Faces.GetFace(i), m_Vertices.Points)) return false;
            for (auto corner = getTriangles(i); cutter.HasMore(); corner += 3) std::ranges::copy(cutter.Cut(), corner);
        }
        return true;
    }

    bool NextTriangle(std::array<std::uint32_t, 3>& v) {
        // The count goes up only when a triangle names a missing vertex; the rest of its face is
        // still tried.
        for (; m_Cutter.HasMore() || NextFace(); ++ErrorCount) {
            v = m_Cutter.Cut();
            if (std::ranges::all_of(v, [this](std::uint32_t i) { return HasVertex(i); })) return true;
        }
        return false;
    }
    bool NextFace() {
        // Consumed moves on even when a face can't be cut, which counts as one error.
        for (; Consumed < Total; ++ErrorCount)
            if (m_Cutter.Begin(m_Faces.GetFace(Consumed++), m_Vertices.Points)) return true;
        return false;
    }

    LoaderPLY::VertexList m_Vertices;
    LoaderPLY::FaceList m_Faces;
    IndexedFaceCutter m_Cutter;
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenPly(const FilePath& path, General::Thermometer* progress) {
    // May live on the stack, because the constructor reads the whole file before it returns.
    General::Thermometer reading(0.3, progress);
    return std::make_unique<Ply>(path, progress ? &reading : nullptr);
}

}  // namespace kyl::IO::MeshImport
