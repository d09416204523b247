#include "zemfilesdk/platform/http.h"

#include <algorithm>
#include <cstdint>
#include <cwchar>
#include <memory>

#include "zemfilesdk/platform/deadline_p.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

#include <winhttp.h>

namespace zemsdk_vq_infra::platform {

namespace {

constexpr int kMillisecondsToConnect = 10'000;
constexpr int kMillisecondsInAll = 60'000;
constexpr uint64_t kMaxBodySize = 64 * 1024 * 1024;
constexpr size_t kMaxUnannouncedSize = 1'048'576;
constexpr DWORD kBlockSize = 64 * 1024;

struct HttpCloser {
    void operator()(HINTERNET handle) const { WinHttpCloseHandle(handle); }
};
using HttpHandle = std::unique_ptr<void, HttpCloser>;

/// A request that WinHTTP executes in the background. Only such a request can be abandoned when the time is
/// up.
class Request {
public:
    struct Closer {
        void operator()(Request* request) const { request->Close(); }
    };
    using Pointer = std::unique_ptr<Request, Closer>;

    /// Returns null on failure.
    static Pointer Create(HINTERNET connection, const std::wstring& path, DWORD flags)
    {
        constexpr DWORD kEvents = WINHTTP_CALLBACK_FLAG_ALL_COMPLETIONS | WINHTTP_CALLBACK_FLAG_HANDLES;
        HttpHandle handle(WinHttpOpenRequest(connection, L"GET", path.c_str(), nullptr, WINHTTP_NO_REFERER,
                                             WINHTTP_DEFAULT_ACCEPT_TYPES, flags));
        if (handle == nullptr) return nullptr;
        std::unique_ptr<Request> request(new Request);
        Request* context = request.get();
        if (!WinHttpSetOption(handle.get(), WINHTTP_OPTION_CONTEXT_VALUE, &context, sizeof context) ||
            WinHttpSetStatusCallback(handle.get(), Report, kEvents, 0) == WINHTTP_INVALID_STATUS_CALLBACK) {
            return nullptr;
        }
        request->mHandle = handle.release();
        return Pointer(request.release());
    }

    /// Sends the request and receives the headers of the response.
    bool Run()
    {
        // Work like libcurl without options: send neither cookies nor the user's credentials, and follow all
        // redirects to HTTP and HTTPS.
        DWORD disabled = WINHTTP_DISABLE_COOKIES | WINHTTP_DISABLE_AUTHENTICATION;
        DWORD redirects = WINHTTP_OPTION_REDIRECT_POLICY_ALWAYS;
        return WinHttpSetOption(mHandle, WINHTTP_OPTION_DISABLE_FEATURE, &disabled, sizeof disabled) &&
               WinHttpSetOption(mHandle, WINHTTP_OPTION_REDIRECT_POLICY, &redirects, sizeof redirects) &&
               Finish(WinHttpSendRequest(mHandle, WINHTTP_NO_ADDITIONAL_HEADERS, 0, WINHTTP_NO_REQUEST_DATA,
                                         0, 0, reinterpret_cast<DWORD_PTR>(this))) &&
               Finish(WinHttpReceiveResponse(mHandle, nullptr));
    }

    /// Returns the size that the server has announced, or 0 if it hasn't.
    uint64_t GetAnnouncedSize() const
    {
        wchar_t text[32] = {};
        DWORD size = sizeof text - sizeof *text;
        const bool isKnown =
            WinHttpQueryHeaders(mHandle, WINHTTP_QUERY_CONTENT_LENGTH, WINHTTP_HEADER_NAME_BY_INDEX, text,
                                &size, WINHTTP_NO_HEADER_INDEX);
        return isKnown ? std::wcstoull(text, nullptr, 10) : 0;
    }

    /// Appends the next part of the body to `body`. Sets `isLast` if there are no more parts.
    bool Read(std::string& body, bool& isLast)
    {
        // Read only the bytes that have arrived. Otherwise `WinHttpReadData` could wait for a full buffer.
        if (!Finish(WinHttpQueryDataAvailable(mHandle, nullptr))) return false;
        isLast = mCount == 0;
        if (isLast) return true;
        if (!Finish(WinHttpReadData(mHandle, mBlock, std::min(mCount, kBlockSize), nullptr))) return false;
        body.append(mBlock, mCount);
        return true;
    }

private:
    Request() = default;

    /// Ends the request. WinHTTP can use the members until it reports that the handle is closed, which can
    /// take a while. `Report` then deletes this object.
    void Close() { WinHttpCloseHandle(mHandle); }

    /// WinHTTP calls this function in its own threads.
    static void CALLBACK Report(HINTERNET, DWORD_PTR context, DWORD status, void* data, DWORD size)
    {
        auto& request = *reinterpret_cast<Request*>(context);
        switch (status) {
            case WINHTTP_CALLBACK_STATUS_HANDLE_CLOSING:
                delete &request;
                return;
            case WINHTTP_CALLBACK_STATUS_DATA_AVAILABLE:
                request.mCount = *static_cast<const DWORD*>(data);
                break;
            case WINHTTP_CALLBACK_STATUS_READ_COMPLETE:
                request.mCount = size;
                break;
            case WINHTTP_CALLBACK_STATUS_REQUEST_ERROR:
                request.mHasFailed = true;
                break;
            case WINHTTP_CALLBACK_STATUS_SENDREQUEST_COMPLETE:
            case WINHTTP_CALLBACK_STATUS_HEADERS_AVAILABLE:
                break;
            default:
                return;
        }
        SetEvent(request.mDone.Get());
    }

    /// Waits until a step of the request is done. `hasStarted` is the result of the function that starts this
    /// step. Returns false if the step fails, or if the time is up.
    bool Finish(BOOL hasStarted)
    {
        return hasStarted &&
               WaitForSingleObject(mDone.Get(), static_cast<DWORD>(mDeadline.GetRest())) == WAIT_OBJECT_0 &&
               !mHasFailed;
    }

    const Deadline mDeadline{kMillisecondsInAll};
    const Handle mDone{CreateEventW(nullptr, FALSE, FALSE, nullptr)};
    bool mHasFailed = false;
    DWORD mCount = 0;
    char mBlock[kBlockSize];
    HINTERNET mHandle = nullptr;
};

bool Download(const std::string& url, const std::string& agent, std::string& body)
{
    // The part after `#` isn't sent to servers.
    const std::wstring address = ToWide(url.substr(0, url.find('#')));
    URL_COMPONENTS parts{};
    parts.dwStructSize = sizeof parts;
    // With this length, `WinHttpCrackUrl` sets a pointer into `address`.
    constexpr auto kFindPart = static_cast<DWORD>(-1);
    parts.dwSchemeLength = parts.dwHostNameLength = kFindPart;
    parts.dwUrlPathLength = parts.dwExtraInfoLength = kFindPart;
    if (!WinHttpCrackUrl(address.c_str(), 0, 0, &parts)) return false;
    const std::wstring host(parts.lpszHostName, parts.dwHostNameLength);
    std::wstring path(parts.lpszUrlPath, parts.dwUrlPathLength);
    if (path.empty()) path = L"/";
    path.append(parts.lpszExtraInfo, parts.dwExtraInfoLength);

    const HttpHandle session(WinHttpOpen(ToWide(agent).c_str(), WINHTTP_ACCESS_TYPE_AUTOMATIC_PROXY,
                                         WINHTTP_NO_PROXY_NAME, WINHTTP_NO_PROXY_BYPASS, WINHTTP_FLAG_ASYNC));
    if (session == nullptr ||
        !WinHttpSetTimeouts(session.get(), kMillisecondsToConnect, kMillisecondsToConnect, kMillisecondsInAll,
                            kMillisecondsInAll)) {
        return false;
    }
    const HttpHandle connection(WinHttpConnect(session.get(), host.c_str(), parts.nPort, 0));
    if (connection == nullptr) return false;
    const DWORD flags = parts.nScheme == INTERNET_SCHEME_HTTPS ? WINHTTP_FLAG_SECURE : 0;
    const Request::Pointer request = Request::Create(connection.get(), path, flags);
    if (request == nullptr || !request->Run()) return false;

    const uint64_t announced = request->GetAnnouncedSize();
    if (announced > kMaxBodySize) return false;
    for (bool isLast = false; !isLast;) {
        if (!request->Read(body, isLast)) return false;
        if (announced == 0 && body.size() >= kMaxUnannouncedSize) {
            body.resize(kMaxUnannouncedSize);
            return true;
        }
    }
    return announced == 0 || body.size() == announced;
}

}  // namespace

bool HttpGet(const std::string& url, const std::string& agent, std::string& body)
{
    body.clear();
    if (Download(url, agent, body)) return true;
    body.clear();
    return false;
}

}  // namespace zemsdk_vq_infra::platform
