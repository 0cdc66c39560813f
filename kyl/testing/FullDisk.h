// While it lives, no file of this process grows beyond a size: writing fails as on a full disk.
//
//     {
//         const FullDisk full(100);
//         EXPECT_NE(mesh.Save(path), 0);
//     }
//     EXPECT_EQ(ContentOf(path), older);
//
// That goes for the test's own output too, if it is sent to a file.
#pragma once

#include <sys/resource.h>

#include <csignal>

namespace kyl::Testing {

class FullDisk {
public:
    explicit FullDisk(rlim_t bytes) : m_Handler(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &m_Limit);
        const rlimit lower{bytes, m_Limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &lower);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &m_Limit);
        std::signal(SIGXFSZ, m_Handler);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    void (*m_Handler)(int);
    rlimit m_Limit{};
};

}  // namespace kyl::Testing
