#include "zemfilesdk/property/connection_indices_p.h"

#include "zemfilesdk/property/property_info.h"
#include "zemfilesdk/property/property_page.h"

namespace zemsdk_vq_infra {

KZemConnectionPoint* KZemConnectionIndices::GetPoint(const KZemPropertyHandle& property)
{
    constexpr int kNoId = KZemPropertyHandle::kNoId;
    KZemPropertyPage* page = property.GetPage();
    if (!page) return nullptr;
    for (int id = page->GetNextConnected(kNoId); id != kNoId; id = page->GetNextConnected(id)) {
        if (KZemPropertyHandle(page, id) == property) {
            return &page->GetConnect(id)->mConnectionPoint;
        }
    }
    return nullptr;
}

KZemConnectionIndices KZemConnectionIndices::Find(const KZemPropertyHandle& src,
                                                  const KZemPropertyHandle& dst)
{
    const KZemConnectionPoint* srcPoint = GetPoint(src);
    const KZemConnectionPoint* dstPoint = GetPoint(dst);
    if (!srcPoint || !dstPoint) return {};
    const int index = dstPoint->FindSrc(srcPoint);
    return {index, srcPoint->FindDst(dstPoint), dstPoint->GetSrcType(index)};
}

bool KZemConnectionIndices::Connect(const KZemPropertyHandle& src, const KZemPropertyHandle& dst) const
{
    return KZemConnectionPoint::ConnectAt(GetPoint(src), mDestinationIndex, GetPoint(dst), mSourceIndex,
                                          mType);
}

}  // namespace zemsdk_vq_infra
