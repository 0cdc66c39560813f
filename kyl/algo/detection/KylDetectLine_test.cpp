/*
 * Drives the line detector as a user would, by picking mesh vertices near points, and checks the
 * paths, branches and vertex claims that result. The meshes are built from formulas, so that
 * expected lengths, counts and crests can be worked out by hand. A Tool joins a mesh and its
 * detector, and keeps the pieces that were handed out; the tests rely on these sharing their
 * points with the detector's own. Most scenarios draw or trace a current line, validate it, and
 * then ask which vertices are nodes, claimed or free again. The last ones use random edits and
 * hard meshes, where rules are checked instead of exact results.
 */
#include "kyl/algo/detection/KylDetectLine.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <set>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Detection {
namespace {

using namespace Testing;
using Lines = std::vector<Multiline>;
using Add = KylDetectLine::AddResult;
using Delete = KylDetectLine::DeleteMode;
using Info = KylDetectLine::VertexInfo;
using Move = KylDetectLine::MoveResult;
using Path = KylDetectLine::PathType;

// A detector, and a user who picks the vertices nearest to points.
struct Tool {
    explicit Tool(GPolyhedron shape) : mesh(std::move(shape)), detector(mesh, nullptr, nullptr) {}

    // Takes the vertex at the least squared distance, and the first one if several are equally
    // near. The mesh must have a vertex, as the result of the search is dereferenced unchecked.
    MeshVertex* At(const GPointDouble& p) {
        return *std::ranges::min_element(mesh.Convert().Vertices, {},
                                         [&](const MeshVertex* v) { return (v->Position - p).SquareLength(); });
    }
    // Without a position the node goes to the end of the line. A piece is kept only if the
    // detector filled it, so a first node or a refused one leaves the list as it was, and the
    // indices in pieces follow the order of creation, not that along the line.
    int AddNode(const GPointDouble& p, int position = INT_MAX, Thermometer* gauge = nullptr) {
        Multiline piece;
        const int result = detector.AddNewNode(At(p), position, pathType, piece, gauge, options, -1.0);
        if (!piece.IsEmpty()) pieces.push_back(piece);
        return result;
    }
    void Draw(const std::vector<GPointDouble>& points) {
        // Results up to FirstNode count as success, so this depends on the order of the values in
        // AddResult.
        for (const GPointDouble& p : points) EXPECT_LE(AddNode(p), Add::FirstNode);
    }
    int MoveNode(const GPointDouble& from, const GPointDouble& to) {
        return detector.MoveNode(At(from), At(to), nullptr, options, -1.0);
    }
    Lines Validate(bool merge = false, bool smooth = false) {
        Lines lines;
        detector.ValidateCurrentLine(merge, smooth, true, lines);
        return lines;
    }
    Lines Trace(const GPointDouble& seed, int mode) {
        Lines lines;
        const int count = detector.CreateLineFromOneNode(At(seed), mode, pathType, lines, nullptr, options, -1.0);
        // A failure gives a negative count, which can't equal a size, so failed traces are
        // reported here as well.
        EXPECT_EQ(count, int(lines.size()));
        return lines;
    }
    int InfoAt(const GPointDouble& p) { return detector.GetInfoVertex(At(p)); }
    // Gives table indices in a set, so that the claims before and after an edit can be compared as
    // a whole.
    std::set<unsigned> All(int info) {
        std::set<unsigned> indices;
        for (MeshVertex* const v : mesh.Convert().Vertices)
            if (detector.GetInfoVertex(v) == info) indices.insert(v->TableIndex);
        return indices;
    }

    // Must stay before the detector: members are initialised in the order of their declaration,
    // and the detector is constructed from this mesh.
    Mesh mesh;
    KylDetectLine detector;
    Lines pieces;
    int pathType = Path::SameConvexity, options = 0;
};

// Nothing bends on this sheet, so paths go by length alone. Its 12 by 12 cells have 13 * 13 = 169
// vertices one unit apart, on which the counts and lengths in the tests rest.
struct FlatTool : Tool {
    FlatTool() : Tool(Shapes::Sheet(12, 12)) { pathType = Path::Shortest; }
};

// A height field over points that are shaken, as those of a scan.
GPolyhedron Scanned(int columns, int rows, const std::function<double(double, double)>& height, unsigned seed = 5) {
    // The same seed gives the same mesh in each run. The height is taken at the shaken place, so
    // the vertices still lie on the surface; only their spacing is uneven.
    Random random(seed);
    return Shapes::Mapped(Shapes::Sheet(columns, rows), [&](const GPointDouble& p) {
        const double x = p.x + random.Number(-0.2, 0.2), y = p.y + random.Number(-0.2, 0.2);
        return GPointDouble(x, y, height(x, y));
    });
}
// The crest winds between y = 8 and y = 16. The dyke is 2 high there and falls to 2 / e, about
// 0.74, at 3 units to the side in y.
double Crest(double x) { return 12 + 4 * std::sin(x / 8); }
double Dyke(double x, double y) { return 2 * std::exp(-std::pow((y - Crest(x)) / 3, 2)); }

TEST(KylDetectLine, FollowsTheEdgesOfABoxAndClosesAFace) {
    for (const int options : {0, 2, 3}) {
        SCOPED_TRACE(options);
        Tool tool(Shapes::GriddedCube(8, 8.0));
        tool.options = options;
        tool.Draw({{1, 0, 0}, {7, 0, 0}});
        ASSERT_EQ(tool.pieces.at(0).GetPointCount(), 7u);
        for (unsigned i = 0; i < 7; ++i)
            EXPECT_EQ(tool.pieces[0].Convert().GetVertex(i).TableIndex, tool.At({i + 1.0, 0, 0})->TableIndex);
        // Ends the line along the lower edge, so that the corners drawn next begin a new one. They
        // lie on the opposite face, away from the vertices claimed here.
        tool.Validate();

        const std::vector<GPointDouble> corners{{0, 0, 8}, {8, 0, 8}, {8, 8, 8}, {0, 8, 8}};
        tool.Draw(corners);
        Multiline closing;
        // Closing again must give the same piece once more: 9 points for the 8 steps from the last
        // corner to the first.
        for (int again = 0; again < 2; ++again) {
            ASSERT_EQ(tool.detector.MakeClosedLine(Path::SameConvexity, closing, nullptr, options, -1.0), 0);
            EXPECT_EQ(closing.GetPointCount(), 9u);
        }
        // Merging turns the three drawn pieces and the closing one into a single line of 4 * 8 =
        // 32.
        const Lines outline = tool.Validate(true);
        ASSERT_EQ(outline.size(), 1u);
        EXPECT_TRUE(outline[0].IsClosed());
        EXPECT_DOUBLE_EQ(outline[0].GetLength(), 32.0);
        for (const auto* const v : outline[0].Convert().GetVertices()) {
            EXPECT_LT(Polylines::DistanceTo(Polylines::Polygon(corners), v->Position), 1e-12);
            EXPECT_EQ(tool.detector.GetInfoVertex(&tool.mesh.GetVertex(v->TableIndex)), Info::OfValidatedLine);
        }
    }
}

TEST(KylDetectLine, KeepsToAWindingCrestBetweenTwoNodesAndFromOneSeed) {
    const auto onCrest = [](double x) { return GPointDouble(x, Crest(x), 2); };
    const auto expectOnCrest = [](const Multiline& line) {
        for (const GPointDouble& p : line) EXPECT_NEAR(p.y, Crest(p.x), 1.5) << p.x;
    };
    Tool tool(Scanned(50, 24, Dyke));
    tool.Draw({onCrest(3), onCrest(47)});
    expectOnCrest(tool.pieces.at(0));

    tool.detector.DeleteData(KylDetectLine::Reset::CurrentLine);
    tool.detector.StartNewDetection(KylDetectLine::Reset::CurrentLine);
    const Lines lines = tool.Trace(onCrest(25), KylDetectLine::SeedMode::OneLine);
    // One piece for either side of the seed. The two ends are added before and after it, so the
    // first piece ends where the second begins.
    ASSERT_EQ(lines.size(), 2u);
    ExpectNear(lines[0].GetLastPoint(), lines[1].GetFirstPoint());
    EXPECT_GT(std::abs(lines[0].GetFirstPoint().x - lines[1].GetLastPoint().x), 28.0);
    for (const Multiline& line : lines) expectOnCrest(line);
    // The two ends and the seed between them.
    EXPECT_EQ(tool.All(Info::Node).size(), 3u);
}

// Wherever the seed lies on it.
TEST(KylDetectLine, FindsBothSidesOfAStraightRidge) {
    // The ridge runs from x = 20 to x = 80 at y = 12 and fades beyond its ends as it does to the
    // sides: at x = 17 the crest is down to 2 * exp(-9 / 6), about 0.45.
    const auto dyke = [](double x, double y) {
        const double beyond = std::max({20.0 - x, x - 80.0, 0.0});
        return 2 * std::exp(-(std::pow(y - 12, 2) + beyond * beyond) / 6);
    };
    // The seeds lie 9 units from the left end, in the middle, and 6 units from the right end. Near
    // an end, the short side must still be told from a mere flank.
    for (const double x : {29.0, 50.0, 74.0}) {
        for (const int mode : {KylDetectLine::SeedMode::OneLine, KylDetectLine::SeedMode::AllBranches}) {
            for (unsigned seed = 0; seed < 5; ++seed) {
                SCOPED_TRACE(testing::Message() << "at " << x << ", mode " << mode << ", mesh " << seed);
                Tool tool(seed == 0 ? Shapes::Sheet(100, 24, dyke) : Scanned(100, 24, dyke, seed));
                const Lines lines = tool.Trace({x, 12, 2}, mode);
                // OneLine keeps the seed as a node between two pieces. With AllBranches just two
                // lines meet at the seed, and these are joined.
                ASSERT_EQ(lines.size(), mode == KylDetectLine::SeedMode::OneLine ? 2u : 1u);
                // The direction isn't fixed, as the farther end is found first: from x = 29 the
                // line starts near 80, from x = 74 near 20. Hence the least and the greatest x are
                // compared.
                const GPointDouble &first = lines[0].GetFirstPoint(), &last = lines.back().GetLastPoint();
                EXPECT_NEAR(std::min(first.x, last.x), 20.0, 3.0);
                EXPECT_NEAR(std::max(first.x, last.x), 80.0, 3.0);
                for (const Multiline& line : lines)
                    for (const GPointDouble& p : line) EXPECT_NEAR(p.y, 12.0, 2.5);
            }
        }
    }
}

TEST(KylDetectLine, ClosesTheRimOfACraterAndTheEdgesOfABox) {
    // The rim is a circle of radius 20 around (30, 30), and the seed at (50, 30) lies on it.
    const auto crater = [](double x, double y) {
        return 2 * std::exp(-std::pow(std::hypot(x - 30, y - 30) - 20, 2) / 6);
    };
    for (unsigned seed = 1; seed <= 4; ++seed) {
        // Searches from the seed run round both sides and leave a gap where their ends come near
        // each other. One closed line results only if that gap is bridged and all parts are
        // joined. The Tool is a temporary; the lines are returned by value and outlive it.
        const Lines rim = Tool(Scanned(60, 60, crater, seed)).Trace({50, 30, 2}, KylDetectLine::SeedMode::AllBranches);
        ASSERT_EQ(rim.size(), 1u);
        EXPECT_TRUE(rim[0].IsClosed());
        for (const GPointDouble& p : rim[0]) EXPECT_NEAR(std::hypot(p.x - 30, p.y - 30), 20.0, 2.0);
    }
    double length = 0.0;
    for (const Multiline& edge :
         Tool(Shapes::GriddedCube(30, 30.0)).Trace({13, 0, 0}, KylDetectLine::SeedMode::AllBranches))
        length += edge.GetLength();
    // A box has 12 edges of 30 each. The margin leaves room for small differences at the corners.
    EXPECT_NEAR(length, 12 * 30.0, 10.0);
}

TEST(KylDetectLine, PathsAreTheSameInAnyUnit) {
    for (const int setting : {KylDetectLine::Setting::Curvature, KylDetectLine::Setting::Creases}) {
        for (const int options : {0, int(KylDetectLine::PathOption::SharpAndStraight)}) {
            SCOPED_TRACE(testing::Message() << setting << ", " << options);
            // The picked points are scaled with the mesh, so that the same vertices are found in
            // each unit. The points are returned in a vector of their own, as the tool ends with
            // the call.
            ExpectSameInAnyUnit(Scanned(50, 24, Dyke), [&](const Mesh& part, double unit) {
                Tool tool(part.Convert());
                tool.detector.DetectionSetting = setting;
                tool.options = options;
                tool.Draw({GPointDouble(3, Crest(3), 2) * unit, GPointDouble(47, Crest(47), 2) * unit});
                return std::vector<GPointDouble>(tool.pieces.at(0).begin(), tool.pieces.at(0).end());
            });
        }
    }
}

TEST(KylDetectLine, TracesAllArmsOfAForkedRidge) {
    const GPointDouble fork(25, 25, 0), tips[] = {{0, 25, 0}, {45, 50, 0}, {45, 0, 0}};
    // The height depends on the distance to the nearest of the three arms, so the crests meet at
    // the fork at full height.
    const auto ridges = [&](double x, double y) {
        double distance = 1e9;
        for (const GPointDouble& tip : tips)
            distance = std::min(distance, Polylines::DistanceTo({fork, tip}, {x, y, 0}));
        return 2 * std::exp(-distance * distance / 6);
    };
    for (unsigned seed = 1; seed <= 8; ++seed) {
        SCOPED_TRACE(seed);
        Tool tool(Scanned(50, 50, ridges, seed));
        const Lines lines = tool.Trace({14, 25, 2}, KylDetectLine::SeedMode::AllBranches);
        for (const GPointDouble& tip : tips) {
            // The middle of the arm, lifted to the crest: for the tip (45, 50) this is (35, 37.5,
            // 2).
            const GPointDouble p = (fork + tip) * 0.5 + GVector3(0, 0, 2);
            EXPECT_TRUE(
                std::ranges::any_of(lines, [&](const Multiline& l) { return Polylines::DistanceTo(l, p) < 1.5; }));
        }
        // The seed lies on the arm to (0, 25), and the two lines that meet there are joined. Only
        // the fork, where three meet, still divides the ridge.
        EXPECT_EQ(lines.size(), 3u);
        double length = 0.0;
        for (const Multiline& line : lines) {
            length += line.GetLength();
            // A height above 1 means a distance below sqrt(6 * ln 2), about 2, from the nearest
            // arm.
            for (const GPointDouble& p : line) EXPECT_GT(p.z, 1.0);
        }
        EXPECT_NEAR(length, 103.0, 8.0);  // 89, and more along the edges
    }

    // The mean curvature around the seed isn't above zero here, and the detector returns before it
    // inserts a node; so none may be left behind.
    FlatTool flat;
    Lines none;
    EXPECT_EQ(flat.detector.CreateLineFromOneNode(flat.At({5, 5, 0}), 0, 0, none, nullptr, 0, -1.0), -1);
    EXPECT_TRUE(flat.All(Info::Node).empty());
}

TEST(KylDetectLine, ChoosesCandidates) {
    Tool tool(Scanned(30, 24, Dyke));
    bool sameConvexity = false;
    // The sign of the threshold chooses the side: the crest for 0.1, the ground beside it for
    // -0.1. The height of 1.2 that parts them is reached about 2.1 units from the crest in y.
    for (float threshold : {0.1f, -0.1f}) {
        std::vector<MeshVertex*> chosen, all;
        EXPECT_EQ(tool.detector.ComputeCandidateVertex(nullptr, &threshold, &sameConvexity, nullptr, true, &chosen), 0);
        tool.detector.GetAllVertexCandidate(true, all);
        EXPECT_EQ(all, chosen);
        EXPECT_GT(chosen.size(), 40u);
        for (const MeshVertex* const v : chosen) EXPECT_EQ(v->Position.z > 1.2, threshold > 0);
    }

    FlatTool flat;
    // Within 1.5 lie the vertex itself, four at a distance of 1 and four at 1.41; the next ones
    // are at 2. That makes 9.
    double reach = 1.5;
    const auto grow = [&](bool reset) {
        return flat.detector.ComputeCandidateVertex(flat.At({5, 5, 0}), nullptr, nullptr, &reach, reset, nullptr);
    };
    EXPECT_EQ(grow(true), 9);
    EXPECT_EQ(grow(false), 1);
    EXPECT_EQ(flat.AddNode({5, 5, 0}), Add::FirstNode);
    // This vertex is outside the grown candidates, so no path leads to it until all 169 are
    // candidates again.
    EXPECT_EQ(flat.AddNode({9, 5, 0}), Add::NoPath);
    EXPECT_EQ(flat.detector.ComputeCandidateVertex(nullptr, nullptr, nullptr, nullptr, true, nullptr), 169);
    EXPECT_EQ(flat.AddNode({9, 5, 0}), Add::Added);
}

TEST(KylDetectLine, SplitsAndMovesInTheSharedPieces) {
    FlatTool tool;
    tool.Draw({{1, 5, 0}, {11, 5, 0}});
    EXPECT_EQ(tool.AddNode({1, 5, 0}), Add::IsNode);
    EXPECT_EQ(tool.AddNode({5, 9, 0}, KylDetectLine::OnTheLine), Add::NotOnLine);
    EXPECT_EQ(tool.AddNode({5, 5, 0}, KylDetectLine::OnTheLine), Add::Added);
    // The piece handed out first was 10 long. The split at x = 5 shortens it here too, without
    // being fetched again, because copies share their points.
    EXPECT_EQ(tool.pieces[0].GetLength(), 4.0);
    // The nodes are now at x = 1, 5 and 11, so position 2 puts this one between the last two.
    EXPECT_EQ(tool.AddNode({8, 5, 0}, 2), Add::Added);
    EXPECT_EQ(tool.MoveNode({1, 5, 0}, {5, 0, 0}), Move::Moved);
    EXPECT_EQ(tool.pieces[0].GetLength(), 5.0);
    // The old path ran through here, and moving its end has to give the vertex back.
    EXPECT_EQ(tool.InfoAt({3, 5, 0}), Info::Candidate);
    EXPECT_EQ(tool.MoveNode({1, 5, 0}, {2, 2, 0}), Move::NotANode);
    EXPECT_EQ(tool.MoveNode({5, 5, 0}, {8, 5, 0}), Move::IsNode);

    const Lines lines = tool.Validate();
    ASSERT_EQ(lines.size(), 3u);
    ExpectNear(lines[1].GetFirstPoint(), {5, 5, 0});
    ExpectNear(lines[2].GetFirstPoint(), {8, 5, 0});
}

TEST(KylDetectLine, LeavesTheLineAsItWasWhenNoPathIsLeftOrTheUserStops) {
    FlatTool tool;
    tool.Draw({{1, 5, 0}, {6, 5, 0}, {11, 5, 0}});
    // Taken before the failures, to prove that neither of them adds or loses a claim.
    const std::set<unsigned> claimed = tool.All(Info::OfPiece);
    const HandledExceptions handled;
    StoppingGauge gauge;
    EXPECT_EQ(tool.AddNode({3, 8, 0}, 1, &gauge), Add::SearchFailed);
    std::vector<MeshVertex*> none;
    tool.detector.SetVertexCandidate(none, false, true);  // not even the old place can be reached
    EXPECT_EQ(tool.MoveNode({6, 5, 0}, {6, 9, 0}), Move::NoPath);
    EXPECT_EQ(tool.All(Info::OfPiece), claimed);
    EXPECT_EQ(tool.Validate(true).at(0).GetLength(), 10.0);
}

TEST(KylDetectLine, DeletesNodesAndPieces) {
    FlatTool tool;
    tool.Draw({{3, 5, 0}, {6, 5, 0}, {9, 5, 0}, {12, 5, 0}});
    // The test's pieces are now 3 to 6, 6 to 9, 9 to 12 and, last, 0 to 3, although this one is
    // the first along the line.
    tool.AddNode({0, 5, 0}, 0);
    EXPECT_EQ(tool.detector.DeleteNode(nullptr, Delete::Remove, false), 0);  // the newer end is the front
    EXPECT_EQ(tool.InfoAt({0, 5, 0}), Info::Candidate);
    // A clone has points of its own, so the detector doesn't know it as one of its pieces. The
    // shared copy on the next line is accepted.
    EXPECT_EQ(tool.detector.DeletePartCurrentLine(tool.pieces[0].Clone(), Delete::Remove, nullptr), 2);
    EXPECT_EQ(tool.detector.DeletePartCurrentLine(tool.pieces[0], Delete::Remove, nullptr), 0);
    EXPECT_EQ(tool.InfoAt({4, 5, 0}), Info::Candidate);
    EXPECT_EQ(tool.MoveNode({12, 5, 0}, {11, 5, 0}), Move::Moved);  // its piece is no longer the third
    EXPECT_EQ(tool.pieces[2].GetLength(), 2.0);
    EXPECT_EQ(tool.detector.DeleteNode(tool.At({9, 5, 0}), Delete::Empty, true), 0);
    EXPECT_TRUE(tool.pieces[1].IsEmpty() && tool.pieces[2].IsEmpty());
    // All 169 vertices are free, so no node or claim is left, and the next deletion finds nothing.
    EXPECT_EQ(tool.All(Info::Candidate).size(), 169u);
    EXPECT_EQ(tool.detector.DeleteNode(nullptr, Delete::Remove, false), KylDetectLine::DeleteNodeResult::NoNodes);
}

TEST(KylDetectLine, GoesAroundValidatedLinesUntilTheyAreDeleted) {
    FlatTool tool;
    for (const double x : {3.0, 6.0, 9.0}) {
        tool.Draw({{x, 0, 0}, {x, 9, 0}});
        tool.Validate();
    }
    tool.Draw({{5, 2, 0}, {7, 2, 0}});
    // The validated line at x = 6 reaches up to y = 9, so the path has to pass over its end. Even
    // with diagonal steps there it needs 7 + 1.41 + 1.41 + 7, about 16.8; straight across it would
    // be 2.
    EXPECT_GT(tool.pieces.back().GetLength(), 16.0);

    int count = 0;
    // The three lines have the indices 0 to 2, so this one is refused.
    EXPECT_EQ(tool.detector.DeleteValidatedLine(3, Delete::Remove, count), 3);
    EXPECT_EQ(tool.detector.DeleteValidatedLine(0, Delete::Remove, count), 0);
    // Removing moves the others up, so index 0 is now the line at x = 6. What remains is the one
    // at x = 9, with 10 vertices from y = 0 to y = 9.
    EXPECT_EQ(tool.detector.DeleteValidatedLine(0, Delete::Empty, count), 0);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(tool.All(Info::OfValidatedLine).size(), 10u);
    EXPECT_EQ(tool.InfoAt({9, 4, 0}), Info::OfValidatedLine);
    EXPECT_EQ(tool.MoveNode({7, 2, 0}, {8, 2, 0}), Move::Moved);
    // With the line at x = 6 gone, the path from x = 5 to x = 8 is straight.
    EXPECT_EQ(tool.pieces.back().GetLength(), 3.0);
}

TEST(KylDetectLine, SnapsOntoASmoothedLine) {
    Tool tool(Scanned(12, 12, [](double, double) { return 0.0; }));
    tool.pathType = Path::Shortest;
    tool.Draw({{6, 0, 0}, {6, 12, 0}});
    const Multiline smoothed = tool.Validate(false, true).at(0);
    // Smoothing must have moved this point off its vertex, or the comparison below couldn't tell
    // snapping from ending at the vertex.
    ASSERT_GT((smoothed[6] - tool.At({6, 6, 0})->Position).Length(), 0.01);
    tool.Draw({{1, 6, 0}, {6, 6, 0}});
    ExpectNear(tool.pieces.back().GetLastPoint(), smoothed[6]);
}

TEST(KylDetectLine, BuildsAPathThroughHalfOfAllVertices) {
    // The strip has 2 * 21 = 42 vertices, and the path takes the 21 of one side.
    Tool tool(Shapes::Sheet(20, 1));
    tool.pathType = Path::Shortest;
    tool.Draw({{0, 0, 0}, {20, 0, 0}});
    EXPECT_EQ(tool.pieces.at(0).GetLength(), 20.0);
}

TEST(KylDetectLine, StaysConsistentUnderRandomEdits) {
    Tool tool(Shapes::GriddedCube(6, 6.0));
    Random random(3);
    const auto anyPoint = [&] { return tool.mesh.GetVertex(random.Index(tool.mesh.GetVertexCount())).Position; };
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        for (int edit = 0; edit < 16; ++edit) {
            const std::set<unsigned> nodes = tool.All(Info::Node);
            // Null while there are no nodes, so moving and deleting are also tried without one.
            MeshVertex* const node =
                nodes.empty() ? nullptr : &tool.mesh.GetVertex(*std::next(nodes.begin(), random.Index(nodes.size())));
            const int mode = 1 + int(random.Index(3));
            const std::size_t action = random.Index(12);
            // Runs from -1 to one more than the number of nodes, so positions outside the line are
            // tried at both ends.
            const int position = int(random.Index(nodes.size() + 3)) - 1;
            if (action < 7) tool.AddNode(anyPoint(), position);
            if (action == 7 || action == 8) tool.detector.MoveNode(node, tool.At(anyPoint()), nullptr, 0, -1.0);
            if (action == 9) tool.detector.DeleteNode(node, mode, random.Index(2));
            if (action == 10) tool.detector.DeleteNode(nullptr, mode, random.Index(2));
            if (action == 11) tool.detector.DeletePartCurrentLine({}, mode, nullptr);
        }
        const std::set<unsigned> nodes = tool.All(Info::Node);
        if (round % 2) {  // no claim outlives the pieces
            // Removes piece after piece until the detector refuses. Nodes may be left without
            // pieces, so the current line is deleted afterwards, before the next round.
            while (tool.detector.DeletePartCurrentLine({}, Delete::Remove, nullptr) == 0) {
            }
            EXPECT_TRUE(tool.All(Info::OfPiece).empty());
            tool.detector.DeleteData(KylDetectLine::Reset::CurrentLine);
            continue;
        }
        std::set<unsigned> onLines;
        for (const Multiline& line : tool.Validate()) {
            const auto vertices = line.Convert().GetVertices();
            EXPECT_TRUE(nodes.contains(vertices.front()->TableIndex) && nodes.contains(vertices.back()->TableIndex));
            // Neighbours on this grid are 1 or at most 1.41 apart, so a longer step would mean
            // that the line skips a vertex.
            for (unsigned i = 1; i < vertices.size(); ++i) EXPECT_LT((line[i] - line[i - 1]).Length(), 1.5);
            for (const auto* const v : vertices) onLines.insert(v->TableIndex);
        }
        tool.detector.DeleteData(KylDetectLine::Reset::CurrentLine);
        // With the current line deleted, the claims that remain must be exactly the vertices of
        // the validated lines.
        EXPECT_EQ(tool.All(Info::OfValidatedLine), onLines);
        int count = 0;
        tool.detector.DeleteValidatedLine(-1, Delete::Remove, count);
        // The next round needs a mesh without claims, so the test stops here if some are left.
        ASSERT_EQ(tool.All(Info::Candidate).size(), tool.mesh.GetVertexCount());
    }
}

TEST(KylDetectLine, PassesATriangleThatIsTurnedOver) {
    GPolyhedron sheet = Shapes::Sheet(6, 6);
    Triangle& turned = *sheet.Triangles[28];
    // Read as a value before the sheet is moved into the tool. As a node, it leads the path past
    // the turned triangle.
    const GPointDouble corner = turned.Corner(0);
    turned.Invert(0);
    Tool tool(std::move(sheet));
    tool.pathType = Path::Shortest;
    tool.detector.DetectionSetting = KylDetectLine::Setting::Creases;
    tool.Draw({{0, 0, 0}, corner, {6, 6, 0}});
    EXPECT_EQ(tool.pieces.size(), 2u);
}

TEST(KylDetectLine, CopesWithHardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        int status = -1;
        KylDetectLine detector(mesh, &status, nullptr);
        // Belongs to no mesh, so the detector must answer that it doesn't know it.
        MeshVertex stranger;
        EXPECT_EQ(detector.GetInfoVertex(&stranger), Info::Unknown);
        if (!c.Succeeds(status == KylDetectLine::Status::Ready, {"empty"})) return;

        MeshVertex *const first = &mesh.GetVertex(0), *const last = &mesh.GetVertex(mesh.GetVertexCount() - 1);
        Lines lines;
        for (const int mode : {0, 1}) {
            Multiline piece;
            detector.AddNewNode(first, 0, 0, piece, nullptr, 0, -1.0);
            const int added = detector.AddNewNode(last, 1, 0, piece, nullptr, 0, -1.0);
            // Both refusals are legitimate: the last vertex may lie on another part of the mesh,
            // or be the first one itself if there is just one.
            EXPECT_TRUE(added == Add::Added || added == Add::NoPath || added == Add::IsNode) << added;
            // Results of -100 and below come from exceptions caught while tracing, and these must
            // not occur even here.
            EXPECT_GE(detector.CreateLineFromOneNode(last, mode, 0, lines, nullptr, 0, -1.0), -1);
            EXPECT_LE(detector.ValidateCurrentLine(true, true, true, lines), 1);
            for (const Multiline& line : lines) EXPECT_TRUE(IsFinite(line.Convert()));
            detector.DeleteData(KylDetectLine::Reset::CurrentLine);
        }
        detector.DeleteDijkstra();
        // Once the search data are deleted, even a vertex of the mesh is unknown.
        EXPECT_EQ(detector.GetInfoVertex(first), Info::Unknown);
    });
}

}  // namespace
}  // namespace kyl::Algo::Detection
