#include <utility>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/platform/Async.h"

namespace kyl::Data::Cloud {

using Multithread::BackgroundTaskState;

void GCloud::OptimStructDisable() {
    m_OptimisationLeafSize = -1.0;
    NoiseReductionDelete();
    NormalTableDelete();
}

void GCloud::NoiseReductionDelete() {
    if (m_OctreeTask->AsyncTaskIsRunning()) m_OctreeTask->CancelAsyncTask();
    if (!m_Octree) return;
    // Big octrees take a while to destroy.
    const std::shared_ptr<VoxBaseMulti> octree(std::move(m_Octree));
    Multithread::TBBHelper::SubmitGlobalTask([octree] {});
}

void GCloud::NormalTableDelete() { m_NormalTable.reset(); }

void GCloud::NormalTableReset() {
    if (m_NormalTable) OptimStructDisable();
    m_NormalTableSize = 0.0;
}

int GCloud::GetOptimStructState() const {
    switch (m_OctreeTask->GetAsyncTaskState()) {
        case BackgroundTaskState::Queued:
        case BackgroundTaskState::Running:
            return 1;
        case BackgroundTaskState::Cancelled:
            return 0;
        default:
            return m_Octree ? 2 : 0;
    }
}

Partition::Octree3D::VoxBaseMulti* GCloud::NoiseReductGetOctree(WaitMode wait) {
    return const_cast<VoxBaseMulti*>(std::as_const(*this).NoiseReductGetOctree(wait, nullptr, nullptr));
}

const Partition::Octree3D::VoxBaseMulti* GCloud::NoiseReductGetOctree(WaitMode wait, Callback callback,
                                                                      void* context) const {
    if (m_OctreeTask->AsyncTaskIsRunning()) {
        if (wait == WaitMode::DontWait) {
            if (callback) m_OctreeTask->SubmitPostProcessTask([callback, context] { callback(context); });
            return nullptr;
        }
        if (wait == WaitMode::Cancel) {
            m_OctreeTask->CancelAsyncTask();
        } else {
            m_OctreeTask->WaitForAsyncTaskCompletion();
        }
    }
    return m_Octree.get();
}

int GCloud::OctreeDetach(VoxBaseMulti* octree) {
    if (octree == m_Octree.get()) {
        (void)m_Octree.release();
        m_OptimisationLeafSize = -1.0;
    } else if (octree == m_NormalTable.get()) {
        (void)m_NormalTable.release();
    } else {
        return 1;
    }
    return 0;
}

const Partition::Octree3D::VoxBaseMulti* FindOctree(const GCloud* cloud) {
    const auto* const table = cloud->NormalTableGet();
    return table ? table : cloud->NoiseReductGetOctree(GCloud::WaitMode::Wait, nullptr, nullptr);
}

}  // namespace kyl::Data::Cloud
