// Triangles refer to their texture by its place in the table, so whoever takes one out renumbers the others. A part
// with one texture gets fixed coordinates for its corners: where the texture was projected by a camera, these are
// computed once.
#include <algorithm>

#include "kyl/data/extradata/TriangleExtraLegacyID.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/texture/KylTextureMap.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Data::Surface {

using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;
using Texture::TextureType;

namespace {

constexpr std::uint16_t NoTexture = Triangle::NoTexture;

// Gives every triangle the texture number that f makes of its present one.
template <class F>
void Renumber(const Collection::TableIndexOf<Primitive::Triangle>& triangles, const F& f) {
    ParallelForEach(MakeBlockedRange(triangles), [&f](Primitive::Triangle* t) {
        if (t) t->Texture = f(t->Texture);
    });
}

std::uint32_t CountOfType(const Collection::TableSimpleOf<Texture::KylTexture>& textures, TextureType type) {
    std::uint32_t count = 0;
    for (const Texture::KylTexture* const texture : textures) count += texture && texture->GetTextureType() == type;
    return count;
}

const Texture::KylTextureStatic* AsStatic(const Texture::KylTexture* texture) {
    const bool isStatic = texture && texture->GetTextureType() == TextureType::Static;
    return isStatic ? static_cast<const Texture::KylTextureStatic*>(texture) : nullptr;
}

// Static textures lie in the coordinates of the triangles, and needn't move.
template <class F>
void ForEachMap(const Collection::TableSimpleOf<Texture::KylTexture>& textures, const F& f) {
    for (Texture::KylTexture* const texture : textures)
        if (texture && texture->GetTextureType() == TextureType::Map) f(static_cast<Texture::KylTextureMap&>(*texture));
}

template <class Data>
Data& FindOrAdd(Primitive::Triangle& t) {
    auto* data = static_cast<Data*>(t.ExtraData.GetExtraData(General::GetFactoryTypeId<Data>()));
    if (!data) t.ExtraData.AddExtraData(*(data = new Data));
    return *data;
}

// Fixes where the triangle lies in the image, whose rows run the other way than those of a static texture.
void StoreProjection(const Texture::KylTextureMap& map, Primitive::Triangle& t) {
    std::array<std::array<double, 2>, 3> uv;
    if (!map.ProjectTriToImage(&t, uv)) return;
    auto& coordinates = FindOrAdd<ExtraData::TriangleUVCoords>(t);
    for (unsigned short k = 0; k < 3; ++k) coordinates.SetCoords(k, {uv[k][0], -uv[k][1]});
}

}  // namespace

std::uint16_t MeshCore::AddTexture(KylTexture* texture) {
    if (!texture) return NoTexture;
    Textures.Add(texture);
    return static_cast<std::uint16_t>(Textures.size() - 1);
}

void MeshCore::ClearTextures() { Textures.DeleteAllAndClear(); }

std::uint32_t GPolyhedron::GetNumberOfStaticTextures() const { return CountOfType(Textures, TextureType::Static); }
std::uint32_t GPolyhedron::GetNumberOfTextureMaps() const { return CountOfType(Textures, TextureType::Map); }

bool GPolyhedron::HasProjectedTextures() const {
    return GetNumberOfTextureMaps() > 0 || std::any_of(Textures.begin(), Textures.end(), [](const KylTexture* texture) {
               return AsStatic(texture) && AsStatic(texture)->IsCentred;
           });
}

std::uint16_t GPolyhedron::GetTextureID(const KylTexture& equal) const {
    for (std::uint32_t i = 0; i < Textures.size() && i < NoTexture; ++i)
        if (Textures[i] && *Textures[i] == equal) return static_cast<std::uint16_t>(i);
    return NoTexture;
}

std::uint16_t GPolyhedron::GetTextureID(const KylTexture* same) const {
    for (std::uint32_t i = 0; i < Textures.size() && i < NoTexture; ++i)
        if (Textures[i] == same) return static_cast<std::uint16_t>(i);
    return NoTexture;
}

std::unique_ptr<Texture::KylTexture> GPolyhedron::RemoveTexture(unsigned short number, bool renumber) {
    if (number == NoTexture || number >= Textures.size() || !Textures[number]) return nullptr;
    std::unique_ptr<KylTexture> texture(Textures[number]);
    Textures.RemoveElm(number, 1);
    if (renumber) {
        Renumber(Triangles, [number](std::uint16_t t) -> std::uint16_t {
            if (t == number) return NoTexture;
            return t == NoTexture || t < number ? t : t - 1;
        });
    }
    return texture;
}

std::unique_ptr<Texture::KylTexture> GPolyhedron::RemoveTexture(const KylTexture& equal, bool renumber) {
    return RemoveTexture(GetTextureID(equal), renumber);
}

void GPolyhedron::ChangeTexture(std::uint16_t number, KylTexture* texture) {
    if (number < NoTexture && number < Textures.size()) Textures[number] = texture;
}

void GPolyhedron::TextureNumberSet(unsigned short number, bool all) {
    Renumber(Triangles, [=](std::uint16_t t) { return all || t == NoTexture ? number : t; });
}

void GPolyhedron::TextureNumberUpdate(unsigned short from, unsigned short to) {
    Renumber(Triangles, [=](std::uint16_t t) { return t == from ? to : t; });
}

void GPolyhedron::TextureMove(float du, float dv) {
    if (GetNumberOfStaticTextures() == 0) return;
    const int typeId = General::GetFactoryTypeId<ExtraData::TriangleUVCoords>();
    ParallelForEach(MakeBlockedRange(Triangles), [&](Triangle* t) {
        if (!t || t->Texture == NoTexture || t->Texture >= Textures.size()) return;
        const auto* const texture = AsStatic(Textures[t->Texture]);
        auto* const coordinates = static_cast<ExtraData::TriangleUVCoords*>(t->ExtraData.GetExtraData(typeId));
        if (!texture || !coordinates) return;
        const float sx = texture->HorizontalFactor, sy = texture->VerticalFactor;
        for (unsigned short k = 0; k < 3; ++k) {
            const auto u = float(coordinates->GetCoords(k).x), v = float(coordinates->GetCoords(k).y);
            if (texture->IsCentred)
                coordinates->SetCoords(k, {double(((u + 0.5f) * sx + du) / sx - 0.5f), double((v * sy + dv) / sy)});
            else
                coordinates->SetCoords(k, {double(u + du), double(v + dv)});
        }
    });
}

void GPolyhedron::CopyTextureFrom(const GPolyhedron& source) {
    if (source.Textures.empty() || &source == this) return;
    ClearTextures();
    Textures.Reserve(source.Textures.size());
    for (const KylTexture* const texture : source.Textures)
        if (KylTexture* const copy = texture ? texture->GetCopy() : nullptr) Textures.Add(copy);
}

std::unique_ptr<GPolyhedron> GPolyhedron::TextureSubPolyGet(unsigned texture, bool withLegacyId) const {
    const KylTexture* const source = texture < Textures.size() ? Textures[texture] : nullptr;
    if (!source && texture != NoTexture) return nullptr;
    auto part = std::make_unique<GPolyhedron>();
    part->SetType(m_Type);
    part->SetGradientRange(m_GradientMin, m_GradientMax);

    std::vector<Triangle*> triangleCopies(Triangles.size());
    std::vector<MeshVertex*> vertexCopies(Vertices.size());
    for (const Triangle* const t : Triangles) {
        if (!t || t->Texture != texture) continue;
        Triangle* const copy = triangleCopies[t->TableIndex] = new Triangle;
        part->InsertInTable(copy);
        copy->Flags = t->Flags;
        copy->ExtraData = t->ExtraData;
        for (int k = 0; k < 3; ++k) {
            MeshVertex*& v = vertexCopies[t->Vertex[k]->TableIndex];
            if (!v) {
                part->Vertices.RecordNewElm(v = new MeshVertex(*t->Vertex[k]));
                v->TriUsing = copy;
            }
            copy->Vertex[k] = v;
        }
        if (withLegacyId) FindOrAdd<ExtraData::TriangleExtraLegacyID>(*copy).LegacyID = t->TableIndex;
        if (source && !AsStatic(source)) StoreProjection(static_cast<const Texture::KylTextureMap&>(*source), *copy);
    }
    if (part->Triangles.empty()) return nullptr;

    for (std::size_t i = 0; i < triangleCopies.size(); ++i) {
        for (int k = 0; triangleCopies[i] && k < 3; ++k) {
            const Triangle* const n = Triangles[i]->Neighbor[k];
            if (Triangles.IsPresent(n)) triangleCopies[i]->Neighbor[k] = triangleCopies[n->TableIndex];
        }
    }
    if (source) {
        using Texture::KylTextureStatic;
        auto* const fixed = AsStatic(source) ? new KylTextureStatic(*AsStatic(source)) : new KylTextureStatic(*source);
        part->TextureNumberSet(part->AddTexture(fixed), true);
    }
    return part;
}

void GPolyhedron::MoveTextures(const GVector3& translation) {
    ForEachMap(Textures, [&](Texture::KylTextureMap& map) { map += translation; });
}

void GPolyhedron::MoveTextures(const Matrix3x4& matrix) {
    ForEachMap(Textures, [&](Texture::KylTextureMap& map) { map *= matrix; });
}

}  // namespace kyl::Data::Surface
