// The messages of the exceptions. Applications show them and compare them: they stay as they are, odd blanks included.
#include "kyl/foundation/Exceptions.h"

namespace kyl::Exception {

using General::KylString;

E_Exception::E_Exception() : E_Exception("E_Exception ERROR! General exception") {}
// Both encodings are made here and kept, the UTF-8 text in the base and the wide one in this
// class, so the getters can hand out pointers without converting.
E_Exception::E_Exception(const KylString& message) : ExceptionBase(message.ToUTF8()), m_Wide(message.ToWide()) {}
// The number is dropped: E_Exception(42) has an empty text in both encodings.
E_Exception::E_Exception(int) {}

// The pointer returned and the one stored are the same, into this object's own text; callers must
// not free it.
const char* E_Exception::GetMsg(const char** text) const {
    if (text) *text = GetMsgA();
    return GetMsgA();
}

const wchar_t* E_Exception::GetMsg(const wchar_t** text) const {
    if (text) *text = GetMsgW();
    return GetMsgW();
}

E_OperatingSystem::E_OperatingSystem()
    : E_Exception("E_OperatingSystem ERROR! An exception has been thrown by the operating system!") {}
E_WaitThread::E_WaitThread() : E_Exception("E_WaitThread ERROR! Impossible to wait for function termination") {}

namespace EContainer {

E_Container::E_Container() : E_Exception("E_Container ERROR! ERROR in the container!") {}
// Replaces the text of E_Container instead of adding to it.
E_FreeContainer::E_FreeContainer() : E_Container("E_FreeContainer ERROR! Free container!") {}

}  // namespace EContainer

namespace EFileError {

// Whole marks a finished text. A bare string would select the constructor below and be taken for a
// file's name.
E_FileError::E_FileError() : E_FileError(Whole{"E_FileError ERROR! General error while processing a file!"}) {}
// The name is passed as a value and never as the format, so a "%s" within a file's name stays as
// it is.
E_FileError::E_FileError(const KylString& fileName)
    : E_FileError("E_FileError ERROR! General error while processing the file : %s", fileName) {}
// With two strings the first is the format: "%s is empty" and "a.txt" give "a.txt is empty".
E_FileError::E_FileError(const KylString& format, const KylString& fileName)
    : E_Exception(KylString::Format(format, fileName)) {}
E_FileError::E_FileError(const KylString& format, const KylString& fileName, std::uint32_t line)
    : E_Exception(KylString::Format(format, fileName, line)) {}

E_ImpossibleToOpenFile::E_ImpossibleToOpenFile()
    : E_FileError(Whole{"E_ImpossibleToOpenFile ERROR! Impossible to open the file!"}) {}
E_ImpossibleToOpenFile::E_ImpossibleToOpenFile(const KylString& fileName)
    : E_FileError("E_ImpossibleToOpenFile ERROR! Impossible to open the file: %s", fileName) {}

E_PosFile::E_PosFile() : E_FileError(Whole{"E_PosFile ERROR! Failed to get or set position in a file!"}) {}

E_PrematureEOF::E_PrematureEOF() : E_FileError(Whole{"E_PrematureEOF ERROR! Premature end of file!"}) {}
E_PrematureEOF::E_PrematureEOF(const KylString& fileName)
    : E_FileError("E_PrematureEOF ERROR! Premature end of file while processing : %s", fileName) {}

E_SyntaxError::E_SyntaxError()
    : E_FileError(Whole{"E_SyntaxError ERROR! General syntax error while processing a file!"}) {}
// The name fills "%s" and the number "%d", in this order; swapping the arguments would break the
// format. The message spans two lines.
E_SyntaxError::E_SyntaxError(const KylString& fileName, std::uint32_t lineOrRecord)
    : E_FileError("E_SyntaxError ERROR! Syntax ERROR reading the file : %s\nat line or record number : %d", fileName,
                  lineOrRecord) {}

E_UnknownFormat::E_UnknownFormat() : E_FileError(Whole{"E_UnknownFormat ERROR! Unknown format!"}) {}
// The stream is closed as soon as the exception is constructed, thrown or not. The caller must not
// use or close it afterwards. Copies of the exception don't run this body, so they don't close it
// again.
E_UnknownFormat::E_UnknownFormat(const KylString& fileName, std::FILE* stream)
    : E_FileError("E_UnknownFormat ERROR! Unknown or unreadable format while processing the file : %s", fileName) {
    if (stream) std::fclose(stream);
}

E_VersionFormat::E_VersionFormat()
    : E_FileError(Whole{"E_VersionFormat ERROR! The version of your file is more recent\n than the version of this "
                        "software!\n You must upgrade your software!"}) {}
// Takes over the stream as E_UnknownFormat does; a caller without an open file passes null.
E_VersionFormat::E_VersionFormat(const KylString& fileName, std::FILE* stream)
    : E_FileError(
          "E_VersionFormat ERROR! The version of the file \"%s\" is more recent\n than the version of this "
          "software!\n You must upgrade your software!",
          fileName) {
    if (stream) std::fclose(stream);
}

}  // namespace EFileError
}  // namespace kyl::Exception
