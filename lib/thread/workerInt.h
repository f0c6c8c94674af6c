// The record of an item of the worker pool.
#pragma once

#include "thread/worker.h"

struct WorkerItem {
    WorkerItem* next;  // in its list
    WorkerItem* previous;
    WorkerFn done;
    void* doneData;
    WorkerGroup* group;
    uint64_t itemClass;
    uint64_t number;  // in the order in which they came
    bool isPooled;    // else it lies in a record of whoever queued it
    char opId[129];
    WorkerFn work;
    void* workData;
};

// For work that is done already: queues its done function alone, which may free the item.
void WorkerQueueDone(WorkerItem* item, WorkerGroup* group, uint64_t itemClass, WorkerFn done,
                     void* doneData);
