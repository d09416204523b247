# Prints the C++ code of a Markdown document, with every other line empty. Compilers then name the document's own lines.
FNR == 1 { printf "#line 1 \"%s\"\n", FILENAME }
/^```/ { isCode = $0 == "```cpp"; $0 = "" }
{ print(isCode ? $0 : "") }
