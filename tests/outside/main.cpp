/*
 * Compiles the header `zemsdk.h` by itself, then exits with 0.
 */
#include "zemfilesdk/zemsdk.h"

int main()
{
    return 0;
}
