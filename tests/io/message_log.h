#pragma once

#include <string>
#include <vector>

#include "zemfilesdk/io/log_msg.h"
#include "zemfilesdk/io/message_emitter.h"

/// Stores each log message as a line, such as "WARNING: wood.tif is missing".
class MessageLog : public zemsdk_vq_infra::KZemMessageListener {
public:
    using Lines = std::vector<std::string>;

    void ReceiveLogMessage(zemsdk_vq_infra::KZemMessage* message) override
    {
        const auto& logMessage = dynamic_cast<zemsdk_vq_infra::KZemLogMsg&>(*message);
        char text[256];
        logMessage.Format(text, sizeof text);
        mLines.push_back(std::string(logMessage.GetMessagePrefix()) + ": " + text);
    }

    /// Returns the lines that were stored since the last call.
    Lines Take() { return std::move(mLines); }

private:
    Lines mLines;
};
