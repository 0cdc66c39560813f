// A few numbers that the processor works on at once. They have the arithmetic of single numbers; a comparison gives a
// mask, by which ?: chooses in each lane.
#pragma once

namespace kyl::Partition::Simd {

using Float4 = float __attribute__((vector_size(16)));
using Int4 = int __attribute__((vector_size(16)));
using Double2 = double __attribute__((vector_size(16)));
using Long2 = long long __attribute__((vector_size(16)));

template <class Vector>
Vector Min(Vector a, Vector b) {
    return a < b ? a : b;
}
template <class Vector>
Vector Max(Vector a, Vector b) {
    return a > b ? a : b;
}
inline Float4 Abs(Float4 a) { return Float4(Int4(a) & 0x7FFFFFFF); }
inline Double2 Abs(Double2 a) { return Double2(Long2(a) & ~(1LL << 63)); }
inline Float4 ToFloat(Int4 a) { return __builtin_convertvector(a, Float4); }
inline Double2 FirstHalf(Float4 a) { return Double2{a[0], a[1]}; }
inline Double2 LastHalf(Float4 a) { return Double2{a[2], a[3]}; }
inline Float4 Join(Double2 a, Double2 b) { return Float4{float(a[0]), float(a[1]), float(b[0]), float(b[1])}; }

}  // namespace kyl::Partition::Simd
