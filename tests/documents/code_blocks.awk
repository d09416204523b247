# Prints the C++ code of a Markdown document. All other lines become empty, so compilers report the document's line
# numbers.
FNR == 1 { printf "#line 1 \"%s\"\n", FILENAME }
/^```/ { isCode = $0 == "```cpp"; $0 = "" }
{ print(isCode ? $0 : "") }
