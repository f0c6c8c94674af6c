// What chain, link and extents hand on of a read or write, beside the vector, which each of them
// cuts to the piece that it serves.
#pragma once

struct DiskChain;
struct DiskCopyContext;
struct DiskLinkCompletionRecord;

// Lives as long as the call that it is handed to: who goes on with a request later keeps a copy.
struct DiskRequest {
    DiskChain* chain;
    DiskLinkCompletionRecord* record;
    DiskCopyContext* copy = nullptr;  // takes the pieces in place of the chain
    bool updateCID = false;           // the first write gives the disk a new content ID
};
