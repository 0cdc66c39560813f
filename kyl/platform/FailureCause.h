// Why a call has failed, for an application that must tell its user.
//
//     const FailureWatch watch;
//     const auto [mesh, code] = MSD::Load({path, &gauge});
//     if (code != MSD::ExitCodeLoad::Success) Show(SentenceFor(watch.GetCause()));
//
// Algorithms and readers catch their exceptions, and mostly have a single exit code for all of them: a stop, a lack of
// memory and a damaged file end alike. A watch tells these apart.
#pragma once

#include <cstdint>

namespace kyl {

enum class FailureCause : std::uint8_t {
    None,  // no exception: the exit code itself says what is wrong, mostly with the input
    Stopped,
    NotEnoughMemory,
    File,   // it can't be opened, or is damaged, or of another format
    Other,  // while a file is read, that is damage, too
};

class FailureWatch {
public:
    FailureWatch();  // from now on, and for the calling thread

    // Of the last exception that the library has caught; inside a catch block, of the one that came out.
    FailureCause GetCause() const;

private:
    std::uint64_t m_CountBefore;
};

}  // namespace kyl
