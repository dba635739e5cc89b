/*
 * Checks that replaceFile gives a name new content as a whole or leaves the old content alone. A
 * limit on the size of files makes large writes fail, and the folder is then searched for
 * leftovers and changed neighbours. Names that are more than a plain file are covered too: links,
 * descriptors under /dev/fd and pipes. Whoever holds the old file open has to see the new content
 * through the same descriptor.
 */
#include "tools/replace_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "tools/program.h"

namespace {

using yra::tools::replaceFile;

// Restores the limit of the process when it goes.
class LargestFile {
 public:
  // Writing beyond the limit raises SIGXFSZ, which ends the process by default. While it is
  // ignored, the write fails with an error instead. Only the soft limit is lowered, since a
  // lowered hard limit could not be raised again without privileges.
  explicit LargestFile(rlim_t bytes) : ignored_(signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &old_);
    const rlimit limit{bytes, old_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~LargestFile() {
    setrlimit(RLIMIT_FSIZE, &old_);
    signal(SIGXFSZ, ignored_);
  }

 private:
  rlimit old_{};
  void (*const ignored_)(int);
};

// The disk is as good as full when files may not grow.
TEST(ReplaceFile, KeepsTheOldOneUntilTheNewOneIsWhole) {
  namespace fs = std::filesystem;
  // A file name may usually have 255 bytes, so one of 250 has no room for a longer ending. The
  // neighbour is a file of its own and must come through untouched.
  const fs::path folder = fs::absolute(testing::TempDir()) / "replaced", model = folder / "own.grv",
                 link = folder / "link.grv", neighbour = model.string() + '.' + std::to_string(getpid()),
                 leavesNoRoomForAName = folder / std::string(250, 'x');
  fs::remove_all(folder);
  fs::create_directory(folder);
  fs::create_symlink("own.grv", link);
  const auto files = [&] { return std::distance(fs::directory_iterator(folder), {}); };
  const auto content = [](const fs::path &path) {
    std::string text;
    EXPECT_TRUE(yra::tools::readFile(path, text));
    return text;
  };
  const std::string large(10000, 'x');
  {
    const LargestFile limit(5000);
    EXPECT_FALSE(replaceFile(link, large));
    // Only the link is left: the failed write has neither made the link's target nor forgotten a
    // temporary file.
    EXPECT_EQ(files(), 1);
    // Three bytes are within the limit. Writing through the link makes the model itself.
    for (const fs::path &path : {link, neighbour, leavesNoRoomForAName}) EXPECT_TRUE(replaceFile(path, "old"));
    fs::permissions(model, fs::perms::owner_read | fs::perms::owner_write);
    for (const fs::path &path : {model, link, leavesNoRoomForAName}) {
      EXPECT_FALSE(replaceFile(path, large));
      EXPECT_EQ(content(path), "old");
    }
  }
  for (const fs::path &path : {link, leavesNoRoomForAName}) {
    EXPECT_TRUE(replaceFile(path, large));
    EXPECT_EQ(content(path), large);
  }
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(fs::status(model).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_EQ(content(neighbour), "old");
  // The model, its link, the neighbour and the file with the long name.
  EXPECT_EQ(files(), 4);
}

// A build script may have made a temporary file for the model, or hand over a descriptor.
TEST(ReplaceFile, IsReadByWhoHoldsTheOldOneOpen) {
  const std::string path = testing::TempDir() + "held" + std::to_string(getpid());
  // Stays open throughout, so each read below shows what a holder of the old file gets.
  const int file = open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
  for (const std::string &name : {path, "/dev/fd/" + std::to_string(file)}) {
    // Going from 12 bytes to 5 shows that the rest of a longer model is cut off: pread would
    // otherwise return more than the model's size.
    for (const std::string model : {"model", "longer model", "short"}) {
      EXPECT_TRUE(replaceFile(name, model)) << name;
      char text[20] = {};
      EXPECT_EQ(pread(file, text, sizeof text, 0), static_cast<ssize_t>(model.size())) << name;
      EXPECT_EQ(text, model) << name;
    }
  }
  close(file);
  EXPECT_EQ(remove(path.c_str()), 0);
}

TEST(ReplaceFile, WritesIntoAPipe) {
  const std::string path = testing::TempDir() + "pipe" + std::to_string(getpid());
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  // The reader comes first and doesn't wait for a writer. Opening the pipe for writing then
  // doesn't block either, and five bytes fit into its buffer, so one thread is enough.
  const int reader = open(path.c_str(), O_RDONLY | O_NONBLOCK);
  EXPECT_TRUE(replaceFile(path, "model"));
  char text[8] = {};
  EXPECT_EQ(read(reader, text, sizeof text), 5);
  EXPECT_STREQ(text, "model");
  close(reader);
  EXPECT_EQ(remove(path.c_str()), 0);
}

}  // namespace
