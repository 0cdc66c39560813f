#include "kyl/data/surface/volume/TetraStorage.h"

namespace kyl::Data::Surface {

TetraStorage::~TetraStorage() {
    for (std::size_t i = 0; i < m_Runs.size(); ++i) {
        for (GTetrah& t : GetRun(i)) t.Forget();  // its neighbours go, too
        GTetrah::Memory.Give(m_Runs[i], SizeOfRun(i) * sizeof(GTetrah));
    }
}

void TetraStorage::Grow() {
    if (m_Runs.size() == m_Runs.capacity()) m_Runs.reserve(2 * m_Runs.size() + 1);
    const std::size_t size = SizeOfRun(m_Runs.size());
    auto* const run = static_cast<GTetrah*>(GTetrah::Memory.Take(size * sizeof(GTetrah)));
    m_Runs.push_back(run);
    m_Unused = {run, size};
}

}  // namespace kyl::Data::Surface
