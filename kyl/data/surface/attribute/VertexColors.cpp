#include "kyl/data/surface/attribute/VertexColors_internal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/Simd_internal.h"

namespace kyl::Data::Surface {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using Primitive::ColorValue;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Parts = VertexColors::Parts;
namespace Simd = Partition::Simd;
using Simd::Float4;
using Simd::Int4;

namespace {

constexpr float AsGrey = std::numbers::sqrt3_v<float>;  // that has three parts
constexpr float Missing = -1.0f;                        // as far from the lowest value as the highest is

}  // namespace

VertexColors::VertexColors(const MeshCore& mesh) : m_Type(mesh.GetType()) {
    if (m_Type == MeshCore::FloatValue && (mesh.GetGradientRange(m_Low, m_High) != 0 || !(m_Low < m_High)))
        m_Type = MeshCore::NoValue;
}

float VertexColors::ValueOf(ColorValue color) const {
    const float place = m_Type == MeshCore::FloatValue ? (color.GetValueFloat() - m_Low) / (m_High - m_Low)
                                                       : float(color.GetValueComp127()) / float(ColorValue::NoCode - 1);
    return AsGrey * (color.HasValue() ? std::clamp(place, 0.0f, 1.0f) : Missing);
}

ColorValue VertexColors::From(const Parts& parts) const {
    ColorValue color;
    const float place = parts[3] / AsGrey;
    if (m_Type == MeshCore::FloatValue) {
        color.SetValueFloat(place < 0.0f ? ColorValue::NoValue : m_Low + place * (m_High - m_Low));
        return color;
    }
    // Given floats, SetRGB cuts off what is beyond a whole byte: each mean would be a little darker.
    const auto byteOf = [](float part) { return std::uint8_t(std::lround(255.0f * part)); };
    color.SetRGB(byteOf(parts[0]), byteOf(parts[1]), byteOf(parts[2]));
    if (m_Type != MeshCore::RgbColor && place >= 0.0f)
        color.SetCompressedValue(std::uint8_t(std::lround(place * float(ColorValue::NoCode - 1))));
    return color;
}

// ---- Grain

namespace {

constexpr std::size_t MostAround = 16;  // neighbours that are asked: more tell nothing new

// Calls visit(neighbour, left, right) for the edges at a vertex that have a triangle at each side, with the third
// corners of these.
template <class Visit>
void VisitEdgesAround(const MeshVertex& v, const Visit& visit) {
    std::size_t count = 0;
    Primitive::WalkFan(v.TriUsing, &v, [&](const Triangle& t, int corner) {
        const Triangle* const across = corner < 0 ? nullptr : t.Neighbor[corner];
        if (!across) return false;
        const MeshVertex* const end = t.Vertex[NextCorner(corner)];
        const auto right =
            std::ranges::find_if(across->Vertex, [&](const MeshVertex* w) { return w != &v && w != end; });
        if (right != std::end(across->Vertex)) visit(*end, *t.Vertex[PreviousCorner(corner)], **right);
        return ++count == MostAround;
    });
}

float SquareOf(const Parts& p) { return p[0] * p[0] + p[1] * p[1] + p[2] * p[2] + p[3] * p[3]; }

float Difference(const Parts& a, const Parts& b) {
    return std::sqrt(SquareOf({a[0] - b[0], a[1] - b[1], a[2] - b[2], a[3] - b[3]})) / AsGrey;
}

// Lane by lane; 0 of none. For so few numbers, counting takes a part of the time of any sorting.
Float4 MedianOf(std::span<const Float4> numbers) {
    const int rank = (int(numbers.size()) - 1) / 2;
    Float4 median = {};
    for (const Float4 number : numbers) {
        Int4 smaller = {}, notLarger = {};
        for (const Float4 other : numbers) {
            smaller -= other < number;  // where it holds, a comparison gives -1
            notLarger -= other <= number;
        }
        median = (smaller <= rank) & (notLarger > rank) ? number : median;
    }
    return median;
}

// Two triangles make about a parallelogram. Where a colour changes evenly, the ends of its diagonals have the same sum,
// and also where a border runs between two neighbouring corners and the others. So it takes scatter to move the median.
float ScatterAt(const MeshVertex& v, const VertexColors& colors, double smallestSeen) {
    const auto partsOf = [&colors](const MeshVertex& of) {
        const Parts parts = colors.Of(of.Colour);
        return Float4{parts[0], parts[1], parts[2], parts[3]};
    };
    const Float4 own = partsOf(v);
    std::array<Float4, MostAround> differences;  // by parts, as these mostly change together
    std::size_t known = 0;
    std::array<const MeshVertex*, 2> former = {};
    std::array<Float4, 2> ofFormer;
    double length = 0.0;
    int count = 0;
    VisitEdgesAround(v, [&](const MeshVertex& end, const MeshVertex& left, const MeshVertex& right) {
        length += (end.Position - v.Position).Length();
        ++count;
        // Mostly the edges come one after the other, and only the vertex to the right is new.
        const Float4 c = &left == former[0] ? ofFormer[0] : partsOf(left),
                     b = &end == former[1] ? ofFormer[1] : partsOf(end), d = partsOf(right);
        former = {&end, &right};
        ofFormer = {b, d};
        if (std::min({own[3], b[3], c[3], d[3]}) >= 0.0f) differences[known++] = 0.5f * Simd::Abs(own + b - c - d);
    });
    const double hidden = count == 0 ? 0.0 : std::clamp(2.0 - 2.0 * length / (smallestSeen * count), 0.0, 1.0);
    if (!(hidden > 0.0)) return 0.0f;     // also where points aren't finite
    constexpr float ToDeviation = 1.75f;  // from this median
    const Float4 medians = MedianOf(std::span(differences).first(known));
    return float(hidden) * ToDeviation * std::sqrt(SquareOf({medians[0], medians[1], medians[2], medians[3]})) / AsGrey;
}

}  // namespace

// Lee's sigma filter: the mean of those neighbours that may differ by scatter alone. So borders stay in their places.
CalmColors WithoutGrain(const MeshCore& mesh, const VertexColors& colors) {
    constexpr double SmallestSeen = 0.005;  // of the mesh's size, from two steps away; half of it isn't seen at all
    GPointDouble low, high;
    mesh.GetBoundingBox(low, high);
    const double smallest = SmallestSeen * (high - low).Length();

    const auto& vertices = mesh.Vertices;
    std::vector<Parts> own(vertices.size());
    std::vector<float> scatter(vertices.size());
    ParallelForEach(Indices(own), [&](std::size_t i) {
        own[i] = colors.Of(vertices[i]->Colour);
        scatter[i] = ScatterAt(*vertices[i], colors, smallest);
    });

    CalmColors calm{own, std::vector<float>(own.size())};
    if (std::ranges::count(scatter, 0.0f) == std::ssize(scatter)) return calm;
    ParallelForEach(Indices(own), [&](std::size_t i) {
        constexpr float MostDeviations = 3.0f, MostDifference = 0.9f;  // a missing value differs by more
        std::array<std::uint32_t, MostAround> around;
        std::array<Float4, MostAround + 1> scatters{Float4{scatter[i]}};
        std::size_t count = 0, calmCount = scatter[i] == 0.0f;
        VisitEdgesAround(*vertices[i], [&](const MeshVertex& end, const MeshVertex&, const MeshVertex&) {
            if (!vertices.IsPresent(&end)) return;
            around[count++] = end.TableIndex;
            scatters[count] = Float4{scatter[end.TableIndex]};
            calmCount += scatter[end.TableIndex] == 0.0f;
        });
        if (2 * calmCount > count || own[i][3] < 0.0f) return;  // then the median is 0
        const float usual = MedianOf(std::span(scatters).first(count + 1))[0];
        calm.Scatter[i] = usual;
        Parts& mean = calm.Colors[i];
        float weight = 1.0f;
        for (const std::uint32_t j : std::span(around).first(count)) {
            if (Difference(own[i], own[j]) > std::min(MostDeviations * usual, MostDifference)) continue;
            for (std::size_t k = 0; k < mean.size(); ++k) mean[k] += own[j][k];
            ++weight;
        }
        for (float& part : mean) part /= weight;
    });
    return calm;
}

}  // namespace kyl::Data::Surface
