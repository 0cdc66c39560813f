#include "kyl/foundation/Dump.h"

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::DebugTool {

DumpEmpty& Dump() { return DebugToolsManager::GetInstance().Dump(); }

bool DumpFull::IsActivated() const { return m_Manager && m_Manager->Config().IsDumpActivated(); }

void DumpFull::Activate() {
    if (m_Manager) m_Manager->Config().Set(ConfigOptionsBase::Dump_Activate, true);
}

void DumpFull::Desactivate() {
    if (m_Manager) m_Manager->Config().Set(ConfigOptionsBase::Dump_Activate, false);
}

}  // namespace kyl::DebugTool
