/*
 * Checks how a static texture derives its current path from the path it is given, and that a saved
 * record leads back to that path. The tests write into a MemoryStream, set its Position back to 0
 * and read the bytes into a fresh texture. The last test puts together a record by hand, with the
 * image inside it, and looks at the file that the texture extracts on loading.
 */
#include "kyl/texture/KylTextureStatic.h"

#include <gtest/gtest.h>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/MemoryStream.h"

namespace kyl::Texture {
namespace {

using IO::FilePath;
using Testing::MemoryStream;

TEST(KylTextureStatic, KnowsWhereItsImageIs) {
    KylTextureStatic texture(FilePath("photo.jpg"));
    EXPECT_EQ(texture.CurrentPath, IO::GetTempDir() / FilePath("photo.jpg"));
    EXPECT_EQ(texture.SourcePath, FilePath("photo.jpg"));
    texture.SetFilePath(FilePath("/images/other.jpg"));
    EXPECT_EQ(texture.CurrentPath, FilePath("/images/other.jpg"));
    EXPECT_EQ(texture.SourcePath, FilePath("photo.jpg"));
}

TEST(KylTextureStatic, ComesBackFromBothVersionsOfItsRecord) {
    KylTextureStatic texture(FilePath("photo.jpg"), true);
    texture.Width = 640;
    texture.HorizontalFactor = 2.0f;
    // Version 0 brings back the path and the width but not the whole state, so the textures
    // compare equal only after version 4.
    for (const int version : {0, 4}) {
        MemoryStream stream;
        stream.SetGlobalVersion(version);
        ASSERT_EQ(texture.BinSave(stream, nullptr, nullptr), 0);
        stream.Position = 0;
        KylTextureStatic read;
        ASSERT_EQ(read.BinRead(stream, nullptr, nullptr), 0);
        // The reader has to consume exactly what was saved, or whatever follows in the same stream
        // would be read from the wrong place.
        EXPECT_EQ(stream.Position, stream.Bytes.size());
        EXPECT_EQ(read.CurrentPath, texture.CurrentPath);
        EXPECT_EQ(read.Width, 640u);
        EXPECT_EQ(read == texture, version == 4);
    }
    // Of a path in a file only the name counts.
    MemoryStream stream;
    KylTextureStatic(FilePath("/etc/hosts")).SaveInExternalFile(stream, nullptr, nullptr, 1);
    stream.Position = 0;
    KylTextureStatic read;
    read.LoadFromExternalFile(stream, nullptr, nullptr);
    EXPECT_EQ(read.CurrentPath, IO::GetTempDir() / FilePath("hosts"));
}

TEST(KylTextureStatic, ImagesWithinOldFiles) {
    const std::string image = "this would be an image";
    const auto stored = [&image](std::int64_t count, bool elsewhere) {
        MemoryStream stream;
        const auto write = [&](auto value) { stream.WriteNext(&value, sizeof value); };
        write(std::uint8_t(1));
        stream.WriteString("image.png");
        write(std::uint32_t(4));
        write(std::uint32_t(3));
        write(std::uint8_t(!elsewhere));
        write(std::int64_t(0));
        stream.WriteString("");
        // Position stands before the next value, which takes 8 bytes, so this is the offset just
        // behind it. When the image lies elsewhere, that value points there, to a second
        // description followed by the image.
        const std::size_t end = stream.Position + 8;
        write(std::int64_t(elsewhere ? end : 0));
        if (elsewhere) {
            write(std::int64_t(0));
            stream.WriteString("");
            write(std::int64_t(0));
        }
        write(count);
        stream.Bytes += image;
        return std::pair(stream.Bytes, end);
    };
    FilePath path;
    for (const bool elsewhere : {false, true}) {
        const auto [bytes, end] = stored(std::int64_t(image.size()), elsewhere);
        MemoryStream stream(bytes);
        KylTextureStatic texture;
        ASSERT_EQ(texture.LoadFromExternalFile(stream, nullptr, nullptr), 0);
        // With the image in place the reader ends behind it; after fetching one from elsewhere it
        // must return to just behind the offset.
        EXPECT_EQ(stream.Position, elsewhere ? end : bytes.size());
        std::vector<std::uint8_t> extracted;
        EXPECT_EQ(General::Buffer::LoadFromFile(texture.CurrentPath, extracted), 0u);
        EXPECT_EQ(std::string(extracted.begin(), extracted.end()), image);
        EXPECT_EQ(texture.SourcePath, IO::GetTempDir() / FilePath("image.png"));
        EXPECT_TRUE(!elsewhere || texture.CurrentPath == path);  // the same image, the same file
        path = texture.CurrentPath;
    }
    // The count promises 2^40 bytes where only 22 follow.
    MemoryStream damaged(stored(std::int64_t(1) << 40, false).first);
    EXPECT_THROW(KylTextureStatic().LoadFromExternalFile(damaged, nullptr, nullptr), Exception::PrematureEOF);
}

}  // namespace
}  // namespace kyl::Texture
