// Does work on a mesh again until it does no harm, with fewer vertices to touch each time.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// What work has found out about the mesh that it gives, by a HarmJudge of the former one. An empty list: not looked
// for.
struct KnownHarm {
    std::vector<std::uint32_t> Twisted = {}, Added = {};
    std::vector<GPointDouble> LostPlaces = {};
};

struct RedoRules {
    double Reach = 0.0;          // how far the surface may move
    bool IsHeldToReach = false;  // what goes farther is harm, too
    // But for triangles of which this holds; empty: for none. Without it, a mesh isn't pulled onto a cloud beyond the
    // reach.
    std::function<bool(const Triangle&)> MayGoFarther = {};
    // What was there farther than the reach from the new surface is harm, too: flaps that are gone.
    bool KeepsSurface = false;
    // IsHeldToReach and KeepsSurface count the first time only: then just the vertices where it went wrong stay.
    // Measured: without it, 14 of 230 adaptive remeshings fail, mostly of round shapes.
    bool IsHeldOnce = false;
    // No closed piece may lose a third of it, gain half of it or turn inside out, as thin plates may within the reach.
    // Measured: without it, 15 of 70 remeshings of thin-walled shapes lose a third.
    bool KeepsVolume = false;
    // Where little is still wrong after a second try, that gets its former surface back instead of another try, between
    // edges that are the same in both meshes. For work that leaves such edges, and on a mesh whose triangles nobody
    // holds: they are replaced. Measured: without it, remeshing 84,000 triangles with many thin walls takes 1.7 times
    // as long, or fails, as do 3 of 400 others.
    bool PutsBack = false;
    // Gets, before each further round, how often harm has come to the place of each vertex, for work that holds more
    // each time. Measured: where all that is held stays whole at once, 9 more of 70 such remeshings fail.
    std::vector<std::uint8_t>* HarmCounts = nullptr;
    KnownHarm* Known = nullptr;          // is taken after each round, and then not searched for again
    Thermometer* ProgressBar = nullptr;  // is led to its end
    // For the gauge, as measured on meshes without folds:
    double JudgingTime = 0.12;   // over that of the work
    double FurtherRounds = 0.1;  // to be expected
};

// For work that edits a mesh step by step, each sound by itself: together they may push a surface through another one.
//
// Calls work(stays, progress), and looks for triangles that cross or lie on each other now, and didn't before, and for
// what else the rules call harm. If there is any, the mesh becomes what it was, and the work is done again, up to six
// times, with ever more vertices there marked by their table indices: it mustn't touch these. At first none is, and
// where harm comes back, more are than elsewhere. So no such harm is ever left. False if nothing helped: then the mesh
// stays as it was. So it does when the work throws, is stopped, or went on after a step without enough memory, which
// then throws E_NotEnoughMemory; its octree may follow in the background.
bool RedoWithoutHarm(Mesh& mesh, const RedoRules& rules,
                     const std::function<void(const std::vector<bool>& stays, Thermometer* progress)>& work);

// Whether any two neighbours may lie on each other: a quick look. Where they do, triangles mostly cross, too, and the
// search for crossings takes about so much longer.
bool MayHaveFolds(const MeshCore& mesh);
constexpr double LongerWithFolds = 4.0;

enum class RedoResult { Harmless, Harmful, Failed };

// The same for work that makes a new mesh from the former one, which it gives, or null to end in failure. The last one
// that it made is the result. Harmful if nothing helped.
RedoResult RedoWithoutHarm(
    const MeshCore& former, const RedoRules& rules,
    const std::function<const GPolyhedron*(const std::vector<bool>& stays, Thermometer* progress)>& work);

}  // namespace kyl::Algo::MeshHealing::Details
