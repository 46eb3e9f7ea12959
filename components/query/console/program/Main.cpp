// Runs queries from the command line, for people and for tests.
#include "query/console/QEConsole.h"

#include <cstdio>

int main(int count, char** words)
{
    const QEConsoleAnswer answer = QERunConsole(std::vector<std::string_view>(words + 1, words + count));
    std::fputs(answer.text.c_str(), answer.isFailure ? stderr : stdout);
    return answer.isFailure ? 1 : 0;
}
