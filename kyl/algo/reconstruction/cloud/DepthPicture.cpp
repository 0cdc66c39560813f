// A depth buffer. Its pixels needn't be square: the surface always fills the picture, so a pole is as wide as a wall.
#include "kyl/algo/reconstruction/cloud/DepthPicture_internal.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <limits>
#include <utility>

#include "kyl/data/primitive/GBBox.h"

namespace kyl::Algo::Reconstruction::Details {

namespace {

struct Pixel {
    double Height = -std::numeric_limits<double>::infinity();
    const Corners* Nearest = nullptr;
};

// Row by row. A pixel shows what lies at its middle.
struct Picture {
    int Side;
    std::vector<Pixel> Pixels{std::size_t(Side) * std::size_t(Side)};

    // The first row or column whose middle lies behind a place.
    int FirstBehind(double place) const { return int(std::clamp(place + 0.5, 0.0, double(Side))); }
};

// The corners are placed in the picture, in pixels; only their height towards the viewer is a length.
void Draw(const Corners& triangle, const Corners& placed, Picture& picture) {
    const auto [low, high] = std::minmax({placed[0].y, placed[1].y, placed[2].y});
    for (int row = picture.FirstBehind(low); row < picture.FirstBehind(high); ++row) {
        const double y = row + 0.5;
        std::array<GVector3, 2> ends;  // where two edges cross the row
        std::size_t found = 0;
        for (std::size_t k = 0; k < 3; ++k) {
            const GVector3 &a = placed[k], &b = placed[(k + 1) % 3];
            if ((a.y < y) != (b.y < y)) ends[found++] = a + (b - a) * ((y - a.y) / (b.y - a.y));
        }
        if (ends[0].x > ends[1].x) std::swap(ends[0], ends[1]);
        for (int column = picture.FirstBehind(ends[0].x); column < picture.FirstBehind(ends[1].x); ++column) {
            const double share = (column + 0.5 - ends[0].x) / (ends[1].x - ends[0].x);
            const double height = ends[0].z + share * (ends[1].z - ends[0].z);
            Pixel& pixel = picture.Pixels[std::size_t(row) * std::size_t(picture.Side) + std::size_t(column)];
            if (height > pixel.Height) pixel = {height, &triangle};
        }
    }
}

}  // namespace

Sight LookAt(const std::vector<Corners>& surface, double azimuth, double elevation) {
    const GVector3 right(-std::sin(azimuth), std::cos(azimuth), 0.0);
    const GVector3 viewer(std::cos(elevation) * std::cos(azimuth), std::cos(elevation) * std::sin(azimuth),
                          std::sin(elevation));
    const GVector3 up = Cross(viewer, right);
    GBBox frame;
    for (const Corners& triangle : surface)
        for (const GVector3& p : triangle) frame.Update(GPointDouble(Dot(p, right), Dot(p, up), 0.0));
    // Some 16 pixels for each triangle are enough.
    const int side = std::clamp(int(4.0 * std::sqrt(double(surface.size()))), 8, 256);
    const GVector3 low(frame.GetLowerPt()), pixel = frame.GetDiagonal() / side;
    if (!(pixel.x > 0.0 && pixel.y > 0.0)) return {};

    Picture picture{side};
    for (const Corners& triangle : surface) {
        Corners placed;
        for (std::size_t k = 0; k < 3; ++k) {
            const GVector3& p = triangle[k];
            placed[k] = {(Dot(p, right) - low.x) / pixel.x, (Dot(p, up) - low.y) / pixel.y, Dot(p, viewer)};
        }
        Draw(triangle, placed, picture);
    }
    Sight sight;
    for (const Pixel& shown : picture.Pixels) {
        if (!shown.Nearest) continue;
        const auto& [a, b, c] = *shown.Nearest;
        const double facing = Dot(Cross(b - a, c - a).Normalized(), viewer);
        (facing > 0.0 ? sight.Fronts : sight.Backs) += pixel.x * pixel.y;
        if (std::abs(facing) > 0.8) sight.Straight += pixel.x * pixel.y;  // also where noise tilts it
    }
    return sight;
}

}  // namespace kyl::Algo::Reconstruction::Details
