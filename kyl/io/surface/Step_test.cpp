/*
 * Saves meshes as STEP files, splits the text into its numbered entities, and checks that the way
 * from the shell down to the points leads back to the same mesh. Save must run first, since it
 * fills the text and the table that the other helpers look numbers up in. ExpectTheShapeOf then
 * follows the references through faces, loops, edges and planes and compares each step with the
 * triangles. Other tests compare single entities with fixed text, or check that a mesh or a path
 * is refused.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <sstream>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;

class Step : public testing::Test {
protected:
    // Saves the mesh, and takes the file apart into its entities.
    void Save(const GPolyhedron& mesh, const std::string& name = "part.stp") {
        ASSERT_EQ(mesh.SaveStep(m_Folder / name, nullptr), 0);
        m_Text = ReadText(m_Folder / name);
        ASSERT_TRUE(m_Text.starts_with("ISO-10303-21;\n") && m_Text.ends_with("ENDSEC;\nEND-ISO-10303-21;\n"));
        // The empty string takes index 0, so that entity #n is found at n. The indented lines of
        // the header, which come before #1, are added to it.
        m_Entities = {""};
        std::istringstream lines(m_Text);
        for (std::string line; std::getline(lines, line);) {
            // The shell's first line may have 98 characters when the three closing ones are added,
            // which makes 101.
            EXPECT_LE(line.size(), line.ends_with("));") ? 101u : 100u);
            // Only the very next number begins an entity, so a gap or a wrong order leaves the
            // table too short.
            const std::string prefix = "#" + std::to_string(m_Entities.size()) + " = ";
            if (line.starts_with(prefix)) m_Entities.push_back(line.substr(prefix.size()));
            if (line.starts_with(' ')) m_Entities.back() += line.substr(1);
        }
    }

    // What the entity names; it must be of that type.
    std::vector<std::size_t> References(std::size_t id, const std::string& type = "") const {
        const std::string& text = m_Entities.at(id);
        EXPECT_TRUE(text.starts_with(type)) << text;
        std::vector<std::size_t> ids;
        for (std::size_t at = 0; (at = text.find('#', at)) != text.npos;) ids.push_back(std::stoul(text.substr(++at)));
        return ids;
    }
    GVector3 Triple(std::size_t id) const {
        GVector3 v;
        EXPECT_EQ(std::sscanf(m_Entities.at(id).c_str(), "%*[A-Z_]('',(%lf,%lf,%lf));", &v.x, &v.y, &v.z), 3);
        return v;
    }
    GPointDouble VertexAt(std::size_t id) const { return GPointDouble(Triple(References(id, "VERTEX_POINT")[0])); }

    // Follows the references from the shell down to the points, as a reader would.
    void ExpectTheShapeOf(const GPolyhedron& mesh) const {
        for (std::size_t id = 1; id < m_Entities.size(); ++id)
            for (const std::size_t other : References(id)) ASSERT_TRUE(other > 0 && other < m_Entities.size());
        const bool isClosed = CountFreeEdges(mesh) == 0;
        // The shell is the first of the last eight entities. For one triangle the table has 54
        // places, and 54 - 8 = 46.
        const auto faces = References(m_Entities.size() - 8, isClosed ? "CLOSED_SHELL" : "OPEN_SHELL");
        ASSERT_EQ(faces.size(), mesh.Triangles.size());
        std::map<std::size_t, std::string> uses;
        for (std::size_t i = 0; i < faces.size(); ++i) {
            const Triangle& t = *mesh.Triangles[i];
            const auto face = References(faces[i], "ADVANCED_FACE");
            const auto loop = References(References(face[0], "FACE_OUTER_BOUND")[0], "EDGE_LOOP");
            const auto frame = References(References(face[1], "PLANE")[0], "AXIS2_PLACEMENT_3D");
            const GVector3 normal = Triple(frame[1]);
            // The length is 1 only if both axes are unit vectors at right angles.
            EXPECT_NEAR(Cross(normal, Triple(frame[2])).Length(), 1.0, 1e-7);
            // A triangle almost without area has no normal worth comparing.
            if (t.GetArea() > 1e-9) ExpectNear(normal, t.GetNormal(1), 1e-7);
            for (int k = 0; k < 3; ++k) {
                const bool isForwards = m_Entities[loop[k]].ends_with(".T.);");
                const std::size_t id = References(loop[k], "ORIENTED_EDGE")[0];
                uses[id] += isForwards ? 'T' : 'F';
                const auto edge = References(id, "EDGE_CURVE"), line = References(edge[2], "LINE");
                // The flag serves as an index: a forward edge starts at its vertex 0 and a
                // reversed one at its vertex 1.
                ExpectNear(VertexAt(edge[!isForwards]), t.Corner(k), 1e-6);
                ExpectNear(VertexAt(edge[isForwards]), t.Corner((k + 1) % 3), 1e-6);
                const GVector3 direction = Triple(References(line[1], "VECTOR")[0]);
                const double length = (t.Corner(k) - t.Corner((k + 1) % 3)).Length();
                // The line must pass from the edge's first vertex to its second, whichever way
                // this triangle uses it.
                ExpectNear(GPointDouble(Triple(line[0])) + direction * length, VertexAt(edge[1]), 1e-6);
                EXPECT_NEAR(direction.Length(), 1.0, 1e-7);
            }
        }
        // The triangle that writes an edge comes first in the shell, so a shared edge reads TF and
        // never FT.
        for (const auto& [id, use] : uses) EXPECT_TRUE(use == "TF" || (use == "T" && !isClosed));
        // Each triangle has three sides, and a free edge lacks its second one. A single triangle
        // has 3 edges, all free, and 2 * 3 = 3 + 3.
        EXPECT_EQ(2 * uses.size(), 3 * faces.size() + CountFreeEdges(mesh));
    }

    const TempFolder m_Folder;
    std::string m_Text;
    std::vector<std::string> m_Entities;  // by their numbers
};

TEST_F(Step, NumbersTheEntitiesOfATriangle) {
    Save(Shapes::FromArrays({{0, 0, 0}, {12345, 0, 0}, {0, 0.05, 0}}, {{0, 1, 2}}));
    // Entities 1 to 53 and the empty place 0.
    ASSERT_EQ(m_Entities.size(), 54u);
    EXPECT_EQ(m_Entities[8], "PRODUCT('part.stp','part.stp','',(#9));");
    EXPECT_EQ(m_Entities[17], "CARTESIAN_POINT('',(12345.000000000,0.0000000000000,0.0000000000000));");
    EXPECT_EQ(m_Entities[20], "EDGE_CURVE('',#14,#16,#21,.T.);");
    EXPECT_EQ(m_Entities[46], "OPEN_SHELL('',(#35));");
    EXPECT_EQ(m_Entities[47], "SHELL_BASED_SURFACE_MODEL('',(#46));");
    EXPECT_EQ(m_Entities[48], "SHAPE_DEFINITION_REPRESENTATION(#10,#49);");
    EXPECT_EQ(m_Entities[49], "MANIFOLD_SURFACE_SHAPE_REPRESENTATION('',(#47,#50),#3);");
}

TEST_F(Step, UsesEachEdgeOfASolidOnceEachWay) {
    const GPolyhedron torus = Shapes::Torus(2.0, 0.5, 16, 8);
    Save(torus);
    ExpectTheShapeOf(torus);
    EXPECT_NE(m_Text.find("MANIFOLD_SOLID_BREP"), m_Text.npos);
}

TEST_F(Step, HoldsHardMeshes) {
    for (auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        Save(mesh.Convert());
        ExpectTheShapeOf(mesh.Convert());
    }
    // With all vertices at one point, no edge has a length and no triangle an area, so the
    // fallback directions are used throughout.
    const GPolyhedron point = Shapes::Mapped(Shapes::Tetrahedron(), [](auto&) { return GPointDouble(1, 2, 3); });
    Save(point);
    ExpectTheShapeOf(point);
}

TEST_F(Step, PartsNeighboursThatFaceOppositeWays) {
    GPolyhedron mesh = Shapes::Tetrahedron();
    Triangle& turned = *mesh.Triangles[2];
    // With corners 1 and 2 exchanged, edges 0 and 2 change places and edge 1 only turns round, so
    // the links 0 and 2 are exchanged as well. They still lead to the right neighbours, which now
    // face the other way.
    std::swap(turned.Vertex[1], turned.Vertex[2]);
    std::swap(turned.Neighbor[0], turned.Neighbor[2]);
    Save(mesh);
    // The turned triangle shares none of its three edges any more. That leaves 3 shared edges and
    // 6 free ones, and 2 * 9 = 3 * 4 + 6.
    const auto [points, corners] = Shapes::ToArrays(mesh);
    ExpectTheShapeOf(Shapes::FromArrays(points, corners));
}

TEST_F(Step, EscapesItsName) {
    Save(Shapes::Cube(), "l'été\n");
    // The apostrophe is doubled, and the line feed is written by its code 000A like the two
    // letters é.
    const std::string name = R"('l''\X2\00E9\X0\t\X2\00E9\X0\\X2\000A\X0\')";
    EXPECT_EQ(m_Entities[8], "PRODUCT(" + name + "," + name + ",'',(#9));");
}

TEST_F(Step, RefusesWhatItCannotWrite) {
    GPolyhedron mesh = Shapes::Cube();
    EXPECT_THROW(mesh.SaveStep(m_Folder / "no/folder", nullptr), Exception::EFileError::E_ImpossibleToOpenFile);
    mesh.Vertices[3]->Position.y = INFINITY;
    EXPECT_EQ(mesh.SaveStep(m_Folder / "part.stp", nullptr), 1);
    // The refused mesh left no file, not even an empty one.
    EXPECT_TRUE(std::filesystem::is_empty(m_Folder.Path()));
}

}  // namespace
}  // namespace kyl::Data::Surface
