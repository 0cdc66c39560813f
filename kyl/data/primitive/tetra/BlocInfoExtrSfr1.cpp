#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/data/primitive/tetra/StlComparExtrSfr1_internal.h"

namespace kyl::Data::Primitive {

BlocInfoExtrSfr1& BlocInfoExtrSfr1::operator=(const BlocInfoExtrSfr1& other) {
    if (&other == this) return *this;
    std::unique_ptr<Surroundings> around;
    if (other.Around) {
        around = std::make_unique<Surroundings>();
        around->Tetras = other.Around->Tetras;
        around->SolidAngle = other.Around->SolidAngle;
        for (const auto& face : other.Around->Faces) around->Faces.push_back(std::make_unique<GTetFace>(*face));
    }
    Around = std::move(around);
    Edge = other.Edge;
    Tetrah = other.Tetrah;
    FanQuality = other.FanQuality;
    MeanRadius = other.MeanRadius;
    NormalStrength = other.NormalStrength;
    IsProcessed = other.IsProcessed;
    HoleCount = other.HoleCount;
    TriangleCount = other.TriangleCount;
    IsOnLine = other.IsOnLine;
    IsCellKnown = other.IsCellKnown;
    IsOnSharpEdge = other.IsOnSharpEdge;
    return *this;
}

GContElmChn* BlocInfoExtrSfr1::GetChainElm() const {
    return HoleCount != 0 && Edge && Edge->IsHoleEdge() ? static_cast<GContElmChn*>(Edge) : nullptr;
}

void BlocInfoExtrSfr1::RecalculateSolidAngle() {
    Math::Algebra::GSolidAngle& angle = GetAround().SolidAngle;
    angle.Clear();
    const GEdge* const start = Edge && Edge->IsHoleEdge() ? (Edge->Twin ? Edge->Twin->Next() : nullptr) : Edge;
    if (!start) return;
    start->TurnAround([&](const GEdge& e) {
        const GContTri* const t = e.GetParentTriangle();
        if (t && t->Tetrah && std::count(t->Tetrah->Vertex, t->Tetrah->Vertex + 4, nullptr) == 0)
            angle.Insert(t->Tetrah->GetNormal(t->Face));
    });
}

BlocInfoExtrSfr1::Rank::Rank(const TetraVertex* v, double threshold, const Math::Algebra::GPointDouble& p)
    : Vertex(v),
      NormalStrength(v->ExtractionBlock()->NormalStrength),
      SquareDistance((v->Position - p).SquareLength()),
      IsSmall(v->ExtractionBlock()->Tetrah->SquareRadius <= threshold) {}

bool BlocInfoExtrSfr1::Rank::operator<(const Rank& other) const {
    if (IsSmall != other.IsSmall) return IsSmall;
    if (std::abs(NormalStrength - other.NormalStrength) > Math::Utility::s_AbsoluteAccuracy)
        return NormalStrength > other.NormalStrength;
    if (SquareDistance != other.SquareDistance) return SquareDistance < other.SquareDistance;
    return std::less<Math::Algebra::GPointDouble>()(Vertex->Position, other.Vertex->Position);
}

bool StlComparExtrSfr1::operator()(const TetraVertex* a, const TetraVertex* b) const {
    if (a == b) return false;
    const double qualityA = a->ExtractionBlock()->FanQuality, qualityB = b->ExtractionBlock()->FanQuality;
    if (qualityA != qualityB) return qualityA > qualityB;
    const std::less<Math::Algebra::GPointDouble> isBefore;
    if (isBefore(a->Position, b->Position)) return true;
    if (isBefore(b->Position, a->Position)) return false;
    return a->TableIndex < b->TableIndex;
}

}  // namespace kyl::Data::Primitive
