// The writer; reading is GLTFHelper's. A mesh falls into one piece for each texture, and these become its primitives.
// Each piece is taken apart once more, so that its vertices have one pair of texture coordinates, and the parts are
// poured into common arrays. The whole document is built in memory before the file is touched.
#include "kyl/io/surface/gltf/GLB.h"

#include <json/json.h>
#include <tiny_gltf.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <fstream>
#include <limits>
#include <sstream>

#include "kyl/algo/segmentation/mesh/ExplodeMeshByTexture.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/io/surface/gltf/ExplodeToPieces.h"
#include "kyl/io/surface/gltf/GltfConventions_internal.h"
#include "kyl/platform/LargeArray.h"
#include "kyl/platform/Progress.h"
#include "kyl/texture/ImageFiles_internal.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::IO::Surface {

namespace Gltf = IO::Details::Gltf;
using Data::ExtraData::MeshClassificationExtraData;
using Data::ExtraData::TriangleUVCoords;
using Data::Primitive::ColorValue;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;
using Texture::ImageFileOf;
using Texture::KylTextureStatic;
using tinygltf::Value;
using ExitCode = GLB::ExitCodeSave;

namespace {

// Thrown from deep inside the building of the document and caught in Run, which returns its exit
// code. Nothing half built has to be undone, as the file is opened only after the document is
// complete.
struct Refusal {  // ends the writing
    ExitCode exitCode;
};

// Checked twice: in AddView for the binary buffer alone, and in Write for the whole file, which
// also holds the JSON text.
constexpr std::size_t LargestFile = std::numeric_limits<std::uint32_t>::max();  // lengths in it have 32 bits

// ---- The description of deviations

constexpr char DeviationSchema[] = R"(
{
  "schema": {
    "enums": {
      "deviationStatusEnum": {
        "name": "status", "description": "Status of the vertex.", "valueType": "UINT32",
        "values": [{"name": "Undefined", "value": 0}, {"name": "Invalid", "value": 1}, {"name": "Valid", "value": 2}]
      }
    },
    "classes": {
      "deviation": {
        "name": "Deviation information", "description": "Information attached to each vertex of a mesh.",
        "properties": {
          "value": {"description": "Deviation value of the vertex.", "type": "SCALAR", "componentType": "FLOAT32",
                    "required": true},
          "status": {"description": "Status of the vertex.", "type": "ENUM", "enumType": "deviationStatusEnum",
                     "required": true}
        }
      }
    }
  },
  "propertyAttributes": [{
    "class": "deviation",
    "properties": {"value": {"attribute": "_DEVIATION_VALUE"}, "status": {"attribute": "_DEVIATION_STATUS"}}
  }]
}
)";

// Copies the tree from one library's values to the other's, level by level. Whole numbers are
// tested before other numbers, so the enum values 0, 1 and 2 stay integers. Null becomes an empty
// value.
Value ConvertJsonToGltfValue(const Json::Value& json) {
    if (json.isObject()) {
        Value::Object members;
        for (const std::string& name : json.getMemberNames()) members[name] = ConvertJsonToGltfValue(json[name]);
        return Value(std::move(members));
    }
    if (json.isArray()) {
        Value::Array elements;
        for (const Json::Value& element : json) elements.push_back(ConvertJsonToGltfValue(element));
        return Value(std::move(elements));
    }
    if (json.isString()) return Value(json.asString());
    if (json.isBool()) return Value(json.asBool());
    if (json.isInt()) return Value(json.asInt());
    return json.isNumeric() ? Value(json.asDouble()) : Value();
}

Value BuildDeviationMetadataSchema() {
    Json::Value json;
    std::istringstream text(DeviationSchema);
    text >> json;
    return ConvertJsonToGltfValue(json);
}

// An object with a single member that is an array, such as {"propertyAttributes": [0]}.
Value ObjectOf(const char* name, Value::Array elements) {
    Value::Object object;
    object.emplace(name, Value(std::move(elements)));
    return Value(std::move(object));
}

// ---- The arrays of a primitive

bool HasValues(const Mesh& mesh) { return mesh.Convert().GetType() & GPolyhedron::FloatValue; }

template <class Datum>
const Datum* Find(const Triangle& t) {
    // The datum is looked up by the type's own id, which is what makes the cast right.
    // TextureCoordinates tests the result for null, while Labels relies on a test that its caller
    // makes for the whole piece.
    return static_cast<const Datum*>(t.ExtraData.GetExtraData(General::GetFactoryTypeId<Datum>()));
}

// Each of these walks the parts in the same order, and their vertices and triangles by their indices.
class Parts {
public:
    // The parts stay fixed from here on, and the counts over all of them give the sizes of the
    // arrays before these are filled.
    explicit Parts(const Mesh& piece) : m_Meshes(Details::ExplodeToPieces(piece)) {
        std::erase_if(m_Meshes, [](const Mesh& part) { return part.IsEmpty(); });
        for (const Mesh& part : m_Meshes) {
            m_TriangleCount += part.GetTriangleCount();
            m_VertexCount += part.GetVertexCount();
        }
    }

    LargeArray<std::uint32_t> Indices() const {
        LargeArray<std::uint32_t> indices(3 * m_TriangleCount);
        // Each part counts its vertices from 0, so the vertices of the parts before it are added.
        // After a part with 4 vertices, vertex 0 of the next one becomes 4.
        std::uint32_t firstVertex = 0;
        for (std::uint32_t* next = indices.data(); const Mesh& part : m_Meshes) {
            // Each triangle writes only its own three places, which follow from its index, so the
            // threads need no lock. The pointer and the offset are captured by value and move on
            // after the loop.
            ParallelForEach(MakeBlockedRange(part.Convert().Triangles), [=](const Triangle* t) {
                for (std::size_t k = 0; k < 3; ++k)
                    next[3 * std::size_t(t->TableIndex) + k] = firstVertex + t->Vertex[k]->TableIndex;
            });
            firstVertex += part.GetVertexCount();
            next += 3 * std::size_t(part.GetTriangleCount());
        }
        return indices;
    }

    LargeArray<float> Positions(const GPointDouble& origin) const {
        LargeArray<float> numbers(3 * m_VertexCount);
        // The threads only ever set this to false, so it doesn't matter which comes first. The
        // refusal is thrown after the loops, outside the parallel code.
        std::atomic<bool> areAllFloats = true;
        for (float* next = numbers.data(); const Mesh& part : m_Meshes) {
            ParallelForEach(MakeBlockedRange(part.Convert().Vertices), [&](const MeshVertex* v) {
                // The difference is taken in doubles and rounded afterwards. At 5,000,000.12
                // floats are 0.5 apart, but the distance 0.12 from an origin at 5,000,000 keeps
                // its digits.
                const GVector3 way = v->Position - origin;
                float* number = next + 3 * std::size_t(v->TableIndex);
                for (const double x : {way.x, way.y, way.z}) {
                    // Written as a negation so that NaN is refused too, since any comparison with
                    // it is false. A value such as 1e39 is finite as a double but too large for a
                    // float.
                    if (!(std::abs(x) <= double(std::numeric_limits<float>::max()))) areAllFloats = false;
                    *number++ = float(x);
                }
            });
            next += 3 * std::size_t(part.GetVertexCount());
        }
        if (!areAllFloats) throw Refusal{ExitCode::Failure};
        return numbers;
    }

    // (0, 0) at a vertex whose triangles have none.
    std::vector<float> TextureCoordinates(const KylTextureStatic& texture) const {
        std::vector<float> numbers(2 * m_VertexCount);
        // Triangles that meet at a vertex write the same pair to it, because ExplodeToPieces has
        // given each pair a vertex of its own. The walk is serial, so these repeated writes don't
        // collide.
        ForEachTriangle([&](const Triangle& t, std::uint32_t firstVertex) {
            const auto* const coordinates = Find<TriangleUVCoords>(t);
            for (unsigned short k = 0; coordinates && k < 3; ++k) {
                const auto uv = coordinates->GetCoords(k);
                float* const pair = &numbers[2 * std::size_t{firstVertex + t.Vertex[k]->TableIndex}];
                // In a centred texture, u is counted from the middle and is moved by a half before
                // it is scaled: 0.25 with a factor of 2 gives 1.5. Otherwise u stays as it is.
                pair[0] = float(texture.IsCentred ? (uv.x + 0.5) * double(texture.HorizontalFactor) : uv.x);
                // glTF counts v downwards from the top of the image, so the direction is turned:
                // without centring, 0.25 becomes 0.75.
                pair[1] = float(texture.IsCentred ? -uv.y * double(texture.VerticalFactor) : 1.0 - uv.y);
            }
        });
        return numbers;
    }

    Value::Array Labels() const {
        Value::Array labels;
        labels.reserve(m_TriangleCount);
        // Label i belongs to the indices 3i to 3i + 2, because this walk takes the triangles in
        // the same order as Indices.
        ForEachTriangle([&](const Triangle& t, std::uint32_t) {
            labels.emplace_back(int{Find<MeshClassificationExtraData>(t)->Content});
        });
        return labels;
    }

    struct DeviationArrays {
        std::vector<float> values;
        std::vector<std::uint32_t> statuses;
    };
    // A vertex without a value gets the middle of the range, which is the same for all parts.
    DeviationArrays Deviations(float min, float max) const {
        DeviationArrays arrays;
        arrays.values.reserve(m_VertexCount);
        arrays.statuses.reserve(m_VertexCount);
        for (const Mesh& part : m_Meshes) {
            for (const MeshVertex* const v : part.GetVertices()) {
                // A part without values takes the mark NotCompressed at its vertices and so comes
                // out as Invalid. The arrays still get one entry for each vertex, as the
                // attributes of a primitive must have equal counts.
                const float value = HasValues(part) ? v->Colour.GetValue(min, max) : ColorValue::NotCompressed;
                const std::uint32_t status = StatusOf(value);
                // The status tells that the number is only a filler. For a range from -1 to 3 it
                // is 1, which lies within the bounds that FillPrimitive sets.
                arrays.values.push_back(status == Gltf::DeviationStatus::Valid ? value : (min + max) * 0.5f);
                arrays.statuses.push_back(status);
            }
        }
        return arrays;
    }

private:
    template <class Visit>
    void ForEachTriangle(const Visit& visit) const {
        std::uint32_t firstVertex = 0;
        for (const Mesh& part : m_Meshes) {
            for (const Triangle* const t : part.GetTriangles()) visit(*t, firstVertex);
            firstVertex += part.GetVertexCount();
        }
    }

    // The marks are compared as a vertex stores them, without their lowest bit.
    static std::uint32_t StatusOf(float value) {
        // Sends a number through the same storage as a vertex's value, so that both sides of a
        // comparison have lost the same bit. A plain comparison with the mark could fail by that
        // bit.
        const auto stored = [](float x) {
            ColorValue word;
            word.SetValueFloat(x);
            return word;
        };
        // Tested first, so that a vertex without a value is Undefined whether or not its mark is a
        // finite number.
        if (stored(value) == stored(ColorValue::NoValue)) return Gltf::DeviationStatus::Undefined;
        const bool isInvalid = stored(value) == stored(ColorValue::NotCompressed) || !std::isfinite(value);
        return isInvalid ? Gltf::DeviationStatus::Invalid : Gltf::DeviationStatus::Valid;
    }

    std::vector<Mesh> m_Meshes;
    std::size_t m_TriangleCount = 0, m_VertexCount = 0;
};

// ---- The binary buffer

// Each view begins at a multiple of four bytes.
template <class Elements>
int AddView(tinygltf::Model& model, const Elements& elements, int target) {
    // Needs the one buffer that the constructor of Document has made; all views lie in it, one
    // after the other.
    std::vector<unsigned char>& buffer = model.buffers.front().data;
    tinygltf::BufferView& view = model.bufferViews.emplace_back();
    view.buffer = 0;
    view.target = target;
    view.byteOffset = buffer.size();
    view.byteLength = elements.size() * sizeof elements[0];
    // Tested before the bytes are copied. The view just added stays in the model, but the refusal
    // gives up the whole document.
    if (view.byteOffset + view.byteLength > LargestFile) throw Refusal{ExitCode::Failure};
    // The 3 extra bytes leave room for the padding, so neither the insertion nor the resizing
    // below has to move the buffer. Growing to at least double the size keeps the copying small
    // over many views.
    if (const std::size_t needed = view.byteOffset + view.byteLength + 3; needed > buffer.capacity())
        ReserveLarge(buffer, std::max(needed, 2 * buffer.size()));
    const auto* const bytes = reinterpret_cast<const unsigned char*>(elements.data());
    buffer.insert(buffer.end(), bytes, bytes + view.byteLength);
    // Rounds up to a multiple of four: 13 becomes 16, and 16 stays. The view's length doesn't
    // include the padding.
    buffer.resize((buffer.size() + 3) / 4 * 4);
    return int(model.bufferViews.size()) - 1;
}

// Of floats or 32-bit integers, as many to an element as the type has.
template <class Numbers>
int AddAccessor(tinygltf::Model& model, const Numbers& numbers, int type, int target = TINYGLTF_TARGET_ARRAY_BUFFER) {
    using Number = typename Numbers::value_type;
    // This reference stays valid through AddView, which adds to the views and to the buffer but
    // not to the accessors.
    tinygltf::Accessor& accessor = model.accessors.emplace_back();
    accessor.bufferView = AddView(model, numbers, target);
    accessor.componentType =
        std::is_same_v<Number, float> ? TINYGLTF_COMPONENT_TYPE_FLOAT : TINYGLTF_COMPONENT_TYPE_UNSIGNED_INT;
    accessor.type = type;
    // Counts elements, not numbers: 36 floats of type VEC3 are 12 positions.
    accessor.count = numbers.size() / std::size_t(tinygltf::GetNumComponentsInType(std::uint32_t(type)));
    return int(model.accessors.size()) - 1;
}

// Of positions. Viewers place their cameras by them, and validators compare them to the last digit.
void SetBounds(tinygltf::Accessor& accessor, const LargeArray<float>& positions) {
    // An empty primitive keeps these zeros, so both bounds have three numbers in any case.
    accessor.minValues.assign(3, 0.0);
    accessor.maxValues.assign(3, 0.0);
    for (std::size_t i = 0; i < positions.size(); ++i) {
        const double x = double(positions[i]);
        double &min = accessor.minValues[i % 3], &max = accessor.maxValues[i % 3];
        // The first position sets the bounds, and later ones widen them. The zeros from above must
        // not take part, or a mesh between 5 and 7 would get a minimum of 0. The stored floats are
        // compared, not the doubles they came from, so the bounds match the data exactly.
        min = i < 3 ? x : std::min(min, x);
        max = i < 3 ? x : std::max(max, x);
    }
}

// ---- The document

// What the stored positions are relative to. Beyond 100,000 a float no longer holds hundredths.
GPointDouble OriginOf(const Mesh& mesh) {
    constexpr double FarOut = 100'000.0;
    if (mesh.IsEmpty()) return {};
    const GBBox box = mesh.ComputeBoundingBox();
    const GPointDouble low = box.GetLowerPt(), high = box.GetUpperPt();
    // The largest of the negated low and the plain high coordinates tells how far the box reaches
    // from zero. A low x of -250,000 counts as 250,000 and moves the origin, while a mesh within
    // the limit keeps its coordinates.
    if (!(std::max({-low.x, -low.y, -low.z, high.x, high.y, high.z}) > FarOut)) return {};
    double area = 0.0;
    const GPointDouble centroid = mesh.Convert().GetCentroid(&area);
    return area == 0.0 ? low : centroid;  // without area there is none
}

std::vector<Mesh> PiecesByTexture(const Mesh& mesh) {
    // Without textures there is nothing to divide by, and an empty mesh still becomes one piece,
    // with a primitive of its own.
    if (mesh.IsEmpty() || mesh.Convert().GetNumberOfStaticTextures() == 0) return {mesh};
    std::vector<Mesh> pieces = Algo::Segmentation::ExplodeMeshByTexture::Compute({mesh}).Output.Meshes;
    std::size_t triangles = 0;
    for (const Mesh& piece : pieces) triangles += piece.GetTriangleCount();
    // If the division loses or doubles triangles, the writing ends instead of leaving a changed
    // mesh in the file.
    if (triangles != mesh.GetTriangleCount()) throw Refusal{ExitCode::Failure};
    return pieces;
}

const KylTextureStatic* FirstStaticTexture(const Mesh& mesh) {
    // A mesh may hold other kinds of texture, for which the cast gives null. Null at the end means
    // that the primitive gets neither coordinates nor a material.
    for (const Texture::KylTexture* const texture : mesh.Convert().Textures)
        if (const auto* const found = dynamic_cast<const KylTextureStatic*>(texture)) return found;
    return nullptr;
}

// Gathers the meshes in a glTF model, one node for each. AddMesh is called for each mesh and Write
// once at the end. It keeps a reference to the input, which must outlive it.
class Document {
public:
    explicit Document(const GLB::SaveInput& iParam)
        : m_Param(iParam), m_HasDeviations(iParam.ExportDeviation && std::ranges::any_of(iParam.Meshes, HasValues)) {
        m_Model.asset.version = Gltf::Version;
        m_Model.asset.generator = "3DVantrope";
        // Buffer 0 and scene 0 are made here because AddView, AddMesh and Write take the front
        // ones without a test.
        m_Model.buffers.emplace_back();
        m_Model.scenes.emplace_back();
        m_Model.defaultScene = 0;
        if (m_HasDeviations) {
            // The schema stands once in the document, and each primitive refers to its entry 0.
            m_Model.extensions[Gltf::MetadataExtension] = BuildDeviationMetadataSchema();
            m_Model.extensionsUsed.push_back(Gltf::MetadataExtension);
        }
    }

    void AddMesh(const Mesh& mesh, Thermometer* progress) {
        const std::vector<Mesh> pieces = m_Param.ExplodeByTexture ? PiecesByTexture(mesh) : std::vector{mesh};
        // Taken from the whole mesh and used for all its pieces. They share one node with one
        // translation, so an origin for each piece would move them apart.
        const GPointDouble origin = OriginOf(mesh);
        // The size before the node is added is the index it will get. The same holds for the mesh
        // below.
        m_Model.scenes.front().nodes.push_back(int(m_Model.nodes.size()));
        tinygltf::Node& node = m_Model.nodes.emplace_back();
        node.mesh = int(m_Model.meshes.size());
        // Gives back what Positions subtracts, so the mesh stands in its old place.
        node.translation = {origin.x, origin.y, origin.z};

        // Filling the primitives adds accessors, views and materials but no further mesh, so this
        // reference holds to the end of the loop.
        std::vector<tinygltf::Primitive>& primitives = m_Model.meshes.emplace_back().primitives;
        General::ThermProgress steps(progress, double(pieces.size()));
        for (const Mesh& piece : pieces) {
            FillPrimitive(primitives.emplace_back(), piece, origin);
            steps.Progress(1.0, ProgressMode::Increment);
        }
    }

    bool Write() {
        // Without triangles, the buffer has no bytes, and without meshes the scene has nothing to write. Readers refuse
        // both.
        if (auto& bytes = m_Model.buffers.front().data; bytes.empty()) bytes.resize(4);
        if (tinygltf::Scene& scene = m_Model.scenes.front(); scene.nodes.empty()) scene.name = "empty";
        // The stream writes to the path that Written gives, and Finish is called only after
        // everything before it has succeeded.
        Replacement replacement(m_Param.FilePath);
        std::ofstream file(replacement.Written().ToFileSystem(), std::ios::binary);
        constexpr bool Pretty = false, Binary = true;
        if (!file || !tinygltf::TinyGLTF().WriteGltfSceneToStream(&m_Model, file, Pretty, Binary)) return false;
        // The position is read before closing, as a closed stream has none. If the stream has
        // failed it is -1, which passes this test, but then good() below is false.
        const bool fits = std::streamoff(file.tellp()) <= std::streamoff(LargestFile);
        // Closing writes out what is still buffered, so a full disk may show only now. That is why
        // good() is asked afterwards.
        file.close();
        return fits && file.good() && replacement.Finish();
    }

private:
    void FillPrimitive(tinygltf::Primitive& primitive, const Mesh& piece, const GPointDouble& origin) {
        // The arrays below come from this one object, so entry i belongs to the same vertex in
        // each of them.
        const Parts parts(piece);
        primitive.mode = TINYGLTF_MODE_TRIANGLES;
        primitive.indices =
            AddAccessor(m_Model, parts.Indices(), TINYGLTF_TYPE_SCALAR, TINYGLTF_TARGET_ELEMENT_ARRAY_BUFFER);
        // Kept in a variable because SetBounds reads the same floats that were stored.
        const LargeArray<float> positions = parts.Positions(origin);
        primitive.attributes[Gltf::Positions] = AddAccessor(m_Model, positions, TINYGLTF_TYPE_VEC3);
        // The last accessor is that of the positions only until another is added, so this must
        // follow at once.
        SetBounds(m_Model.accessors.back(), positions);

        // Decided for the whole document: once any mesh has values, the primitives of the others
        // get these attributes too, with statuses that mark them as Invalid.
        if (m_HasDeviations) {
            float min = 0.0f, max = 0.0f;  // as they stay for a mesh without values
            piece.Convert().GetGradientRange(min, max);
            const auto [values, statuses] = parts.Deviations(min, max);
            primitive.extensions[Gltf::MetadataExtension] = ObjectOf("propertyAttributes", {Value(0)});
            primitive.attributes[Gltf::DeviationValues] = AddAccessor(m_Model, values, TINYGLTF_TYPE_SCALAR);
            m_Model.accessors.back().minValues = {double(min)};
            m_Model.accessors.back().maxValues = {double(max)};
            primitive.attributes[Gltf::DeviationStatuses] = AddAccessor(m_Model, statuses, TINYGLTF_TYPE_SCALAR);
        }
        if (const KylTextureStatic* const texture = FirstStaticTexture(piece)) {
            primitive.attributes[Gltf::TextureCoordinates] =
                AddAccessor(m_Model, parts.TextureCoordinates(*texture), TINYGLTF_TYPE_VEC2);
            primitive.material = MaterialOf(*texture);
        }
        // Labels reads the datum of each triangle without a test for null, so all triangles must
        // have one.
        if (m_Param.ExportClassification && !piece.IsEmpty() &&
            piece.IsExtraDataDefinedOnAllTriangles(General::GetFactoryTypeId<MeshClassificationExtraData>()))
            primitive.extras = ObjectOf(Gltf::Labels, parts.Labels());
    }

    // An image, its texture and its material have the same index.
    int MaterialOf(const KylTextureStatic& texture) {
        const FilePath& path = ImageFileOf(texture);
        // The size is read before anything is added, so it is the index of a new material.
        // Textures with the same image file share one material, and the file is stored once.
        const auto [known, isNew] = m_Materials.try_emplace(path, int(m_Model.materials.size()));
        const int index = known->second;
        if (!isNew) return index;

        std::vector<std::uint8_t> bytes;
        // The file's bytes go into the buffer as they are, without being decoded. An image that
        // can't be loaded ends the writing with an exit code of its own.
        if (!Texture::IsPlainFile(path) || General::Buffer::LoadFromFile(path, bytes) != 0)
            throw Refusal{ExitCode::ImageNotFound};
        constexpr int NoTarget = 0;
        constexpr std::string_view Png[] = {".png"};
        tinygltf::Image& image = m_Model.images.emplace_back();
        // An image is neither vertex nor index data, so its view has no target.
        image.bufferView = AddView(m_Model, bytes, NoTarget);
        image.mimeType = Texture::HasExtension(path, Png) ? "image/png" : "image/jpeg";

        // One sampler serves for all textures. It repeats the image, since coordinates may lie
        // outside 0 to 1, as after the scaling in TextureCoordinates.
        if (m_Model.samplers.empty()) {
            tinygltf::Sampler& sampler = m_Model.samplers.emplace_back();
            sampler.magFilter = sampler.minFilter = TINYGLTF_TEXTURE_FILTER_LINEAR;
            sampler.wrapS = sampler.wrapT = TINYGLTF_TEXTURE_WRAP_REPEAT;
        }
        tinygltf::Texture& entry = m_Model.textures.emplace_back();
        entry.sampler = 0;
        // Images, textures and materials grow by one together, here and nowhere else, so the
        // number of materials is the index in all three lists.
        entry.source = index;
        tinygltf::Material& material = m_Model.materials.emplace_back();
        material.doubleSided = true;
        material.pbrMetallicRoughness.baseColorTexture.index = index;
        // The default in glTF is 1, which would show the image as bare metal.
        material.pbrMetallicRoughness.metallicFactor = 0.0;
        return index;
    }

    const GLB::SaveInput& m_Param;
    const bool m_HasDeviations;
    tinygltf::Model m_Model;
    std::unordered_map<FilePath, int> m_Materials;  // by the files of their images
};

// Turns a refusal into its exit code; any other exception passes on to the caller.
ExitCode Run(const GLB::SaveInput& iParam) try {
    Document document(iParam);
    for (const Mesh& mesh : iParam.Meshes) {
        // Each mesh gets an equal share of the progress, a quarter if there are four. Without
        // meshes the loop doesn't run, and nothing is divided by zero.
        Thermometer ofMesh(1.0 / double(iParam.Meshes.size()), iParam.ProgressBar);
        document.AddMesh(mesh, &ofMesh);
    }
    return document.Write() ? ExitCode::Success : ExitCode::Failure;
} catch (const Refusal& refusal) {
    return refusal.exitCode;
}

}  // namespace

ExitCode GLB::Save(const SaveInput& iParam) { return RunAlgorithm(ExitCode::Failure, Run, iParam); }

}  // namespace kyl::IO::Surface
