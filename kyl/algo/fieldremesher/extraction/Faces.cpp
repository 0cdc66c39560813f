// The links of each vertex are in cyclic order, so a face is found by turning left until the start comes back. Faces of
// the lattice's own degree are looked for first; the others are cut into such faces.
#include <cassert>
#include <map>
#include <numbers>
#include <stdexcept>
#include <tuple>

#include "kyl/algo/fieldremesher/extraction/Faces_internal.h"
#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"
#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"

namespace kyl::Algo::FieldRemesher {

// Turns a lattice graph, or triangles that are already known, into a mesh. walk_face gathers the
// corners of one face, fill_hole covers them with columns of the mesh, and FaceBuilder drives
// both, first over the faces and then over the holes between them. What they share is the used
// flag of the links, which tells on which side of an edge a face already lies. Build then
// subdivides, pins the boundaries, smooths, computes normals and renumbers, each step relying on
// those before it. run_extraction makes the graph first; with_patches_dissolved starts from a
// finished one.
bool walk_face(std::vector<Links>& graph, std::uint32_t start, std::uint32_t link, std::size_t degree,
               VectorXu& corners) {
    // To the link after the one that leads back. Null at a dead end.
    const auto turnLeft = [&](std::uint32_t from, const TaggedLink& along) -> TaggedLink* {
        Links& links = graph[along.id];
        const auto back = find_link(links, from);
        if (back == links.end() || links.size() == 1) return nullptr;
        // The remainder wraps from the last link to the first: with five links and the way back at
        // place 4, the turn goes to (4 + 1) % 5 = 0.
        return &links[std::size_t(back - links.cbegin() + 1) % links.size()];
    };
    const auto fail = [&] { return corners.clear(), false; };

    corners.clear();
    TaggedLink* along = &graph[start][link];
    std::uint32_t v = start;
    do {
        // The count is tested before a corner is added, so a walk for degree 4 gives up when it
        // would need a fifth.
        if (along->flag & TaggedLink::used || (degree != 0 && corners.size() == degree)) return fail();
        corners.push_back(v);
        v = along->id;
        along = turnLeft(corners.back(), *along);
        if (!along) return fail();
    } while (v != start);
    if (degree != 0 && corners.size() != degree) return fail();

    // Marking waits for a second round, because a walk that fails halfway must leave its links
    // free for another degree. The turns are those of the first round, so none can be null here.
    along = &graph[start][link];
    for (const std::uint32_t corner : corners) {
        along->flag |= TaggedLink::used;
        along = turnLeft(corner, *along);
    }
    return true;
}

namespace {

std::uint32_t AddVertexAmid(NetworkGraph& mesh, std::span<const std::uint32_t> vertices) {
    return mesh.AddVertex(mean_of(mesh.O, vertices), mean_of(mesh.N, vertices).normalized());
}

void AddFace(MatrixXu& F, std::span<const std::uint32_t> corners) {
    // The new column has F.rows() entries, so there must be exactly as many corners.
    F.resizeCols(F.cols() + 1);
    std::ranges::copy(corners, F.col(F.cols() - 1).begin());
}

// By how many degrees the angles of a face miss those of a square, or of an equilateral triangle.
float Irregularity(const MatrixXf& positions, std::span<const std::uint32_t> face) {
    const std::size_t n = face.size();
    const float ideal = n == 4 ? 90.0f : 60.0f;
    float sum = 0.0f;
    for (std::size_t k = 0; k < n; ++k) {
        const Vector3f& apex = positions[face[(k + 1) % n]];
        const float cosine =
            dot((positions[face[k]] - apex).normalized(), (positions[face[(k + 2) % n]] - apex).normalized());
        // Rounding can take the cosine slightly beyond 1 or -1, where acos gives NaN, hence the
        // clamp. A triangle of 90, 45 and 45 degrees scores 30 + 15 + 15 = 60.
        sum += std::abs(float(std::acos(std::clamp(cosine, -1.0f, 1.0f)) * 180.0f / std::numbers::pi) - ideal);
    }
    return sum;
}

void CutBestEar(NetworkGraph& mesh, VectorXu& polygon, std::vector<Links>& edges) {
    const std::size_t n = polygon.size(), degree = mesh.F.rows();
    // One buffer serves all candidates. What earAt returns holds only until its next call, and
    // after the loop it must be filled again for the best start before front and back are read.
    VectorXu ear(degree);
    const auto earAt = [&](std::size_t start) -> const VectorXu& {
        for (std::size_t k = 0; k < degree; ++k) ear[k] = polygon[(start + k) % n];
        return ear;
    };
    // Snapping puts vertices exactly between two others. A mesh has no triangle of those three, and would have a slit.
    const auto makesFlatTriangle = [&](std::size_t start) {
        constexpr float NearlyFlat = 238.0f;  // angles of 0, 0 and 180 degrees miss by 240
        const auto isFlat = [&](std::size_t at) { return Irregularity(mesh.O, earAt(at)) > NearlyFlat; };
        // Cutting one triangle off four corners also settles the other, which begins two corners
        // further on, so both are tested.
        return degree == 3 && (isFlat(start) || (n == 4 && isFlat(start + 2)));
    };
    // Such a cut gives its edge four faces, and as a rule lays the ear back to back with the face beyond the polygon.
    const auto repeatsEdge = [&](std::size_t start) {
        // The cut would run from a to b, the first and last corner of the ear. They are equal if
        // the polygon passes one vertex twice.
        const std::uint32_t a = polygon[start], b = polygon[(start + degree - 1) % n];
        return a == b || find_link(edges[a], b) != edges[a].end();
    };
    std::size_t best = 0;
    // Tuples compare from left to right: a flat triangle is worse than a repeated edge, and angles
    // decide only between equals. The start value loses to any finite score, so a cut is made even
    // where every ear has both faults. On a tie the earliest start stays.
    std::tuple bestCost(true, true, Infinity);
    for (std::size_t start = 0; start < n; ++start) {
        const std::tuple cost{makesFlatTriangle(start), repeatsEdge(start), Irregularity(mesh.O, earAt(start))};
        if (cost < bestCost) best = start, bestCost = cost;
    }
    AddFace(mesh.F, earAt(best));
    // The cut goes to the end of both lists, out of cyclic order. That is enough for find_link,
    // but these lists can't be walked.
    edges[ear.front()].push_back({ear.back()});
    edges[ear.back()].push_back({ear.front()});
    // Only the inner corners of the ear go; its ends stay as the polygon's new side. They are
    // marked first and erased together, as erasing one by one would shift the places of the rest.
    for (std::size_t k = 1; k + 1 < degree; ++k) polygon[(best + k) % n] = INVALID;
    std::erase(polygon, INVALID);
}

}  // namespace

VectorXu fill_hole(NetworkGraph& mesh, VectorXu polygon, std::vector<Links>& edges) {
    const std::size_t degree = mesh.F.rows();
    if (polygon.size() < 3) return {};
    while (polygon.size() > (degree == 3 ? 3 : degree + 1)) CutBestEar(mesh, polygon, edges);
    // Among quadrilaterals each cut takes two corners away: 8 become 6 and then 4, which is a
    // face, while 7 become 5, which needs a fan. So does a polygon that came with 3.
    if (polygon.size() == degree) return AddFace(mesh.F, polygon), VectorXu();
    // Triangles are cut down to exactly three corners, so only a degree other than 3 and 4 can get
    // here.
    if (degree != 4) throw std::runtime_error("Internal error in fill_hole");

    const std::uint32_t centre = AddVertexAmid(mesh, polygon);
    VectorXu fan;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
        // Taken before the column is appended, so it is the index that the column is about to get.
        fan.push_back(mesh.F.cols());
        mesh.F.appendCol({polygon[i], polygon[(i + 1) % polygon.size()], centre, centre});
    }
    return fan;
}

namespace {

class FaceBuilder {
public:
    // m_Edges copies m_Links, so m_Links must stay declared before it. Reading firstOfInput in the
    // body is fine, since only other members of the graph were moved from.
    FaceBuilder(LatticeGraph graph, int positionalSymmetry)
        : m_Links(std::move(graph.adjacency)),
          m_Edges(m_Links),
          m_Creases(std::move(graph.creases)),
          m_Mesh{MatrixXu(std::uint32_t(positionalSymmetry), std::size_t{0}),
                 std::move(graph.positions),
                 std::move(graph.normals),
                 {}} {
        m_Mesh.FirstOfInput = graph.firstOfInput;
    }

    // Moves the mesh out, so it can be called only once, and after TakeFaces if the faces are
    // known.
    NetworkGraph Build(float scale, const BVH* bvh, const FaceOptions& options);

    void TakeFaces(const MatrixXu& faces);  // instead of walking around them

private:
    void WalkFaces();
    void FillHoles();
    void KeepBoundaryLinks();
    void LogStatistics() const;
    void SubdivideIntoQuads();
    void MakeBoundariesCreases();
    void ComputeFaceNormals();

    // Tries every link as a start; those of a face already found fail at once. The visitor may add
    // to the mesh and to m_Edges, but must leave m_Links alone, as the loops run over it.
    template <class Visit>
    void ForEachFreeFace(std::size_t degree, const Visit& visit) {
        VectorXu corners;
        for (std::uint32_t v = 0; v < m_Links.size(); ++v)
            for (std::uint32_t link = 0; link < m_Links[v].size(); ++link)
                if (walk_face(m_Links, v, link, degree, corners)) visit(corners);
    }
    void Fill(const VectorXu& polygon) {
        // Counts the polygon as it was found, before any cuts: a hexagon among triangles is one
        // face of degree 6, though it gives four columns.
        ++m_CountOfDegree[polygon.size()];
        if (VectorXu fan = fill_hole(m_Mesh, polygon, m_Edges); !fan.empty()) m_Fans.push_back(std::move(fan));
    }

    std::vector<Links> m_Links;  // to walk along; for the holes, only those around them are kept
    std::vector<Links> m_Edges;  // all of them, and the cuts across polygons
    // Vertices that smoothing leaves in place; subdivision and the boundaries add to them.
    VertexSet m_Creases;
    NetworkGraph m_Mesh;
    // The columns of each fan, in order around its centre. They are indices into F, so they hold
    // only until columns are removed or reordered.
    std::vector<VectorXu> m_Fans;
    std::map<std::size_t, std::uint32_t> m_CountOfDegree;
};

void FaceBuilder::TakeFaces(const MatrixXu& faces) {
    m_Mesh.F = faces;
    m_CountOfDegree[faces.rows()] = std::uint32_t(faces.cols());
    const VectorXu opposites = build_directed_edges(faces, m_Mesh.O, {}, true).edgeToOpposite;
    // Sized by the positions, not by the old lists, as the graph may have got vertices since.
    m_Links.assign(m_Mesh.O.size(), {});
    m_Edges = m_Links;
    for (std::uint32_t e = 0; e < faces.size(); ++e) {
        const std::uint32_t a = faces.from(e), b = faces.to(e);
        m_Edges[a].push_back({b});
        m_Edges[b].push_back({a});
        if (opposites[e] != INVALID) continue;
        // The face's own direction counts as used and the opposite one as free. KeepBoundaryLinks
        // then keeps both, and the walk around the hole takes the free one.
        m_Links[a].push_back({b, TaggedLink::used});
        m_Links[b].push_back({a});
    }
    // Where several sheets end in one edge, a walk around their holes would never come back to where it began.
    for (Links& links : m_Links) {
        std::ranges::sort(links, {}, &TaggedLink::id);
        // A copy, because erase_if moves the elements about while the predicate still searches
        // them.
        const Links all = links;
        std::erase_if(links, [&all](const TaggedLink& link) {
            return std::ranges::equal_range(all, link.id, {}, &TaggedLink::id).size() > 1;
        });
    }
}

void FaceBuilder::WalkFaces() {
    const LoggedStep step("Step 7: Extracting faces .. ");
    const unsigned own = m_Mesh.F.rows(), other = own == 4 ? 3 : 4;
    std::uint32_t count = 0;
    // Links of faces with more than eight corners stay unused, and so border a hole in the next
    // step.
    for (const unsigned degree : {own, other, 5u, 6u, 7u, 8u})
        ForEachFreeFace(degree, [&](const VectorXu& corners) { Fill(corners), ++count; });
    step.Done("{} faces, ", count);
}

// Those with a face on one side only. Dangling edges inside a hole go with the rest.
void FaceBuilder::KeepBoundaryLinks() {
    for (std::uint32_t v = 0; v < m_Links.size(); ++v) {
        for (TaggedLink& link : m_Links[v]) {
            const auto back = find_link(m_Links[link.id], v);
            if (back == m_Links[link.id].end())
                solverLog("Internal error");
            else if ((link.flag ^ back->flag) & TaggedLink::used)
                link.flag |= TaggedLink::boundary;
        }
    }
    // Only after all flags are set, since the loop above looks up each link's way back. Erasing
    // keeps the order of the rest, so they can still be walked.
    for (Links& links : m_Links)
        std::erase_if(links, [](const TaggedLink& link) { return !(link.flag & TaggedLink::boundary); });
}

void FaceBuilder::FillHoles() {
    constexpr std::size_t MaxCorners = 6;  // larger holes stay open: they may be the mesh's own
    const LoggedStep step("Step 8: Filling holes .. ");
    KeepBoundaryLinks();
    std::uint32_t count = 0;
    ForEachFreeFace(0, [&](const VectorXu& corners) {
        // Where the input stands in for the network, its holes are no fault of the extraction.
        if (std::ranges::max(corners) >= m_Mesh.FirstOfInput) return;
        // walk_face has marked the links by now, so a hole that is passed over is reported once
        // and not again from its other corners.
        if (corners.size() > MaxCorners) return solverLog("Not trying to fill a hole of degree {}", corners.size());
        Fill(corners);
        ++count;
    });
    step.Done("{} holes, ", count);
}

void FaceBuilder::LogStatistics() const {
    std::string list;
    for (const auto& [degree, count] : m_CountOfDegree) {
        list += (list.empty() ? "degree " : ", degree ") + std::to_string(degree) + ": " + std::to_string(count) +
                (count == 1 ? " face" : " faces");
    }
    solverLog("Intermediate mesh statistics: {}", list);
}

// Each face gives one quadrilateral for each corner, between the middles of its two sides and the face's centre.
void FaceBuilder::SubdivideIntoQuads() {
    const LoggedStep step("Step 9: Regular subdivision into pure quad mesh .. ");
    // A copy, since the columns of the mesh are overwritten while the old corners and edges are
    // still being read.
    const MatrixXu coarse = m_Mesh.F;
    assert(coarse.rows() == 4);
    const VectorXu opposites = build_directed_edges(coarse, m_Mesh.O, {}, true).edgeToOpposite;
    const auto addVertexAmid = [&](std::span<const std::uint32_t> vertices) {
        const std::uint32_t added = AddVertexAmid(m_Mesh, vertices);
        if (std::ranges::all_of(vertices, [&](std::uint32_t v) { return m_Creases.contains(v); }))
            m_Creases.insert(added);
        return added;
    };
    VectorXu midpoints(coarse.size(), INVALID);
    const auto halve = [&](std::uint32_t e) {
        // The two directions of an edge share one midpoint: whichever comes second finds the
        // vertex of the first. Otherwise the new faces wouldn't be joined there.
        const std::uint32_t known = opposites[e] == INVALID ? INVALID : midpoints[opposites[e]];
        midpoints[e] = known != INVALID ? known : addVertexAmid(std::array{coarse.from(e), coarse.to(e)});
    };

    for (std::uint32_t f = 0; f < coarse.cols(); ++f) {
        if (is_fan_column(coarse, f)) continue;
        const std::uint32_t centre = addVertexAmid(coarse.col(f)), first = 4 * f;
        for (std::uint32_t e = first; e < first + 4; ++e) halve(e);
        // The first quadrilateral takes the old column and three more are appended. For f = 2 the
        // edges are 8 to 11, and the last one closes the ring with the midpoint of edge 8.
        m_Mesh.F.setCol(f, {midpoints[first], coarse.to(first), midpoints[first + 1], centre});
        for (std::uint32_t e = first + 1; e < first + 4; ++e)
            m_Mesh.F.appendCol({midpoints[e], coarse.to(e), midpoints[coarse.next(e)], centre});
    }
    // The list is emptied because these columns become ordinary quadrilaterals, which
    // ComputeFaceNormals must no longer treat as one face.
    for (const VectorXu& fan : std::exchange(m_Fans, {})) {
        // All outer sides come first, as each quadrilateral also needs the midpoint of the next
        // side. Spokes aren't halved: the fan's own centre serves, and three sides give three
        // quadrilaterals in the same columns.
        for (const std::uint32_t f : fan) halve(4 * f);
        for (std::size_t i = 0; i < fan.size(); ++i) {
            const std::uint32_t f = fan[i], next = fan[(i + 1) % fan.size()];
            m_Mesh.F.setCol(f, {midpoints[4 * f], coarse(1, f), midpoints[4 * next], coarse(3, f)});
        }
    }
    step.Done();
}

// Or smoothing would pull them inwards.
void FaceBuilder::MakeBoundariesCreases() {
    const MatrixXu& F = m_Mesh.F;
    const Flags boundary = build_directed_edges(F, m_Mesh.O, {}, true).boundary;
    for (std::uint32_t f = 0; f < F.cols(); ++f)
        for (std::uint32_t e = F.rows() * f; e < F.rows() * f + side_count(F, f); ++e)
            if (boundary[F.from(e)] && boundary[F.to(e)]) m_Creases.insert({F.from(e), F.to(e)});
}

void FaceBuilder::ComputeFaceNormals() {
    m_Mesh.Nf.resize(m_Mesh.F.cols());
    ForEachIndex(m_Mesh.F.cols(), [&](std::uint32_t f) { m_Mesh.Nf[f] = fitted_normal(m_Mesh, m_Mesh.F.col(f)); });
    // Replaces what the loop above gave these columns. The first corners of the columns together
    // are the outline of the polygon, so the whole fan gets one normal.
    for (const VectorXu& fan : m_Fans) {
        VectorXu corners;
        for (const std::uint32_t f : fan) corners.push_back(m_Mesh.F(0, f));
        const Vector3f normal = fitted_normal(m_Mesh, corners);
        for (const std::uint32_t f : fan) m_Mesh.Nf[f] = normal;
    }
}

NetworkGraph FaceBuilder::Build(float scale, const BVH* bvh, const FaceOptions& options) {
    if (m_Mesh.F.empty()) WalkFaces();
    if (options.fillHoles) FillHoles();
    LogStatistics();
    if (m_Mesh.F.rows() == 4 && options.pureQuad) SubdivideIntoQuads();
    MakeBoundariesCreases();
    if (options.smoothIterations >= 1) smooth_and_reproject(m_Mesh, m_Creases, scale, bvh, options.smoothIterations);
    ComputeFaceNormals();
    // After the normals, which are thinned out along with the faces, and after the last use of
    // m_Fans, whose column numbers may no longer hold.
    if (options.removeNonManifold) {
        const LoggedStep step("Step 11: Removing nonmanifold elements.. ");
        remove_nonmanifold(m_Mesh.F, m_Mesh.O, m_Mesh.Nf);
        step.Done();
    }
    if (m_Mesh.FirstOfInput != INVALID) return std::move(m_Mesh);  // these are known by their places
    const LoggedStep step("Step 12: Reordering mesh for efficient access .. ");
    reorder_mesh(m_Mesh.F, std::array{&m_Mesh.O, &m_Mesh.N}, std::array{&m_Mesh.Nf});
    step.Done();
    return std::move(m_Mesh);
}

}  // namespace

NetworkGraph extract_faces(LatticeGraph graph, int positionalSymmetry, float scale, const BVH* bvh,
                           const FaceOptions& options, const MatrixXu& knownFaces) {
    if (positionalSymmetry != 3 && positionalSymmetry != 4) throw std::runtime_error("Unsupported symmetry!");
    FaceBuilder builder(std::move(graph), positionalSymmetry);
    // An empty matrix means that nothing is known, and Build then walks the graph.
    if (!knownFaces.empty()) builder.TakeFaces(knownFaces);
    return builder.Build(scale, bvh, options);
}

NetworkGraph run_extraction(const MultiResolutionHierarchy& hierarchy, const BVH* bvh, const VertexSet& creases,
                            const GraphOptions& graphOptions, const FaceOptions& faceOptions,
                            IProgressBar* progressBar) {
    const Timer timer;
    if (progressBar) progressBar->StartPhase("Extraction...", 2);
    const bool hasTriangles = graphOptions.positionalSymmetry == 3 && !hierarchy.F.empty();
    GraphOptions options = graphOptions;
    // Triangles are taken over from the input only for a graph that hasn't been snapped.
    options.snapAndRemoveEdges &= !hasTriangles;
    LatticeGraph graph = extract_graph(hierarchy, creases, options, SinkOf(progressBar));
    MatrixXu faces;
    LatticeGraph patches;
    Flags isLost;
    if (hasTriangles) {
        place_on_input(graph, hierarchy);
        faces = triangles_of_input(graph, hierarchy);
        isLost = find_lost_pieces(faces, graph, hierarchy);
        // Copied after the vertices were placed and before the graph is moved away below.
        patches = graph;
    }
    NetworkGraph mesh =
        extract_faces(std::move(graph), graphOptions.positionalSymmetry, hierarchy.scale, bvh, faceOptions, faces);
    mesh.Patches = std::move(patches);
    mesh.IsLost = std::move(isLost);
    solverLog("Extraction is done. (total time: {})", format_duration(timer.value()));
    return mesh;
}

NetworkGraph with_patches_dissolved(const LatticeGraph& graph, const MultiResolutionHierarchy& hierarchy,
                                    const std::vector<bool>& marked, const BVH* bvh, const FaceOptions& options) {
    LatticeGraph dissolved = graph;
    // The vertices added below are numbered from here on. Setting this also keeps Build from
    // reordering, so the vertices of dissolved patches stay in the mesh without faces.
    dissolved.firstOfInput = std::uint32_t(graph.positions.size());
    VectorXu& vertexOf = dissolved.vertexOfInput;
    Flags isGone(graph.positions.size());
    // One marked member is enough to dissolve its whole patch.
    for (std::uint32_t i = 0; i < vertexOf.size(); ++i)
        if (marked[i] && vertexOf[i] != INVALID) isGone[vertexOf[i]] = true;
    for (std::uint32_t i = 0; i < vertexOf.size(); ++i) {
        // Input vertices without a patch get a vertex only if they are marked themselves. With 100
        // vertices in the graph and patch 12 gone, its members become 100, 101 and so on; each is
        // looked up before it is renumbered, so isGone needs no room for the new ones.
        if (vertexOf[i] == INVALID ? !marked[i] : !isGone[vertexOf[i]]) continue;
        vertexOf[i] = dissolved.AddVertex(hierarchy.positions[0][i], hierarchy.normals[0][i]);
    }
    const MatrixXu faces = triangles_of_input(dissolved, hierarchy);
    return extract_faces(std::move(dissolved), 3, hierarchy.scale, bvh, options, faces);
}

}  // namespace kyl::Algo::FieldRemesher
