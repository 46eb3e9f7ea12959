#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>

// Each test program gets a new folder for temporary files, so that it never meets what another one has left behind.
int main(int count, char** arguments)
{
    namespace fs = std::filesystem;
    std::string folder = fs::temp_directory_path() / "mobelux-XXXXXX";
    if (!mkdtemp(folder.data())) {
        std::perror(folder.c_str());
        return EXIT_FAILURE;
    }
    fs::permissions(folder, fs::perms::others_exec, fs::perm_options::add); // Database servers run as another user.
    setenv("TMPDIR", folder.c_str(), 1);
    setenv("TEST_TMPDIR", (folder + "/").c_str(), 1);

    testing::InitGoogleTest(&count, arguments);
    const int status = RUN_ALL_TESTS();

    std::error_code ignored;
    fs::remove_all(folder, ignored);
    return status;
}
