// Pieces can be deleted without their nodes, and nodes without their pieces. So a piece is never found by counting, but
// by the two vertices that it was built between.
//
// Where an operation has a "step", that is its result should an exception come now.
#include <algorithm>
#include <cassert>
#include <map>

#include "kyl/algo/detection/DetectionGraph_internal.h"
#include "kyl/algo/detection/KylDetectLine.h"
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"
#include "kyl/data/line/ExtractMultilineClosestVertex.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::Detection {

using DeleteMode = KylDetectLine::DeleteMode;
using Lines = std::vector<Multiline>;
using SearchResult = DetectionGraph::SearchResult;

// Carries the shared arguments of one operation down to its searches. The path that Run finds
// stays in the graph, and the next search forgets it; so BuildLineFromPath and ClaimPath must come
// before another Run. Both vertices are read without a test for null.
struct KylDetectLine::Search {
    int PathType;
    Thermometer* Progress;
    int Options;
    double SnapDistance;

    SearchResult Run(DetectionGraph& graph, const MeshVertex* from, const MeshVertex* to) const {
        return graph.ComputeDijkstra(from->TableIndex, to->TableIndex, PathType, Progress, Options);
    }
};

namespace {

// A tolerance is a quarter of an edge, so 20 of them make the five edges that a negative snap
// distance stands for.
constexpr double DefaultSnapDistance = 20.0;  // in tolerances
constexpr std::uint32_t SmoothingSteps = 8;   // of validated lines; no reason known

// EmptyAndRemove satisfies both tests. A mode outside DeleteMode satisfies neither, and then
// DeletePiece does no more than drop the claims.
bool Removes(int mode) { return mode == DeleteMode::Remove || mode == DeleteMode::EmptyAndRemove; }
bool Empties(int mode) { return mode == DeleteMode::Empty || mode == DeleteMode::EmptyAndRemove; }

template <class T, class Condition>
std::optional<std::size_t> FindIndex(const std::vector<T>& elements, const Condition& isWanted) {
    // The result is a position, not an iterator; it holds until an element before or at it is
    // inserted or erased.
    const auto found = std::ranges::find_if(elements, isWanted);
    return found == elements.end() ? std::nullopt : std::optional(std::size_t(found - elements.begin()));
}

// A deep copy, with the indices of the vertices.
void Assign(Multiline& line, const Multiline& source) {
    line.Convert() = source.Convert();
    // The indices are set one by one after the assignment, so that the copy still names the mesh
    // vertices through which it runs.
    for (unsigned i = 0; i < line.GetPointCount(); ++i)
        line.Convert().GetVertex(i).TableIndex = source.Convert().GetVertex(i).TableIndex;
}

std::optional<GPointDouble> FindVertexNear(const std::vector<Lines>& validated, const GPointDouble& point,
                                           double tolerance) {
    for (const Lines& lines : validated) {
        for (const Multiline& line : lines) {
            // Within a line the nearest vertex counts, but among lines the first that has one
            // within the tolerance: with a tolerance of 1, a vertex 0.9 away on the first line
            // wins over one 0.1 away on the second. The index is checked before it is used to read
            // a point.
            const auto [closest, code] = Extraction::ExtractMultilineClosestVertex::Compute({line, point});
            if (closest.VertexIndex < line.GetPointCount() && closest.SquaredDistance < tolerance * tolerance)
                return line[closest.VertexIndex];
        }
    }
    return std::nullopt;
}

// An end that overshoots is drawn back; one that falls short gets another segment.
void SnapLineEnd(Multiline& line, LineEnd end, const std::vector<Lines>& validated, double tolerance, double distance) {
    const unsigned count = line.GetPointCount();
    // Both the tip and the point before it are needed. In a line of two points, the latter is the
    // other end.
    if (count < 2) return;
    GPointDouble& tip = line[end == LineEnd::First ? 0 : count - 1];
    const GPointDouble& before = line[end == LineEnd::First ? 1 : count - 2];
    const std::optional<GPointDouble> goal = FindVertexNear(validated, tip, tolerance);
    if (!goal || *goal == tip) return;

    const double toTip = (tip - before).Length(), toGoal = (*goal - before).Length();
    // Neither the present last segment nor the one that would lead to the goal may be longer than
    // the distance, else the end stays where it is.
    if (toTip > distance || toGoal > distance) return;
    // Measured from the point before: if that is at 0 and the tip at 10, a goal at 9 moves the tip
    // there, while a goal at 11 adds a segment from 10 to 11. With equal lengths a segment is
    // added too.
    if (toTip > toGoal) {
        tip = *goal;
        // The tip was written through a reference into the line, so what the line has cached must
        // be dropped by hand.
        line.InvalidateCache();
    } else {
        // The new point is no vertex of the detection path; it takes the index of the end that it
        // prolongs.
        Extend(line, end, *goal, IndexAt(line, end));
    }
}

// A new chain begins where a piece starts on an older validated line.
std::vector<Lines> GroupIntoChains(const Lines& pieces, const DetectionGraph& graph) {
    std::vector<Lines> chains;
    for (const Multiline& piece : pieces) {
        // Emptied pieces and a closing line that was never made drop out here, so neither reaches
        // the validated line.
        if (piece.GetPointCount() < 2) continue;
        const std::uint32_t first = IndexAt(piece, LineEnd::First);
        // If B of the pieces A, B, C starts on an older line, the chains are {A} and {B, C}, and a
        // merge can't join A to B. The index is tested first, since it need not belong to the
        // graph.
        if (chains.empty() || (first < graph.Vertices.size() && graph.Vertices[first].ValidatedId != 0))
            chains.emplace_back();
        chains.back().push_back(piece);
    }
    return chains;
}

// New polylines, whose vertices have the indices of the old ones.
Lines CopyChain(const Lines& chain, bool merge) {
    if (!merge) {
        Lines copies(chain.size());
        for (std::size_t i = 0; i < chain.size(); ++i) Assign(copies[i], chain[i]);
        return copies;
    }
    // Merging makes new vertices, so the indices are found again by position. That works where a
    // position is exactly the same after the merge; others keep the index that they got there.
    // Where pieces meet, emplace keeps the first index.
    std::map<GPointDouble, std::uint32_t> indexAt;
    for (const Multiline& line : chain)
        for (const auto* const v : line.Convert().GetVertices()) indexAt.emplace(v->Position, v->TableIndex);
    auto [merged, code] = Fusion::MergeMultilines::Compute({.Multilines = chain});
    // A failed merge isn't an error: the pieces are then copied one by one. The recursion ends at
    // once, as it passes false.
    if (code != Fusion::MergeMultilines::ExitCode::Success) return CopyChain(chain, false);
    for (Multiline& line : merged.Multilines)
        for (auto* const v : line.Convert().GetVertices())
            if (const auto found = indexAt.find(v->Position); found != indexAt.end()) v->TableIndex = found->second;
    // A member of a structured binding isn't moved by a plain return, hence the explicit move.
    return std::move(merged.Multilines);
}

}  // namespace

// ---- Finding nodes and pieces

std::optional<std::size_t> KylDetectLine::FindNode(const MeshVertex* vertex) const {
    return FindIndex(m_Nodes, [&](const Node& node) { return node.Vertex == vertex; });
}

// The piece from a node to the next one. Failing that, an emptied one that led to a node which has gone from between.
std::optional<std::size_t> KylDetectLine::FindPieceAfterNode(std::size_t node) const {
    assert(node + 1 < m_Nodes.size());
    const MeshVertex *const from = m_Nodes[node].Vertex, *const to = m_Nodes[node + 1].Vertex;
    // The direction counts: pieces run in the order of the nodes, and one from "to" to "from"
    // isn't meant.
    if (const auto exact = FindIndex(m_Pieces, [&](const Piece& p) { return p.From == from && p.To == to; }))
        return exact;
    // Say Z, A, B, C, D are nodes, and B was deleted in mode Empty with the orphans dropped. A and
    // C stay, as ZA and CD still have points. From A to C there is no exact piece, so the emptied
    // AB is found, and MoveNode can fill it with the new path.
    return FindIndex(m_Pieces, [&](const Piece& p) {
        return p.Line.IsEmpty() && ((p.From == from && !FindNode(p.To)) || (p.To == to && !FindNode(p.From)));
    });
}

// Emptied pieces don't count, which is what makes a node an orphan in DeleteNode. The positions
// ascend.
std::vector<std::size_t> KylDetectLine::GetPiecesAtVertex(const MeshVertex& vertex) const {
    std::vector<std::size_t> positions;
    for (std::size_t i = 0; i < m_Pieces.size(); ++i)
        if (!m_Pieces[i].Line.IsEmpty() && (m_Pieces[i].From == &vertex || m_Pieces[i].To == &vertex))
            positions.push_back(i);
    return positions;
}

Lines KylDetectLine::GetPieceLines() const {
    Lines lines;
    // These are handles to the polylines of the pieces, not copies of their points; CopyChain
    // makes the real copies later.
    for (const Piece& piece : m_Pieces) lines.push_back(piece.Line);
    return lines;
}

// ---- Adding and moving nodes

bool KylDetectLine::SnapLineEnds(Multiline& line, double snapDistance) const try {
    const double distance = snapDistance < 0.0 ? DefaultSnapDistance * m_Graph->Tolerance : snapDistance;
    for (const LineEnd end : {LineEnd::First, LineEnd::Last})
        SnapLineEnd(line, end, m_ValidatedLines, m_Graph->Tolerance, distance);
    // True also when there was nothing to snap to; false means an exception.
    return true;
} catch (...) {
    HandleException();
    return false;
}

void KylDetectLine::InsertNode(std::size_t position, MeshVertex* vertex) {
    // The number is taken before the insertion: with three nodes present, the new one gets 4.
    // DeleteNewestEndNode tells the newer end by it.
    m_Nodes.insert(m_Nodes.begin() + position, {vertex, int(m_Nodes.size() + 1)});
}

int KylDetectLine::ExtendLine(MeshVertex* vertex, bool atFront, Multiline& piece, const Search& search, int& step) {
    // The path runs in the order of the line at either end, so in front the new vertex is the
    // start. The type of detection is then judged at the new vertex, and at the back at the old
    // end node.
    MeshVertex* const from = atFront ? vertex : m_Nodes.back().Vertex;
    MeshVertex* const to = atFront ? m_Nodes.front().Vertex : vertex;
    step = 103;
    ComputeTypeOfDetection(*from);
    const SearchResult result = search.Run(*m_Graph, from, to);
    if (result != SearchResult::Found)
        return result == SearchResult::NotFound ? AddResult::NoPath : AddResult::SearchFailed;

    step = 106;
    m_Graph->BuildLineFromPath(to->TableIndex, piece);
    // Node, piece and claims are stored after this, so a failure up to here leaves the current
    // line as it was, though "piece" may already hold the path.
    if (!SnapLineEnds(piece, search.SnapDistance)) return AddResult::SnappingFailed;
    step = 105;
    InsertNode(atFront ? 0 : m_Nodes.size(), vertex);
    step = 107;
    // The stored piece shares the caller's polyline. It keeps its path type, with which MoveNode
    // later searches again. Raising the counter first gives an id that no other piece has.
    m_Pieces.insert(atFront ? m_Pieces.begin() : m_Pieces.end(), {piece, search.PathType, ++m_PieceCounter, from, to});
    m_Graph->ClaimPath(to->TableIndex, m_PieceCounter);
    return AddResult::Added;
}

int KylDetectLine::SplitPiece(std::size_t position, MeshVertex* vertex, const Search& search, int& step) {
    step = 110;
    Piece whole = m_Pieces[position];
    ComputeTypeOfDetection(*vertex);
    // The old claims have to go before the searches, since paths go around claimed vertices and
    // the halves may well run where the whole piece did.
    const DetectionGraph::Indices claimed = m_Graph->UnmarkPiece(whole.Id);
    const auto giveUp = [&] {
        // The first half may already have claimed its path under the same id, so that goes first;
        // then the old claims return. The polyline needs no repair, as the halves are built
        // elsewhere until both searches are over.
        m_Graph->UnmarkPiece(whole.Id);
        for (const std::uint32_t i : claimed) m_Graph->Vertices[i].PieceId = whole.Id;
        return AddResult::SearchFailed;
    };

    Multiline firstHalf;
    const SearchResult first = search.Run(*m_Graph, whole.From, vertex);
    if (first == SearchResult::Failed) return giveUp();
    if (first == SearchResult::Found) {
        m_Graph->BuildLineFromPath(vertex->TableIndex, firstHalf);
        // The first half keeps the old id and claims its path before the second search, so that
        // the second half goes around it.
        m_Graph->ClaimPath(vertex->TableIndex, whole.Id);
    }

    step = 111;
    const SearchResult second = search.Run(*m_Graph, vertex, whole.To);
    if (second == SearchResult::Failed) return giveUp();
    if (second == SearchResult::Found) {
        // With a counter of 5, splitting piece 3 from A to B at V leaves A to V with id 3 and
        // gives V to B id 6. The id is used up only if a path was found.
        Piece secondHalf{{}, search.PathType, ++m_PieceCounter, vertex, whole.To};
        m_Graph->BuildLineFromPath(whole.To->TableIndex, secondHalf.Line);
        m_Graph->ClaimPath(whole.To->TableIndex, secondHalf.Id);
        m_Pieces.insert(m_Pieces.begin() + position + 1, secondHalf);
    }
    whole.Line.Convert().Swap(firstHalf.Convert());  // into the polyline that the caller shares
    m_Pieces[position].To = vertex;
    // A first half without a path keeps the old type along with the old id.
    if (first == SearchResult::Found) m_Pieces[position].Type = search.PathType;
    const std::optional<std::size_t> before = FindNode(whole.From);  // a traced branch has no nodes
    InsertNode(before ? *before + 1 : 0, vertex);
    return AddResult::Added;
}

int KylDetectLine::AddNewNode(MeshVertex* vertex, int position, int pathType, Multiline& piece, Thermometer* progress,
                              int options, double snapDistance) {
    int step = 101;
    try {
        // This also makes sure that there is a graph for everything below.
        if (!Knows(vertex)) return AddResult::NullVertex;
        if (FindNode(vertex)) return AddResult::IsNode;
        if (m_Nodes.empty()) {
            InsertNode(0, vertex);
            return AddResult::FirstNode;
        }
        const Search search{pathType, progress, options, snapDistance};
        // OnTheLine and other negative positions fail both tests and go on to the split.
        if (position == 0 || position >= int(m_Nodes.size()))
            return ExtendLine(vertex, position == 0, piece, search, step);

        std::optional<std::size_t> split;
        if (position == OnTheLine) {
            // The claim covers a band around the path, so the vertex need not lie on the line
            // itself.
            const int id = m_Graph->Vertices[vertex->TableIndex].PieceId;
            if (id == 0) return AddResult::NotOnLine;
            split = FindIndex(m_Pieces, [&](const Piece& p) { return p.Id == id; });
        } else if (position > 0) {
            // Position k means between the nodes k - 1 and k: for 2, the piece after node 1 is
            // split. Negative positions other than OnTheLine choose no piece and end as NoPiece.
            split = FindPieceAfterNode(position - 1);
        }
        if (!split || m_Pieces[*split].Line.GetPointCount() < 2) return AddResult::NoPiece;
        return SplitPiece(*split, vertex, search, step);
    } catch (...) {
        HandleException();
        return step;
    }
}

int KylDetectLine::MoveNode(MeshVertex* node, MeshVertex* newVertex, Thermometer* progress, int options,
                            double snapDistance) {
    int step = 101;
    try {
        if (m_Nodes.size() < 2) return MoveResult::TooFewNodes;
        if (!Knows(newVertex)) return MoveResult::NullVertex;
        // Judged at the new vertex, once for both sides.
        ComputeTypeOfDetection(*newVertex);
        const std::optional<std::size_t> k = FindNode(node);
        if (!k) return MoveResult::NotANode;
        if (FindNode(newVertex)) return MoveResult::IsNode;

        // The new paths are built aside, so that a failure only has to put the claims back.
        struct Side {
            // A reference into m_Pieces, which holds because no piece is inserted or erased until
            // the sides are done.
            Piece& Old;
            MeshVertex *From, *To;
            DetectionGraph::Indices Claimed;
            Multiline Path = {};
        };
        std::vector<Side> sides;
        // Both neighbours give up their claims before the first search, so that either new path
        // may use the room of both old ones. At an end of the line, or where a piece was deleted,
        // there is one side or none; with none, just the node moves.
        const auto release = [&](std::size_t after, MeshVertex* from, MeshVertex* to) {
            if (const auto p = FindPieceAfterNode(after))
                sides.push_back({m_Pieces[*p], from, to, m_Graph->UnmarkPiece(m_Pieces[*p].Id)});
        };
        step = 103;
        if (*k > 0) release(*k - 1, m_Nodes[*k - 1].Vertex, newVertex);
        step = 104;
        if (*k + 1 < m_Nodes.size()) release(*k, newVertex, m_Nodes[*k + 1].Vertex);

        for (Side& side : sides) {
            const bool isPrevious = side.To == newVertex;
            step = isPrevious ? 105 : 107;
            // Each side is searched with the path type of its old piece, as the caller gives none.
            const SearchResult result =
                Search{side.Old.Type, progress, options, snapDistance}.Run(*m_Graph, side.From, side.To);
            if (result != SearchResult::Found) {
                // If the next side fails, the previous one has already claimed its new path; so
                // the claims of all sides are dropped before the old ones are put back.
                for (const Side& undone : sides) m_Graph->UnmarkPiece(undone.Old.Id);
                for (const Side& undone : sides)
                    for (const std::uint32_t i : undone.Claimed) m_Graph->Vertices[i].PieceId = undone.Old.Id;
                if (result == SearchResult::NotFound) return MoveResult::NoPath;
                return isPrevious ? MoveResult::PreviousSearchFailed : MoveResult::NextSearchFailed;
            }
            m_Graph->BuildLineFromPath(side.To->TableIndex, side.Path);
            m_Graph->ClaimPath(side.To->TableIndex, side.Old.Id);
            SnapLineEnds(side.Path, snapDistance);
        }

        for (Side& side : sides) {
            // Reached when every side has its path. The swap fills the polylines that callers
            // share, so their handles show the new paths. The node keeps its number, and with it
            // its age.
            side.Old.Line.Convert().Swap(side.Path.Convert());
            side.Old.From = side.From;
            side.Old.To = side.To;
        }
        m_Nodes[*k].Vertex = newVertex;
        return MoveResult::Moved;
    } catch (...) {
        HandleException();
        return step;
    }
}

// ---- Deleting

void KylDetectLine::DeletePiece(std::size_t position, int mode) {
    if (m_Graph) m_Graph->UnmarkPiece(m_Pieces[position].Id);
    // Emptying comes before erasing, while the position is still valid. In mode Remove the
    // polyline keeps its points for a caller who shares it.
    if (Empties(mode)) m_Pieces[position].Line.Clear();
    if (Removes(mode)) m_Pieces.erase(m_Pieces.begin() + position);
}

// Needs at least one node. The piece is looked up before the node is erased, because the search
// goes by both nodes of the piece.
int KylDetectLine::DeleteNewestEndNode(int mode) {
    const bool isFirst = m_Nodes.front().Number > m_Nodes.back().Number;
    std::optional<std::size_t> piece;
    if (m_Nodes.size() > 1) piece = FindPieceAfterNode(isFirst ? 0 : m_Nodes.size() - 2);
    if (!piece && !m_Pieces.empty()) {  // the outermost one then, unless it belongs to two other nodes
        const std::size_t outermost = isFirst ? 0 : m_Pieces.size() - 1;
        // An outermost piece that still lies between two present nodes isn't the one at this end,
        // and stays.
        if (!FindNode(m_Pieces[outermost].From) || !FindNode(m_Pieces[outermost].To)) piece = outermost;
    }
    // The node goes even if no piece is found and the result is NoPiece.
    if (Removes(mode)) m_Nodes.erase(isFirst ? m_Nodes.begin() : m_Nodes.end() - 1);
    if (!piece) return DeleteNodeResult::NoPiece;

    // If the newest piece goes, its id becomes free for the next one. DeletePiece drops the claims
    // made under it, so they can't mix with new ones.
    if (Removes(mode) && m_Pieces[*piece].Id == m_PieceCounter) --m_PieceCounter;
    DeletePiece(*piece, Removes(mode) ? DeleteMode::Remove : mode);
    return DeleteNodeResult::Done;
}

int KylDetectLine::DeleteNode(MeshVertex* node, int mode, bool dropOrphanNodes) {
    if (m_Nodes.empty()) return DeleteNodeResult::NoNodes;
    int step = node ? 18 : 10;
    try {
        if (node) {
            const std::vector<std::size_t> pieces = GetPiecesAtVertex(*node);
            // From the back, since erasing shifts the later positions: of 1 and 2, erasing 2 first
            // leaves 1 valid.
            for (auto p = pieces.rbegin(); p != pieces.rend(); ++p) DeletePiece(*p, mode);
        } else if (const int result = DeleteNewestEndNode(mode); result != DeleteNodeResult::Done) {
            return result;
        }
        step = node ? 19 : 17;
        // Looks at all nodes of the line, not just at the one given; neighbours that lost their
        // last piece with points go as well.
        if (dropOrphanNodes)
            std::erase_if(m_Nodes, [&](const Node& n) { return GetPiecesAtVertex(*n.Vertex).empty(); });
        return DeleteNodeResult::Done;
    } catch (...) {
        HandleException();
        return step;
    }
}

int KylDetectLine::DeletePartCurrentLine(const Multiline& piece, int mode, char*) try {
    std::optional<std::size_t> position;
    if (piece.IsEmpty()) {
        if (m_Pieces.empty()) return DeletePartResult::NoPieces;
        // Ids grow with age, so the higher one marks the newer of the two end pieces.
        position = m_Pieces.front().Id > m_Pieces.back().Id ? 0 : m_Pieces.size() - 1;
    } else {
        // Compares the handles, not the points: a deep copy with the same points is unknown here.
        position = FindIndex(m_Pieces, [&](const Piece& p) { return p.Line.IsShallowCopy(piece); });
        if (!position) return DeletePartResult::UnknownPiece;
    }
    DeletePiece(*position, mode);
    return DeletePartResult::Done;
} catch (...) {
    HandleException();
    return 10;
}

// ---- Closing and validating

int KylDetectLine::MakeClosedLine(int pathType, Multiline& line, Thermometer* progress, int options,
                                  double snapDistance) try {
    // Cleared before any test, so the caller doesn't keep an old path after a failure.
    line.Clear();
    if (m_Nodes.empty()) return CloseResult::NoNodes;
    const MeshVertex *const from = m_Nodes.back().Vertex, *const to = m_Nodes.front().Vertex;
    // Nodes survive DeleteDijkstra, but their vertices are then no longer known, and this ends as
    // NullNode.
    if (!Knows(from) || !Knows(to)) return CloseResult::NullNode;
    // The earlier closing line is given up before the search, so it is also gone if no path is
    // found.
    m_ClosingLine.Clear();
    const SearchResult result = Search{pathType, progress, options, snapDistance}.Run(*m_Graph, from, to);
    if (result != SearchResult::Found)
        return result == SearchResult::NotFound ? CloseResult::NoPath : CloseResult::SearchFailed;

    m_Graph->BuildLineFromPath(to->TableIndex, m_ClosingLine);
    if (!SnapLineEnds(m_ClosingLine, snapDistance)) return CloseResult::BuildingFailed;
    // A deep copy, so that changes by the caller don't reach the line kept for validation.
    Assign(line, m_ClosingLine);
    return CloseResult::Closed;
} catch (...) {
    HandleException();
    return CloseResult::BuildingFailed;
}

int KylDetectLine::ValidateCurrentLine(bool merge, bool smooth, bool addClosingLine, Lines& lines) {
    using Smoothing = Polish::SmoothMultilineByLaplacian;
    if (m_Pieces.empty() || !m_Graph) return ValidateResult::NoPieces;
    int step = 10;
    try {
        Lines pieces = GetPieceLines();
        if (addClosingLine) pieces.push_back(m_ClosingLine);
        step = 11;
        // Must come before the new claims are written below: the chains are cut by the ids of
        // older lines, and this line's own id would cut them everywhere.
        const std::vector<Lines> chains = GroupIntoChains(pieces, *m_Graph);

        step = 12;
        Lines validated;
        for (const Lines& chain : chains)
            for (const Multiline& copy : CopyChain(chain, merge)) validated.push_back(copy);
        step = 13;
        // Smoothing works on the copies. If it fails, nothing has been stored yet, and the current
        // line can be validated again.
        for (Multiline& line : validated) {
            Smoothing::InOut inOut{line};
            if (smooth && Smoothing::Compute({.Intensity = SmoothingSteps}, inOut) != Smoothing::ExitCode::Success)
                return ValidateResult::SmoothingFailed;
        }
        lines = validated;
        m_ValidatedLines.push_back(std::move(validated));

        for (const Lines& chain : chains)
            for (const Multiline& piece : chain)
                for (const auto* const v : piece.Convert().GetVertices())
                    if (v->TableIndex < m_Graph->Vertices.size() && m_Graph->Vertices[v->TableIndex].ValidatedId == 0)
                        m_Graph->Vertices[v->TableIndex].ValidatedId = int(m_ValidatedLines.size());
        // Drops the pieces first; the reset then clears their claims, makes all vertices
        // candidates and leaves the new claims of the validated line.
        DeleteData(Reset::CurrentLine);
        StartNewDetection(Reset::CurrentLine);
        return ValidateResult::Validated;
    } catch (...) {
        HandleException();
        return step;
    }
}

int KylDetectLine::DeleteValidatedLine(int index, int mode, int& pieceCount) {
    pieceCount = 0;
    const int count = int(m_ValidatedLines.size());
    if (count == 0) return DeleteLineResult::NoLines;
    if (index == -1) index = count - 1;
    if (index < 0 || index >= count) return DeleteLineResult::InvalidIndex;

    // Counted before the line is emptied or erased.
    pieceCount = int(m_ValidatedLines[index].size());
    if (Empties(mode)) m_ValidatedLines[index].clear();
    if (Removes(mode)) m_ValidatedLines.erase(m_ValidatedLines.begin() + index);
    if (!m_Graph) return DeleteLineResult::Done;
    for (DijkstraData& v : m_Graph->Vertices) {
        // The ids follow the positions: if index 1 of four lines is removed, id 2 becomes 0, 3
        // becomes 2 and 4 becomes 3. In mode Empty the line keeps its place, so the later ids
        // stay.
        if (v.ValidatedId == index + 1)
            v.ValidatedId = 0;
        else if (v.ValidatedId > index + 1 && Removes(mode))
            --v.ValidatedId;
    }
    return DeleteLineResult::Done;
}

}  // namespace kyl::Algo::Detection
