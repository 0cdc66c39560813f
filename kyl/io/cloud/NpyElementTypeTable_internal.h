// How the header of a NumPy array names the type of its elements: byte order, kind and size, such as "<f4".
#pragma once

#include <bit>
#include <complex>
#include <type_traits>

namespace kyl::IO::Cloud {

struct NpyElementType {
    char ByteOrder;  // '<' little-endian, '|' for single bytes
    char Kind;       // 'i' and 'u' integers, 'f' floating point, 'c' complex
    unsigned Size;   // in bytes
};

template <class T>
struct IsComplex : std::false_type {};
template <class T>
struct IsComplex<std::complex<T>> : std::true_type {};

// The entry of a number type: NpyElementTypeTable<float> is {'<', 'f', 4}.
template <class T>
requires(std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) || IsComplex<T>::value
    inline constexpr NpyElementType NpyElementTypeTable = {sizeof(T) == 1 ? '|' : '<',
                                                           IsComplex<T>::value           ? 'c'
                                                           : std::is_floating_point_v<T> ? 'f'
                                                           : std::is_signed_v<T>         ? 'i'
                                                                                         : 'u',
                                                           sizeof(T)};
static_assert(std::endian::native == std::endian::little);

}  // namespace kyl::IO::Cloud
