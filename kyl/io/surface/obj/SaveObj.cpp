// A mesh is written in pieces, one for each texture. Each is a group with a material of the same name, and each corner
// of a triangle with texture coordinates has its own: also where the image is missing, which may come later.
#include <filesystem>
#include <map>
#include <optional>
#include <span>

#include "kyl/algo/segmentation/mesh/ExplodeMeshByTexture.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/surface/RecordWriter_internal.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/TextNumbers.h"
#include "kyl/texture/ImageFiles_internal.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Data::Surface {

using General::AppendFixed;
using General::AppendInteger;
using General::KylString;
using IO::FilePath;
using Texture::ImageFileOf;
using Texture::KylTextureStatic;

namespace {

const ExtraData::TriangleUVCoords* CoordinatesOf(const Triangle& t) {
    static const int typeId = General::GetFactoryTypeId<ExtraData::TriangleUVCoords>();
    return static_cast<const ExtraData::TriangleUVCoords*>(t.ExtraData.GetExtraData(typeId));
}

struct Piece {
    const GPolyhedron& Mesh;
    std::string Name;
    const KylTextureStatic* Texture;  // or null
    bool HasCoordinates =
        Texture || std::ranges::any_of(Mesh.Triangles, [](const Triangle* t) { return CoordinatesOf(*t); });
};

std::string WithoutBlanks(std::string name) {
    for (char& c : name)
        if (c == ' ' || (c >= '\t' && c <= '\r')) c = '_';
    return name;
}

void AppendNumbers(std::string& text, std::initializer_list<double> numbers) {
    for (const double number : numbers) {
        text += ' ';
        General::AppendSignificant(text, number, 15);
    }
}

// Whether two files are there, and differ.
bool AreUnlike(const FilePath& a, const FilePath& b) {
    std::vector<std::uint8_t> bytesOfA, bytesOfB;
    return Texture::IsPlainFile(a) && Texture::IsPlainFile(b) && General::Buffer::LoadFromFile(a, bytesOfA) == 0 &&
           General::Buffer::LoadFromFile(b, bytesOfB) == 0 && bytesOfA != bytesOfB;
}

class ObjWriter {
public:
    ObjWriter(const FilePath& path, bool withColors, const unsigned* colour, bool withNormals,
              General::ThermProgress& progress)
        : m_Folder(path.GetParentPath()),
          m_WithColors(withColors),
          m_Color(colour),
          m_WithNormals(withNormals),
          m_Progress(progress) {}

    // Whether all reached the disk.
    bool Write(const FilePath& path, std::span<const Piece> pieces) {
        const bool isAlone = pieces.size() == 1;
        const std::string library = WithoutBlanks(path.ToFileSystem().stem().string()) + ".mtl";
        const bool hasMaterials = m_Color || std::ranges::any_of(pieces, &Piece::Texture);
        IO::RecordWriter file(path, IO::EFileOpenMode::TextWrite);
        std::optional<IO::RecordWriter> materials;
        if (hasMaterials || isAlone) materials.emplace(m_Folder / library, IO::EFileOpenMode::TextWrite);

        if (hasMaterials) file.Write("mtllib " + library + "\n\n");
        if (isAlone && m_Color && !pieces[0].Texture) file.Write("usemtl " + pieces[0].Name + "\n");
        for (const Piece& piece : pieces) WriteVertices(file, piece.Mesh);
        for (const Piece& piece : pieces)
            if (m_WithNormals) WriteNormals(file, piece.Mesh);
        bool hasImages = true;
        for (const Piece& piece : pieces)
            if (piece.HasCoordinates) WriteCoordinates(file, piece);
        for (const Piece& piece : pieces)
            if (piece.Texture) hasImages &= WriteObjTextureMaterials(*materials, piece);

        std::uint64_t firstVertex = 1, firstCoordinates = 1;
        for (const Piece& piece : pieces) {
            file.Write((isAlone ? "\ng " : "g ") + piece.Name + "\n");
            if (piece.Texture || m_Color) file.Write("usemtl " + piece.Name + "\n");
            if (!piece.Texture && m_Color) materials->Write(SingleColor(piece.Name));
            WriteFaces(file, piece, firstVertex, firstCoordinates, isAlone && m_WithNormals);
            firstVertex += piece.Mesh.Vertices.size();
            if (piece.HasCoordinates) firstCoordinates += 3 * std::uint64_t(piece.Mesh.Triangles.size());
        }
        return file.Finish() == 0 && (!materials || materials->Finish() == 0) && hasImages;
    }

private:
    void WriteVertices(IO::RecordWriter& file, const GPolyhedron& mesh) const {
        const auto append = [&](std::size_t i, std::string& text) {
            const MeshVertex& v = *mesh.Vertices[i];
            text += 'v';
            AppendNumbers(text, {v.Position.x, v.Position.y, v.Position.z});
            if (m_WithColors) {
                float r, g, b;
                v.Colour.GetRGB(r, g, b);
                AppendNumbers(text, {double(r), double(g), double(b)});
            }
            text += '\n';
        };
        file.WriteRecords(mesh.Vertices.size(), 64, append, &m_Progress);
    }

    static void WriteNormals(IO::RecordWriter& file, const GPolyhedron& mesh) {
        const auto append = [&](std::size_t i, std::string& text) {
            const MeshVertex& v = *mesh.Vertices[i];
            const auto n = v.GetCompressedNormalType() < 0 ? Math::Algebra::GVector3() : v.GetCompressedNormal();
            text += "vn";
            AppendNumbers(text, {n.x, n.y, n.z});
            text += '\n';
        };
        file.WriteRecords(mesh.Vertices.size(), 64, append, nullptr);
    }

    void WriteCoordinates(IO::RecordWriter& file, const Piece& piece) const {
        const KylTextureStatic* const texture = piece.Texture;
        const auto append = [&](std::size_t i, std::string& text) {
            const auto* const all = CoordinatesOf(*piece.Mesh.Triangles[i]);
            for (unsigned short k = 0; k < 3; ++k) {
                auto uv = all ? all->GetCoords(k) : Math::Algebra::Point2D(0, 0);
                if (all && texture && texture->IsCentred)
                    uv = {(uv.x + 0.5) * double(texture->HorizontalFactor), uv.y * double(texture->VerticalFactor)};
                text += "vt";
                AppendNumbers(text, {uv.x, uv.y});
                text += '\n';
            }
        };
        file.WriteRecords(piece.Mesh.Triangles.size(), 128, append, &m_Progress);
    }

    // The material, and its image. False when that can't be copied.
    bool WriteObjTextureMaterials(IO::RecordWriter& materials, const Piece& piece) {
        const KylTextureStatic& texture = *piece.Texture;
        const std::string image = NameImage(texture);
        materials.Write("newmtl " + piece.Name + "\nmap_Ka ./" + image + "\nmap_Kd ./" + image + "\n");
        return IO::FileCopy(ImageFileOf(texture), m_Folder / image, false);
    }

    // Images of one name from different folders would overwrite each other, or what other models in this folder show:
    // later ones get a number.
    std::string NameImage(const KylTextureStatic& texture) {
        const FilePath& known = texture.SourcePath.IsEmpty() ? texture.CurrentPath : texture.SourcePath;
        const std::filesystem::path own = known.ToFileSystem().filename();
        const FilePath& file = ImageFileOf(texture);
        std::string name = own.string();
        for (int i = 1;; ++i) {
            const auto [image, isNew] = m_Images.try_emplace(name, file);
            if (isNew && AreUnlike(m_Folder / name, file)) image->second = m_Folder / name;
            if (image->second == file) return name;
            name = own.stem().string() + "_" + std::to_string(i) + own.extension().string();
        }
    }

    std::string SingleColor(const std::string& name) const {
        std::string text = "newmtl " + name + "\nNs 1.000000\nd 1.000000\nillum 2\nKd";
        for (const int shift : {0, 8, 16}) {
            text += ' ';
            AppendFixed(text, (*m_Color >> shift & 255) / 255.0, 6);
        }
        return text + "\nKa 0.000000 0.000000 0.000000\nKs 0.000000 0.000000 0.000000\n";
    }

    void WriteFaces(IO::RecordWriter& file, const Piece& piece, std::uint64_t firstVertex,
                    std::uint64_t firstCoordinates, bool withNormals) const {
        const auto append = [&](std::size_t i, std::string& text) {
            text += 'f';
            for (std::size_t k = 0; k < 3; ++k) {
                const std::uint64_t vertex = firstVertex + piece.Mesh.Triangles[i]->Vertex[k]->TableIndex;
                text += ' ';
                AppendInteger(text, vertex);
                if (piece.HasCoordinates || withNormals) text += '/';
                if (piece.HasCoordinates) AppendInteger(text, firstCoordinates + 3 * i + k);
                if (withNormals) AppendInteger(text += '/', vertex);
            }
            text += '\n';
        };
        file.WriteRecords(piece.Mesh.Triangles.size(), 48, append, &m_Progress);
    }

    const FilePath m_Folder;
    const bool m_WithColors;
    const unsigned* const m_Color;
    const bool m_WithNormals;
    General::ThermProgress& m_Progress;
    std::map<std::string, FilePath> m_Images;  // where the copies come from, by name
};

}  // namespace

int GPolyhedron::SaveObj(const KylString& path, Thermometer* progress, bool oneFile, const KylString& name,
                         const unsigned* colour, bool withNormals) const {
    using Algo::Segmentation::ExplodeMeshByTexture;
    const std::string prefix = WithoutBlanks(name.ToUTF8()) + '_';
    std::vector<Piece> pieces;
    std::vector<Mesh> owners;
    if (Textures.size() == 0) {
        pieces.push_back({*this, prefix + '0', nullptr});
    } else {
        const Mesh whole(const_cast<GPolyhedron*>(this), Conversion::DontTakeOwnership());  // only read
        auto [output, exitCode] = ExplodeMeshByTexture::Compute({whole});
        if (exitCode != ExplodeMeshByTexture::ExitCode::Success) return SaveObjResult::NotSplitByTexture;
        owners = std::move(output.Meshes);
        for (const Mesh& owner : owners) {
            const GPolyhedron& mesh = owner.Convert();
            const auto* const texture = mesh.Textures.size() == 0 ? nullptr : mesh.Textures[0];
            pieces.push_back(
                {mesh, prefix + std::to_string(pieces.size()), static_cast<const KylTextureStatic*>(texture)});
        }
    }

    double steps = 0.0;
    for (const Piece& piece : pieces)
        steps += piece.Mesh.Vertices.size() + (piece.HasCoordinates ? 2.0 : 1.0) * piece.Mesh.Triangles.size();
    General::ThermProgress count(progress, steps);
    const FilePath file(path);
    ObjWriter writer(file, GetType() == RgbColor, colour, withNormals, count);
    if (oneFile || pieces.size() == 1)
        return writer.Write(file, pieces) ? SaveObjResult::Saved : SaveObjResult::NotWritten;

    bool isWhole = true;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        const std::string own = file.ToFileSystem().stem().string() + std::to_string(i) + ".obj";
        isWhole &= writer.Write(file.GetParentPath() / own, {&pieces[i], 1});
    }
    return isWhole ? SaveObjResult::Saved : SaveObjResult::NotWritten;
}

}  // namespace kyl::Data::Surface
