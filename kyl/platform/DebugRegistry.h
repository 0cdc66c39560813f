// The registry of the debug tools: one manager for each type of tool, and the calls under way on each thread.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "kyl/platform/Memory.h"

namespace kyl::DebugTool {

using DebugToolType = std::uint8_t;  // 0: the library's own tools; other types are free for hosts and tests

class DebugToolsManagerBase : public AllocatedObject {
public:
    virtual ~DebugToolsManagerBase() = default;
    // False, and nothing written, when the manager sets no filter.
    virtual bool GetStackInclusionFilterInformation(unsigned& depth, std::string& includeFunction,
                                                    std::string& parameters) = 0;
    virtual bool GetStackExclusionFilterInformation(std::string& excludeFunction) = 0;

    static std::string GetDebugToolName(DebugToolType type);  // fit for a file name
};

// A call as traces show it.
struct DebugToolsStackFrame {
    std::string Signature;  // as the compiler spells it
    std::string Name;       // qualified, without return type and arguments
    std::string Function;   // the last part of the name
    std::string Call;       // the name and which call of this function it is, as in "kyl::Algo::Fill::Compute #3"

    // counter: a static number of the function, one for all threads.
    static DebugToolsStackFrame Create(const std::string& signature, int& counter);
};

// The calls under way. No tool filters by them, so the two tests are false.
class DebugToolsStackContainer {
public:
    bool IsFiltering() const { return false; }
    bool HasFilterOnParameters() const { return false; }
    const std::vector<std::string>& GetNames() const;  // on the calling thread, the outermost first
};

// Keeps a call on the stack of its thread while it lives.
class DebugToolsStack {
public:
    explicit DebugToolsStack(const DebugToolsStackFrame& frame);
    ~DebugToolsStack();
    DebugToolsStack(const DebugToolsStack&) = delete;
    DebugToolsStack& operator=(const DebugToolsStack&) = delete;

    bool CouldBeActivatedByParameters() const { return false; }
    void SetParameters(const std::string& call);  // shows the call under this text, which names its parameters
};

class DebugToolsMemoryManager {
public:
    static DebugToolsMemoryManager& GetInstance();

    static std::recursive_mutex& GetMutex(DebugToolType type);
    static DebugToolsManagerBase* _GetSubInstance(DebugToolType type);  // takes no lock; null before AddInstance
    // Managers stay until the process ends. A type that has one already keeps it, and the new one is deleted.
    void AddInstance(DebugToolType type, std::unique_ptr<DebugToolsManagerBase> manager);

    // Whether the process has a configuration file: the one that its option --DebugToolsConfig names, or
    // DebugToolsConfig.json in the program's folder. EnableDebugTools overrules that.
    bool AreDebugToolsEnabled() const;
    void EnableDebugTools(bool on);

    std::string GetCurrentTestName() const;  // empty outside of tests
    void SetCurrentTestName(const std::string& name);

    DebugToolsStackContainer& Stack() { return m_Stack; }

private:
    DebugToolsMemoryManager() = default;

    struct Slot {
        std::recursive_mutex mutex;
        std::atomic<DebugToolsManagerBase*> manager{nullptr};
    };
    std::array<Slot, 256> m_Slots;
    std::atomic<int> m_Enabled{-1};  // -1: nobody has overruled the files
    mutable std::mutex m_TestNameMutex;
    std::string m_TestName;
    DebugToolsStackContainer m_Stack;
};

}  // namespace kyl::DebugTool
