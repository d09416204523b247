#pragma once

#include <sstream>
#include <string>
#include <vector>

#include "tests/core/registered_object.h"
#include "zemfilesdk/property/typed_property.h"

using Triple = zemsdk_vq_infra::zemVectorTemplate3<double>;

inline std::string Text(const zemsdk_vq_infra::KString& text)
{
    return text.Buffer();
}

/// Returns "name:data type=value" for each property of the object, followed by " animatable" if the property
/// can be animated. The value of an enumeration is its label and the number of labels, such as "Linear/3".
inline std::vector<std::string> Describe(const zemsdk_vq_infra::KZemObject& object)
{
    using namespace zemsdk_vq_infra;
    std::vector<std::string> lines;
    for (KZemProperty p = object.GetFirstProperty(); p.IsValid(); p = object.GetNextProperty(p)) {
        std::ostringstream line;
        line << Text(p.GetName()) << ':' << p.GetPropertyDataType().GetName() << '=';
        const Triple triple = KZemGet<Triple>(p);
        switch (p.GetPropertyDataType().GetType()) {
            case eZemVector3:
                line << triple[0] << ',' << triple[1] << ',' << triple[2];
                break;
            case eZemEnum:
                line << p.GetEnumValue(KZemGet<int>(p)) << '/' << p.GetEnumCount();
                break;
            case eZemString:
                line << Text(KZemGet<KString>(p));
                break;
            case eZemURI:
                line << Text(KZemGet<zemURI>(p).ConvertToFileName());
                break;
            case eZemTime:
                line << KZemGet<KTime>(p).Get();
                break;
            default:
                line << KZemGet<double>(p);
        }
        if (p.GetFlag(ZemPropertyFlags::eFlagAnimatable)) line << " animatable";
        lines.push_back(line.str());
    }
    return lines;
}
