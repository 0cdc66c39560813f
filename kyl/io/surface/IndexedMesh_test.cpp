// PBI and POLY files.
#include <gtest/gtest.h>

#include <filesystem>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;
using Exception::EFileError::E_ImpossibleToOpenFile;

// For each triangle its corners, and its neighbours or -1.
std::vector<std::array<int, 6>> LinksOf(const GPolyhedron& mesh) {
    // Indices instead of pointers let two meshes be compared. Neighbor[k] lies across the edge
    // from corner k to the next: m_Square gives {0, 1, 2, -1, -1, 1} and {0, 2, 3, 0, -1, -1}, as
    // its triangles share the edge from 0 to 2.
    std::vector<std::array<int, 6>> links;
    for (const Triangle* const t : mesh.Triangles) {
        auto& row = links.emplace_back();
        for (int k = 0; k < 3; ++k) {
            row[k] = int(t->Vertex[k]->TableIndex);
            row[3 + k] = t->Neighbor[k] ? int(t->Neighbor[k]->TableIndex) : -1;
        }
    }
    return links;
}

// Writes small PBI and POLY files by hand and reads them back. A Record is a triangle's id, the
// ids of its three corners and those of its three neighbours, where 0 stands for no neighbour.
class IndexedFile : public testing::Test {
protected:
    using Record = std::array<std::uint32_t, 7>;

    // Each vertex lies at its id, and the square of it.
    std::unique_ptr<GPolyhedron> FromRecords(const std::vector<std::uint32_t>& ids,
                                             const std::vector<Record>& records) {
        std::string bytes;
        const auto put = [&](const auto& value) { bytes.append(reinterpret_cast<const char*>(&value), sizeof value); };
        // A count, then 28 bytes for each vertex; a count, then 28 bytes for each triangle. The
        // number of pieces at the end is left out, which the reader accepts.
        put(std::uint32_t(ids.size()));
        for (const std::uint32_t id : ids) put(id), put(GPointDouble(id, id * id, 0));
        put(std::uint32_t(records.size()));
        for (const Record& record : records) put(record);
        WriteText(m_Path, bytes);
        return GPolyhedron::ReadPBI(m_Path, nullptr, &m_Errors);
    }
    std::unique_ptr<GPolyhedron> FromText(const std::string& text) {
        WriteText(m_Path, text);
        return GPolyhedron::ReadPoly(m_Path);
    }

    const TempFolder m_Folder;
    const std::string m_Path = m_Folder / "mesh";
    const GPolyhedron m_Square =
        Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0.25}}, {{0, 1, 2}, {0, 2, 3}});
    // No result that the tests expect, so a read that doesn't set it is noticed.
    unsigned m_Errors = 99;
};

TEST_F(IndexedFile, GivesBackWhatItWasGiven) {
    for (auto& [name, handle] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        const GPolyhedron& mesh = handle.Convert();
        ASSERT_EQ(mesh.SavePbi(m_Path, nullptr), 0);
        // Three counts of 4 bytes make 12. A vertex has an id and three doubles, 4 + 24 bytes, and
        // a triangle seven numbers of 4 bytes. m_Square, with 4 vertices and 2 triangles, takes
        // 180 bytes.
        EXPECT_EQ(std::filesystem::file_size(m_Path), 12 + 28 * (mesh.Vertices.size() + mesh.Triangles.size()));
        const auto binary = GPolyhedron::ReadPBI(m_Path, nullptr, &m_Errors);
        EXPECT_EQ(m_Errors, 0u);
        ASSERT_EQ(mesh.SavePoly(m_Path, nullptr), 0);
        const auto text = GPolyhedron::ReadPoly(m_Path);
        for (const GPolyhedron* const read : {binary.get(), text.get()}) {
            ASSERT_TRUE(read);
            ExpectSound(*read, CountDoubledEdges(mesh));
            EXPECT_EQ(LinksOf(*read), LinksOf(mesh));
            ASSERT_EQ(read->Vertices.size(), mesh.Vertices.size());
            for (const MeshVertex* const v : mesh.Vertices) {
                // Binary positions must come back exactly. Those in text may be off by a rounding
                // that grows with the distance from the origin.
                const double tolerance = read == text.get() ? 1e-14 * GVector3(v->Position).Length() : 0.0;
                ExpectNear(read->Vertices[v->TableIndex]->Position, v->Position, tolerance);
            }
        }
    }
}

TEST_F(IndexedFile, PbiIsSortedByIds) {
    // Sorted, the vertex ids 10, 20, 30, 40 become 0 to 3, and the triangles 5 and 9 become 0 and
    // 1. Triangle 5 is thus 0, 1, 2 with neighbour 1, as in m_Square, and vertex 1 is the one with
    // id 20.
    const auto mesh = FromRecords({30, 10, 40, 20}, {{9, 10, 30, 40, 5, 0, 0}, {5, 10, 20, 30, 0, 0, 9}});
    ASSERT_TRUE(mesh);
    EXPECT_EQ(m_Errors, 0u);
    EXPECT_EQ(LinksOf(*mesh), LinksOf(m_Square));
    ExpectNear(mesh->Vertices[1]->Position, {20, 400, 0});
}

TEST_F(IndexedFile, PbiTellsOfReferencesThatLeadNowhere) {
    // There is no triangle 7. That is reported, but the two triangles, which share an edge, are
    // linked all the same.
    auto mesh = FromRecords({0, 1, 2, 3}, {{1, 0, 1, 2, 0, 0, 7}, {2, 0, 2, 3, 1, 0, 0}});
    EXPECT_EQ(m_Errors, GPolyhedron::PbiUnknownNeighbor);
    EXPECT_EQ(LinksOf(*mesh), LinksOf(m_Square));

    // There is no vertex 4, so the first triangle is dropped. The second moves to index 0 and
    // loses its neighbour, while its corners keep the indices 0, 2, 3.
    mesh = FromRecords({0, 1, 2, 3}, {{1, 0, 4, 2, 0, 0, 2}, {2, 0, 2, 3, 1, 0, 0}});
    EXPECT_EQ(m_Errors, GPolyhedron::PbiUnknownVertex);
    EXPECT_EQ(LinksOf(*mesh), (std::vector<std::array<int, 6>>{{0, 2, 3, -1, -1, -1}}));
    ExpectSound(*mesh);
}

TEST_F(IndexedFile, PbiMayLackOnlyItsNumberOfPieces) {
    m_Square.GetNumberOfPieces(true);
    m_Square.SavePbi(m_Path, nullptr);
    const std::string whole = ReadText(m_Path);
    // The number 1 in four bytes, lowest first. The length is given because the text would
    // otherwise end at its first null.
    EXPECT_TRUE(whole.ends_with(std::string("\1\0\0\0", 4)));
    for (std::size_t size = 0; size < whole.size(); ++size) {
        WriteText(m_Path, whole.substr(0, size));
        // Of the 180 bytes, a file cut to 176 or more can be read, as it lacks at most the last
        // count; a shorter one gives null.
        EXPECT_EQ(bool(GPolyhedron::ReadPBI(m_Path, nullptr, nullptr)), size + 4 >= whole.size()) << size;
    }
}

TEST_F(IndexedFile, PolyIsNumberedFromZeroOrOne) {
    const std::string vertices = "4\n0 0 0\n1 0 0\n1 1 0\n0 1 0.25\n";
    m_Square.SavePoly(m_Path, nullptr);
    EXPECT_EQ(ReadText(m_Path), vertices + "2\n0 1 2  -1 -1 1 \n0 2 3  0 -1 -1 \n");
    // All four describe m_Square. The first has -7 for no neighbour and odd blanks, the next two
    // count from one, with -1 or 0 for no neighbour. The last has a third triangle with corners 3,
    // 2, 3, which is dropped together with the link to it.
    for (const char* const triangles :
         {"2 0 1 2 -1 -7\r\n\n1\t0 2 3 0 -1 -1", "2\n1 2 3 -1 -1 2\n1 3 4 1 -1 -1\n", "2\n1 2 3 0 0 2\n1 3 4 1 0 0\n",
          "3 0 1 2 -1 -1 1 0 2 3 0 2 -1 3 2 3 1 -1 -1"}) {
        const auto mesh = FromText(vertices + triangles);
        ASSERT_TRUE(mesh) << triangles;
        EXPECT_EQ(LinksOf(*mesh), LinksOf(m_Square)) << triangles;
    }
    // Among these are counts that the text can't fulfil, a corner 5 of 4 vertices, and the corners
    // 0 and 4 together, which fit neither way of numbering. Others have a negative corner, a
    // neighbour 2 where there is one triangle, a number too few, or a word.
    for (const char* const triangles : {"", "-1", "2000000000", "1 1 2 5 -1 -1 -1", "1 0 1 4 -1 -1 -1",
                                        "1 0 1 -1 -1 -1 -1", "1 1 2 3 2 -1 -1", "1 0 1 2 -1 -1", "1 0 1 x\n2 -1 -1 -1"})
        EXPECT_FALSE(FromText(vertices + triangles)) << triangles;
    // One vertex and no triangles: complete but for the infinite coordinate, which alone is the
    // reason to refuse it.
    EXPECT_FALSE(FromText("1 0 0 inf 0"));
}

TEST_F(IndexedFile, SurvivesDamage) {
    const auto use = [&](const std::unique_ptr<GPolyhedron>& mesh) {
        // A damaged file may be refused. What is read in spite of the damage must be sound and fit
        // to be saved.
        if (!mesh) return;
        ExpectSound(*mesh, 6);
        EXPECT_EQ(mesh->SaveStep(m_Folder / "copy", nullptr), 0);
    };
    Shapes::Tetrahedron().SavePbi(m_Path, nullptr);
    ForEachDamage(m_Path, [&](const std::string& path) { use(GPolyhedron::ReadPBI(path, nullptr, nullptr)); });
    Shapes::Tetrahedron().SavePoly(m_Path, nullptr);
    ForEachDamage(m_Path, [&](const std::string& path) { use(GPolyhedron::ReadPoly(path)); });
}

TEST_F(IndexedFile, TellsOfFilesThatDoNotOpenAndOfAStop) {
    const QuietLog quiet;
    const std::string nowhere = m_Folder / "no/folder";
    // The four report it differently: SavePbi returns 2, SavePoly and ReadPBI throw, and ReadPoly
    // gives null.
    EXPECT_EQ(m_Square.SavePbi(nowhere, nullptr), 2);
    EXPECT_THROW(m_Square.SavePoly(nowhere, nullptr), E_ImpossibleToOpenFile);
    EXPECT_THROW(GPolyhedron::ReadPBI(nowhere, nullptr, nullptr), E_ImpossibleToOpenFile);
    EXPECT_FALSE(GPolyhedron::ReadPoly(nowhere));

    StoppingGauge gauge;
    EXPECT_THROW(m_Square.SavePbi(m_Path, &gauge), Exception::E_Escape);
    // Nothing has been written to the folder before, so this shows that a stopped save leaves no
    // part of a file behind. The next save goes through, to give the stopped read a whole file.
    EXPECT_TRUE(std::filesystem::is_empty(m_Folder.Path()));
    m_Square.SavePbi(m_Path, nullptr);
    EXPECT_THROW(GPolyhedron::ReadPBI(m_Path, &gauge, nullptr), Exception::E_Escape);
}

}  // namespace
}  // namespace kyl::Data::Surface
