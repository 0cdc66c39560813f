// How well a scanner saw a place: the cells of its grid carry a score, and so do the vertices of the meshes made of it.
#pragma once

#include <cstdint>
#include <string>

#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/data/ISerializeBase.h"
#include "kyl/Fwd.h"

namespace kyl::Scanner {

class ScanningScore {
public:
    ScanningScore() = default;
    ScanningScore(std::uint8_t score0, std::uint8_t score1, std::uint8_t score2, std::uint8_t score3,
                  std::uint16_t mergeQuality)
        : m_Scores{score0, score1, score2, score3}, m_MergeQuality(mergeQuality) {}

    unsigned char GetScore(unsigned char index) const;                 // 0 to 3; else throws InvalidArgumentsException
    unsigned short GetMergeQuality() const { return m_MergeQuality; }  // how many samples were merged into the cell
    void SetMergeQuality(unsigned short quality) { m_MergeQuality = quality; }
    double GetQuality(bool weighted) const;  // from 0 to 1; only a weighted one counts score 3, that of the curvature

    // 0, or 1 on failure. The last two arguments aren't used.
    int BinSave(IO::ReadWrite& stream, General::Thermometer* progress = nullptr, char* message = nullptr) const;
    int BinRead(IO::ReadWrite& stream, General::Thermometer* progress = nullptr, char* message = nullptr);

private:
    std::uint8_t m_Scores[4] = {};
    std::uint16_t m_MergeQuality = 0;
};

class ScanningScoreVertexExtraData : public Data::ExtraData::MeshExtraData<ScanningScoreVertexExtraData>,
                                     public ScanningScore {
public:
    ScanningScoreVertexExtraData() = default;
    explicit ScanningScoreVertexExtraData(const ScanningScore& score) : ScanningScore(score) {}

    static std::string GetStaticType() { return "__KylScanningScoreVertexExtraData"; }
    Data::ISerializeBase::ExitCodeWrite BinaryWrite(IO::ReadWrite& stream) const;
    Data::ISerializeBase::ExitCodeRead BinaryRead(IO::ReadWrite& stream);
};

}  // namespace kyl::Scanner
