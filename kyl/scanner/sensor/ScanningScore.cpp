// A stored score is a version byte, the four scores and the merge quality. Version 1 had no merge quality: score 1
// stands for it.
#include "kyl/scanner/sensor/ScanningScore.h"

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Stream.h"

namespace kyl::Scanner {

using Data::ISerializeBase;

unsigned char ScanningScore::GetScore(unsigned char index) const {
    if (index > 3) throw Exception::InvalidArgumentsException();
    return m_Scores[index];
}

// 765 is three times 255. The weights 0.3 and 0.7 add up to 1, so scores 2 and 3 together count as
// one score and the weighted result can't exceed 1 either.
double ScanningScore::GetQuality(bool weighted) const {
    const double sum = double(m_Scores[0]) + m_Scores[1];
    return (weighted ? sum + 0.3 * m_Scores[2] + 0.7 * m_Scores[3] : sum + m_Scores[2]) / 765.0;
}

int ScanningScore::BinSave(IO::ReadWrite& stream, General::Thermometer*, char*) const {
    const std::uint8_t version = 2;
    // The version goes first, as BinRead needs it to know what follows. The first failed write
    // ends the chain, and what was written before it stays in the stream.
    const bool saved = stream.WriteNext(&version, 1) == 0 && stream.WriteNext(m_Scores, sizeof m_Scores) == 0 &&
                       stream.WriteNext(&m_MergeQuality, sizeof m_MergeQuality) == 0;
    return saved ? 0 : 1;
}

// An unknown version leaves the object as it was. A failure further on may not: the scores can be
// new while the merge quality is still the old one.
int ScanningScore::BinRead(IO::ReadWrite& stream, General::Thermometer*, char*) {
    std::uint8_t version = 0;
    if (stream.ReadNext(&version, 1) != 0 || version < 1 || version > 2) return 1;
    if (stream.ReadNext(m_Scores, sizeof m_Scores) != 0) return 1;
    if (version == 2) return stream.ReadNext(&m_MergeQuality, sizeof m_MergeQuality) == 0 ? 0 : 1;
    // Scores 10, 20, 30, 40 give a merge quality of 20.
    m_MergeQuality = m_Scores[1];
    return 0;
}

ISerializeBase::ExitCodeWrite ScanningScoreVertexExtraData::BinaryWrite(IO::ReadWrite& stream) const {
    return BinSave(stream) == 0 ? ISerializeBase::ExitCodeWrite::Success : ISerializeBase::ExitCodeWrite::Failure;
}
// Each failure is reported as PrematureEOF, an unknown version too.
ISerializeBase::ExitCodeRead ScanningScoreVertexExtraData::BinaryRead(IO::ReadWrite& stream) {
    return BinRead(stream) == 0 ? ISerializeBase::ExitCodeRead::Success : ISerializeBase::ExitCodeRead::PrematureEOF;
}

}  // namespace kyl::Scanner
