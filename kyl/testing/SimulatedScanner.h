// A hand scanner that looks down on a known surface z = Height(x, y), with the faults of a real one.
//
//     SimulatedScanner scanner{.Noise = 0.01};
//     for (const StripeData& stripe : scanner.Pass({0, 0, 0}, GVector3::XDir, 400, GVector3::YDir, 200)) ...
//
// Its direction is +z, towards the scanner, as that of a cloud's stripes is. To scan from another side, Transform what
// it gives. Of places and directions on the surface, only x and y count.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <vector>

#include "kyl/scanner/sensor/StripeData.h"
#include "kyl/scanner/sensor/TileData.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing {

struct SimulatedScanner {
    static double Waves(double x, double y) { return 2.0 * std::sin(x / 10.0) * std::cos(y / 10.0); }

    std::function<double(double x, double y)> Height = Waves;
    double Spacing = 0.25;    // of points, stripes and rows
    double Noise = 0.0;       // the standard deviation of z
    double SpikeShare = 0.0;  // of the points, which lie too high by SpikeHeight
    double SpikeHeight = 5.0;
    std::function<bool(double x, double y)> IsGap = {};  // where nothing is measured
    double StandOff = 100.0;                             // the scanner's z; it stands over the middle of what it sees
    Random Chance{1};
    unsigned NextTile = 1;  // identifier

    // So many rays, from a place on. Each stretch between gaps is a run.
    Scanner::StripeData Stripe(const GPointDouble& start, const GVector3& along, unsigned rays) {
        std::vector<GPointDouble> points;
        std::vector<int> runs;
        bool isInRun = false;
        for (unsigned i = 0; i < rays; ++i) {
            const std::optional<GPointDouble> p = Measure(start + i * Step(along));
            if (p && !isInRun) runs.insert(runs.end(), 2, int(points.size()));
            isInRun = p.has_value();
            if (!p) continue;
            runs.back() = int(points.size());
            points.push_back(*p);
        }
        const GPointDouble position = Over(start + 0.5 * (rays - 1.0) * Step(along));
        Scanner::StripeData stripe(&GVector3::ZDir, &position, false);
        std::ranges::copy(runs, stripe.ReAlloc(unsigned(points.size()), unsigned(runs.size() / 2), nullptr));
        std::ranges::copy(points, stripe.GetPoints().begin());
        return stripe;
    }

    // Stripes side by side, as the hand moves.
    std::vector<Scanner::StripeData> Pass(const GPointDouble& start, const GVector3& along, unsigned rays,
                                          const GVector3& motion, unsigned stripeCount) {
        std::vector<Scanner::StripeData> stripes;
        for (unsigned i = 0; i < stripeCount; ++i) stripes.push_back(Stripe(start + i * Step(motion), along, rays));
        return stripes;
    }

    // A row runs in the direction given, and the next one lies to its right: as the lines of a picture seen from above.
    Scanner::TileData Tile(const GPointDouble& start, const GVector3& along, unsigned rows, unsigned columns) {
        const GVector3 right = Step(along), down = Cross(right, GVector3::ZDir);
        Scanner::TilePointGrid grid(rows, columns);
        for (unsigned r = 0; r < rows; ++r)
            for (unsigned c = 0; c < columns; ++c)
                if (const auto p = Measure(start + c * right + r * down)) grid.At(r, c) = Scanner::TilePoint(*p);
        const GPointDouble position = Over(start + 0.5 * (columns - 1.0) * right + 0.5 * (rows - 1.0) * down);
        Scanner::TileData tile(NextTile++, &GVector3::ZDir, &position);
        tile.SetGrid(std::move(grid));
        return tile;
    }

    double ErrorOf(const GPointDouble& p) const { return std::abs(p.z - Height(p.x, p.y)); }  // in z

private:
    GVector3 Step(const GVector3& direction) const {
        return GVector3(direction.x, direction.y, 0.0).Normalized() * Spacing;
    }
    GPointDouble Over(const GPointDouble& place) const { return {place.x, place.y, StandOff}; }
    std::optional<GPointDouble> Measure(const GPointDouble& place) {
        if (IsGap && IsGap(place.x, place.y)) return {};
        double z = Height(place.x, place.y);
        if (Noise > 0.0) z += Chance.Gaussian(Noise);
        if (SpikeShare > 0.0 && Chance.Number() < SpikeShare) z += SpikeHeight;
        return GPointDouble(place.x, place.y, z);
    }
};

}  // namespace kyl::Testing
