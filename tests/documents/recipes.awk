# Prints the C++ code of a document with recipes. Functions and classes stay as they are. Other code becomes a member
# function of the class `Recipes`, named after its heading: "Create a skin" becomes `CreateASkin`. A second piece of such
# code under the same heading becomes `CreateASkin2`. Compilers report the document's line numbers.
/^#/ && !isBlock {
    heading = ""
    for (i = 2; i <= NF; ++i) heading = heading toupper(substr($i, 1, 1)) substr($i, 2)
    gsub(/[^A-Za-z0-9]/, "", heading)
    count = 0
}
/^```/ {
    if (isCode && isDefinition) printf "%s", code
    if (isCode && !isDefinition) recipes = recipes "void " heading (++count > 1 ? count : "") "()\n{\n" code "}\n"
    isBlock = !isBlock
    isCode = isBlock && $0 == "```cpp"
    isDefinition = 0
    code = sprintf("#line %d \"%s\"\n", FNR + 1, FILENAME)
    next
}
# Only functions and classes have such lines.
/^[{]$|^class / { isDefinition = 1 }
{ code = code $0 "\n" }
END { printf "class Recipes : public Variables {\npublic:\n%s};\n", recipes }
