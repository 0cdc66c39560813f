// An accessor says where in a buffer its numbers lie, and of which type they are. Every offset, stride and count comes
// from the file and is checked against the buffer before anything is read.
#include <tiny_gltf.h>

#include <array>
#include <cstring>
#include <limits>
#include <type_traits>

#include "kyl/io/surface/gltf/GltfAccessors_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::IO::Details {

namespace {

// An element is either a single number, which is its own component, or an array of them, which the
// specialisation below takes apart.
template <class Element>
struct ComponentOf {
    using Type = Element;
};
template <class Component, std::size_t Count>
struct ComponentOf<std::array<Component, Count>> {
    using Type = Component;
};

template <class Component>
constexpr int CodeOf() {
    // Must come first: a float has four bytes like std::uint32_t and would get the code of the
    // integer.
    if constexpr (std::is_floating_point_v<Component>) return TINYGLTF_COMPONENT_TYPE_FLOAT;
    constexpr int codes[] = {TINYGLTF_COMPONENT_TYPE_UNSIGNED_BYTE, TINYGLTF_COMPONENT_TYPE_UNSIGNED_SHORT,
                             TINYGLTF_COMPONENT_TYPE_UNSIGNED_INT};
    // Sizes of 1, 2 and 4 bytes give the places 0, 1 and 2.
    return codes[sizeof(Component) / 2];
}

// The size alone won't do, as a float and an integer of four bytes look alike, nor will the
// component alone, which is the same for pairs and triples. Integers with a sign are let through
// for std::uint32_t only.
template <class Element>
bool Holds(const tinygltf::Accessor& accessor) {
    using Component = typename ComponentOf<Element>::Type;
    const int type = accessor.componentType;
    return GetGltfElementSize(accessor) == sizeof(Element) &&
           (type == CodeOf<Component>() ||
            (std::is_same_v<Component, std::uint32_t> && type == TINYGLTF_COMPONENT_TYPE_INT));
}

// Reads at the stored width first, so that the checks and the stride apply to the file's own type,
// and then copies number by number.
template <class Narrow>
std::vector<std::uint32_t> ReadWidened(const tinygltf::Model& model, const tinygltf::Accessor& accessor) {
    const std::vector<Narrow> narrow = ReadGltfAccessor<Narrow>(model, accessor);
    return {narrow.begin(), narrow.end()};
}

template <class Integer>
std::vector<std::array<float, 2>> ReadAsFloats(const tinygltf::Model& model, const tinygltf::Accessor& accessor) {
    // The largest integer stands for 1 if the accessor is normalised: 51 of 255 gives 0.2.
    // Otherwise the numbers are taken as they are.
    const float one = accessor.normalized ? float(std::numeric_limits<Integer>::max()) : 1.0f;
    std::vector<std::array<float, 2>> pairs;
    for (const auto [a, b] : ReadGltfAccessor<std::array<Integer, 2>>(model, accessor))
        pairs.push_back({float(a) / one, float(b) / one});
    return pairs;
}

}  // namespace

// The span points into the model's buffer without a copy, so the model must outlive it and keep
// that buffer unchanged.
std::span<const std::uint8_t> GetGltfViewBytes(const tinygltf::Model& model, int index) {
    const tinygltf::BufferView& view = GltfEntry(model.bufferViews, index);
    const std::span<const std::uint8_t> buffer = GltfEntry(model.buffers, view.buffer).data;
    // The offset is checked first, so the subtraction can't wrap around, as the sum of both
    // numbers might. In a buffer of 176 bytes a view at 168 may have 8 bytes, not 9.
    RequireOfGltf(view.byteOffset <= buffer.size() && view.byteLength <= buffer.size() - view.byteOffset);
    return buffer.subspan(view.byteOffset, view.byteLength);
}

// Three floats give 4 * 3 = 12. The 0 for unknown types matches no element, so Holds refuses them.
std::uint32_t GetGltfElementSize(const tinygltf::Accessor& accessor) {
    const int size = tinygltf::GetComponentSizeInBytes(std::uint32_t(accessor.componentType));
    const int count = tinygltf::GetNumComponentsInType(std::uint32_t(accessor.type));
    return size > 0 && count > 0 ? std::uint32_t(size * count) : 0;
}

template <class Element>
std::vector<Element> ReadGltfAccessor(const tinygltf::Model& model, const tinygltf::Accessor& accessor) {
    constexpr std::size_t Size = sizeof(Element);
    RequireOfGltf(Holds<Element>(accessor) && !accessor.sparse.isSparse);
    std::span<const std::uint8_t> bytes = GetGltfViewBytes(model, accessor.bufferView);
    // An empty accessor still needs a valid view, but must leave before count - 1, which would
    // wrap around.
    if (accessor.count == 0) return {};

    // A stride of 0 means that the elements follow each other directly.
    const std::size_t givenStride = GltfEntry(model.bufferViews, accessor.bufferView).byteStride;
    const std::size_t stride = givenStride != 0 ? givenStride : Size;
    // Also keeps the divisor below from being 0, and elements from overlapping.
    RequireOfGltf(stride >= Size && accessor.byteOffset <= bytes.size());
    // The last element must fit, but not the rest of its stride. Pairs of floats at offset 12 in
    // 168 bytes with a stride of 28 leave 156 bytes; (156 - 8) / 28 is 5, so six fit.
    bytes = bytes.subspan(accessor.byteOffset);
    // By a division: the product of a hostile count and the stride may wrap around.
    RequireOfGltf(bytes.size() >= Size && accessor.count - 1 <= (bytes.size() - Size) / stride);

    // Only here is memory taken, when the count is known to be covered by bytes that exist.
    std::vector<Element> elements = MakeLarge<Element>(accessor.count);
    if (stride == Size) {
        std::memcpy(elements.data(), bytes.data(), elements.size() * Size);
    } else {
        // By memcpy, because offset and stride come from the file and may put an element at an
        // address that doesn't suit its type.
        for (std::size_t i = 0; i < elements.size(); ++i) std::memcpy(&elements[i], &bytes[i * stride], Size);
    }
    return elements;
}

// The template's body is in this file alone, so the types that others may ask for must be
// instantiated here. The narrower ones arise from the calls in the functions around.
template std::vector<std::uint32_t> ReadGltfAccessor(const tinygltf::Model&, const tinygltf::Accessor&);
template std::vector<float> ReadGltfAccessor(const tinygltf::Model&, const tinygltf::Accessor&);
template std::vector<std::array<float, 3>> ReadGltfAccessor(const tinygltf::Model&, const tinygltf::Accessor&);

std::vector<std::array<float, 2>> ReadGltfPairs(const tinygltf::Model& model, const tinygltf::Accessor& accessor) {
    switch (accessor.componentType) {
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_BYTE:
            return ReadAsFloats<std::uint8_t>(model, accessor);
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_SHORT:
            return ReadAsFloats<std::uint16_t>(model, accessor);
        // Whatever isn't a float is refused by Holds, integers of four bytes among them.
        default:
            return ReadGltfAccessor<std::array<float, 2>>(model, accessor);
    }
}

std::vector<std::uint32_t> ReadGltfIndices(const tinygltf::Model& model, const tinygltf::Accessor& accessor) {
    switch (accessor.componentType) {
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_BYTE:
            return ReadWidened<std::uint8_t>(model, accessor);
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_SHORT:
            return ReadWidened<std::uint16_t>(model, accessor);
        case TINYGLTF_COMPONENT_TYPE_INT:
        // A negative index keeps its bits and becomes a huge number, -1 for instance 4294967295.
        // No index is compared with the number of positions here; that is left to the caller.
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_INT:
            return ReadGltfAccessor<std::uint32_t>(model, accessor);
        // Signed integers of one or two bytes end here, and so do floats.
        default:
            throw InvalidGltf();
    }
}

}  // namespace kyl::IO::Details
