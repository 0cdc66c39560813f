// The family of exceptions. Its root, CriticalException and E_NotEnoughMemory stand in kyl/platform/Exception.h.
//
// Most classes say everything by their type, and their "what" is empty. Those below E_Exception carry a message.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

#include "kyl/platform/Exception.h"
#include "kyl/platform/Text.h"

namespace kyl::Exception {

// Must stop a computation: most catch-alls let these pass.
class E_TbbTasksCancelled : public CriticalException {};
class E_Escape : public CriticalException {};  // the user asked to stop

class Geometric : public ExceptionBase {};
class Flat4Points : public Geometric {};
class BestPlane : public Geometric {};
class FreePoly : public Geometric {};
class BadDirectionPoly : public Geometric {};

class TopologyError : public ExceptionBase {};
class PointNotInTriangle : public TopologyError {};
class NotReciprocalLink : public TopologyError {};
class NeighborDontExist : public TopologyError {};
class DeleteOnBadPoly : public TopologyError {};

class FileError : public ExceptionBase {};  // not to be taken for EFileError::E_FileError, which has a message
class PrematureEOF : public FileError {};

class OperatingSystem : public ExceptionBase {};
class VersionError : public ExceptionBase {};
class ImpossibleOperation : public ExceptionBase {};
class InvalidArgumentsException : public ExceptionBase {};
class NullptrException : public ExceptionBase {};
class E_InconsistentValue : public ExceptionBase {};
class E_StopParallelLoop : public ExceptionBase {};

// An exception with a message. The pointers that it hands out live as long as it does.
class E_Exception : public ExceptionBase {
public:
    E_Exception();
    E_Exception(const General::KylString& message);
    E_Exception(const char* message) : E_Exception(General::KylString(message)) {}
    E_Exception(const wchar_t* message) : E_Exception(General::KylString(message)) {}
    E_Exception(int);  // an empty message

    const char* GetMsgA() const { return what(); }
    const wchar_t* GetMsgW() const { return m_Wide.c_str(); }
    const wchar_t* GetMsg() const { return GetMsgW(); }
    const char* GetMsg(const char** text) const;  // also stored through the pointer, which may be null
    const wchar_t* GetMsg(const wchar_t** text) const;

private:
    std::wstring m_Wide;
};

namespace EContainer {

class E_Container : public E_Exception {
public:
    E_Container();

protected:
    explicit E_Container(const General::KylString& message) : E_Exception(message) {}
};

class E_FreeContainer : public E_Container {
public:
    E_FreeContainer();
};

}  // namespace EContainer

namespace EFileError {

using General::KylString;

// Formats get the file's name for "%s" and the number for "%d".
class E_FileError : public E_Exception {
public:
    E_FileError();
    explicit E_FileError(const KylString& fileName);
    E_FileError(const KylString& format, const KylString& fileName);
    E_FileError(const KylString& format, const KylString& fileName, std::uint32_t line);

protected:
    struct Whole {
        const char* message;
    };
    explicit E_FileError(Whole text) : E_Exception(text.message) {}
};

class E_ImpossibleToOpenFile : public E_FileError {
public:
    E_ImpossibleToOpenFile();
    explicit E_ImpossibleToOpenFile(const KylString& fileName);
};

class E_PosFile : public E_FileError {
public:
    E_PosFile();
};

class E_PrematureEOF : public E_FileError {
public:
    E_PrematureEOF();
    explicit E_PrematureEOF(const KylString& fileName);
};

class E_SyntaxError : public E_FileError {
public:
    E_SyntaxError();
    E_SyntaxError(const KylString& fileName, std::uint32_t lineOrRecord);
};

// These two close the stream, unless it is null: a reader can throw them where it still holds an open file.
class E_UnknownFormat : public E_FileError {
public:
    E_UnknownFormat();
    E_UnknownFormat(const KylString& fileName, std::FILE* stream);
};

class E_VersionFormat : public E_FileError {
public:
    E_VersionFormat();
    E_VersionFormat(const KylString& fileName, std::FILE* stream);
};

}  // namespace EFileError

class E_OperatingSystem : public E_Exception {
public:
    E_OperatingSystem();
};

class E_WaitThread : public E_Exception {
public:
    E_WaitThread();
};

}  // namespace kyl::Exception
