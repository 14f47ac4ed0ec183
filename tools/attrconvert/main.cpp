// attrconvert: brings the attributes of a type tree's items to the current form.

#include <vector>

#include "tools/attrconvert/converter.h"
#include "tools/cmdkit/utility.h"

int main(int count, char** words) {
    weft::AttrConvertUtility tool;
    if (int fault = tool.InitalizeUtility({words + 1, words + count})) return fault;
    return tool.Run();
}
