// What an algorithm or a reader returns.
#pragma once

namespace kyl::Container {

// Which exit codes mean success is the algorithm's. After a failure the output is empty, unless the algorithm says
// otherwise.
template <class OutputType, class ExitCodeType>
struct Result {
    OutputType Output{};
    ExitCodeType ExitCode{};
};

}  // namespace kyl::Container
