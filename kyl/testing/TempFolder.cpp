/*
 * Lets mkdtemp write a unique folder name into m_Path itself, and later removes the folder,
 * dropping errors, as a destructor mustn't throw.
 */
#include "kyl/testing/TempFolder.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <system_error>

namespace kyl::Testing {

TempFolder::TempFolder() : m_Path((std::filesystem::temp_directory_path() / "kyl_test_XXXXXX").string()) {
    if (!mkdtemp(m_Path.data())) throw std::system_error(errno, std::generic_category(), m_Path);
}

TempFolder::~TempFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(m_Path, ignored);
}

}  // namespace kyl::Testing
