#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

// Of libxml2. Only code that looks into them needs its headers.
struct _xmlDoc;
struct _xmlNode;
struct _xmlParserCtxt;

namespace zemsdk_vq_infra {

/// Whether a document can hold the text: it is UTF-8, and every character is one that XML knows. Null is the
/// empty text.
ZEMSDK_API bool IsXmlText(const char* text);
/// Whether an element or an attribute can have the name.
ZEMSDK_API bool IsXmlName(const char* name);

/// Builds an XML document element by element, and saves it.
///
/// The first element is the root; elements that are made while none is open go into it. Every operation
/// answers whether all went well so far. After the first failure nothing more happens, and Save refuses.
class ZEMSDK_API EasyXmlWriter {
public:
    EasyXmlWriter();
    ~EasyXmlWriter();
    EasyXmlWriter(const EasyXmlWriter&) = delete;
    EasyXmlWriter& operator=(const EasyXmlWriter&) = delete;

    /// Makes an element and opens it.
    bool StartElement(const char* name);
    /// Closes the element that was opened last.
    bool EndElement();

    /// On the open element; an attribute of that name is replaced. The document can't hold texts that are no
    /// UTF-8, or control characters: they are a failure here and in WriteContent.
    bool AddAttr(const char* name, const char* value);
    /// An element with a text, which isn't opened. Control characters are left out, and bytes that are no
    /// UTF-8 count as Latin-1.
    bool WriteElement(const char* name, const char* content);
    /// Adds text to the open element.
    bool WriteContent(const char* text);

    bool IsGood() const;

    /// Replaces the file as a whole: whatever fails, the old one stays.
    bool Save(const char* fileName) const;

private:
    struct Document;

    bool CreateNewNode(const char* name, const char* content, _xmlNode*& node);
    bool SetRootNode(_xmlNode* node);

    std::unique_ptr<Document> mDocument;
};

/// Reads XML documents through libxml2. Names of elements match without regard to case, those of attributes
/// exactly. A null node has no name, no attributes and no children.
class ZEMSDK_API XmlHelper {
public:
    /// The root element of a file or of a text; the caller frees the document with freeXmlDoc. Null when it
    /// can't be parsed, which for a file is told on standard output.
    ///
    /// `options` are libxml2's; nothing is ever fetched from the network. The context may be null.
    static _xmlNode* getFileRootNode(const char* fileName, int options, _xmlParserCtxt* context);
    static _xmlNode* getBufferRootNode(const char* text, int options, _xmlParserCtxt* context);

    static void freeXmlDoc(_xmlDoc* document);
    /// Frees the whole document that the node belongs to.
    static void freeXmlDoc(_xmlNode* node);

    static _xmlNode* findFirstChild(_xmlNode* node, const char* name);
    /// The node itself or one of its children, never deeper.
    static _xmlNode* findFirstNode(_xmlNode* node, const char* name);
    static bool isTag(_xmlNode* node, const char* name);
    /// Whether the node stands in an element "Properties".
    static bool isAssetProp(_xmlNode* node);

    static bool hasProp(_xmlNode* node, const char* name);
    /// "true", "on", "yes", "enabled" and their opposites, in any case; the default for anything else.
    static bool getBoolProp(_xmlNode* node, const char* name, bool defaultValue);
    /// The number at the start of the value; the default when there is none.
    static int getIntProp(_xmlNode* node, const char* name, int defaultValue);
    static float getFloatProp(_xmlNode* node, const char* name, float defaultValue);
    /// As Cast reads it; the default only when the attribute is missing.
    static double getDoubleProp(_xmlNode* node, const char* name, double defaultValue);
    static KString getStringProp(_xmlNode* node, const char* name, const char* defaultValue);
    static bool setStringProp(_xmlNode* node, const char* name, const char* value);

    /// The number at the start of the text, 0 when there is none.
    static double Cast(const char* text);

    /// Calls the function for the node and, where it answers true, for each of the children, and so on.
    /// References to entities have no children.
    using ReadFunction = bool (*)(_xmlNode* node, void* data);
    static void recurseRead(_xmlNode* node, ReadFunction callback, void* data);

private:
    static void Error(const char* format, const char* a, const char* b);
};

}  // namespace zemsdk_vq_infra
