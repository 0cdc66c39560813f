/*
 * Saves meshes as binary glTF into a temporary folder, loads them again and compares places,
 * links, values, labels, images and texture coordinates with the source. SaveAndLoad carries the
 * round trip, and Document opens the JSON of the file that was saved last, so a save has to come
 * before it. Other tests provoke failures and damage, to see which exit code comes back and what
 * is left on disk. The ExplodeToPieces tests work in memory alone, on the same tube with a seam as
 * the texture tests.
 */
#include "kyl/io/surface/gltf/GLB.h"

#include <gtest/gtest.h>
#include <json/json.h>

#include <cstring>
#include <sstream>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/io/surface/gltf/ExplodeToPieces.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/TempFolder.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::IO::Surface {
namespace {

using namespace Testing;
using Data::ExtraData::TriangleUVCoords;
using Data::Primitive::ColorValue;
using Label = Data::ExtraData::MeshClassificationExtraData;
using Math::Algebra::Point2D;
using Texture::KylTextureStatic;
using Saved = GLB::ExitCodeSave;

// Null when the triangle carries no such datum. The cast is unchecked and relies on the type id to
// have picked a Datum.
template <class Datum>
const Datum* Find(const Triangle* t) {
    return static_cast<const Datum*>(t->ExtraData.GetExtraData(General::GetFactoryTypeId<Datum>()));
}
// Callers fill the datum through the reference after it is attached, so the triangle has to hold
// this very object, not a copy.
template <class Datum>
Datum& Add(Triangle* t) {
    auto* const datum = new Datum;
    t->ExtraData.AddExtraData(*datum);
    return *datum;
}
// The mean of the corners, taken from differences: (0,0,0), (3,0,0), (0,3,0) give (1,1,0).
GPointDouble CenterOf(const Triangle* t) {
    return t->Corner(0) + ((t->Corner(1) - t->Corner(0)) + (t->Corner(2) - t->Corner(0))) / 3.0;
}

// Of a tube of eight sides: the image goes once around it, and meets itself on the x axis.
Point2D AroundTube(const Triangle* t, int corner) {
    const GPointDouble& p = t->Corner(corner);
    // The angle in steps of 45 degrees, from -4 to 4. Rounding removes the noise of sine and
    // cosine.
    double eighths = std::round(std::atan2(p.y, p.x) * 4.0 / std::numbers::pi);
    // Below the x axis the count goes on past the half turn: -1 becomes 7, and 0 becomes 8. A
    // corner on the seam thus has 0 for the triangles above it and 1 for those below.
    if (CenterOf(t).y < 0.0) eighths = eighths <= 0.0 ? eighths + 8.0 : eighths;
    // abs turns a -4, from a y just under zero, into 4 for the upper triangles. Eighths and
    // quarters are exact in single precision, so tests may compare them with EXPECT_EQ.
    return {std::abs(eighths) / 8.0, p.z / 4.0};
}

// An open tube with three rings of eight vertices and 32 triangles, all of them with texture
// coordinates. The image needn't exist: some tests name one that doesn't.
Mesh LabelledTube(const std::string& image) {
    GPolyhedron tube = Shapes::Tube(1.0, 2.0, 8, 2);
    for (Triangle* const t : tube.Triangles) {
        auto& coordinates = Add<TriangleUVCoords>(t);
        for (unsigned short k = 0; k < 3; ++k) coordinates.SetCoords(k, AroundTube(t, k));
    }
    tube.TextureNumberSet(tube.AddTexture(new KylTextureStatic(FilePath(image))), true);
    return tube;
}

class GlbFile : public testing::Test {
protected:
    GlbFile() {
        // Plain text will do, since images are carried over as bytes and their type follows from
        // the extension, in capitals too. Neither length, 10 or 7, is a multiple of four, so what
        // follows an image in the buffer needs padding.
        WriteText(png, "ten bytes!");
        WriteText(jpeg, "another");
    }
    std::vector<Mesh> SaveAndLoad(const std::vector<Mesh>& meshes) {
        EXPECT_EQ(GLB::Save({meshes, path}), Saved::Success);
        auto [loaded, exitCode] = GLB::Load({path});
        EXPECT_EQ(exitCode, GLB::ExitCodeLoad::Success);
        EXPECT_EQ(loaded.size(), meshes.size());
        // Callers index the result at once. After a failed load this fills it up with empty
        // meshes, so that the test reports the failure rather than reading past the end.
        loaded.resize(meshes.size());
        return loaded;
    }
    Json::Value Document() const {
        const std::string file = ReadText(path);
        std::uint32_t length = 0;
        // A GLB file starts with a header of 12 bytes; then come the length of the JSON chunk, its
        // type, and at byte 20 the text itself.
        std::memcpy(&length, &file.at(12), 4);
        Json::Value json;
        std::istringstream(file.substr(20, length)) >> json;
        return json;
    }

    // The folder must stay first: members are initialised in this order, and the paths are built
    // from it.
    const TempFolder folder;
    const std::string path = folder / "mesh.glb", png = folder / "a.PNG", jpeg = folder / "b.jpg";
};

TEST_F(GlbFile, AnEmptyListReturns) { EXPECT_TRUE(SaveAndLoad({}).empty()); }

// A ball of 2.3 mm, with edges of hundredths, in metres.
TEST_F(GlbFile, SmallPartsStayWhole) {
    Mesh ball(Shapes::Sphere(6, 0.00115)), valued = ball.Clone();
    valued.Convert().SetType(GPolyhedron::FloatValue);
    // A weld with a fixed tolerance of a millimetre would collapse much of this ball. Lost
    // triangles or an open surface would show it.
    for (const Mesh& loaded : SaveAndLoad({ball, valued})) {
        EXPECT_TRUE(loaded.IsClosed());
        EXPECT_EQ(loaded.GetTriangleCount(), ball.GetTriangleCount());
    }
}

TEST_F(GlbFile, HardInputReturns) {
    for (const auto& [name, mesh] : HardInput::Meshes()) {
        // The loader has two ways to join: a bare mesh is welded, one with values is put together
        // and linked by its vertices. Each input goes through both.
        for (const int type : {GPolyhedron::NoValue, GPolyhedron::FloatValue}) {
            SCOPED_TRACE(name + ", type " + std::to_string(type));
            Mesh given = mesh.Clone();
            given.Convert().SetType(type);
            const Mesh loaded = SaveAndLoad({given})[0];
            ExpectSound(loaded, CountDoubledEdges(mesh));
            // The weld may change the number of triangles of this one mesh. With values it has to
            // keep them as well.
            if (type == GPolyhedron::FloatValue || name != "turned and doubled") {
                EXPECT_EQ(loaded.GetTriangleCount(), mesh.GetTriangleCount());
            }
            if (!mesh.IsEmpty()) {
                EXPECT_LT(DistanceBetween(loaded, mesh), 1e-6);
            }
        }
    }
}

TEST_F(GlbFile, FarMeshKeepsPlacesDeviationsAndLabels) {
    // Near 5,400,000 neighbouring floats lie 0.5 apart. The 1e-7 asked for below can be met only
    // if positions are stored relative to the centroid.
    const GPointDouble centre(2'600'000.3, -5'400'000.7, 400.0);
    Mesh ball(Shapes::Moved(Shapes::Sphere(2), centre - GPointDouble()));
    // Gives 7 or 207, so that two labels meet within one mesh and one of them exceeds a signed
    // byte.
    const auto labelOf = [&](const Triangle* t) { return int(CenterOf(t).x > centre.x + 0.1) * 200 + 7; };
    for (Triangle* const t : ball.GetTriangles()) Add<Label>(t).Content = std::uint8_t(labelOf(t));
    for (MeshVertex* const v : ball.GetVertices()) v->Colour.SetValueFloat(float(v->Position.z - centre.z));
    // Two different marks for a missing value. Both must return bit for bit, and apart from each
    // other.
    ball.GetVertex(3).Colour.SetValueFloat(ColorValue::NoValue);
    ball.GetVertex(4).Colour.SetValueFloat(ColorValue::NotCompressed);
    ball.Convert().SetType(GPolyhedron::FloatValue);
    // The heights lie evenly around 0, so this lopsided range can't be recomputed from them: the
    // file has to carry it.
    ball.Convert().SetGradientRange(-0.5f, 2.0f);

    const std::vector<Mesh> loaded = SaveAndLoad({ball, Mesh(Shapes::Cube())});
    ExpectSolid(loaded[0]);
    ASSERT_EQ(loaded[0].GetVertexCount(), ball.GetVertexCount());
    // Comparing by index works because a mesh with values isn't handed to MergeMeshes, and its
    // vertices keep their order.
    for (std::uint32_t i = 0; i < ball.GetVertexCount(); ++i) {
        EXPECT_LT((loaded[0].GetVertex(i).Position - ball.GetVertex(i).Position).Length(), 1e-7);
        EXPECT_EQ(loaded[0].GetVertex(i).Colour.Word, ball.GetVertex(i).Colour.Word);
    }
    for (const Triangle* const t : loaded[0].GetTriangles()) EXPECT_EQ(Find<Label>(t)->Content, labelOf(t));
    std::pair<float, float> range;
    EXPECT_EQ(loaded[0].Convert().GetGradientRange(range.first, range.second), 0);
    EXPECT_EQ(range, std::pair(-0.5f, 2.0f));
    EXPECT_EQ(loaded[1].GetVertex(0).Colour.Word, ball.GetVertex(4).Colour.Word);  // invalid

    const Json::Value json = Document();
    EXPECT_NEAR(json["nodes"][0]["translation"][1].asDouble(), centre.y, 1e-6);
    // Also holds for a node without a translation, since jsoncpp reads a missing number as 0.
    EXPECT_EQ(json["nodes"][1]["translation"][1].asDouble(), 0.0);
    const Json::Value& metadata = json["extensions"]["EXT_structural_metadata"];
    EXPECT_EQ(metadata["schema"]["enums"]["deviationStatusEnum"]["values"][2]["value"], 2);
    EXPECT_EQ(metadata["schema"]["classes"]["deviation"]["properties"]["value"]["required"], true);
    const std::string file = ReadText(path);
    // The binary chunk ends the file, so its start follows from its length. This needs a buffer
    // without padding behind it.
    const std::size_t buffer = file.size() - json["buffers"][0]["byteLength"].asUInt();
    std::array<std::uint32_t, 3> statuses;
    // View 3 holds a 32-bit status for each vertex, in the order that the writer gives its views.
    // Skipping two of them leads to vertices 2, 3 and 4: an ordinary value (2), NoValue (0) and
    // NotCompressed (1).
    std::memcpy(&statuses, &file[buffer + json["bufferViews"][3]["byteOffset"].asUInt() + 2 * 4], sizeof statuses);
    EXPECT_EQ(statuses, (std::array{2u, 0u, 1u}));

    ASSERT_EQ(GLB::Save({{ball}, path, true, false, false}), Saved::Success);
    const Mesh bare = GLB::Load({path}).Output.at(0);
    EXPECT_EQ(bare.Convert().GetType(), GPolyhedron::NoValue);
    EXPECT_EQ(Find<Label>(&bare.GetTriangle(0)), nullptr);
    EXPECT_FALSE(Document().isMember("extensionsUsed"));
}

TEST_F(GlbFile, TexturesReturnAndSeamsClose) {
    for (const int type : {GPolyhedron::NoValue, GPolyhedron::FloatValue}) {
        SCOPED_TRACE(type);
        Mesh tube = LabelledTube(png);
        tube.Convert().SetType(type);
        const std::uint16_t second = tube.Convert().AddTexture(new KylTextureStatic(FilePath(jpeg)));
        // Three regions: the lower half has the first image, the upper half the second where x is
        // negative, and none elsewhere.
        const auto imageOf = [](const Triangle* t) -> std::string {
            return CenterOf(t).z < 1.0 ? "ten bytes!" : CenterOf(t).x < 0.0 ? "another" : "";
        };
        for (Triangle* const t : tube.GetTriangles())
            if (CenterOf(t).z > 1.0) t->Texture = imageOf(t).empty() ? Triangle::NoTexture : second;

        const Mesh loaded = SaveAndLoad({tube, LabelledTube(png)})[0];
        ExpectSound(loaded);
        // The file repeats vertices along the seam and where primitives meet. Welded again, 24 are
        // left, and the 16 free edges are the eight at either end.
        EXPECT_EQ(loaded.GetVertexCount(), 24u);
        EXPECT_EQ(CountFreeEdges(loaded), 16u);
        for (const Triangle* const t : loaded.GetTriangles()) {
            // Has to be an ASSERT: the texture number serves as an index below.
            ASSERT_EQ(t->Texture == Triangle::NoTexture, imageOf(t).empty());
            if (imageOf(t).empty()) continue;
            EXPECT_EQ(ReadText(loaded.Convert().Textures[t->Texture]->CurrentPath.ToUtf8()), imageOf(t));
            for (unsigned short k = 0; k < 3; ++k) {
                EXPECT_EQ(Find<TriangleUVCoords>(t)->GetCoords(k).x, AroundTube(t, k).x);
                EXPECT_EQ(Find<TriangleUVCoords>(t)->GetCoords(k).y, AroundTube(t, k).y);
            }
        }
        const Json::Value json = Document();
        EXPECT_EQ(json["meshes"][0]["primitives"].size(), 3u);
        for (const Json::Value& primitive : json["meshes"][0]["primitives"]) {
            if (primitive["material"] != 0) continue;  // the lower half
            // The tube reaches up to 2, so a maximum of 1 shows that the bounds cover the vertices
            // of this primitive alone.
            EXPECT_EQ(json["accessors"][primitive["attributes"]["POSITION"].asInt()]["max"][2], 1.0);
        }
        ASSERT_EQ(json["images"].size(), 2u);  // both meshes share the first
        EXPECT_EQ(json["images"][0]["mimeType"], "image/png");
        EXPECT_EQ(json["images"][1]["mimeType"], "image/jpeg");
        for (const Json::Value& view : json["bufferViews"]) EXPECT_EQ(view["byteOffset"].asUInt() % 4, 0u);
    }
}

TEST_F(GlbFile, CentredCoordinatesBecomePlain) {
    Mesh tube = LabelledTube(png);
    auto& texture = static_cast<KylTextureStatic&>(*tube.Convert().Textures[0]);
    // The saver has to work these settings into the coordinates: 0.25 becomes 2 * 0.25 + 1 = 1.5
    // across, and 4 * 0.25 + 1 = 2 upwards. Unequal factors would reveal swapped axes.
    texture.IsCentred = true;
    texture.HorizontalFactor = 2.0f;
    texture.VerticalFactor = 4.0f;
    const Mesh loaded = SaveAndLoad({tube})[0];
    for (const Triangle* const t : loaded.GetTriangles()) {
        EXPECT_EQ(Find<TriangleUVCoords>(t)->GetCoords(0).x, 2.0 * AroundTube(t, 0).x + 1.0);
        EXPECT_EQ(Find<TriangleUVCoords>(t)->GetCoords(0).y, 4.0 * AroundTube(t, 0).y + 1.0);
    }
}

TEST_F(GlbFile, FailureLeavesTheOlderFile) {
    const QuietLog quiet;
    WriteText(path, "older");
    Mesh tube = LabelledTube(folder / "gone.png");
    EXPECT_EQ(GLB::Save({{tube}, path}), Saved::ImageNotFound);
    WriteText(folder / "private key", "x");  // a native file may name anything
    tube.Convert().Textures[0]->SourcePath = FilePath(folder / "private key");
    EXPECT_EQ(GLB::Save({{tube}, path}), Saved::ImageNotFound);
    // From here on the image can be found, so the failures that follow have other causes.
    tube.Convert().Textures[0]->SourcePath = png;

    Mesh broken(Shapes::Cube());
    broken.GetVertex(2).Position.y = std::nan("");
    EXPECT_EQ(GLB::Save({{broken}, path}), Saved::Failure);
    StoppingGauge gauge;
    EXPECT_EQ(GLB::Save({.Meshes = {tube}, .FilePath = path, .ProgressBar = &gauge}), Saved::Failure);
    EXPECT_EQ(ReadText(path), "older");

    EXPECT_EQ(GLB::Save({{tube}, folder / "missing/mesh.glb"}), Saved::Failure);
    // On Linux this device refuses whatever is written, as a full disk does.
    EXPECT_EQ(GLB::Save({{tube}, "/dev/full"}), Saved::Failure);
    EXPECT_EQ(GLB::Save({{}, path}), Saved::Success);
    EXPECT_EQ(GLB::Save({{tube}, path}), Saved::Success);  // from the second path
    // Needs the valid file of the save before it, so that the stop is the one reason to fail.
    EXPECT_EQ(GLB::Load({path, &gauge}).ExitCode, GLB::ExitCodeLoad::Failure);
}

TEST_F(GlbFile, SurvivesAllDamage) {
    const QuietLog quiet;
    Mesh mesh(Shapes::Tetrahedron());
    // The data keep their initial content; they are here so that labels and coordinates are among
    // what gets damaged.
    for (Triangle* const t : mesh.GetTriangles()) Add<Label>(t), Add<TriangleUVCoords>(t);
    mesh.Convert().TextureNumberSet(mesh.Convert().AddTexture(new KylTextureStatic(FilePath(png))), true);
    ASSERT_EQ(GLB::Save({{mesh}, path}), Saved::Success);
    const std::size_t size = ReadText(path).size();
    ForEachDamage(path, [&](const std::string& damaged) {
        const auto [meshes, exitCode] = GLB::Load({damaged});
        // Refusing a damaged file is a good outcome. What does load must be sound, finite and fit
        // to be saved again.
        if (exitCode != GLB::ExitCodeLoad::Success) return;
        // A file that was cut short must not load.
        EXPECT_EQ(std::filesystem::file_size(damaged), size);
        for (const Mesh& loaded : meshes) {
            EXPECT_EQ(loaded.Convert().GetBrokenInvariant(), "");
            EXPECT_TRUE(std::isfinite(loaded.ComputeSurface()));
        }
        EXPECT_EQ(GLB::Save({meshes, "/dev/null"}), Saved::Success);
    });
}

TEST(ExplodeToPieces, DoublesTheVerticesOfASeamOnce) {
    const Mesh tube = LabelledTube("a.png");
    const std::vector<Mesh> pieces = Details::ExplodeToPieces(tube);
    ASSERT_EQ(pieces.size(), 1u);
    ExpectSound(pieces[0]);
    // The seam crosses three rings, so 24 + 3 vertices: one more for each place, not for each
    // triangle. The cut turns the tube into a disc, whose Euler number is 1 instead of 0.
    EXPECT_EQ(pieces[0].GetVertexCount(), 27u);
    EXPECT_EQ(EulerNumber(pieces[0]), 1);
    // The source must stay uncut; the seam would add four free edges.
    EXPECT_EQ(CountFreeEdges(tube), 16u);
}

TEST(ExplodeToPieces, CutsOnlyWhatIsWhollyTexturedAndSound) {
    const Mesh two(Shapes::Together(Shapes::Cube(), Shapes::Cube(1.0, {3, 0, 0})));
    EXPECT_EQ(Details::ExplodeToPieces(two).size(), 2u);

    Mesh tube = LabelledTube("a.png");
    Triangle*& link = *std::ranges::find_if(tube.GetTriangle(0).Neighbor, [](const Triangle* n) { return n; });
    // The link now leads to a triangle that doesn't link back. Such a mesh has to be returned as
    // it is.
    Triangle* const right = std::exchange(link, &tube.GetTriangle(24));
    EXPECT_TRUE(Details::ExplodeToPieces(tube).at(0).IsShallowCopy(tube));
    // Mended first, so that the missing coordinates are the only reason left not to cut: 24
    // vertices, not 27.
    link = right;
    tube.GetTriangle(5).ExtraData.DeleteExtraData(General::GetFactoryTypeId<TriangleUVCoords>());
    EXPECT_EQ(Details::ExplodeToPieces(tube).at(0).GetVertexCount(), 24u);
}

}  // namespace
}  // namespace kyl::IO::Surface
