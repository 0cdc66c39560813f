// The march along a border: from a seed on it, from one border point to the next, until the seed is near again.
//
// Each step tests its point, takes another one ahead if that isn't on a border after all, appends it, and chooses the
// next. Two things go wrong in noise: a step finds no way on, or it leads to a point already visited. Each has its
// repair, which goes back some way and tries elsewhere, and ends the border when nothing helps. Steps are long, so a
// march can also go round and round without meeting a point twice. It ends when it keeps overtaking itself.
//
// At the highest verbosity the log gets a short marker for everything that happens.
#include <cassert>
#include <map>
#include <unordered_map>
#include <utility>

#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction::Details {

namespace {

template <class... Args>
void Trace(std::string_view format, const Args&... args) {
    DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(Log::Verbosity::Detail, format, args...);
}

// The same neighbourhood, seen from the other side.
void TurnOver(Neighborhood& around) {
    around.LocalAxis.V = -around.LocalAxis.V;
    around.LocalAxis.Direction = -around.LocalAxis.Direction;
    for (CylindricCoordsSet* const set : {&around.Neighbors, &around.ReverseNeighbors}) {
        std::vector<CylindricCoords> mirrored(set->begin(), set->end());
        for (CylindricCoords& c : mirrored) c.Angle = -c.Angle, c.Height = -c.Height;
        *set = CylindricCoordsSet(mirrored);
    }
    around.MinAngle = -std::exchange(around.MaxAngle, -around.MinAngle);
}

}  // namespace

// The march along one border.
class Extractor::March {
public:
    // What all borders of a call share.
    struct Call {
        const DrawCallback* Draw;
        Controller TimeOut;
        General::ThermProgress& Progress;
        IndexSet &Corrected, &Failed;
        double MaxLength;
        bool MayRepair, HasGivenSeed;

        IndexSet Seen = {};  // no border starts there
        int Repairs = 0, GoneBack = 0, Noise = 0, OtherBranches = 0, Twice = 0, BadRepairs = 0;
    };

    March(Extractor& extractor, Call& call, Index seed)
        : m_Extractor(extractor),
          m_Call(call),
          m_Permute(extractor.m_EnablePermutations),
          m_Filter(extractor.m_UseNormalFilter),
          m_None(extractor.NoPoint()),
          m_Seed(Outermost(seed)),
          m_Current(m_Seed) {
        call.Seen.insert(seed);
    }

    Multiline Run() {
        // Repairs may come back to a point, but hardly this often, unless they go round in a circle.
        constexpr int MostStepsFromOnePoint = 8;
        std::unordered_map<Index, int> steps;
        do {
            if (++steps[m_Current] > MostStepsFromOnePoint || !Step()) break;
            assert(m_Path.size() == m_Line.GetPointCount());
            if (m_HasError) m_DoubleLayer.End();
        } while (m_Current != m_Seed && m_Current != m_None);
        return m_Line;
    }

    bool HasComeRound() const { return m_HasComeRound; }

private:
    // The latest points in a row whose neighbours face both ways.
    struct DoubleLayer {
        std::vector<Index> Points;
        Index Start = 0;
        bool IsOpen = false;

        void Add(Index index) {
            if (!std::exchange(IsOpen, true)) Start = index, Points.clear();
            Points.push_back(index);
        }
        void End() { IsOpen = false, Points.clear(); }
    };
    struct Loop {
        Index Alternative;
        int Count;
    };
    struct Vertex {
        unsigned Position;            // in the line
        std::size_t OvertakenAt = 0;  // the size of the path then
    };

    // Points up to three spacings inside pass the border test by a narrow gap. From there a march may find no way, and
    // else it begins with a spike. So it starts at the nearest point that has a quarter of the turn free.
    Index Outermost(Index seed) const {
        const auto isOpen = [&](Index index, double angle) {
            return TestBorder(m_Extractor, index, {.Permute = m_Permute, .Filter = m_Filter, .VoidAngle = angle});
        };
        if (!isOpen(seed, VoidAngle)) return seed;
        auto near = m_Extractor.Search(m_Extractor.GetPoint(seed), 4.0 * m_Extractor.m_MeanDistance).Results;
        std::ranges::stable_sort(near, {},
                                 [&](const KNNResult& r) { return r.Index == seed ? -1.0 : r.SquareDistance; });
        const auto outer = std::ranges::find_if(near, [&](const KNNResult& r) { return isOpen(r.Index, 90.0); });
        return outer == near.end() ? seed : outer->Index;
    }

    // This and the repairs return whether the border goes on, from m_Current.
    bool Step() {
        m_Around = {};
        Visit();
        m_Call.Progress.Progress(1.0, ProgressMode::Increment);
        m_PreviousPoint = std::exchange(m_Point, m_Extractor.GetPoint(m_Current));
        if (IsLate(m_Call.TimeOut)) return false;
        Trace(" : {}", m_Current);

        bool isAccepted = true, isCorrected = false;
        if (!TestBorder(m_Extractor, m_Current,
                        {.Permute = m_Permute, .Filter = m_Filter, .Around = &m_Around, .TimeOut = m_Call.TimeOut})) {
            Trace(" X ");
            Draw(false, false);
            if (m_Current == m_Seed) {
                Fail(" XX ");
                return false;
            }
            isAccepted = isCorrected = CorrectPoint();
        }
        Trace(" (R={} # = {} )", m_Around.MaxRadius, m_Around.Neighbors.size());
        Draw(isCorrected, isAccepted);
        if (!isAccepted) return RepairFailedStep();

        Trace(" + ");
        Append();
        for (const CylindricCoords& c : m_Around.Neighbors) m_Call.Seen.insert(c.Index);  // or short borders recur
        FollowDoubleLayer(isCorrected);
        if (EndsLaps()) return false;
        m_HasComeRound |= IsBackAtSeed();
        const Index next = ChooseNext(isCorrected);
        if (m_HasComeRound && !ComesBeforeSeed(next)) return false;
        if (m_Call.MaxLength > 0.0 && m_Path.size() > 1 && (m_Travelled += Direction().Length()) > m_Call.MaxLength)
            return false;

        if (next == m_None) {
            LogError("ERROR no extremity in this neighorhood");
            Fail(" ! ");
        }
        if (next == m_None || next == m_Current) {
            Fail("ERROR same point as neighbor !!");
            Trace(" KO ");
            return RepairFailedStep();
        }
        m_Current = next;
        Trace(" OK ");
        return !m_Visited.contains(next) || RepairLoop();
    }

    bool CorrectPoint() {
        m_Call.Corrected.insert(m_Current);
        if (!SeekAhead(m_Current, m_Call.TimeOut)) {
            Fail(" X ");
            return false;
        }
        Trace(" + ");
        m_Point = m_Extractor.GetPoint(m_Current);
        ++m_Call.Noise;
        m_Call.Corrected.insert(m_Current);
        Visit();
        return true;
    }

    // After a correction the march strides on until it has left the double layer.
    void FollowDoubleLayer(bool isCorrected) {
        if (m_Around.ReverseNeighbors.size() <= 10) return m_DoubleLayer.End();  // so few may be noise
        Trace(" D ");
        m_DoubleLayer.Add(m_Current);
        if (!isCorrected) return;
        Trace(" CF ");
        while (m_Current != m_Seed && !m_Around.ReverseNeighbors.empty() &&
               Direction().SquareLength() > s_AbsoluteAccuracySquare && SeekAhead(m_Current, m_Call.TimeOut)) {
            Trace(" NCF {} ", m_Current);
            m_Call.Corrected.insert(m_Current);
            m_PreviousPoint = std::exchange(m_Point, m_Extractor.GetPoint(m_Current));
            Append();
            Visit();
            Draw(true, true);
            if (IsBackAtSeed()) return;
        }
    }

    // The last step runs against the first one: on a narrow strip the other edge passes the seed too.
    bool IsOnOtherEdge() const {
        if (m_Line.GetPointCount() < 2) return false;
        const GVector3 first = m_Line[1] - m_Line[0];
        return Dot(first.Normalized(), Direction().Normalized()) < -0.5;
    }

    // The seed is a neighbour at the start too, and after ten short steps it still is. So two of three must hold: those
    // steps are made, the seed has been out of reach, and it lies ahead.
    bool IsBackAtSeed() {
        double distance = 0.0;
        const bool isFarOn =
            m_Extractor.CollectAlreadySeenSeedsAndTestStopMarching(m_Around, m_Seed, m_Call.Seen, m_Visited, distance);
        if (m_Current == m_Seed) return false;
        if (std::ranges::count(m_Around.Neighbors, m_Seed, &CylindricCoords::Index) == 0) {
            m_HasLeftSeed = true;
            return false;
        }
        const bool isAhead = Dot(m_Extractor.GetPoint(m_Seed) - m_Point, Direction()) > 0.0;
        return int(isFarOn) + int(m_HasLeftSeed) + int(isAhead) >= 2 && !IsOnOtherEdge();
    }

    // Where the seed is in reach, a corner may still lie between. Straight to the seed, the march would cut it. But if
    // the seed lies behind, the march has only turned round.
    bool ComesBeforeSeed(Index next) const {
        const GVector3 toSeed = m_Extractor.GetPoint(m_Seed) - m_Point;
        return next != m_None && !m_Visited.contains(next) && Dot(toSeed, Direction()) > 0.0 &&
               (m_Extractor.GetPoint(next) - m_Point).Length() < toSeed.Length();
    }

    // Whether the last step led past that vertex of the line, and the same way as the line left it. The two sides of a
    // narrow strip are as near to each other, but run opposite ways.
    bool HasOvertaken(unsigned vertex) const {
        // The way at the seed is that of one step only, and around the smallest holes steps turn by 120 degrees.
        const double leastCosine = vertex == 0 ? -0.5 : 0.5;
        if (vertex + 3 >= m_Line.GetPointCount()) return false;
        const GPointDouble from = m_Line[m_Line.GetPointCount() - 2];
        const GVector3 step = m_Line.GetLastPoint() - from, toVertex = m_Line[vertex] - from;
        const double share = Dot(toVertex, step) / step.SquareLength();
        const double width = std::max(2.0 * m_Extractor.m_MeanDistance, step.Length() / 3.0);  // steps cut the bends
        const GVector3 way = m_Line[vertex + 1] - m_Line[vertex > 0 ? vertex - 1 : 0];
        return share > 0.0 && share <= 1.0 && (toVertex - share * step).Length() < width &&
               Dot(way.Normalized(), step.Normalized()) > leastCosine;
    }

    // Past its seed, the border has come round. Past another vertex it may be in a ring, and yet find the way out; past
    // the same one again it is caught, and keeps only the first lap.
    bool EndsLaps() {
        if (m_Path.size() < 2) return false;
        if (HasOvertaken(0)) {
            RemoveLast(m_Line, m_Path);
            return m_HasComeRound = true;
        }
        const GPointDouble from = m_Line[m_Line.GetPointCount() - 2], to = m_Line.GetLastPoint();
        const double reach = (to - from).Length() + 2.0 * m_Extractor.m_MeanDistance;
        for (const KNNResult& near : m_Extractor.Search((from + to) * 0.5, reach).Results) {
            const auto known = m_Vertices.find(near.Index);
            if (known == m_Vertices.end()) continue;
            auto& [vertex, overtakenAt] = known->second;
            if (!HasOvertaken(vertex) || m_Line[vertex] != m_Extractor.GetPoint(near.Index)) continue;  // or taken off
            if (overtakenAt == 0) overtakenAt = m_Path.size();
            if (m_Path.size() < overtakenAt + 3) continue;  // no lap is so short: a repair has gone back
            Fail(" LAP ");
            while (m_Path.size() > overtakenAt) RemoveLast(m_Line, m_Path);
            return true;
        }
        return false;
    }

    // The way on depends on the side from which the surface is seen, and estimated normals change sides at will.
    void KeepSide() {
        if (!m_Filter && Dot(m_Around.LocalAxis.Direction, m_Up) < 0.0) TurnOver(m_Around);
        m_Up = m_Around.LocalAxis.Direction;
    }

    Index ChooseNext(bool isCorrected) {
        KeepSide();
        int extremities = 0;
        Index next = m_None;
        if (m_Path.size() <= 1) {
            next = m_Extractor.MarchSphere(m_Around, m_Permute, m_Filter, &extremities, VoidAngle, m_Call.TimeOut);
            Trace(" M {} (nbX {} )", next, extremities);
        } else {
            next = m_Extractor.MarchSphere(m_Around, Direction(), m_Permute, m_Filter, &extremities, VoidAngle,
                                           m_Call.TimeOut);
            Trace(" MD {} (nbX {} )", next, extremities);
            if (extremities == 0 && isCorrected) {
                ++m_Call.BadRepairs;
                m_Call.Failed.insert(m_Current);
                next = m_Current;
                if (SeekAhead(next, m_Call.TimeOut)) {
                    m_Call.Corrected.insert(next);
                    extremities = 1;
                    Trace(" CFMD {}", next);
                }
            }
        }
        Draw(isCorrected, true, extremities);
        return next;
    }

    // ---- Repairs

    bool RepairLoop() {
        const Index loopPoint = m_Current;
        Trace(" LOOP ");
        ++m_Call.BadRepairs;
        m_Call.Corrected.insert(loopPoint);
        DrawBadSeed(0x00FFFF, " path looping back ");
        if (!m_Call.MayRepair) return false;

        const auto position = std::size_t(std::distance(m_Path.begin(), std::ranges::find(m_Path, loopPoint)));
        if (position == m_Path.size()) {
            Fail(" KO not found ");
            if (++m_Misses > 2) return false;
        }
        const auto known = m_Loops.find(loopPoint);
        const bool isKnown = known != m_Loops.end();
        Index alternative = isKnown ? known->second.Alternative : m_None;
        if (isKnown) {
            ++m_Call.Twice;
            Trace(" 2x ");
            if (++known->second.Count > 2) return false;
        }

        Index next = m_None;
        if (m_Filter && m_DoubleLayer.Points.size() > 3) {
            if (std::ranges::count(m_DoubleLayer.Points, loopPoint) > 0) next = ChangeLayer(" Minv2 = {}");
        } else if (position > 3) {
            StepBack();
            next = loopPoint;
            if (SeekAfterStepBack(next, nullptr)) Trace(" FbS {}", next);
        }
        if (next == m_None) {
            if (isKnown && m_Call.HasGivenSeed) return false;
            next = m_Extractor.MarchInOtherBranchFrom(m_Permute, m_Filter, loopPoint, m_Seed, alternative, &m_Line,
                                                      m_Path, m_Visited, VoidAngle, m_Call.TimeOut);
            ++m_Call.OtherBranches;
            Trace(" MoB {}", next);
            if (next == m_None)
                ++m_Call.BadRepairs;
            else
                m_Call.Corrected.insert(next);
        }
        m_Loops.try_emplace(loopPoint, Loop{alternative, 1});
        m_Current = next;
        m_DoubleLayer.End();
        m_HasError = false;
        return true;
    }

    bool RepairFailedStep() {
        m_HasError = true;
        if (!m_Call.MayRepair) return false;
        DrawBadSeed(0xFFFF00, " not on border ");
        Trace(" NoB ");

        bool mustRemove = true;
        if (m_Filter && m_DoubleLayer.Points.size() > 2) {
            m_Current = ChangeLayer(" Minv {}");
            mustRemove = m_HasError = m_Current == m_None;
            if (!m_HasError) Trace(" repOK ");
            m_DoubleLayer.End();
        } else if (m_Path.size() > 3) {
            StepBack();
            m_Current = m_Path.back();
            m_HasError = !SeekAfterStepBack(m_Current, m_Call.TimeOut);
            if (!m_HasError) Trace(" FbS ");
            mustRemove = false;
        }
        if (m_Filter && mustRemove) {
            ++m_Call.Repairs;
            m_Current = m_Extractor.RemoveBadPoints(m_Current, &m_Line, m_Path, m_Visited, m_Seed, m_Call.TimeOut);
            m_HasError = m_Current == m_None;
            if (!m_HasError) m_Call.Corrected.insert(m_Current);
            Trace(" !!Rem!! ");
        }
        m_DoubleLayer.IsOpen = false;
        return true;
    }

    // Back to where the double layer began, and on along its other side.
    Index ChangeLayer(std::string_view marker) {
        const Index next = m_Extractor.MarchInRevertBranchSince(m_Permute, m_Filter, m_DoubleLayer.Start, m_Seed,
                                                                &m_Line, m_Path, m_Call.TimeOut);
        Trace(marker, next);
        if (next == m_None) return next;
        ++m_Call.GoneBack;
        m_Call.Corrected.insert(next);
        return next;
    }

    void StepBack() {  // with more than three points
        RemoveLast(m_Line, m_Path);
        m_Point = m_Line.GetLastPoint();
        m_PreviousPoint = std::as_const(m_Line).GetPoint(m_Line.GetPointCount() - 2);
    }

    // Whether the candidate has become another point.
    bool SeekAfterStepBack(Index& candidate, Controller timeOut) {
        const Index before = candidate;
        if (!SeekAhead(candidate, timeOut)) return false;
        m_Misses = 0;
        if (candidate == before) {
            Trace(" FbS KO ");
            ++m_Call.BadRepairs;
            return false;
        }
        m_Call.Corrected.insert(candidate);
        return true;
    }

    // ---- Small moves

    GVector3 Direction() const { return m_Point - m_PreviousPoint; }

    // The first steps still have the seed among their neighbours. To take it there would be to turn back.
    bool SeekAhead(Index& index, Controller timeOut) {
        const Index goal = m_HasLeftSeed || m_Visited.size() >= 10 ? m_Seed : m_None;
        return m_Extractor.FindBorderSeed(index, Direction(), goal, m_Around, m_Visited, true, timeOut);
    }

    void Visit() {
        m_Visited.insert(m_Current);
        m_Call.Seen.insert(m_Current);
    }

    void Append() {  // a polyline refuses the point at which it ends
        m_Line.InsertBack(m_Point, 0.0);
        if (m_Line.GetPointCount() == m_Path.size()) return;
        m_Vertices[m_Current] = {unsigned(m_Path.size())};
        m_Path.push_back(m_Current);
    }

    void Fail(std::string_view marker) {
        ++m_Call.BadRepairs;
        m_Call.Failed.insert(m_Current);
        Trace(marker);
    }

    void Draw(bool isCorrected, bool isAccepted, int extremities = -1) const {
        m_Extractor.DebugDrawPointCallBack(m_Call.Draw, m_Current, m_Point, m_Around, isCorrected, isAccepted,
                                           extremities);
    }

    void DrawBadSeed(unsigned colour, const char* why) const {
        if (!m_Call.Draw) return;
        (*m_Call.Draw)(m_Extractor.GetPointFromWorkingScale(m_Point), colour, 10.0,
                       "bad seed " + std::to_string(m_Current) + why);
    }

    Extractor& m_Extractor;
    Call& m_Call;
    const bool m_Permute, m_Filter;
    const Index m_None, m_Seed;

    Multiline m_Line;
    Path m_Path;
    IndexSet m_Visited;
    std::unordered_map<Index, Vertex> m_Vertices;  // also those that repairs have taken off
    double m_Travelled = 0.0;
    bool m_HasLeftSeed = false, m_HasComeRound = false;

    Index m_Current;
    GPointDouble m_Point, m_PreviousPoint;
    Neighborhood m_Around;
    GVector3 m_Up;  // the side from which the last step was chosen

    bool m_HasError = false;  // a failed step isn't made good yet
    DoubleLayer m_DoubleLayer;
    std::map<Index, Loop> m_Loops;
    int m_Misses = 0;  // loops at points that have been taken off the path
};

Extractor::Border Extractor::FollowBorder(const GPointDouble* seed, bool correctBorders, const DrawCallback* draw,
                                          double timeOutInMinutes, Thermometer* progress, std::vector<Border>* borders,
                                          IndexSet* corrected, IndexSet* failed, IndexSet*, double maxLength,
                                          bool repair) {
    const auto start = TimeOutControler::Clock::now();
    const TimeOutControler timeOut(&start, &timeOutInMinutes);
    const double budget = GetMinimumRadiusToSeekABorder(2.0);  // no outline of the whole cloud is shorter
    General::ThermProgress steps(progress, m_MeanDistance > 0.0 ? std::floor(1.5 * budget / m_MeanDistance) : 1.0);
    March::Call call{.Draw = draw,
                     .TimeOut = &timeOut,
                     .Progress = steps,
                     .Corrected = corrected ? *corrected : m_SeenSeeds,
                     .Failed = failed ? *failed : m_FailedSeeds,
                     .MaxLength = GetDistanceInWorkingScale(maxLength),
                     .MayRepair = repair,
                     .HasGivenSeed = seed != nullptr};
    if (!borders) m_MarchStatistics = {};
    Trace("<FollowBorder>");
    Trace(" <TimeThreshold = {} / >", timeOutInMinutes);

    const bool oneIsEnough = seed || (call.MaxLength > 0.0 && budget > call.MaxLength);
    Border longest;
    double longestLength = 0.0, totalLength = 0.0;
    StopGauge stopOnly(progress);  // the search for seeds may take long, and no one can tell how long
    Index first = 0;
    do {
        Trace("\t<Border>");
        first = seed ? GetNearestPointIndex(*seed) : GetFirstSeed(first, &call.Seen, &timeOut, &stopOnly);
        Trace(seed ? "\t\tHFS: {}" : "\t\tGFS: {}", first);
        if (first == NoPoint()) {
            Trace("\t</Border>");
            break;
        }
        steps.Progress(1.0, ProgressMode::Increment);

        March march(*this, call, first);
        const Border border = std::make_shared<Multiline>(march.Run());
        if (correctBorders) CorrectBorderLine(border, nullptr);
        const double length = border->GetLength();
        Trace(" dist = {}", length);
        Trace("\t</Border>");
        totalLength += length;
        if (border->GetPointCount() <= 3) continue;

        const double gap = (border->GetLastPoint() - border->GetFirstPoint()).Length();
        if (march.HasComeRound() || gap <= 8.0 * m_MeanDistance) border->Close();  // it has just missed its start
        border->Transform(m_FromWorkingScale);
        (borders ? *borders : m_Borders).push_back(border);
        if (length > longestLength) longest = border, longestLength = length;
    } while (!oneIsEnough && !timeOut.HasTimedOut() && totalLength < budget);

    if (!borders) {
        m_MarchStatistics = {timeOut.NbOther, timeOut.NbRepairs, timeOut.NbChangeAxis, timeOut.NbJumps};
        Trace(" - nb reparation : {}", timeOut.NbRepairs);
        Trace(" - nb jump : {}", timeOut.NbJumps);
        Trace(" - nb changeAxis : ");
    }
    Trace("  - nbReparation / repair : {}", call.Repairs);
    Trace("  - nbReparation / going back : {}", call.GoneBack);
    Trace("  - nbReparation / marching on border in noise : {}", call.Noise);
    Trace("  - nbReparation / in other branch : {}", call.OtherBranches);
    Trace("  - nbReparation twice : {}", call.Twice);
    Trace("  - nb bad reparation : {}", call.BadRepairs);
    Trace("</FollowBorder>");
    return longest;
}

void Extractor::DebugDrawPointCallBack(const DrawCallback* draw, Index index, const GPointDouble& point,
                                       const Neighborhood& around, bool corrected, bool accepted,
                                       int extremityCount) const {
    if (!draw || extremityCount == 0 || extremityCount == 1) return;
    const GPointDouble place = GetPointFromWorkingScale(point);
    const std::string text = std::to_string(index) + "(radius : " + std::to_string(around.MaxRadius) +
                             " , nbNeigh = " + std::to_string(around.Neighbors.size()) +
                             " rev : " + std::to_string(around.ReverseNeighbors.size());
    if (extremityCount > 1)
        (*draw)(place, 0xAB7853, 25.0, "node for branch " + text);
    else if (corrected)
        (*draw)(place, 0xE732D5, 3.0, "seed " + text + " - found");
    else
        (*draw)(place, accepted ? 0xFF0000 : 0xFFAA11, 3.0, "seed " + text);
}

}  // namespace kyl::Algo::Extraction::Details
