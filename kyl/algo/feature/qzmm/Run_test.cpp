// The frame of a run, around a feature whose processing each test supplies.
#include <gtest/gtest.h>

#include <filesystem>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/measured/MF_ExtendedSurfacePoint.h"
#include "kyl/data/feature/measured/MF_Plane.h"
#include "kyl/data/feature/qzmm/ProcessingSpecificities.h"
#include "kyl/data/feature/qzmm/ProcessParameters.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Data::Feature::QZMM {
namespace {

using namespace Testing;
using Steps = ProcessingSpecificities;

// A surface point whose processing is a script supplied by the test, so that what SpecificCompute
// does before and after it can be checked alone. The object holds the parameters, output and scan
// itself, and must outlive a run that uses their addresses.
struct Scripted : MF_SurfacePoint {
    std::function<void(InputParameter&, OutputInformation&)> Script = [](auto&, auto&) {};
    InputParameter Params{QZ_PROCESSING_AA};
    OutputInformation Output;
    PointCloud Scan;

    Scripted() {
        SetNominal(FSurfacePoint({1, 2, 3}, GVector3::ZDir, 0.0));
        Scan.AddPoint({0.1, 0.2, 0.3});
    }
    int LauchQMProcessing(InputParameter& params, OutputInformation& output) override {
        Script(params, output);
        return 0;
    }
    // Hands over addresses, so a test can read from Output and Scan what the run did to the
    // caller's data.
    int Run() { return SpecificCompute(ComputationMethod::Automotive, &Params, &Output, &Scan.Convert()); }
};

// Receives what LoadInputData reads. Nominal and Data are raw pointers owned here; either may stay
// null, which delete accepts.
struct Loaded {
    InputParameter Params;
    GFeature* Nominal = nullptr;
    std::map<unsigned, std::unique_ptr<FSurfacePoint>> Points;
    GGroup* Data = nullptr;

    ~Loaded() { delete Nominal, delete Data; }
    void From(const std::string& path) { Steps::LoadInputData(path, Params, Nominal, Points, Data); }
};

// Empty when the work ends without an exception. Only E_QZMM_Exception is turned into its text;
// another type, such as std::out_of_range, passes through.
std::string MessageOf(const std::function<void()>& work) {
    try {
        work();
    } catch (const E_QZMM_Exception& exception) {
        return exception.what();
    }
    return "";
}

TEST(InputParameter, ValuesKeepTheirTypes) {
    InputParameter params;
    // The default is the integer 10. The double replaces it together with its type, so reading it
    // as an integer is refused, not rounded.
    params.SetValue(QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE, 2.5);
    EXPECT_EQ(MessageOf([&] { params.GetIntValue(QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE); }),
              "value of parameter 'QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE' (id '2') should be a integer type");
    // R1 has no default: until it is set, reading it throws the standard exception, not
    // E_QZMM_Exception.
    EXPECT_THROW(params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__R1), std::out_of_range);

    params = *&params;
    EXPECT_EQ(params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE), 2.5);
    // Assignment takes over the values that the source holds and leaves those it lacks: a new
    // object has 10 for the cloud size, so 2.5 goes, but it has no R1, so 1.0 stays.
    params.SetValue(QZ_COMPUTATION_STRATEGY__R1, 1.0);
    params = InputParameter();
    EXPECT_EQ(params.GetIntValue(QZ_COMPUTATION_STRATEGY__MIN_POINT_CLOUD_SIZE), 10);
    EXPECT_EQ(params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__R1), 1.0);
}

TEST(InputParameter, EachProcessingAsksForItsOwnRanges) {
    const struct {
        unsigned Code;
        std::vector<double> Values;  // R1, R2, H1, H2, as far as given
        const char* Answer;
    } cases[] = {
        {1, {}, "yes"},
        {66, {}, "yes"},
        {0, {}, "unknown or missing processing name"},
        {64, {}, "unknown or missing processing name"},
        {8, {}, "unsupported feature (canceled)"},
        {15, {1}, "no"},
        {15, {1, 1}, "yes"},
        {15, {-1, 1}, "R1 must be a positive value"},
        {16, {1, 2}, "no"},
        {16, {2, 1, 1, 2}, "R2 needs to be greater than R1"},
        {16, {2, 1, -1, 2}, "H1 must be a positive value"},
        {53, {1, 2, 2, 1}, "H2 needs to be greater than H1"},
        {56, {1, 2, 1, 2}, "no"},
        {58, {1, 2, 1, 2}, "no"},
        {59, {1, 2, 1, 2}, "yes"},
    };
    // Values are matched by position: {2, 1, 1, 2} means R1 = 2 and R2 = 1, which is refused for
    // the order of the radii.
    const InputParameterId ids[] = {QZ_COMPUTATION_STRATEGY__R1, QZ_COMPUTATION_STRATEGY__R2,
                                    QZ_COMPUTATION_STRATEGY__H1, QZ_COMPUTATION_STRATEGY__H2};
    for (const auto& c : cases) {
        InputParameter params{ProcessingName(c.Code)};
        // What a case doesn't give stays unset. A missing value is answered with "no", a bad one
        // with a refusal: for 15, {1} lacks R2, while {-1, 1} has a negative R1.
        for (std::size_t i = 0; i < c.Values.size(); ++i) params.SetValue(ids[i], c.Values[i]);
        std::string answer;
        const std::string refusal =
            MessageOf([&] { answer = params.AreMandatoryParametersAvailable() ? "yes" : "no"; });
        // One of the two is empty: answer isn't assigned when the check throws, and refusal has no
        // text when it doesn't.
        EXPECT_EQ(answer + refusal, c.Answer) << c.Code;
    }
}

TEST(Run, EndsWithTheCodeOfWhatHappened) {
    // When the computation is forced, this notes the failure and returns, so the script goes on.
    const auto sparse = [](InputParameter& params, OutputInformation& output) {
        Steps::ManageException(params, output, QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA, "sparse");
    };
    // Forced, this gets past the first failure and ends with the second. The run must still report
    // the first, 15 and "sparse", not the code of the mesh.
    const auto sparseThenFatal = [&](InputParameter& params, OutputInformation& output) {
        sparse(params, output);
        throw E_QZMM_Exception(QZ_EXIT_CODE__MESH_CREATION, "fatal");
    };
    // Code 1 is for a forced run that reached its end in spite of a noted failure. The last case
    // reads an R1 that isn't set; std::out_of_range carries no exit code, so it ends as the
    // unknown error, 2.
    const struct {
        decltype(Scripted::Script) Script;
        bool IsForced;
        int Code;
        const char* Message;
    } cases[] = {
        {[](auto&, auto&) {}, false, 0, "computation finished successfully"},
        {sparse, false, 15, "sparse"},
        {sparse, true, 1, "computation finished with error but had been forced"},
        {sparseThenFatal, true, 15, "sparse"},
        {[](auto& params, auto&) { params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__R1); }, false, 2, "unknown error"},
    };
    for (const auto& c : cases) {
        Scripted feature;
        feature.Script = c.Script;
        feature.Params.SetValue(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION, c.IsForced);
        EXPECT_EQ(feature.Run(), c.Code);
        EXPECT_EQ(int(feature.Output.Code), c.Code);
        EXPECT_EQ(feature.Output.Message, c.Message);
    }

    Scripted other;
    MF_Plane plane;
    plane.SetNominal(FPlane());
    // The method is checked before the pointers: with all of them null, a value-initialised method
    // gives -1 and the number 5 gives -2. Only with a usable method do the missing parameters
    // count, as 7.
    EXPECT_EQ(plane.SpecificCompute({}, nullptr, nullptr, nullptr), -1);
    EXPECT_EQ(plane.SpecificCompute(ComputationMethod(5), nullptr, nullptr, nullptr), -2);
    EXPECT_EQ(plane.SpecificCompute(ComputationMethod::Automotive, nullptr, nullptr, nullptr), 7);
    EXPECT_EQ(plane.SpecificCompute(ComputationMethod::Automotive, &other.Params, nullptr, &other.Scan.Convert()), 3);
}

TEST(Run, AnOffsetMovesNeitherTheCallersDataNorTheResult) {
    Scripted feature;
    const GPointDouble before = feature.Scan.GetPoint(0);
    const GVector3 offset(10, 0, 0);
    feature.Params.SetValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT, offset);
    feature.Script = [&](InputParameter& params, OutputInformation& output) {
        // The script must see the scan moved by the offset: x = 0.1 becomes 10.1.
        const GPointDouble seen = Steps::GetInputDataAsCloud(params, output, feature.MeasuredOnTable.get()).GetPoint(0);
        ExpectNear(seen, before + offset, 1e-5);
        // The result is set in moved coordinates, so the run has to bring it back, from 10.1 to
        // 0.1.
        feature.ActualFeature = std::make_unique<FSurfacePoint>(seen, GVector3::ZDir, 0.0);
    };
    // The second round throws inside the script. The centre found in the first must then not be
    // moved back once more, and the scan must be in its place again.
    for (const int code : {0, 2}) {
        EXPECT_EQ(feature.Run(), code);
        ExpectNear(feature.GetCenter(MF_ACTUAL), before, 1e-5);
        // Compared exactly, since points moved there and back could differ by rounding.
        EXPECT_EQ((feature.Scan.GetPoint(0) - before).Length(), 0.0);
        // Compared by address: after the run the feature must refer to the caller's own cloud, not
        // to a moved one.
        EXPECT_EQ(*feature.MeasuredOnTable->Members.begin(), &feature.Scan.Convert());
        feature.Script = [](auto&, auto&) { throw std::bad_alloc(); };
    }
}

// What was found without that step may be another part of the data.
TEST(Run, HasNoResultWhenMemoryRanOutInAStep) {
    const QuietLog quiet;
    Scripted feature;
    EXPECT_EQ(feature.Run(), 0);
    // The step catches the exception itself and returns normally, so the frame sees no throw and
    // yet has to end with an error. HandleException takes no argument: it must be called inside
    // the catch block, while the exception is still the current one.
    feature.Script = [](auto&, auto&) {
        try {
            throw std::bad_alloc();
        } catch (...) {
            HandleException();
        }
    };
    EXPECT_EQ(feature.Run(), QZ_EXIT_CODE__UNKNOWN_ERROR);
}

TEST(Run, ADoubtfulExtractionIsRepeatedOnceFromItsResult) {
    for (const bool mayRetry : {false, true}) {
        Scripted feature;
        feature.Params.SetValue(QZ_GLOBAL_STRATEGY__ACCURATE_CALCULATION, mayRetry);
        const auto creep = [](const InputParameter&, OutputInformation& output, const ProcessParameters& options) {
            ++output.ExtractionCount;
            MFeature& measured = *options.MeasuredFeature;
            measured.ActualFeature =
                std::make_unique<FSurfacePoint>(measured.GetCenter(MF_NOMINAL) + GVector3::XDir, GVector3::ZDir, 0.0);
            return true;
        };
        EXPECT_TRUE(
            MFeature::RunExtractionWithRetry(feature.Params, feature.Output, creep, ProcessParameters(&feature)));
        // One pass takes x from the nominal 1 to 2. The second starts from that result as its
        // nominal and gets to 3; a third would give 4.
        EXPECT_EQ(feature.GetCenter(MF_ACTUAL).x, mayRetry ? 3.0 : 2.0);
        // The nominal is replaced for the second pass only and must be put back.
        EXPECT_EQ(feature.GetCenter(MF_NOMINAL).x, 1.0);
    }
}

TEST(Run, AnAccurateMeshGivesItsNearestBorderAsAdditionalData) {
    Scripted feature;
    // The first triangle lies some 50 away from the nominal point (1, 2, 3), the second right
    // beside it.
    Mesh mesh({{50, 0, 0}, {70, 0, 0}, {50, 20, 0}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {0, 1, 2, 3, 4, 5});
    feature.Script = [](InputParameter& params, OutputInformation&) {
        EXPECT_FALSE(params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA));
        // A failed ASSERT leaves the script, not the test; so no centroid is taken of a cloud that
        // is too small.
        ASSERT_GE(params.GetAdditionalData().GetPointCount(), 3u);
        // The near triangle has no x above 1, and its corners have a mean of 1/3; the far one
        // starts at 50.
        EXPECT_LT(params.GetAdditionalData().ComputeCentroid().x, 1.0);
    };
    EXPECT_EQ(feature.SpecificCompute(ComputationMethod::Automotive, &feature.Params, nullptr, &mesh.Convert()), 0);
    // The border is there for the script only; the caller's parameters must come back without it.
    EXPECT_TRUE(feature.Params.GetAdditionalData().IsEmpty());
}

TEST(Run, DebuggingWritesIntoOneFolderWhateverTheName) {
    const TempFolder folder;
    Scripted feature;
    // Slashes turn into underscores in the folder's name; kept as they are, they would lead out of
    // the output directory.
    feature.SetName("/../../up");
    feature.Params.SetValue(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY, IO::FilePath(folder / "a/b"));
    feature.Params.SetValue(QZ_GLOBAL_STRATEGY__LOG_ON_CONSOLE, false);
    feature.Params.SetValue(DiagnosticsParameter, InputParameter::ListByName);
    EXPECT_EQ(feature.Run(), 0);
    // Without the debug mode not even the folders a/b are made.
    EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));

    feature.Params.SetValue(QZ_GLOBAL_STRATEGY__DEBUG_MODE, true);
    EXPECT_EQ(feature.Run(), 0);
    // Entries come in no set order, so taking the first relies on the run having made just one.
    const std::filesystem::path run = std::filesystem::directory_iterator(folder / "a/b")->path();
    EXPECT_TRUE(run.filename().string().starts_with("QZ_PROCESSING_AA___.._.._up__2")) << run;
    const std::string log = ReadText(run / "QZ_PROCESSING_AA.log");
    // The mode was set above and has a star; the ratio was not and has none.
    for (const char* line : {"   QZ_GLOBAL_STRATEGY__DEBUG_MODE (*) : true",
                             "   QZ_COMPUTATION_STRATEGY__SAFETY_RATIO: 0.9\n", "exit code: QZ_EXIT_CODE__OK (0)"})
        EXPECT_NE(log.find(line), std::string::npos) << line;
    EXPECT_NO_THROW(Loaded().From(run / "InputData/AllNominalData.qzi"));
}

TEST(QziFile, HoldsTheInputOfARun) {
    const TempFolder folder;
    Scripted point;
    MF_ExtendedSurfacePoint feature;
    feature.SetInputData(FORM_PT1, point);
    feature.SetMeasuredOn(&point.Scan.Convert());
    InputParameter params(QZ_PROCESSING_BA);
    params.SetValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT, GVector3(1, 2, 3));
    params.SetValue(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY, "détail");
    params.SetAdditionalData(point.Scan);
    Steps::SaveInputDataInQZI(feature, folder / "a.qzi", params);

    const std::string bytes = ReadText(folder / "a.qzi");
    // A save that fails must leave the earlier file as it was, which the bytes read before it
    // prove.
    EXPECT_EQ(MessageOf([&] { Steps::SaveInputDataInQZI(point, folder / "a.qzi", params); }),
              "error during nominal feature saving");
    EXPECT_EQ(ReadText(folder / "a.qzi"), bytes);

    Loaded loaded;
    loaded.From(folder / "a.qzi");
    // This feature is described by its input points, so there is no nominal feature to load, only
    // the entry for FORM_PT1.
    EXPECT_EQ(loaded.Nominal, nullptr);
    ExpectNear(loaded.Points.at(FORM_PT1)->Center, GPointDouble(1, 2, 3), 0.0);
    MF_ExtendedSurfacePoint again;
    again.SetInputData(FORM_PT1, point);
    // The group still belongs to loaded, which is declared before this feature and therefore
    // destroyed after it.
    again.SetMeasuredOn(loaded.Data);
    EXPECT_EQ(loaded.Params.GetStringValue(QZ_GLOBAL_STRATEGY__OUTPUT_DIRECTORY).ToUtf8(), "détail");
    EXPECT_EQ(loaded.Params.GetVectorValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT).z, 3.0);
    EXPECT_EQ(loaded.Params.GetProcessName(), "QZ_PROCESSING_BA.log");
    EXPECT_EQ(loaded.Params.GetAdditionalData().GetPointCount(), 1u);
    EXPECT_EQ(again.ExtractCloud(), 0);
    EXPECT_EQ(again.MeasuredCloud.GetPointCount(), 1u);
}

TEST(QziFile, OneThatIsCutShortIsRefused) {
    const TempFolder folder;
    const QuietLog quiet;
    Scripted feature;
    feature.SetMeasuredOn(&feature.Scan.Convert());
    Steps::SaveInputDataInQZI(feature, folder / "a.qzi", feature.Params);
    const std::string bytes = ReadText(folder / "a.qzi");
    // Lengths go up in sevens from the empty file and stay below the full size, so each file lacks
    // at least one byte.
    for (std::size_t size = 0; size < bytes.size(); size += 7) {
        WriteText(folder / "cut.qzi", bytes.substr(0, size));
        // The kind of exception is left open here. The temporary's destructor frees whatever was
        // loaded before the cut.
        EXPECT_ANY_THROW(Loaded().From(folder / "cut.qzi")) << size;
    }
    EXPECT_EQ(MessageOf([&] { Loaded().From(folder / "none.qzi"); }), "impossible to open input file");
}

}  // namespace
}  // namespace kyl::Data::Feature::QZMM
