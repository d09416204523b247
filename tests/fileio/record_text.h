#pragma once

#include <string>

#include "zemfilesdk/fileio/field_list.h"

/// Converts a list of parsed records and all nested records to a single line, such as `Model:x,5{Name:a}`.
/// The records are sorted by name. In binary files, only strings and integers are shown with their value, and
/// other values as their type code. The values of ASCII files are shown as strings.
inline std::string ToText(zemsdk_vq_infra::KZemFieldList& list, bool swap = false)
{
    std::string text;
    for (int i = 0; i < list.GetFieldCount(); ++i) {
        for (int j = 0; j < list.GetField(i)->GetInstanceCount(); ++j) {
            zemsdk_vq_infra::KZemFieldInstance& record = *list.GetField(i)->GetInstance(j);
            text += (text.empty() ? "" : " ") + std::string(list.GetFieldName(i));
            for (int value = 0; value < record.GetValueCount(); ++value) {
                text += value ? ',' : ':';
                switch (const char type = record.GetValueType(value)) {
                    case 'S':
                    case 'a':
                        text += record.GetValueC(value, swap);
                        break;
                    case 'C':
                    case 'Z':
                    case 'Y':
                    case 'I':
                    case 'L':
                        text += std::to_string(record.GetValueLL(value, swap));
                        break;
                    default:
                        text += type;
                }
            }
            if (!record.GetExtensionPosition()) continue;
            zemsdk_vq_infra::KZemFieldList* block = list.CreateChildFieldList(record);
            text += !block ? "{too deep" : !block->Parse() ? "{damaged" : "{" + ToText(*block, swap);
            text += "}";
            list.DeleteChildFieldList();
        }
    }
    return text;
}
