#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>
#include <tuple>

#include "kyl/data/line/GMultiLine.h"

#include "kyl/testing/Random.h"

namespace kyl::Data::Line {
namespace {

using Lines = std::vector<std::unique_ptr<GMultiLine>>;

GPointDouble At(double x, double y = 0.0) { return {x, y, 0.0}; }

std::string Text(const GMultiLine& line) {
    std::ostringstream text;
    for (const GPointDouble& p : line.GetPoints()) {
        text << (text.tellp() > 0 ? " " : "") << p.x;
        if (p.y != 0.0) text << "," << p.y;
    }
    return text.str();
}

TEST(GMultiLineJoining, Ends) {
    const GMultiLine self{At(0), At(1)}, apart{At(2), At(3)}, touching{At(1), At(3)};
    const struct {
        const char* Name;
        GMultiLine Other;
        int Mode;
        double Offset;
        std::string Expected;
    } cases[] = {
        {"first to first", apart, 1, 0.0, "3 2 0 1"},
        {"first to last", apart, 2, 0.0, "2 3 0 1"},
        {"last to first", apart, 3, 0.0, "0 1 2 3"},
        {"last to last", apart, 4, 0.0, "0 1 3 2"},
        {"no such ends", apart, 5, 0.0, "0 1"},
        {"a common end", touching, 3, 0.0, "0 1 3"},
        {"a detour", apart, 3, 0.5, "0 1 1,0.5 2,0.5 2 3"},
        {"a detour in front", apart, 1, 0.5, "3 2 2,0.5 0,0.5 0 1"},
    };
    for (const auto& c : cases) {
        GMultiLine line(self);
        line.JoinAtEnds(std::make_unique<GMultiLine>(c.Other), c.Mode, c.Offset, &GVector3::ZDir, nullptr);
        EXPECT_EQ(Text(line), c.Expected) << c.Name;
    }
    // Without a normal, the detour lies in the plane of the ends.
    GMultiLine bent{At(0, 5), At(1)};
    bent.JoinAtEnds(std::make_unique<GMultiLine>(apart), 3, 0.5, nullptr, nullptr);
    EXPECT_EQ(Text(bent), "0,5 1 1,0.5 2,0.5 2 3");
}

TEST(GMultiLineJoining, Chains) {
    GMultiLine ring{At(0, 9), At(2, 9), At(2, 11), At(0, 11)};
    ring.Close();
    const GMultiLine a{At(0), At(1)}, b{At(3), At(2)}, c{At(4), At(5)}, half{At(0), At(1), At(1, 1)},
        rest{At(1, 1), At(0)};
    const struct {
        const char* Name;
        std::vector<GMultiLine> Lines;
        short Mode;
        double Offset;
        std::vector<std::string> Expected;
        double Result;
    } cases[] = {
        {"nothing", {}, 1, 0.0, {}, 0.0},
        {"scrambled", {b, c, a}, 0, 0.0, {"5 4 3 2 1 0"}, 0.0},
        {"a ring stays apart", {ring, b, a}, 0, 0.0, {"3 2 1 0", "0,9 2,9 2,11 0,11 0,9"}, 0.0},
        {"the longest is a ring", {ring, b, c, a}, 1, 0.0, {"0,9 2,9 2,11 0,11 0,9"}, 8.0},
        {"the longest is open", {a, c, {At(5), At(15)}}, 1, 0.0, {"0 1 4 5 15"}, 15.0},
        {"halves make a ring", {half, rest, c}, 0, 0.0, {"4 5", "1,1 0 1 1,1"}, 0.0},
        {"in order", {a, c, b}, 2, 0.5, {"0 1", "1 1,0.5 2,0.5 2", "2 3", "3 3,0.5 4,0.5 4", "4 5"}, 0.0},
        {"in order, straight", {a, c, b}, 2, 0.0, {"0 1", "1 2", "2 3", "3 4", "4 5"}, 0.0},
        {"with steps of its own",
         {{At(0), At(1), At(1, 1), At(2, 1), At(2), At(3)}, {At(5), At(6)}},
         2,
         0.0,
         {"0 1 1,1 2,1 2 3", "3 5", "5 6"},
         0.0},
    };
    for (const auto& test : cases) {
        Lines lines;
        for (const GMultiLine& line : test.Lines) lines.push_back(std::make_unique<GMultiLine>(line));
        EXPECT_EQ(GMultiLine::ChainByClosestEnds(lines, test.Mode, test.Offset, &GVector3::ZDir, nullptr), test.Result)
            << test.Name;
        std::vector<std::string> found;
        for (const auto& line : lines) found.push_back(Text(*line));
        EXPECT_EQ(found, test.Expected) << test.Name;
    }
}

TEST(GMultiLineJoining, LongLinesAreToldApartAcrossSmallGaps) {
    Lines lines;
    for (const double start : {0.0, 100.0 + 2e-5}) {
        lines.push_back(std::make_unique<GMultiLine>());
        for (int i = 0; i < 4000; ++i) {
            const double x = start + 100.0 * (i % 2);
            lines.back()->InsertLast(At(x, 0.3 * x), 0.0);
        }
    }
    GMultiLine::ChainByClosestEnds(lines, 2, 0.0, &GVector3::ZDir, nullptr);
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0]->GetPointCount(), 4000u);
    EXPECT_EQ(lines[1]->GetPointCount(), 2u);
}

void ChainByAllPairs(Lines& lines) {
    Lines closed;
    while (true) {
        for (auto& line : lines) {
            if (line->IsClosed()) closed.push_back(std::move(line));
        }
        std::erase(lines, nullptr);
        const auto end = [&](std::size_t i, bool last) {
            return lines[i]->GetPoint(last ? lines[i]->GetPointCount() - 1 : 0);
        };
        std::tuple<double, std::size_t, std::size_t, int> best(1e300, 0, 0, 0);
        for (std::size_t i = 0; i < lines.size(); ++i) {
            for (std::size_t j = i + 1; j < lines.size(); ++j) {
                for (int mode = 1; mode <= 4 && !lines[i]->IsEmpty() && !lines[j]->IsEmpty(); ++mode) {
                    best = std::min(best, {(end(i, mode > 2) - end(j, mode % 2 == 0)).SquareLength(), i, j, mode});
                }
            }
        }
        const auto [square, i, j, mode] = best;
        if (mode == 0) break;
        std::swap(lines[j], lines.back());
        lines[i]->JoinAtEnds(std::move(lines.back()), mode, 0.0, nullptr, nullptr);
        lines.pop_back();
    }
    for (auto& ring : closed) lines.push_back(std::move(ring));
}

// On small grids, where many gaps are equal and chains close.
TEST(GMultiLineJoining, ChainsAsALookAtAllPairsDoes) {
    for (unsigned seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        const unsigned side = 2 + seed % 20;
        Lines fast, slow;
        for (unsigned n = 0; n < 40; ++n) {
            GMultiLine line;
            for (unsigned k = random() % 5; k > 0; --k) {
                const unsigned x = random() % side;
                line.InsertLast(At(x, random() % side), 0.0);
            }
            for (Lines* lines : {&fast, &slow}) lines->push_back(std::make_unique<GMultiLine>(line));
        }
        GMultiLine::ChainByClosestEnds(fast, 0, 0.0, nullptr, nullptr);
        ChainByAllPairs(slow);
        ASSERT_EQ(fast.size(), slow.size());
        for (std::size_t i = 0; i < fast.size(); ++i) ASSERT_EQ(Text(*fast[i]), Text(*slow[i]));
    }
}

TEST(GMultiLineJoining, ChainsManyPieces) {
    constexpr int Count = 20'000;
    Testing::Random random(1);
    Lines lines;
    for (int i = 0; i < Count; ++i) {
        lines.push_back(std::make_unique<GMultiLine>(GMultiLine{At(i), At(i + 0.5 + random() % 1000 * 4e-4)}));
    }
    std::shuffle(lines.begin(), lines.end(), random);
    EXPECT_NEAR(GMultiLine::ChainByClosestEnds(lines, 1, 0.0, nullptr, nullptr), Count - 0.3, 0.21);
    EXPECT_EQ(lines[0]->GetPointCount(), 2u * Count);
}

}  // namespace
}  // namespace kyl::Data::Line
