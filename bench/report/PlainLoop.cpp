// plain-loop DATABASE

#include "PlainLoop.h"

int main(int argumentCount, char** arguments)
{
    double sum = 0;
    auto add = [&](const Sale& sale) { sum += sale.amount + static_cast<double>(sale.product.size()); };
    return argumentCount == 2 && readSales(arguments[1], add) && sum > 0 ? 0 : 1;
}
