#include "kyl/data/surface/attribute/ColorContrast_internal.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstddef>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface::Details {

using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;
using Primitive::ColorValue;

namespace {

Rgb RgbOf(ColorValue color) {
    Rgb rgb{};
    color.GetRGB(rgb[0], rgb[1], rgb[2]);
    return rgb;
}

using Color = std::array<float, 3>;

Color From(const Color& a, const Rgb& b) { return {float(b[0]) - a[0], float(b[1]) - a[1], float(b[2]) - a[2]}; }
float DotOf(const Color& a, const Color& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

// By how much the centre of a triangle should change so that it looks as before.
Color MissingAtCenter(const Triangle& t, const ColorBelow& was, const std::vector<Color>& colors) {
    constexpr float Rounding = 2.0f;  // in levels
    Color now{};
    for (const MeshVertex* const corner : t.Vertex)
        for (std::size_t i = 0; i < 3; ++i) now[i] += colors[corner->TableIndex][i] / 3.0f;
    Color difference = From(now, was.AtCenter);
    for (float& part : difference)
        if (std::abs(part) <= Rounding) part = 0.0f;
    return difference;
}

// Of a vertex: by how much it should change for the centres of its triangles.
Color WantedChange(const MeshVertex& v, const std::vector<ColorBelow>& below, const std::vector<Color>& missing) {
    constexpr float Share = 1.5f;  // of the difference
    Color sum{};
    float area = 0.0f;
    Primitive::WalkFan(v.TriUsing, &v, [&](const Triangle& t, int) {
        const float ofTriangle = below[t.TableIndex].Area;
        if (!(ofTriangle > 0.0f)) return;
        area += ofTriangle;
        for (std::size_t i = 0; i < 3; ++i) sum[i] += ofTriangle * missing[t.TableIndex][i];
    });
    for (float& part : sum) part *= area > 0.0f ? Share / area : 0.0f;
    return sum;
}

// As far in that direction as leads towards a colour that was there: so there are no new hues.
Color Changed(const MeshVertex& v, const std::vector<ColorBelow>& below, const Color& own, const Color& change) {
    Color best{};
    float most = 0.0f;
    Primitive::WalkFan(v.TriUsing, &v, [&](const Triangle& t, int) {
        if (!(below[t.TableIndex].Area > 0.0f)) return;
        for (const Rgb& corner : below[t.TableIndex].Corners) {
            const Color way = From(own, corner);
            const float along = DotOf(way, change), square = DotOf(way, way);
            if (!(along > 0.0f) || along * along <= most * square) continue;
            most = along * along / square;
            const float share = std::min(along / square, 1.0f);
            best = {share * way[0], share * way[1], share * way[2]};
        }
    });
    return {own[0] + best[0], own[1] + best[1], own[2] + best[2]};
}

}  // namespace

ColorBelow::ColorBelow(const Triangle& t, const Triangle& below, const std::array<double, 3>& weights)
    : Area(float(t.GetArea())),
      AtCenter(RgbOf(MixedColor(GPolyhedron::RgbColor, {below.Vertex[0], below.Vertex[1], below.Vertex[2]}, weights))),
      Corners{RgbOf(below.Vertex[0]->Colour), RgbOf(below.Vertex[1]->Colour), RgbOf(below.Vertex[2]->Colour)} {}

void KeepContrast(const std::vector<ColorBelow>& below, const std::vector<MeshVertex*>& vertices,
                  const GPolyhedron& mesh) {
    constexpr int Steps = 2;
    std::vector<Color> colors(mesh.Vertices.size());
    ParallelForEach(MakeBlockedRange(mesh.Vertices),
                    [&colors](const MeshVertex* v) { colors[v->TableIndex] = From({}, RgbOf(v->Colour)); });
    std::vector<Color> missing(below.size());
    for (int step = 0; step < Steps; ++step) {
        std::vector<std::uint8_t> isBeside(colors.size());  // vertices of triangles that miss anything
        ParallelForEach(MakeBlockedRange(mesh.Triangles), [&](const Triangle* t) {
            const ColorBelow& was = below[t->TableIndex];
            if (!(was.Area > 0.0f)) return;
            const Color& found = missing[t->TableIndex] = MissingAtCenter(*t, was, colors);
            if (found == Color()) return;
            for (const MeshVertex* const corner : t->Vertex)
                std::atomic_ref(isBeside[corner->TableIndex]).store(1, std::memory_order_relaxed);
        });
        ParallelForEach(MakeBlockedRange(vertices), [&](const MeshVertex* v) {
            if (!isBeside[v->TableIndex]) return;
            const Color change = WantedChange(*v, below, missing);
            if (change != Color()) colors[v->TableIndex] = Changed(*v, below, colors[v->TableIndex], change);
        });
    }
    ParallelForEach(MakeBlockedRange(vertices), [&colors](MeshVertex* v) {
        const auto byteAt = [&](std::size_t i) { return std::uint8_t(std::lround(colors[v->TableIndex][i])); };
        if (const Rgb rgb{byteAt(0), byteAt(1), byteAt(2)}; rgb != RgbOf(v->Colour))
            v->Colour.SetRGB(rgb[0], rgb[1], rgb[2]);
    });
}

}  // namespace kyl::Data::Surface::Details
