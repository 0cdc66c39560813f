// The bounding box is kept together with the mesh's signature at that time. Edits needn't tell: as long as the
// signature is the same, the box is taken as good.
#include <algorithm>
#include <limits>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Data::Surface {

using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelDeterministicReduce;
using Multithread::TBBHelper::ParallelForEach;
using Primitive::ColorValue;

double MeshCore::GetSignature() const {
    const std::uint32_t n = Vertices.size();
    double signature = n * Triangles.size();
    if (n == 0) return signature;
    for (const std::uint32_t i : {n - 1, n / 4, n / 2, 3 * n / 4, 0u}) {
        if (!Vertices.GetElm(i)) continue;
        const GPointDouble& p = Vertices[i]->Position;
        signature += p.x * 1.216459461345645 + p.y * 1.589131235464595 + p.z * 1.761312694136464;
    }
    return signature;
}

int MeshCore::GetBoundingBox(GPointDouble& min, GPointDouble& max, int force, const Matrix3x4* matrix) const {
    if (Triangles.empty()) return 1;
    const double signature = GetSignature();
    if (!force && !matrix) {
        const std::lock_guard lock(m_BoxLock);
        if (signature == m_BoxSignature && signature != 0.0) {
            min = m_BoxMin;
            max = m_BoxMax;
            return 0;
        }
    }

    const auto update = [matrix](const auto& chunk, GBBox box) {
        for (const MeshVertex* const v : chunk)
            if (v) box.Update(matrix ? *matrix * v->Position : v->Position);
        return box;
    };
    const GBBox box = ParallelDeterministicReduce(MakeBlockedRange(Vertices), GBBox(), update,
                                                  [](GBBox a, const GBBox& b) { return a += b; });
    min = box.GetLowerPt();
    max = box.GetUpperPt();
    if (!matrix) {
        const std::lock_guard lock(m_BoxLock);
        m_BoxMin = min;
        m_BoxMax = max;
        m_BoxSignature = signature;
    }
    return 0;
}

double MeshCore::GetMaxDimension() const {
    GPointDouble min, max;
    return GetBoundingBox(min, max) == 0 ? GBBox(min, max).GetMaxDimension() : 0.0;
}

void MeshCore::SetType(int type) {
    if (m_Type & 1 && (type & 3) == 3) {
        ParallelForEach(MakeBlockedRange(Vertices), [this](MeshVertex* v) {
            if (!v) return;
            const float value = v->Colour.GetValue(m_GradientMin, m_GradientMax);
            v->Colour.Reset();
            v->Colour.SetRGB(0.5f, 0.5f, 0.5f);
            v->Colour.SetCompressedValue(value, m_GradientMin, m_GradientMax);
        });
    }
    m_Type = static_cast<std::int16_t>(type);
}

int MeshCore::SetGradientRange(float min, float max) {
    if (!(m_Type & 1)) return 1;
    // Single values lose their lowest bit, and the range must hold them.
    const auto stored = [this](float value) {
        ColorValue word;
        word.SetValueFloat(value);
        return m_Type & 2 ? value : word.GetValueFloat();
    };
    m_GradientMin = stored(min);
    m_GradientMax = stored(max);
    return 0;
}

int MeshCore::GetGradientRange(float& min, float& max) const {
    if (m_Type != FloatValue && m_Type != CompressedValue) return 1;
    min = m_GradientMin;
    max = m_GradientMax;
    return 0;
}

int MeshCore::GetGradientRange(float& min, float& max, int recompute) {
    if (recompute && m_Type != CompressedValue) {  // those are steps of the range, which can't be told from them
        m_GradientMin = ColorValue::NoValue;
        m_GradientMax = -ColorValue::NoValue;
        for (const MeshVertex* const v : Vertices) {
            const float value = v ? v->Colour.GetValueFloat() : ColorValue::NoValue;
            if (!(value < ColorValue::NoValue)) continue;
            m_GradientMin = std::min(m_GradientMin, value);
            m_GradientMax = std::max(m_GradientMax, value);
        }
        if (m_GradientMin >= ColorValue::NoValue) SetType(RgbColor);
    }
    return GetGradientRange(min, max);
}

}  // namespace kyl::Data::Surface
