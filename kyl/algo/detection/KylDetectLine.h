// Draws lines along the creases, ridges and valleys of a mesh, with a user who picks vertices.
//
//     KylDetectLine detector(mesh, &status, nullptr);
//     for (MeshVertex* picked : clicks) {
//         Multiline piece;
//         detector.AddNewNode(picked, INT_MAX, KylDetectLine::PathType::SameConvexity, piece, nullptr, 0, -1.0);
//     }
//     detector.ValidateCurrentLine(true, false, false, lines);
//
// In meshes from CAD, take AnyConvexity with both options.
//
// The current line has nodes, and between them pieces: cheapest paths along edges, through candidate vertices. A piece
// claims its vertices and a band around them, and a validated line its vertices; later paths go around both. The
// TableIndex of a polyline's vertex is that of its vertex in the mesh.
//
// The mesh is shared, and must not change while the detector lives; other algorithms may read it. One thread at a time
// uses a detector. Nothing throws. A vertex that isn't of the mesh counts as null, and so do all once the detector is
// released or if it couldn't be made.
#pragma once

#include <climits>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Detection {

class DetectionGraph;

class KylDetectLine {
public:
    // ---- Life of a detector, and its candidates (KylDetectLine.cpp)
    struct Status {
        enum : int { Ready = 0, EmptyMesh = 1, LinkingFailed = 2, CurvaturesFailed = 3, VertexDataFailed = 4 };
    };
    // Measures the curvatures of the whole mesh, which takes far longer than any path. The pointers may be null.
    KylDetectLine(const Mesh& mesh, int* status, Thermometer* progress);
    virtual ~KylDetectLine();

    // Each includes those above it. Both give 0.
    struct Reset {
        enum : int {
            Search = 0,       // each search does that by itself
            CurrentLine = 1,  // its claims; and all vertices are candidates again
            Everything = 2,   // the claims of validated lines
        };
    };
    int StartNewDetection(int mode);  // resets the vertices
    int DeleteData(int level);        // forgets the lines, and leaves their claims
    void DeleteDijkstra();            // releases the data of the vertices for good

    // Paths follow either creases, by straight runs over sharp edges, or strong curvature. The latter find no way
    // over what is exactly flat.
    struct Setting {
        enum : int {
            Curvature = 0,
            Creases = 1,
            Automatic = 2,  // creases from a vertex that lies on one, or in a regular grid
        };
    };
    int DetectionSetting = Setting::Automatic;

    // Chooses the vertices that paths may use; at first all. A null pointer switches its test off.
    //   no test   all vertices; gives their number
    //   no seed   those of at least the threshold's curvature; with sameConvexity, only of its sign. Gives 0
    //   a seed    the region around it of that curvature, of the seed's convexity, and nearer than maxDistance. It
    //             doesn't grow through candidates. Gives its size
    // What sameConvexity points to isn't read. Without "reset" the present candidates stay. The chosen ones are
    // appended to "vertices", which may be null, unless there is no test. -1 on failure.
    int ComputeCandidateVertex(MeshVertex* seed, float* curvatureThreshold, bool* sameConvexity, double* maxDistance,
                               bool reset, std::vector<MeshVertex*>* vertices);
    void SetVertexCandidate(std::vector<MeshVertex*>& vertices, bool value, bool setAll);
    void GetAllVertexCandidate(bool value, std::vector<MeshVertex*>& vertices);  // appends

    struct VertexInfo {
        enum : int { Unknown = -1, Excluded = 0, Candidate = 1, Node = 2, OfPiece = 3, OfValidatedLine = 4 };
    };
    int GetInfoVertex(MeshVertex* vertex);  // a node before all else; then the claim of a piece, then that of a line

    // ---- Editing (KylDetectLineEditing.cpp)
    // Operations that search for paths share four arguments: a PathType; a gauge, which may be null; PathOptions; and
    // the snap distance. The end of a new piece that lies within a quarter of an edge from a validated polyline's
    // vertex goes there, unless its last segment is or becomes longer than that distance; a negative one means five
    // edges. Results that have no name here tell the step in which an exception came.
    struct PathType {
        enum : int { SameConvexity = 0, AnyConvexity = 1, Shortest = 2 };
    };
    struct PathOption {  // added up
        enum : int {
            ShunFlatEdges = 1,     // a thousand times more, on creases and with the next
            SharpAndStraight = 2,  // prefers sharp edges, and makes turns dear
        };
    };

    static constexpr int OnTheLine = -1;
    struct AddResult {
        enum : int {
            Added = 0,
            FirstNode = 1,
            NullVertex = 2,
            IsNode = 3,
            SnappingFailed = 5,
            NoPath = 6,
            NotOnLine = 8,
            NoPiece = 19,
            SearchFailed = 104,  // or was stopped
        };
    };
    // The position is that of the new node, or OnTheLine. At 0, and from the number of nodes on, the line grows:
    // "piece", a new and empty polyline for each call, receives the path and is shared with the detector from then on.
    // Else a piece is split: that between two nodes, or that which claims the vertex. Then the node is added even if a
    // half finds no path: the first stays empty, the second is left out.
    int AddNewNode(MeshVertex* vertex, int position, int pathType, Multiline& piece, Thermometer* progress, int options,
                   double snapDistance);

    struct MoveResult {
        enum : int {
            Moved = 0,
            TooFewNodes = 1,
            NotANode = 2,
            NullVertex = 3,
            IsNode = 4,
            NoPath = 5,  // after this and the next two, the line is as it was
            PreviousSearchFailed = 106,
            NextSearchFailed = 108,
        };
    };
    // Builds the pieces on both sides anew, also emptied ones.
    int MoveNode(MeshVertex* node, MeshVertex* newVertex, Thermometer* progress, int options, double snapDistance);

    struct DeleteMode {  // in any mode, the claims go
        enum : int { Remove = 1, Empty = 2, EmptyAndRemove = 3 };
    };
    struct DeleteNodeResult {
        enum : int { Done = 0, NoNodes = 1, NoPiece = 15 };
    };
    // Deletes the pieces at a node, which itself only goes as an orphan: a node at which no piece with points ends.
    // With null, the newer of the line's two end nodes is meant, and is removed in the modes that remove; its piece is
    // emptied in mode Empty alone.
    int DeleteNode(MeshVertex* node, int mode, bool dropOrphanNodes);

    struct DeletePartResult {
        enum : int { Done = 0, UnknownPiece = 2, NoPieces = 3 };
    };
    // By a handle that the detector gave out; an empty polyline means the newer of the two end pieces. Nodes stay.
    int DeletePartCurrentLine(const Multiline& piece, int mode, char* message);

    struct CloseResult {
        enum : int { Closed = 0, NoNodes = 1, NullNode = 3, NoPath = 4, SearchFailed = 11, BuildingFailed = 12 };
    };
    // The path from the last node to the first, which claims nothing. It is kept for the validation, in place of an
    // earlier one, and "line" gets a copy.
    int MakeClosedLine(int pathType, Multiline& line, Thermometer* progress, int options, double snapDistance);

    struct ValidateResult {
        enum : int { Validated = 0, NoPieces = 1, SmoothingFailed = 13 };
    };
    // Stores copies of the pieces as a validated line, which "lines" shares, and begins a new current line with all
    // vertices as candidates. "merge" joins the pieces, but not where they touch an older line.
    int ValidateCurrentLine(bool merge, bool smooth, bool addClosingLine, std::vector<Multiline>& lines);

    struct DeleteLineResult {
        enum : int { Done = 0, Exception = 1, NoLines = 2, InvalidIndex = 3 };
    };
    int DeleteValidatedLine(int index, int mode, int& pieceCount);  // -1: the last one; tells how many polylines it had

    // ---- Lines from one vertex (KylDetectLineTracing.cpp)
    struct SeedMode {
        enum : int {
            OneLine = 0,      // replaces the current line by one with three nodes: its ends, and the seed
            AllBranches = 1,  // adds the seed as a node and each branch as a piece; a joint's vertex stands twice
        };
    };
    struct SeedResult {
        enum : int {
            NoCurvature = -1,
            NoLine = -100,  // also when the last searches were stopped
            NoCandidates = -103,
            SweepFailed = -105,           // or was stopped
            ExtremitySweepFailed = -106,  // the same for one after the first
        };
    };
    // Traces the skeleton of the region around the seed that bends as it does. Where that is no ridge but a whole
    // curved surface, there is only one line over it. Gives the number of pieces, which "lines" shares, or a
    // SeedResult.
    int CreateLineFromOneNode(MeshVertex* seed, int mode, int pathType, std::vector<Multiline>& lines,
                              Thermometer* progress, int options, double snapDistance);

private:
    struct Node {
        MeshVertex* Vertex;
        int Number;  // of nodes, when it was new
    };
    struct Piece {
        Multiline Line;
        int Type;
        int Id;                 // by which it claims vertices
        MeshVertex *From, *To;  // stay when it is emptied
    };
    struct Search;

    bool Knows(const MeshVertex* vertex) const;
    void ComputeTypeOfDetection(const MeshVertex& vertex);
    std::optional<std::size_t> FindNode(const MeshVertex* vertex) const;
    std::optional<std::size_t> FindPieceAfterNode(std::size_t node) const;
    std::vector<std::size_t> GetPiecesAtVertex(const MeshVertex& vertex) const;
    std::vector<Multiline> GetPieceLines() const;
    void InsertNode(std::size_t position, MeshVertex* vertex);
    int ExtendLine(MeshVertex* vertex, bool atFront, Multiline& piece, const Search& search, int& step);
    int SplitPiece(std::size_t position, MeshVertex* vertex, const Search& search, int& step);
    int DeleteNewestEndNode(int mode);
    void DeletePiece(std::size_t position, int mode);
    bool SnapLineEnds(Multiline& line, double snapDistance) const;
    int RebuildThroughSeed(MeshVertex* seed, const std::vector<std::uint32_t>& ends, Thermometer* progress, int options,
                           double snapDistance);
    void KeepBranches(int pathType);

    Mesh m_DetectionMesh;
    std::unique_ptr<DetectionGraph> m_Graph;  // null once released
    std::vector<Node> m_Nodes;
    std::vector<Piece> m_Pieces;  // in the order of the nodes; where some were deleted, there are fewer
    int m_PieceCounter = 0;       // no piece has a higher id
    Multiline m_ClosingLine;
    std::vector<std::vector<Multiline>> m_ValidatedLines;  // line k has the id k + 1
};

}  // namespace kyl::Algo::Detection
