#include "zemfilesdk/platform/http.h"

#include <algorithm>
#include <memory>
#include <mutex>

#include <curl/curl.h>

namespace zemsdk_vq_infra::platform {

namespace {

constexpr long kSecondsToConnect = 10;
constexpr long kSecondsInAll = 60;
constexpr curl_off_t kMaxBodySize = 64 * 1024 * 1024;
constexpr size_t kMaxUnannouncedSize = 1'048'576;

struct TransferCloser {
    void operator()(CURL* transfer) const { curl_easy_cleanup(transfer); }
};

struct Reception {
    CURL* transfer;
    std::string& body;
    bool isCut;
};

size_t Receive(char* data, size_t, size_t count, void* target)
{
    Reception& reception = *static_cast<Reception*>(target);
    curl_off_t announced = -1;
    curl_easy_getinfo(reception.transfer, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &announced);
    size_t taken = count;
    if (announced <= 0) {
        taken = std::min(count, kMaxUnannouncedSize - reception.body.size());
        reception.isCut = taken < count;
    }
    reception.body.append(data, taken);
    return taken;
}

}  // namespace

bool HttpGet(const std::string& url, const std::string& agent, std::string& body)
{
    body.clear();
    static std::once_flag started;
    std::call_once(started, [] { curl_global_init(CURL_GLOBAL_DEFAULT); });
    const std::unique_ptr<CURL, TransferCloser> transfer(curl_easy_init());
    if (transfer == nullptr) return false;

    CURL* handle = transfer.get();
    Reception reception{handle, body, false};
    constexpr char kProtocols[] = "http,https";
    const bool isReady = curl_easy_setopt(handle, CURLOPT_URL, url.c_str()) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_USERAGENT, agent.c_str()) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, kProtocols) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_REDIR_PROTOCOLS_STR, kProtocols) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_FOLLOWLOCATION, 1L) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_MAXREDIRS, 10L) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_CONNECTTIMEOUT, kSecondsToConnect) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_TIMEOUT, kSecondsInAll) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_MAXFILESIZE_LARGE, kMaxBodySize) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, &Receive) == CURLE_OK &&
                         curl_easy_setopt(handle, CURLOPT_WRITEDATA, &reception) == CURLE_OK;
    if (!isReady) return false;
    const CURLcode result = curl_easy_perform(handle);
    if (result == CURLE_OK || (result == CURLE_WRITE_ERROR && reception.isCut)) return true;
    body.clear();
    return false;
}

}  // namespace zemsdk_vq_infra::platform
