// How a hole or a stud is extracted: what its processing code stands for.
#pragma once

namespace kyl::Data::Feature {
class MFeature;
}

namespace kyl::Data::Feature::QZMM {

struct ProcessParameters {
    bool IsMeasurable = false;                 // on its wall; cylinders, cones and spheres must be
    bool IsInner = false;                      // a hole, not a stud
    bool UseNormalFilteringIfPossible = true;  // where the data have normals
    bool IsTwisted = false;                    // its axis isn't at right angles to the sheet
    bool ComputeBestPlaneOnRingBand = true;    // the reference plane lies around the feature, not on its top
    bool ProjectOnTDP = false;                 // the position ends on the plane of the nominal feature
    MFeature* MeasuredFeature;

    explicit ProcessParameters(MFeature* feature) : MeasuredFeature(feature) {}
    ProcessParameters(const ProcessParameters& other, MFeature* feature) : ProcessParameters(other) {
        MeasuredFeature = feature;
    }

    ProcessParameters& SetMeasurable(bool on) { return Set(IsMeasurable, on); }
    ProcessParameters& SetInner(bool on) { return Set(IsInner, on); }
    ProcessParameters& SetUsingNormalFiltering(bool on) { return Set(UseNormalFilteringIfPossible, on); }
    ProcessParameters& SetTwisted(bool on) { return Set(IsTwisted, on); }
    ProcessParameters& SetProjectOnTDP(bool on) { return Set(ProjectOnTDP, on); }
    ProcessParameters& EnableBestPlaneOnRingBand() { return Set(ComputeBestPlaneOnRingBand, true); }
    ProcessParameters& DisableBestPlaneOnRingBand() { return Set(ComputeBestPlaneOnRingBand, false); }

private:
    ProcessParameters& Set(bool& flag, bool on) {
        flag = on;
        return *this;
    }
};

}  // namespace kyl::Data::Feature::QZMM
