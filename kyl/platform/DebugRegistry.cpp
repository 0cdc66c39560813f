// The calls that are being traced in each thread, and the debug tools of each part of the program. Names of functions
// are cut out of the signatures that the compiler gives.
#include "kyl/platform/DebugRegistry.h"

#include <filesystem>

#include "kyl/platform/PerThread.h"
#include "kyl/platform/Process.h"

namespace kyl::DebugTool {
namespace {

thread_local PerThread<std::vector<std::string>> t_Calls;

// The start of the name that ends at "end": behind the last blank that stands in no brackets.
std::size_t NameStart(const std::string& text, std::size_t end) {
    int depth = 0;
    for (std::size_t i = end; i-- > 0;) {
        const char c = text[i];
        if (c == ')' || c == '>' || c == ']' || c == '}') ++depth;
        if (c == '(' || c == '<' || c == '[' || c == '{') --depth;
        if (depth <= 0 && (c == ' ' || c == '*' || c == '&')) return i + 1;
    }
    return 0;
}

// "static Result ns::Fill<T>::Compute(const Input&) const [with T = int]" gives "ns::Fill<T>::Compute".
std::string QualifiedName(const std::string& signature) {
    const std::size_t close = signature.rfind(')', signature.find(" [with "));
    if (close == std::string::npos) return signature;
    std::size_t open = close;
    for (int depth = 1; depth > 0 && open > 0;) {
        --open;
        if (signature[open] == ')') ++depth;
        if (signature[open] == '(') --depth;
    }
    const std::size_t start = NameStart(signature, open);
    return signature.substr(start, open - start);
}

bool IsFile(const std::string& path) {
    std::error_code error;
    return !path.empty() && std::filesystem::is_regular_file(path, error);
}

}  // namespace

std::string DebugToolsManagerBase::GetDebugToolName(DebugToolType type) {
    return type == 0 ? "SDK" : "SDK_" + std::to_string(type);
}

DebugToolsStackFrame DebugToolsStackFrame::Create(const std::string& signature, int& counter) {
    const std::string name = QualifiedName(signature);
    const std::size_t colon = name.rfind("::");
    const int call = std::atomic_ref(counter).fetch_add(1, std::memory_order_relaxed) + 1;
    return {signature, name, colon == std::string::npos ? name : name.substr(colon + 2),
            name + " #" + std::to_string(call)};
}

const std::vector<std::string>& DebugToolsStackContainer::GetNames() const { return *t_Calls; }

DebugToolsStack::DebugToolsStack(const DebugToolsStackFrame& frame) { t_Calls->push_back(frame.Name); }
DebugToolsStack::~DebugToolsStack() { t_Calls->pop_back(); }
void DebugToolsStack::SetParameters(const std::string& call) { t_Calls->back() = call; }

// Never destroyed: static objects may still trace while the process ends.
DebugToolsMemoryManager& DebugToolsMemoryManager::GetInstance() {
    static DebugToolsMemoryManager* const registry = new DebugToolsMemoryManager;
    return *registry;
}

std::recursive_mutex& DebugToolsMemoryManager::GetMutex(DebugToolType type) {
    return GetInstance().m_Slots[type].mutex;
}

DebugToolsManagerBase* DebugToolsMemoryManager::_GetSubInstance(DebugToolType type) {
    return GetInstance().m_Slots[type].manager.load(std::memory_order_acquire);
}

void DebugToolsMemoryManager::AddInstance(DebugToolType type, std::unique_ptr<DebugToolsManagerBase> manager) {
    DebugToolsManagerBase* none = nullptr;
    if (m_Slots[type].manager.compare_exchange_strong(none, manager.get())) manager.release();
}

bool DebugToolsMemoryManager::AreDebugToolsEnabled() const {
    const int enabled = m_Enabled.load();
    if (enabled >= 0) return enabled;
    return IsFile(GetCmdLineArgValue("--DebugToolsConfig").value_or("")) ||
           IsFile(GetSourcePathAsString() + "DebugToolsConfig.json");
}

void DebugToolsMemoryManager::EnableDebugTools(bool on) { m_Enabled = on; }

std::string DebugToolsMemoryManager::GetCurrentTestName() const {
    std::lock_guard lock(m_TestNameMutex);
    return m_TestName;
}

void DebugToolsMemoryManager::SetCurrentTestName(const std::string& name) {
    std::lock_guard lock(m_TestNameMutex);
    m_TestName = name;
}

}  // namespace kyl::DebugTool
