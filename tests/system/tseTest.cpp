#include "system/tse.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

namespace {

class Recorder : public tse::ErrorHandler {
public:
    void Log(tse::TSError* error) override {
        Add("logged", error);
    }
    void Unhandled(tse::TSError* error) override {
        Add("unhandled", error);
    }

    std::vector<std::string> reports;

private:
    void Add(const char* how, tse::TSError* error) {
        reports.push_back(std::string(how) + ' ' + CodeName(error->code) + ": " +
                          error->message.str());
    }
};

class Tse : public testing::Test {
protected:
    Tse() {
        tse::gErrorHandlers = {mRecorder};
    }
    ~Tse() override {
        tse::gErrorHandlers.clear();
    }

    std::vector<std::string> TakeReports() {
        return std::exchange(mRecorder->reports, {});
    }

private:
    std::shared_ptr<Recorder> mRecorder = std::make_shared<Recorder>();
};

using Reports = std::vector<std::string>;

TEST_F(Tse, EveryLayerAddsALineUntilTheErrorIsTaken) {
    tse::SetError(ECode::NotFound, "Opening failed");
    tse::gErr->message << ": path = "
                       << "/a/b";
    tse::AddErrorContext(nullptr);
    tse::AddErrorContext("while cloning");
    EXPECT_EQ(tse::Modified(ECode::Success, ECode::Db), ECode::Success);
    EXPECT_EQ(tse::Modified(ECode::NotFound, ECode::NotFound, ECode::Db), ECode::NotFound);
    EXPECT_EQ(tse::Modified(ECode::NotFound, ECode::Exists, ECode::Db), ECode::Db);
    tse::ModifyError(ECode::Db);

    const std::unique_ptr<tse::TSError> error = tse::HandleError(ECode::Db);
    EXPECT_EQ(tse::gErr, nullptr);
    EXPECT_EQ(error->code, ECode::Db);
    EXPECT_EQ(error->message.str(),
              "Opening failed: path = /a/b\nwhile cloning\n"
              "The error code was generalized from notFound(403) to db(601)");
    EXPECT_EQ(TakeReports(), Reports{});
    error->code = ECode::Success;
}

TEST_F(Tse, AnErrorIsReportedOnceWhateverBecomesOfIt) {
    tse::SetError(ECode::NotFound);
    tse::SetError(ECode::Exists);
    EXPECT_EQ(TakeReports(), Reports{"logged notFound: New error before the previous is handled"});
    tse::LogAndHandleError(ECode::Exists);
    EXPECT_EQ(TakeReports(), Reports{"logged exists: "});

    tse::SetError(ECode::Busy);
    tse::IgnoreError();
    tse::IgnoreError();
    EXPECT_EQ(TakeReports(), Reports{});

    std::thread([] { tse::SetError(ECode::Locked, "forgotten"); }).join();
    EXPECT_EQ(TakeReports(), Reports{"unhandled locked: forgotten"});
}

TEST_F(Tse, ContextWithoutAnErrorIsAnErrorItself) {
    tse::AddErrorContext("lost");
    EXPECT_EQ(TakeReports(), Reports{"logged unexpected: The error must be set already."});
    ASSERT_NE(tse::gErr, nullptr);
    EXPECT_EQ(tse::gErr->code, ECode::Unexpected);
    EXPECT_TRUE(tse::gErr->message.str().ends_with("to be added.\nlost"));
    tse::IgnoreError();

    tse::LogAndHandleError(ECode::Db);
    EXPECT_EQ(TakeReports(), Reports{"logged unexpected: "});
}

TEST_F(Tse, AnErrorPutAsideComesBackWithTheNewsOfItsCleanUp) {
    tse::SetError(ECode::Disk, "first");
    std::unique_ptr<tse::TSError> aside = tse::HandleError(ECode::Disk);
    tse::SetError(ECode::Fs, "second");
    tse::AppendError(tse::gErr.get(), aside.get());
    tse::IgnoreError();
    tse::SetError(aside.release());
    // Installing the pending error once more must not destroy it.
    tse::SetError(tse::gErr.get());
    EXPECT_EQ(tse::gErr->message.str(), "first\nsecond");
    tse::IgnoreError();
    EXPECT_EQ(TakeReports(), Reports{});
}

TEST_F(Tse, ListsAreCutAtFiveItems) {
    EXPECT_EQ(tse::Serialize({}), "<0>: []");
    EXPECT_EQ(tse::Serialize({"a", "b", "c", "d", "e"}), "<5>: [a, b, c, d, e]");
    EXPECT_EQ(tse::Serialize({"a", "b", "c", "d", "e", "f"}), "<6>: [a, b, c, d, e, ...]");
    EXPECT_STREQ(CodeName(ECode::KeySafe), "n/a");
}

}  // namespace
