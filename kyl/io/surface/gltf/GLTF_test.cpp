/*
 * Loads small text documents from a temporary folder and checks the meshes that come out against
 * the square they describe. One valid document with its buffer and image is the base, and each
 * test states its case as replacements in that text; some rewrite the buffer or add files as well.
 * The fixture writes the files, applies the replacements and calls the loader, and the tests then
 * judge geometry, coordinates, labels, features, textures or exit codes. Every load through the
 * fixture overwrites the same document, so a test that reads the path directly gets what the last
 * load left there.
 */
#include "kyl/io/surface/gltf/GLTF.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/surface/gltf/GLB.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"
#include "kyl/texture/KylTexture.h"

namespace kyl::IO::Surface {
namespace {

using namespace Testing;
using Code = GLTF::ExitCodeLoad;

// The type id made from Datum picks the entry and the same Datum is the target of the cast, so the
// two can't drift apart.
template <class Datum>
const Datum* Find(const Triangle& t) {
    return static_cast<const Datum*>(t.ExtraData.GetExtraData(General::GetFactoryTypeId<Datum>()));
}

// The unit square as two triangles with three vertices each, whose attributes are interleaved. Tests change the text.
constexpr char Square[] = R"({"asset":{"version":"2.0"},"scenes":[{"nodes":[0]}],"nodes":[{"mesh":0}],
"meshes":[{"primitives":[{"attributes":{"POSITION":0,"TEXCOORD_0":2},"indices":1,"material":0}]}],
"materials":[{"pbrMetallicRoughness":{"baseColorTexture":{"index":0}}}],
"textures":[{"source":0}],"images":[{"uri":"a b.png"}],
"accessors":[{"bufferView":0,"componentType":5126,"count":6,"type":"VEC3"},
{"bufferView":1,"componentType":5121,"count":6,"type":"SCALAR"},
{"bufferView":0,"byteOffset":12,"componentType":5126,"count":6,"type":"VEC2"},
{"bufferView":0,"byteOffset":20,"componentType":5126,"count":6,"type":"SCALAR"},
{"bufferView":0,"byteOffset":24,"componentType":5125,"count":6,"type":"SCALAR"}],
"bufferViews":[{"buffer":0,"byteLength":168,"byteStride":28},{"buffer":0,"byteOffset":168,"byteLength":8}],
"buffers":[{"uri":"data.bin","byteLength":176}]})";

// Only the first place where the pattern stands is replaced, so it must be long enough to hit the
// right entry: "byteLength":8 passes over the view of 168 bytes and finds the second one.
struct Change {
    std::string from, to;
};
using Changes = std::vector<Change>;

// Feature numbers come from accessor 4, the last four bytes of each vertex. The extension is named
// both for the document and on the primitive.
const Changes WithFeatures = {
    {R"("scenes")", R"("extensionsUsed":["EXT_mesh_features"],"scenes")"},
    {R"("TEXCOORD_0":2})", R"("TEXCOORD_0":2,"_FEATURE_ID_0":4},"extensions":{"EXT_mesh_features":{}})"}};

// Takes the list by value, so the shared constant on the left stays as it is for the other tests.
Changes operator+(Changes changes, const Change& more) {
    changes.push_back(more);
    return changes;
}

// The order counts: both patterns occur only in text that WithFeatures has put in before. Accessor
// 3 gives the values, while accessor 4 serves as status and as feature number at once.
const Changes WithValues = WithFeatures +
                           Change{R"("_FEATURE)", R"("_DEVIATION_VALUE":3,"_DEVIATION_STATUS":4,"_FEATURE)"} +
                           Change{R"(features":{})", R"(features":{},"EXT_structural_metadata":{})"};

// The document lies in scene, one level below the root of the folder. That leaves room for files
// outside the document's own directory, which a name with ../ would reach.
class GltfFile : public testing::Test {
protected:
    GltfFile() {
        // The layout must agree with the accessors in Square: u at byte 12, value at 20, id at 24,
        // and 28 bytes from one vertex to the next. Two corners occur in both triangles, with
        // other values and numbers, which shows whether vertices were welded.
        const struct {
            float x, y, z, u, v, value;
            std::uint32_t id;
        } vertices[] = {{0, 0, 0, 0.25f, 0.75f, 1, 9}, {1, 0, 0, 0, 0, 1, 9}, {0, 1, 0, 0, 0, 1, 9},
                        {1, 1, 0, 0, 0, 3, 2},         {0, 1, 0, 0, 0, 3, 2}, {1, 0, 0, 0, 0, 3, 2}};
        buffer.assign(reinterpret_cast<const char*>(vertices), sizeof vertices);
        // Six indices, then a 6 that no vertex has: an accessor that starts one byte later reads 1
        // to 6 and leads beyond the positions. With the last 0 the buffer has 168 + 8 = 176 bytes,
        // as the document says.
        buffer += {0, 1, 2, 3, 4, 5, 6, 0};
        std::filesystem::create_directories(folder / "scene/images");
        WriteText(folder / "scene/data.bin", buffer);
        WriteText(folder / "scene/a b.png", "image");
    }
    Container::Result<std::vector<Mesh>, Code> Load(const Changes& changes) const {
        std::string text = Square;
        // Each change works on the result of those before it. A pattern that isn't found gives
        // npos, at which replace throws std::out_of_range, so an outdated change fails the test
        // instead of loading the text unchanged.
        for (const auto& [from, to] : changes) text.replace(text.find(from), from.size(), to);
        WriteText(path, text);
        return GLTF::Load({path});
    }
    Mesh LoadMesh(const Changes& changes) const {
        const auto [meshes, exitCode] = Load(changes);
        // ASSERT_EQ can't stand here, as it returns without a value. The empty mesh below lets the
        // caller go on to its own checks.
        EXPECT_EQ(exitCode, Code::Success);
        return meshes.empty() ? Mesh() : meshes[0];
    }

    const QuietLog quiet;
    // Must be declared before path, which is made from it: members are initialised in the order of
    // their declaration.
    const TempFolder folder;
    const std::string path = folder / "scene/square.gltf";
    std::string buffer;
};

TEST_F(GltfFile, WeldsAndKeepsCoordinatesAndLabels) {
    // Without indices the vertices are taken as they come. That gives the same triangles here,
    // because the list is just 0 to 5.
    for (const char* const indices : {R"("indices":1,)", ""}) {
        const Mesh mesh =
            LoadMesh({{R"("indices":1,)", indices + std::string(R"("extras":{"ZLM_ClassificationID":[3.7,300]},)")}});
        ExpectSound(mesh);
        EXPECT_EQ(mesh.GetVertexCount(), 4u);
        EXPECT_EQ(CountFreeEdges(mesh), 4u);
        for (const Triangle* const t : mesh.GetTriangles()) {
            const int origin = t->FindVertexIndexAt({0, 0, 0});
            // One label for each triangle: 3.7 loses its fraction, and 300 keeps its lower eight
            // bits, 300 - 256 = 44. Only the first triangle has a corner at the origin, which
            // tells the two apart whatever their order.
            EXPECT_EQ(Find<Data::ExtraData::MeshClassificationExtraData>(*t)->Content, origin >= 0 ? 3 : 44);
            if (origin < 0) continue;
            // The second coordinate is counted from the opposite edge: 0.75 in the buffer becomes
            // 1 - 0.75 = 0.25.
            EXPECT_EQ(Find<Data::ExtraData::TriangleUVCoords>(*t)->GetCoords(std::uint16_t(origin)).y, 0.25);
        }
    }
}

TEST_F(GltfFile, StripsAndFansAreTrianglesAndLinesAreLeftOut) {
    // The strip 0 1 2 3 stands for the triangles 0 1 2 and 1 3 2, the fan 0 1 3 2 for 0 1 3 and 0
    // 3 2. Both cover the square once.
    const std::pair<int, std::string> cases[] = {{5, {0, 1, 2, 3}}, {6, {0, 1, 3, 2}}};
    for (const auto& [mode, indices] : cases) {
        // Four indices and four zeros keep the buffer at its 176 bytes, so that its length in the
        // document still holds.
        WriteText(folder / "scene/data.bin", buffer.substr(0, 168) + indices + std::string(4, '\0'));
        const Mesh mesh = LoadMesh({{R"([{"attributes")", R"([{"attributes":{"POSITION":0},"mode":1},{"attributes")"},
                                    {R"("indices":1)", R"("indices":1,"mode":)" + std::to_string(mode)},
                                    {R"(5121,"count":6)", R"(5121,"count":4)"}});
        ExpectSound(mesh);
        EXPECT_EQ(mesh.GetTriangleCount(), 2u);
        EXPECT_DOUBLE_EQ(mesh.ComputeSurface(), 1.0);
        // Every second triangle of a strip must be turned round; taken as 1 2 3 it would face
        // down.
        for (const Triangle* const t : mesh.GetTriangles()) EXPECT_GT(t->GetNormal(1).z, 0.99);
    }
}

TEST_F(GltfFile, CoordinatesMayBeIntegers) {
    const std::uint16_t pair[] = {13107, 52428};  // a fifth, and four
    // Two integers of 16 bits fill the four bytes of the first vertex's u. The stride of 28 stays,
    // and the zeros of the other vertices are zero in this type too.
    buffer.replace(12, sizeof pair, reinterpret_cast<const char*>(pair), sizeof pair);
    WriteText(folder / "scene/data.bin", buffer);
    const Mesh mesh = LoadMesh({{R"(12,"componentType":5126)", R"(12,"componentType":5123,"normalized":true)"}});
    for (const Triangle* const t : mesh.GetTriangles()) {
        const int origin = t->FindVertexIndexAt({0, 0, 0});
        if (origin < 0) continue;
        const auto uv = Find<Data::ExtraData::TriangleUVCoords>(*t)->GetCoords(std::uint16_t(origin));
        EXPECT_FLOAT_EQ(float(uv.x), 0.2f);
        // 52428 / 65535 is 0.8, and counted from the opposite edge 0.2.
        EXPECT_FLOAT_EQ(float(uv.y), 0.2f);
    }
}

TEST_F(GltfFile, Refusals) {
    // A valid buffer under a name that isn't one: the cases with ../secret must fail for the name,
    // not for the content.
    WriteText(folder / "secret", buffer);
    std::string doubling;
    // Node i - 1 lists node i twice, so the ways double at each step: 32768 lead to the last of
    // the 16 nodes, and 65535 / 16 is about 4096 on average, far above the limit of 64.
    for (int i = 1; i <= 15; ++i) doubling += R"({"children":[)" + std::to_string(i) + "," + std::to_string(i) + "]},";
    const auto node = [](const std::string& more) { return Change{R"({"mesh":0)", R"({"mesh":0,)" + more}; };
    // Each row spoils one thing in a document that otherwise loads. The count that wraps around is
    // 2^62 + 1: one less, times the stride of 28, is 7 * 2^64, which is 0 in 64 bits and would
    // pass a check by multiplication.
    const struct {
        const char* name;
        Changes changes;
        Code exitCode = Code::InvalidFile;
    } cases[] = {
        {"a later version", {{"2.0", "2.1"}}, Code::UnsupportedVersion},
        {"no positions", {{"POSITION", "NORMAL"}}, Code::Failure},
        {"no attributes", {{"attributes", "other"}}},
        {"no such accessor", {{R"("POSITION":0)", R"("POSITION":5)"}}},
        {"no such material", {{R"("material":0)", R"("material":1)"}}},
        {"no such image", {{R"("source":0)", R"("source":1)"}}},
        {"no mode", {{R"("indices":1)", R"("mode":7)"}}},
        {"integer positions", {{"5126", "5125"}}},
        {"coordinates of four bytes", {{R"(12,"componentType":5126)", R"(12,"componentType":5125)"}}},
        {"signed indices", {{"5121", "5120"}}},
        {"one position too many", {{R"(6,"type":"VEC3")", R"(7,"type":"VEC3")"}}},
        {"a count that wraps around", {{R"(6,"type":"VEC3")", R"(4611686018427387905,"type":"VEC3")"}}},
        {"too few coordinates", {{R"(6,"type":"VEC2")", R"(5,"type":"VEC2")"}}},
        {"a triangle cut short", {{R"(5121,"count":6)", R"(5121,"count":5)"}}},
        {"an index beyond the positions", {{R"({"bufferView":1,)", R"({"bufferView":1,"byteOffset":1,)"}}},
        {"a view beyond its buffer", {{R"("byteLength":8)", R"("byteLength":9)"}}},
        {"an image beyond its buffer",
         {{R"({"uri":"a b.png"})", R"({"bufferView":2})"}, {":8}", R"(:8},{"buffer":0,"byteLength":99999999})"}}},
        {"no buffer", {{"data.bin", "gone.bin"}}},
        {"any file as a buffer", {{"data.bin", "../secret"}}},
        {"any file as a buffer, in disguise", {{"data.bin", "../secret%00.bin"}}},
        {"deviations without values", {{R"("material":0)", R"("extensions":{"EXT_structural_metadata":{}})"}}},
        {"a triangle in two features", WithFeatures + Change{R"("byteOffset":24)", R"("byteOffset":0)"}},
        {"flattened", {node(R"("scale":[0,1,1])")}},
        {"bare and flattened", {node(R"("scale":[0,1,1])"), {"TEXCOORD_0", "NORMAL"}}},
        {"sheared", {node(R"("matrix":[1,0,0,0,1,1,0,0,0,0,1,0,0,0,0,1])")}},
        {"out of all bounds", {node(R"("scale":[1e300,1,1])")}},
        {"nodes that double", {{R"({"mesh":0})", doubling + R"({"mesh":0})"}}},
        {"deep extras", {node(R"("extras":)" + std::string(100'000, '[') + std::string(100'000, ']'))}},
    };
    for (const auto& [name, changes, exitCode] : cases) {
        const auto result = Load(changes);
        EXPECT_EQ(result.ExitCode, exitCode) << name;
        EXPECT_TRUE(result.Output.empty()) << name;
    }
    // Shows that the untouched document loads, and also leaves it at path: GLB::Load below must
    // refuse a valid text document, not one of the damaged ones.
    ASSERT_EQ(Load({}).ExitCode, Code::Success);
    EXPECT_EQ(GLB::Load({path}).ExitCode, GLB::ExitCodeLoad::InvalidFile);
    EXPECT_EQ(GLTF::Load({folder / "gone.gltf"}).ExitCode, Code::FileNotFound);
    EXPECT_EQ(GLTF::Load({folder.Path()}).ExitCode, Code::InvalidFile);
}

// The replaced text makes the first node of each list the root of the scene. Each Place is the map
// from the square to one expected instance.
TEST_F(GltfFile, NodesPlaceTheMesh) {
    using Place = std::function<GPointDouble(const GPointDouble&)>;
    const auto same = [](const GPointDouble& p) { return p; };
    std::string deep;
    for (int i = 1; i <= 3000; ++i) deep += R"({"children":[)" + std::to_string(i) + "]},";
    // Scale comes before rotation, rotation before translation, and a parent's placement last.
    // Matrices are stored by columns and win over a translation beside them. Children that don't
    // exist, a rotation of three numbers and links back to an ancestor are passed over. The
    // quaternion with 0.7071 isn't quite of length one: used as it is, 1 - 2 * 0.7071² would leave
    // about 2e-5 where 0 belongs, more than the tolerance below.
    const struct {
        std::string nodes;
        std::vector<Place> instances;
    } cases[] = {
        {R"({"translation":[1,2,3],"children":[1,7,-2]},{"scale":[2,3,1],"mesh":0})",
         {[](const GPointDouble& p) { return GPointDouble(2 * p.x + 1, 3 * p.y + 2, 3); }}},
        {R"({"rotation":[0,0,0.7071,0.7071],"scale":[2,1,1],"mesh":0})",
         {[](const GPointDouble& p) { return GPointDouble(-p.y, 2 * p.x, 0); }}},
        {R"({"matrix":[0,2,0,0,-1,0,0,0,0,0,1,0,5,0,0,1],"translation":[9,9,9],"mesh":0})",
         {[](const GPointDouble& p) { return GPointDouble(5 - p.y, 2 * p.x, 0); }}},
        {R"({"scale":[-1,1,1],"rotation":[1,0,0],"mesh":0})",
         {[](const GPointDouble& p) { return GPointDouble(-p.x, p.y, 0); }}},
        {R"({"scale":[-2,3,1],"rotation":[0,0,0.7071068,0.7071068],"mesh":0})",
         {[](const GPointDouble& p) { return GPointDouble(-3 * p.y, -2 * p.x, 0); }}},
        {R"({"mesh":0,"children":[1]},{"translation":[0,0,4],"mesh":0,"children":[0,1]})",  // and cycles
         {same, [](const GPointDouble& p) { return GPointDouble(p.x, p.y, 4); }}},
        {R"({},{"translation":[9,9,9],"mesh":0})", {same}},  // in no scene
        {deep + R"({"mesh":0})", {same}},
        {R"({"children":[1,2]},{"translation":[2,0,0],"children":[3]},{"translation":[4,0,0],"children":[3]},{"mesh":0})",
         {[](const GPointDouble& p) { return GPointDouble(p.x + 2, p.y, 0); },
          [](const GPointDouble& p) { return GPointDouble(p.x + 4, p.y, 0); }}},
    };
    for (const auto& [nodes, instances] : cases) {
        SCOPED_TRACE(nodes.substr(0, 80));
        GPolyhedron expected;
        for (const Place& place : instances)
            expected = Shapes::Together(expected, Shapes::Mapped(Shapes::Sheet(1, 1), place));
        for (const char* const second : {"TEXCOORD_0", "NORMAL"}) {  // bare triangles take a way of their own
            const Mesh mesh = LoadMesh({{R"({"mesh":0})", nodes}, {"TEXCOORD_0", second}});
            ExpectSound(mesh);
            EXPECT_EQ(mesh.GetTriangleCount(), expected.Triangles.size());
            EXPECT_LT(DistanceBetween(mesh, expected), 1e-6);
            // Holds for the mirrored cases as well: a negative scale reverses the corners' sense,
            // so the triangles must be turned back to face up.
            for (const Triangle* const t : mesh.GetTriangles()) EXPECT_GT(t->GetNormal(1).z, 0.99);
        }
    }
    std::string scenes;
    // With the original one, 101 scenes list the same root, and still the square comes once.
    for (int i = 0; i < 100; ++i) scenes += R"({"nodes":[0]},)";
    EXPECT_EQ(LoadMesh({{R"({"nodes":[0]})", scenes + R"({"nodes":[0]})"}}).GetTriangleCount(), 2u);
}

TEST_F(GltfFile, FeaturesStayApartWithTheirValues) {
    const auto idOf = [](const Triangle& t) { return Find<Data::ExtraData::IndexExtraData>(t)->Index; };
    for (const Changes& changes : {WithFeatures, WithValues}) {
        const Mesh mesh = LoadMesh(changes);
        ExpectSound(mesh);
        ASSERT_EQ(mesh.GetVertexCount(), 6u);
        // The buffer has feature 9 first, so finding 2 here proves the sorting.
        EXPECT_EQ(idOf(mesh.GetTriangle(0)), 2u);
        EXPECT_EQ(idOf(mesh.GetTriangle(1)), 9u);
    }
    const Mesh mesh = LoadMesh(WithValues);
    EXPECT_EQ(mesh.GetTriangle(0).Vertex[0]->Colour.GetValueFloat(), 3.0f);
    std::pair<float, float> range;
    // The range spans the values of both triangles, 1 and 3.
    mesh.Convert().GetGradientRange(range.first, range.second);
    EXPECT_EQ(range, std::pair(1.0f, 3.0f));

    // Accessor 3 holds the floats 1 and 3, which serve as feature numbers here.
    const Mesh byFloats = LoadMesh(WithFeatures + Change{R"(ID_0":4)", R"(ID_0":3)"});
    EXPECT_EQ(idOf(byFloats.GetTriangle(1)), 3u);
    // As single bytes the numbers are still 9 and 2, since the lowest byte comes first.
    const Mesh byBytes = LoadMesh(WithValues + Change{"5125", "5121"});
    EXPECT_EQ(idOf(byBytes.GetTriangle(1)), 9u);
    EXPECT_EQ(byBytes.GetTriangle(0).Vertex[0]->Colour.GetValueFloat(), 3.0f);
}

TEST_F(GltfFile, OnlyImagesBecomeTextures) {
    WriteText(folder / "scene/images/c.jpg", "below");
    WriteText(folder / "scene/secret", "secret");
    // A null pointer means that the mesh loads but has no texture. The two names with a zero
    // character end in .png only as a whole; cut at the zero they would lead to secret. /dev/zero
    // would never come to an end.
    const std::pair<const char*, const char*> cases[] = {
        {"a b.png", "image"},           {"a%20b.png", "image"}, {"images/c.jpg", "below"},
        {"gone.png", nullptr},          {"secret", nullptr},    {"secret%00.png", nullptr},
        {"secret\\u0000.png", nullptr}, {"/dev/zero", nullptr}, {"data:image/png;base64,YWJj", "abc"},
    };
    for (const auto& [uri, bytes] : cases) {
        SCOPED_TRACE(uri);
        const Mesh mesh = LoadMesh({{"a b.png", uri}});
        ASSERT_EQ(mesh.Convert().Textures.size(), bytes ? 1u : 0u);
        if (!bytes) continue;
        EXPECT_EQ(ReadText(mesh.Convert().Textures[0]->CurrentPath.ToUtf8()), bytes);
    }
    // A texture that names no image isn't an error either.
    EXPECT_TRUE(LoadMesh({{R"({"source":0})", "{}"}}).Convert().Textures.empty());
}

TEST_F(GltfFile, SurvivesAllDamage) {
    // Called for the file it leaves at path, which is then damaged; the meshes aren't needed.
    Load(WithValues);
    ForEachDamage(path, [](const std::string& damaged) {
        const std::vector<Mesh> meshes = GLTF::Load({damaged}).Output;
        // Damage may well leave a document that loads. What comes out must then be a consistent
        // mesh that can also be saved.
        for (const Mesh& mesh : meshes) EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
        if (meshes.empty()) return;
        EXPECT_EQ(GLB::Save({meshes, "/dev/null"}), GLB::ExitCodeSave::Success);
    });
}

}  // namespace
}  // namespace kyl::IO::Surface
