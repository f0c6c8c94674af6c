/*
 * Runs one statistics operation at the daemon and hands its result over as a tree of nodes or a
 * list of names. PloxLib_RunStatsOp checks the arguments, exchanges the messages and lets
 * TakeResult move the reply into a holder. The holder doesn't say which of the two it carries, so
 * the caller has to remember the operation: PloxLib_FreeStatsNode belongs to PLOXLIB_STATS_GET and
 * PloxLib_FreeListStatsVec to PLOXLIB_STATS_LIST.
 */
#include "plox/ploxLibStats.h"

#include "base/str.h"
#include "plox/ploxLibLogInt.h"
#include "plox/ploxLibRecordsInt.h"

namespace {

PloxLibErrorEx MakeResult(PloxLibError code, const char* message) {
    PloxLibErrorEx result = {.code = code};
    Str_Snprintf(result.message, sizeof result.message, "%s", message);
    return result;
}

PloxLibErrorEx PloxLibValidateOpArgs(const PloxLibStatsOpArgs* args, PloxLibStatsHolder** holder) {
    if (args == nullptr || holder == nullptr) {
        return MakeResult(PLOXLIB_BAD_PARAM, "Arguments must be valid");
    }
    if (args->op > PLOXLIB_STATS_LAST) {
        return MakeResult(PLOXLIB_BAD_PARAM, "Invalid stats operation");
    }
    // Only reading needs the namespace; for the other operations an entity may come without one.
    if (args->op == PLOXLIB_STATS_GET && args->entity != nullptr &&
        args->namespacePath == nullptr) {
        return MakeResult(PLOXLIB_BAD_PARAM, "Namespace not specified");
    }
    return {};
}

// The transport has seen to it that trees have a bottom.
PloxLibStatsNode* TakeNode(Ploxd__Proto__StatsNode* message) {
    // Node and child pointers share one block: 3 children add three pointers behind the struct.
    // The pairs get a block of their own.
    auto* node = static_cast<PloxLibStatsNode*>(UtilSafeCalloc0(
        1, sizeof(PloxLibStatsNode) + message->n_child_nodes * sizeof(PloxLibStatsNode*)));
    node->name = PloxTake(message->name);
    node->pairCount = static_cast<int32_t>(message->n_node_stats);
    node->childCount = static_cast<int32_t>(message->n_child_nodes);
    node->pairs = static_cast<PloxLibStatsPair*>(
        UtilSafeCalloc0(message->n_node_stats, sizeof(PloxLibStatsPair)));
    for (size_t i = 0; i < message->n_node_stats; i++) {
        node->pairs[i] = {.key = PloxTake(message->node_stats[i]->key),
                          .value = message->node_stats[i]->value};
    }
    for (size_t i = 0; i < message->n_child_nodes; i++) {
        node->children[i] = TakeNode(message->child_nodes[i]);
    }
    return node;
}

// Mirrors TakeNode: the keys and children go before the blocks that point to them. The child
// pointers lie inside the node and need no free of their own.
void FreeNode(PloxLibStatsNode* node) {
    if (node == nullptr) {
        return;
    }
    for (int32_t i = 0; i < node->pairCount; i++) {
        free(node->pairs[i].key);
    }
    for (int32_t i = 0; i < node->childCount; i++) {
        FreeNode(node->children[i]);
    }
    free(node->pairs);
    free(node->name);
    free(node);
}

PloxLibStatsHolder* TakeResult(uint32_t op, Ploxd__Proto__StatsResponse* reply) {
    if (op == PLOXLIB_STATS_GET) {
        // Without statistics there is still a holder, with a NULL node, so it has to be freed all
        // the same.
        return PloxNewRecord(
            PloxLibStatsHolder{.node = reply->stats == nullptr ? nullptr : TakeNode(reply->stats)});
    }
    if (op != PLOXLIB_STATS_LIST) {
        return nullptr;
    }
    auto* list = PloxNewList<PloxLibStatsList>(reply->n_statnode_list);
    for (size_t i = 0; i < reply->n_statnode_list; i++) {
        list->names[i] = PloxTake(reply->statnode_list[i]);
    }
    return PloxNewRecord(PloxLibStatsHolder{.list = list});
}

}  // namespace

PloxLibErrorEx PloxLib_RunStatsOp(const PloxLibStatsOpArgs* args, PloxLibStatsHolder** holder) {
    const PloxLibErrorEx valid = PloxLibValidateOpArgs(args, holder);
    // The validation has to come first, since it accepts a NULL holder as input. A refused call
    // still leaves NULL in a holder that was given.
    if (holder != nullptr) {
        *holder = nullptr;
    }
    if (valid.code != PLOXLIB_SUCCESS) {
        return valid;
    }
    auto request = PloxMessage(ploxd__proto__execute_stats_op_request__init);
    request.op = static_cast<int32_t>(args->op);
    request.namespace_path = PloxText(args->namespacePath);
    request.entity = PloxText(args->entity);
    request.dump_stats_msg = PloxText(args->dumpMessage);
    const PloxExchange answer(request, ploxd__proto__stats_response__init);
    PLOX_LOG_AT(12, "Ploxd RunStatsOp : op=%d ret=%d fault=%p", args->op, answer.error,
                static_cast<void*>(answer.fault.get()));
    PloxLibError error = answer.error;
    // Once there is a reply, the error named inside it decides, not that of the exchange. Neither
    // a reply nor an error makes a bad response.
    if (answer.reply != nullptr) {
        error = PloxLib_IpcStorageFaultToPloxLibError(answer.reply->error_result);
    } else if (error == PLOXLIB_SUCCESS) {
        error = PLOXLIB_BAD_RESPONSE;
    }
    if (error == PLOXLIB_SUCCESS) {
        *holder = TakeResult(args->op, answer.reply.get());
    } else {
        PLOX_WARN("Ploxd RunStatsOp Failed status (%d): %s", error, PloxLib_Err2String(error));
    }
    return MakeResult(error, PloxLib_Err2String(error));
}

void PloxLib_FreeStatsNode(PloxLibStatsHolder* holder) {
    if (holder != nullptr) {
        FreeNode(holder->node);
    }
    free(holder);
}

void PloxLib_FreeListStatsVec(PloxLibStatsHolder* holder) {
    if (holder == nullptr) {
        return;
    }
    // TakeResult fills in the list even if there are no names, so it is read without a check.
    for (int32_t i = 0; i < holder->list->count; i++) {
        free(holder->list->names[i]);
    }
    free(holder->list);
    free(holder);
}
