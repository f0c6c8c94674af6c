// Requests to the virtual-volume daemon.
//
// ploxd.proto has the messages, the build makes the types and functions for them. A request is
// filled with pointers to the caller's texts, which the runtime only reads; an answer owns what it
// holds, and whoever takes a text out of it leaves NULL there.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "plox/ploxLibError.h"
#include "plox/ploxd.pb-c.h"

using PloxFault = Ploxd__Proto__StorageFault;
using PloxFaultType = Ploxd__Proto__StorageFault__ErrorType;

extern "C" {

// All messages are decoded and built with it; what it gives is freed with free().
extern ProtobufCAllocator PloxLibIpcAllocator;

// Reads the time-outs from the environment.
void PloxLib_IpcInit(void);

// One exchange. After a success the daemon has refused when there is a fault; else the reply is its
// answer, NULL when that has no content. After a failure both are NULL.
PloxLibError PloxLib_IpcCommunicate(uint32_t function, const ProtobufCMessage* request,
                                    const ProtobufCMessageDescriptor* replyType,
                                    ProtobufCMessage** reply, PloxFault** fault);

ProtobufCMessage* PloxLib_IpcAllocMessage(const ProtobufCMessageDescriptor* type);
char* PloxLib_IpcCopyString(const char* text);
ProtobufCMessage** PloxLib_IpcAllocateRepeated(size_t count);

const char* PloxLib_IpcErrorTypeToString(uint32_t type);
PloxLibError PloxLib_IpcErrorTypeToPloxLibError(uint32_t type);
// Logs the fault, too.
PloxLibError PloxLib_IpcStorageFaultToPloxLibError(const PloxFault* fault);
}

// The same exchange with a request that is packed already.
PloxLibError PloxLibIpcSendPacked(uint32_t function, const std::vector<uint8_t>& payload,
                                  const ProtobufCMessageDescriptor* replyType,
                                  ProtobufCMessage** reply, PloxFault** fault);
std::vector<uint8_t> PloxLibIpcPack(const ProtobufCMessage* message);
// The function that a request is for, by the request's name.
uint32_t PloxLibIpcFunctionOf(const ProtobufCMessage* request);

struct PloxMessageDeleter {
    void operator()(void* message) const {
        protobuf_c_message_free_unpacked(static_cast<ProtobufCMessage*>(message),
                                         &PloxLibIpcAllocator);
    }
};
template <typename Message>
using OwnedPloxMessage = std::unique_ptr<Message, PloxMessageDeleter>;

// An empty message, named by its generated function:
// PloxMessage(ploxd__proto__get_container_request__init).
template <typename Message>
Message PloxMessage(void (*init)(Message*)) {
    Message message;
    init(&message);
    return message;
}

// Texts for a request.
inline char* PloxText(const char* text) {
    return const_cast<char*>(text);
}
inline char** PloxTexts(const char* const* texts) {
    return const_cast<char**>(texts);
}
// Takes a text out of an answer.
inline char* PloxTake(char*& text) {
    return std::exchange(text, nullptr);
}

// A request and what came of it.
template <typename Reply>
class PloxExchange {
public:
    template <typename Request>
    PloxExchange(const Request& request, void (*initReply)(Reply*)) {
        ProtobufCMessage* answer;
        PloxFault* refusal;
        error = PloxLib_IpcCommunicate(PloxLibIpcFunctionOf(&request.base), &request.base,
                                       PloxMessage(initReply).base.descriptor, &answer, &refusal);
        reply.reset(reinterpret_cast<Reply*>(answer));
        fault.reset(refusal);
        if (fault != nullptr) {
            error = PloxLib_IpcStorageFaultToPloxLibError(fault.get());
        }
    }

    PloxLibError error;                 // of the transport, or what the fault stands for
    OwnedPloxMessage<Reply> reply;      // may be NULL also without an error
    OwnedPloxMessage<PloxFault> fault;  // may stand for no error at all
};
