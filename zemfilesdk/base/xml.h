#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

// Structs of libxml2. You need its headers only to access their members.
struct _xmlDoc;
struct _xmlNode;
struct _xmlParserCtxt;

namespace zemsdk_vq_infra {

/// Whether `text` is valid in an XML document: UTF-8 without characters that XML forbids, such as most
/// control characters. Null counts as the empty string.
ZEMSDK_API bool IsXmlText(const char* text);
/// Whether `name` is valid as the name of an XML element or attribute.
ZEMSDK_API bool IsXmlName(const char* name);

/// Builds an XML document element by element, and saves it.
///
/// The first element is the root. If no element is open, new elements become children of the root.
///
/// When a function that changes the document has failed, the document is incomplete. All functions then
/// return false and do nothing, including `Save`.
class ZEMSDK_API EasyXmlWriter {
public:
    EasyXmlWriter();
    ~EasyXmlWriter();
    EasyXmlWriter(const EasyXmlWriter&) = delete;
    EasyXmlWriter& operator=(const EasyXmlWriter&) = delete;

    /// Adds an element and opens it. The innermost open element receives new elements, attributes and text.
    bool StartElement(const char* name);
    /// Closes the innermost open element.
    bool EndElement();

    /// Adds an attribute to the innermost open element. Replaces an existing attribute with the same name.
    /// Fails if no element is open, if `IsXmlName` returns false for `name`, or if `IsXmlText` returns false
    /// for `value`.
    bool AddAttr(const char* name, const char* value);
    /// Adds an element that contains the text `content`, but doesn't open the element. Removes the control
    /// characters that XML forbids, and treats bytes that aren't UTF-8 as Latin-1.
    bool WriteElement(const char* name, const char* content);
    /// Adds text to the innermost open element. Fails if no element is open, or if `IsXmlText` returns false
    /// for `text`.
    bool WriteContent(const char* text);

    bool IsGood() const;

    /// Writes the document to a file. If this fails, an existing file keeps its old content.
    bool Save(const char* fileName) const;

private:
    struct Document;

    bool CreateNewNode(const char* name, const char* content, _xmlNode*& node);
    bool SetRootNode(_xmlNode* node);

    std::unique_ptr<Document> mDocument;
};

/// Reads XML documents with libxml2. Names of elements are compared without regard to case, but names of
/// attributes have to match exactly. If a node is null, the functions treat it like a node that has no name,
/// no attributes and no children.
class ZEMSDK_API XmlHelper {
public:
    /// `getFileRootNode` and `getBufferRootNode` parse a file or a string, and return the root element. Free
    /// the document with `freeXmlDoc`. If the document can't be parsed, they return null, and
    /// `getFileRootNode` also prints an error to the standard output.
    ///
    /// `options` are the parser options of libxml2. Nothing is ever loaded from the network. `context` can be
    /// null.
    static _xmlNode* getFileRootNode(const char* fileName, int options, _xmlParserCtxt* context);
    static _xmlNode* getBufferRootNode(const char* text, int options, _xmlParserCtxt* context);

    static void freeXmlDoc(_xmlDoc* document);
    /// Frees the whole document that contains `node`.
    static void freeXmlDoc(_xmlNode* node);

    static _xmlNode* findFirstChild(_xmlNode* node, const char* name);
    /// Returns `node` itself if its name is `name`, or else its first child with this name. Returns null if
    /// there is none. Doesn't search the children of its children.
    static _xmlNode* findFirstNode(_xmlNode* node, const char* name);
    static bool isTag(_xmlNode* node, const char* name);
    /// Whether the parent of `node` is an element with the name "Properties".
    static bool isAssetProp(_xmlNode* node);

    static bool hasProp(_xmlNode* node, const char* name);
    /// Returns true if the attribute `name` is "true", "on", "yes" or "enabled", and false if the attribute
    /// is "false", "off", "no" or "disabled". Case doesn't matter. Returns `defaultValue` if there is another
    /// value or no such attribute.
    static bool getBoolProp(_xmlNode* node, const char* name, bool defaultValue);
    /// `getIntProp` and `getFloatProp` return the number at the start of the attribute `name`. They return
    /// `defaultValue` if there is no number or no such attribute.
    static int getIntProp(_xmlNode* node, const char* name, int defaultValue);
    static float getFloatProp(_xmlNode* node, const char* name, float defaultValue);
    /// Returns the number at the start of the attribute `name`, or 0 if there is no number. Returns
    /// `defaultValue` only if there is no such attribute.
    static double getDoubleProp(_xmlNode* node, const char* name, double defaultValue);
    static KString getStringProp(_xmlNode* node, const char* name, const char* defaultValue);
    static bool setStringProp(_xmlNode* node, const char* name, const char* value);

    /// Returns the number at the start of `text`, or 0 if there is none.
    static double Cast(const char* text);

    /// Receives a node, and the `data` that was passed to `recurseRead`. Returns true if `recurseRead` should
    /// continue with the children of the node.
    using ReadFunction = bool (*)(_xmlNode* node, void* data);
    /// Calls `callback` for `node` and its descendants, each parent before its children. Skips the children
    /// of a node if `callback` returns false for this node. Also skips the children of entity references.
    static void recurseRead(_xmlNode* node, ReadFunction callback, void* data);

private:
    static void Error(const char* format, const char* a, const char* b);
};

}  // namespace zemsdk_vq_infra
