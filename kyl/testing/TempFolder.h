// A temporary folder that vanishes with the test.
//
//     const TempFolder folder;
//     mesh.Save(folder / "mesh.qzi");
#pragma once

#include <string>

namespace kyl::Testing {

class TempFolder {
public:
    TempFolder();   // new and empty
    ~TempFolder();  // removes the folder with all that it holds
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::string& Path() const { return m_Path; }  // without a separator at its end
    std::string operator/(const std::string& name) const { return m_Path + "/" + name; }

private:
    std::string m_Path;
};

}  // namespace kyl::Testing
