// The mesh is made with its elements in the order of the arrays, so that each further array is laid on it by index.
// Only the sorting by features changes that order, and it comes last.
#include <tiny_gltf.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/io/surface/gltf/GltfAccessors_internal.h"
#include "kyl/io/surface/gltf/GltfConventions_internal.h"
#include "kyl/io/surface/gltf/GltfDocument_internal.h"
#include "kyl/io/surface/gltf/GltfPrimitive_internal.h"
#include "kyl/platform/LargePages.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::IO::Details {

using Data::Primitive::ColorValue;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// The attributes of a primitive.
struct Source {
    // Both are references, so a Source is good only as long as the document lives.
    const tinygltf::Model& model;
    const tinygltf::Primitive& primitive;

    bool Has(const char* attribute) const { return primitive.attributes.contains(attribute); }
    const tinygltf::Accessor& AccessorOf(const char* attribute) const {
        // With this, a missing attribute is reported as a damaged document, before at() can throw
        // an exception of another type.
        RequireOfGltf(Has(attribute));
        return GltfEntry(model.accessors, primitive.attributes.at(attribute));
    }
    // Element i belongs to the vertex whose TableIndex is i. Surplus elements are allowed, but too
    // few would let later lookups run past the end.
    template <class Element>
    std::vector<Element> ReadForEachVertex(const char* attribute, const GPolyhedron& mesh) const {
        std::vector<Element> elements = ReadGltfAccessor<Element>(model, AccessorOf(attribute));
        RequireOfGltf(elements.size() >= mesh.Vertices.size());
        return elements;
    }
};

// Gives every triangle a new datum, which fill(datum, triangle) sets.
template <class Datum, class Fill>
void AddToTriangles(GPolyhedron& mesh, const Fill& fill) {
    // The triangles are handled in parallel, so fill may read what is shared but write only to its
    // own datum and triangle.
    ParallelForEach(MakeBlockedRange(mesh.Triangles), [&](Triangle* t) {
        auto* const datum = new Datum;
        t->ExtraData.AddExtraData(*datum);
        fill(*datum, *t);
    });
}

// A quick test that doesn't look into the material. True may still end without a texture, but
// false is final, and IsOnlyGeometry relies on that.
bool MayHaveTexture(const Source& source) {
    return !source.model.images.empty() && source.Has(Gltf::TextureCoordinates) && source.primitive.material >= 0;
}

void ReadTexture(const Source& source, GltfImages& images, GPolyhedron& mesh) {
    const auto& [model, primitive] = source;
    if (!MayHaveTexture(source)) return;
    const int texture = GltfEntry(model.materials, primitive.material).pbrMetallicRoughness.baseColorTexture.index;
    // The material has no texture for its base colour, so the coordinates would serve nothing and
    // aren't read.
    if (texture < 0) return;

    using Data::ExtraData::TriangleUVCoords;
    const auto pairs = ReadGltfPairs(model, source.AccessorOf(Gltf::TextureCoordinates));
    RequireOfGltf(pairs.size() >= mesh.Vertices.size());
    AddToTriangles<TriangleUVCoords>(mesh, [&](TriangleUVCoords& coordinates, const Triangle& t) {
        for (unsigned short k = 0; k < 3; ++k) {
            // The file has one pair for each vertex, the mesh one for each corner, so a shared
            // vertex has its pair copied to all its triangles. A v of 0.25 becomes 0.75.
            const auto [u, v] = pairs[t.Vertex[k]->TableIndex];
            coordinates.SetCoords(k, {double(u), double(1.0f - v)});
        }
    });
    const int imageIndex = GltfEntry(model.textures, texture).source;
    // The coordinates stay on the mesh, here and also when the image file isn't found below.
    if (imageIndex == -1) return;  // an extension names an image of another kind
    const FilePath& image = images.GetPath(imageIndex);
    if (!image.IsEmpty()) mesh.TextureNumberSet(mesh.AddTexture(new Texture::KylTextureStatic(image)), true);
}

// The labels may stand in the extras or in an extension of the same name, and the extras win. A
// count that doesn't match the triangles isn't an error: the mesh just stays without labels.
void ReadLabels(const tinygltf::Primitive& primitive, GPolyhedron& mesh) {
    const auto extension = primitive.extensions.find(Gltf::Labels);
    const bool isInExtras = primitive.extras.Has(Gltf::Labels);
    if (!isInExtras && extension == primitive.extensions.end()) return;
    const tinygltf::Value& labels = isInExtras ? primitive.extras.Get(Gltf::Labels) : extension->second;
    if (labels.ArrayLen() != mesh.Triangles.size()) return;

    using Label = Data::ExtraData::MeshClassificationExtraData;
    AddToTriangles<Label>(mesh, [&](Label& label, const Triangle& t) {  // the low eight bits of the whole part
        // The remainder is taken before the cast to int, which a large number would overflow. So
        // 300 gives 44, 257.9 gives 1, and -1 gives 255.
        label.Content = std::uint8_t(int(std::fmod(labels.Get(int(t.TableIndex)).GetNumberAsDouble(), 256.0)));
    });
}

// Many writers store whole numbers as floats, or in as few bytes as will do.
std::vector<std::uint32_t> ReadWholeNumbers(const Source& source, const char* attribute, const GPolyhedron& mesh) {
    // Deviation statuses and feature ids both come through here. The result may be longer than the
    // vertices, but never shorter.
    const tinygltf::Accessor& accessor = source.AccessorOf(attribute);
    std::vector<std::uint32_t> numbers;
    if (accessor.componentType == TINYGLTF_COMPONENT_TYPE_FLOAT) {
        for (const float number : ReadGltfAccessor<float>(source.model, accessor)) {
            // The cast is defined only within these bounds, and 2^32 itself is already too large.
            // A NaN fails the first comparison, and 3.5 the last.
            RequireOfGltf(number >= 0.0f && number < 0x1p32f && number == std::floor(number));
            numbers.push_back(std::uint32_t(number));
        }
    } else {
        numbers = ReadGltfIndices(source.model, accessor);
    }
    RequireOfGltf(numbers.size() >= mesh.Vertices.size());
    return numbers;
}

// Every vertex gets a value or one of two marks, and then the mesh gets its gradient range. Both
// attributes must be there, or AccessorOf throws.
void ReadDeviations(const Source& source, GPolyhedron& mesh) {
    const auto values = source.ReadForEachVertex<float>(Gltf::DeviationValues, mesh);
    const auto statuses = ReadWholeNumbers(source, Gltf::DeviationStatuses, mesh);
    // The range starts inside out, so that the first measured value replaces both ends. It stays
    // so if there is none and the accessor has no bounds.
    float min = ColorValue::NoValue, max = -ColorValue::NoValue;
    for (MeshVertex* const v : mesh.Vertices) {
        const std::uint32_t status = statuses[v->TableIndex];
        float value = values[v->TableIndex];
        // Undefined is asked first, so such a vertex gets NoValue even if its number is a NaN. A
        // status other than these two leaves a finite value as it is.
        if (status == Gltf::DeviationStatus::Undefined)
            value = ColorValue::NoValue;
        else if (status == Gltf::DeviationStatus::Invalid || !std::isfinite(value))
            value = ColorValue::NotCompressed;
        v->Colour.SetValueFloat(value);
        // Keeps NoValue out of the range.
        if (value < ColorValue::NoValue) min = std::min(min, value), max = std::max(max, value);
    }

    const tinygltf::Accessor& accessor = source.AccessorOf(Gltf::DeviationValues);
    // A bound must be a single number that a float can hold. A NaN fails the comparison.
    const auto isBound = [](const std::vector<double>& numbers) {
        return numbers.size() == 1 && std::abs(numbers[0]) <= double(std::numeric_limits<float>::max());
    };
    // The bounds of the file replace the range found above, but only as a pair. Values from 0.1 to
    // 0.4 with bounds -1 and 1 give a range from -1 to 1.
    if (isBound(accessor.minValues) && isBound(accessor.maxValues))
        min = float(accessor.minValues[0]), max = float(accessor.maxValues[0]);
    mesh.SetType(GPolyhedron::FloatValue);
    mesh.SetGradientRange(min, max);
}

// A vertex belongs to one feature, and a triangle to that of its corners. So the features are apart already, and only
// need to be put in order.
void SplitIntoFeatures(const Source& source, GPolyhedron& mesh) {
    // The ids are looked up by the vertices' TableIndex. So all lookups come before
    // UpdateTriUsing, which deletes what is unused and may number the vertices anew.
    const std::vector<std::uint32_t> ids = ReadWholeNumbers(source, Gltf::FeatureIds, mesh);
    const auto idAt = [&](const Triangle* t, int corner) { return ids[t->Vertex[corner]->TableIndex]; };
    // From here on corner 0 can speak for the whole triangle.
    for (const Triangle* const t : mesh.Triangles) RequireOfGltf(idAt(t, 0) == idAt(t, 1) && idAt(t, 0) == idAt(t, 2));
    using Data::ExtraData::IndexExtraData;
    AddToTriangles<IndexExtraData>(mesh, [&](IndexExtraData& id, const Triangle& t) { id.Index = idAt(&t, 0); });

    std::vector<Triangle*> sorted(mesh.Triangles.begin(), mesh.Triangles.end());
    // Within a feature the triangles keep their order: a, b, c, d with ids 2, 0, 2, 0 become b, d,
    // a, c.
    std::ranges::stable_sort(sorted, {}, [&](const Triangle* t) { return idAt(t, 0); });
    // Only pointers change places, so each triangle takes its extra data along.
    for (std::size_t i = 0; i < sorted.size(); ++i) mesh.Triangles.SetElm(i, sorted[i]);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
}

// The corners of strips and fans, which share two of them with the triangle before.
std::vector<std::uint32_t> CornersOf(std::vector<std::uint32_t> indices, int mode) {
    if (mode == TINYGLTF_MODE_TRIANGLES) {
        RequireOfGltf(indices.size() % 3 == 0);
        return indices;
    }
    std::vector<std::uint32_t> corners;
    // Each index from the third on closes a triangle, so n indices give n - 2, and fewer than
    // three give none.
    for (std::size_t i = 2; i < indices.size(); ++i) {
        // Indices 0, 1, 2, 3 give (0, 1, 2) and (1, 3, 2) as a strip, but (0, 1, 2) and (0, 2, 3)
        // as a fan. Without the swap, every second triangle of a strip would face the other way.
        const std::size_t isOdd = i % 2;  // every other triangle of a strip runs the other way
        if (mode == TINYGLTF_MODE_TRIANGLE_FAN)
            corners.insert(corners.end(), {indices[0], indices[i - 1], indices[i]});
        else
            corners.insert(corners.end(), {indices[i - 2], indices[i - 1 + isOdd], indices[i - isOdd]});
    }
    return corners;
}

}  // namespace

// Relies on the order of the mode numbers: points and lines come first, then triangles, strips and
// fans. A number outside them throws.
bool HasTriangles(const tinygltf::Primitive& primitive) {
    RequireOfGltf(primitive.mode >= TINYGLTF_MODE_POINTS && primitive.mode <= TINYGLTF_MODE_TRIANGLE_FAN);
    return primitive.mode >= TINYGLTF_MODE_TRIANGLES;
}

GltfGeometry ReadGltfGeometry(const tinygltf::Model& model, const tinygltf::Primitive& primitive) {
    const tinygltf::Accessor& positions = GltfEntry(model.accessors, primitive.attributes.at(Gltf::Positions));
    const auto stored = ReadGltfAccessor<std::array<float, 3>>(model, positions);
    std::vector<GPointDouble> points;
    ReserveLarge(points, stored.size());
    for (const auto& [x, y, z] : stored) {
        // Refused here, since a single infinite or undefined coordinate would spread through every
        // later calculation with its point.
        RequireOfGltf(std::isfinite(x) && std::isfinite(y) && std::isfinite(z));
        points.emplace_back(double(x), double(y), double(z));
    }

    std::vector<std::uint32_t> indices;
    if (primitive.indices == -1) {
        // Without indices the points are taken in turn. Of eight points, loose triangles use six
        // and leave two over, while a strip or fan uses all. Leftover indices in a file, by
        // contrast, throw in CornersOf.
        indices.resize(primitive.mode == TINYGLTF_MODE_TRIANGLES ? points.size() / 3 * 3 : points.size());
        std::iota(indices.begin(), indices.end(), 0u);
    } else {
        indices = ReadGltfIndices(model, GltfEntry(model.accessors, primitive.indices));
        // The corners are used to look up points without another check here, so each index must be
        // proved first.
        RequireOfGltf(std::ranges::all_of(indices, [&](std::uint32_t i) { return i < points.size(); }));
    }
    return {std::move(points), CornersOf(std::move(indices), primitive.mode)};
}

// Any extension at all makes this false, even one that ReadGltfPrimitive passes over. So true
// means that ReadGltfGeometry alone gives everything, while false may only cost the longer way.
bool IsOnlyGeometry(const tinygltf::Model& model, const tinygltf::Primitive& primitive) {
    return !MayHaveTexture({model, primitive}) && !primitive.extras.Has(Gltf::Labels) && primitive.extensions.empty();
}

Mesh ReadGltfPrimitive(const tinygltf::Model& model, const tinygltf::Primitive& primitive, GltfImages& images,
                       bool withFeatures, Thermometer* progress) {
    const Source source{model, primitive};
    ProgressStages stages(progress, {3, 2});
    const auto [points, corners] = ReadGltfGeometry(model, primitive);
    Mesh mesh(Algo::Reconstruction::MeshFromArrays(points, corners, false, stages.Next()));
    // Ends the stage of MeshFromArrays. The readers below report no progress of their own.
    stages.Next();
    ReadTexture(source, images, mesh.Convert());
    ReadLabels(primitive, mesh.Convert());
    // The extension alone decides here, and a missing attribute then throws. Feature ids are
    // milder: without their attribute the mesh just stays in one order.
    if (primitive.extensions.contains(Gltf::MetadataExtension)) ReadDeviations(source, mesh.Convert());
    if (withFeatures && primitive.extensions.contains(Gltf::FeaturesExtension) && source.Has(Gltf::FeatureIds))
        SplitIntoFeatures(source, mesh.Convert());
    return mesh;
}

}  // namespace kyl::IO::Details
