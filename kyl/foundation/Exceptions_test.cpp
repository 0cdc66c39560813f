/*
 * Checks the texts that exceptions carry, in both encodings, and that those given a stream close
 * it. The expected messages are written out in full, so a changed blank fails here.
 */
#include "kyl/foundation/Exceptions.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace kyl::Exception {
namespace {

TEST(Exceptions, MessagesAreFilledWithNamesAndNumbers) {
    using namespace EFileError;
    // The pairs hold plain E_Exception objects, so derived ones are cut down to that base. Their
    // messages survive because the base holds them.
    const std::pair<E_Exception, std::string> cases[] = {
        {E_Exception(), "E_Exception ERROR! General exception"},
        {E_Exception("text"), "text"},
        {E_Exception(42), ""},
        {E_SyntaxError("a%s.txt", 7),
         "E_SyntaxError ERROR! Syntax ERROR reading the file : a%s.txt\nat line or record number : 7"},
        {E_PrematureEOF(), "E_PrematureEOF ERROR! Premature end of file!"},
        {E_FileError("a.txt"), "E_FileError ERROR! General error while processing the file : a.txt"},
        {E_FileError("%s is empty", "a.txt"), "a.txt is empty"},
        {EContainer::E_FreeContainer(), "E_FreeContainer ERROR! Free container!"},
    };
    for (const auto& [exception, message] : cases) EXPECT_EQ(exception.what(), message);
}

TEST(Exceptions, CopiesKeepTheMessage) {
    auto original = std::make_unique<E_Exception>(L"caf\u00E9");
    const E_Exception copy = *original;
    // The copy must own its texts, since the original is gone before they are read.
    original.reset();
    EXPECT_STREQ(copy.GetMsgA(), "caf\xC3\xA9");
    const wchar_t* wide = nullptr;
    EXPECT_STREQ(copy.GetMsg(&wide), L"caf\u00E9");
    EXPECT_EQ(wide, copy.GetMsg());
}

TEST(Exceptions, ReadersMayThrowWithTheirFileOpen) {
    std::FILE* stream = std::tmpfile();
    ASSERT_TRUE(stream);
    // Taken beforehand, because the stream may not be touched once the exception has closed it.
    const int descriptor = fileno(stream);
    EXPECT_STREQ(EFileError::E_UnknownFormat("a.txt", stream).what(),
                 "E_UnknownFormat ERROR! Unknown or unreadable format while processing the file : a.txt");
    // Seeking fails only if the descriptor is really closed.
    EXPECT_EQ(lseek(descriptor, 0, SEEK_CUR), -1);
    EFileError::E_VersionFormat("a.txt", nullptr);
}

}  // namespace
}  // namespace kyl::Exception
