/*
 * Tests the command line program from outside, as a child process. A test writes its field table
 * to a file if it needs one, and run() then feeds the formulas through standard input and collects
 * what is printed and the exit code. Input is one formula a line, with fields separated by tabs.
 * It relies on a POSIX shell and on /proc.
 */
#include <sys/wait.h>

#include <cstdio>
#include <fstream>

namespace {

// The output holds standard output and standard error together, in the order in which they arrive.
struct Answer {
    std::string output;
    int exitCode;
};

// Runs the program that was built beside this one.
Answer run(const std::string& options, const std::string& input)
{
    std::string folder = testing::TempDir();
    // The stream is a temporary, so it is closed and flushed at the end of this statement, before
    // the shell opens the file.
    std::ofstream(folder + "formulas.txt") << input;
    std::array<char, 4096> buffer {};
    // readlink writes no terminating 0, so the length it returns is needed to build the string.
    auto length = static_cast<std::size_t>(readlink("/proc/self/exe", buffer.data(), buffer.size()));
    std::string program(buffer.data(), length);
    // Keeps the folder with its slash and replaces the file name.
    program.replace(program.rfind('/') + 1, std::string::npos, "formula");

    Answer answer {};
    std::FILE* pipe = popen((program + " " + options + " < " + folder + "formulas.txt 2>&1").c_str(), "r");
    // Reads to the end before waiting, since a child with much output would block on a full pipe.
    while (std::size_t count = std::fread(buffer.data(), 1, buffer.size(), pipe))
        answer.output.append(buffer.data(), count);
    // pclose waits for the child and gives a wait status, from which the exit code has to be
    // taken.
    answer.exitCode = WEXITSTATUS(pclose(pipe));
    return answer;
}

} // namespace

TEST(Console, answersEachLine)
{
    std::string fields = testing::TempDir() + "fields.txt";
    // The columns are name, type, and the previous, current and next value. An empty one is null,
    // as Previous({Name}) shows below.
    std::ofstream(fields) << "Name\tstring\t\t\"a\\tb\"\t\n"
                             "Sizes\tnumber array\t\t[1, 2.5]\t\n"
                             "?Span\tdate range\t\t#2024-01-01# to #2024-01-31#\t\n";
    // The backslash and n in the second formula reach the program as two characters and stand for
    // a line break, because a formula must fit on one line.
    Answer answer = run("--fields " + fields + " --print-date 2024-03-15",
        "V\t1 + 2\n"
        "B\tDim x\\nx = 5\\nFormula = x / 2\n"
        "V\t{Name}\n"
        "V\t\"C:\\\\\" + {Name}\n"
        "V\t{Sizes}[2]\n"
        "V\t#2024-01-05# in {?Span}\n"
        "V\tPrevious({Name})\n"
        "V\tCurrentDate\n"
        "V\t1 + {x}\n"
        "V\t\n"
        "hello\n");
    // After an error come the start and the end of its place: in 1 + {x} the field begins at 4 and
    // ends before 7.
    EXPECT_EQ(answer.output,
        "3\n"
        "2.5\n"
        "\"a\\tb\"\n"
        "\"C:\\\\a\\tb\"\n"
        "2.5\n"
        "true\n"
        "null\n"
        "#2024-03-15#\n"
        "error: This field name is not known.\t4\t7\n"
        "null\n"
        "error: A line begins with V or B and a tab.\t0\t0\n");
    // Errors in formulas are answers like others and don't change the exit code.
    EXPECT_EQ(answer.exitCode, 0);
}

TEST(Console, showsTreeAndCode)
{
    // A formula that doesn't compile gives just its error. The other shows its tree, its code and
    // then its result, and the code already holds the 2 that Abs(-2) comes to.
    EXPECT_EQ(run("--dump", "V\t{a} + 1\nV\tAbs(-2)\n").output,
        "error: This field name is not known.\t0\t3\n"
        "tree\n"
        "Abs:number(-2)\n"
        "code\n"
        "PushNumber 2\n"
        "End\n"
        "2\n");
}

TEST(Console, refusesWrongArguments)
{
    std::string fields = testing::TempDir() + "wrong.txt";
    std::ofstream(fields) << "Name\tstring\t\t5\t\n";
    // An unknown option, a missing value, a file that can't be opened, a 5 given for a string
    // field, a day that doesn't exist and a word that is no date. Each must end the program with
    // 2, where a wrong formula would leave 0.
    for (const std::string& options :
        {std::string("--unknown"), std::string("--fields"), std::string("--fields /nowhere"), "--fields " + fields,
            std::string("--print-date 2024-02-30"), std::string("--print-date today")}) {
        EXPECT_EQ(run(options, "V\t1\n").exitCode, 2) << options;
    }
}
