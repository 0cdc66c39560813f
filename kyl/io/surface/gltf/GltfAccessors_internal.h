// The arrays of a parsed glTF document. Nothing in it is trusted: what leads nowhere, or to data of another kind or too
// little of it, throws InvalidGltf before any memory is taken.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tinygltf {
class Model;
struct Accessor;
}  // namespace tinygltf

namespace kyl::IO::Details {

struct InvalidGltf {};  // ends the reading with InvalidFile

inline void RequireOfGltf(bool condition) {
    if (!condition) throw InvalidGltf();
}

// The entry of one of the document's lists.
template <class T>
const T& GltfEntry(const std::vector<T>& list, int index) {
    RequireOfGltf(index >= 0 && std::size_t(index) < list.size());
    return list[std::size_t(index)];
}

std::span<const std::uint8_t> GetGltfViewBytes(const tinygltf::Model& model, int view);

std::uint32_t GetGltfElementSize(const tinygltf::Accessor& accessor);  // in bytes; 0 for types that aren't known

// The elements as they are stored: for std::uint32_t, with a sign or without; float; and std::array<float, 3>.
template <class Element>
std::vector<Element> ReadGltfAccessor(const tinygltf::Model& model, const tinygltf::Accessor& accessor);

// Texture coordinates: floats, or integers that stand for numbers from 0 to 1.
std::vector<std::array<float, 2>> ReadGltfPairs(const tinygltf::Model& model, const tinygltf::Accessor& accessor);

// From unsigned integers of any width.
std::vector<std::uint32_t> ReadGltfIndices(const tinygltf::Model& model, const tinygltf::Accessor& accessor);

}  // namespace kyl::IO::Details
