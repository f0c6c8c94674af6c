// The hypervisor kernel's sys-info nodes and types that the library was built with.
//
// Only the nodes that something reads are described, with their ancestors. All other rows are
// leaves without a value, which no other row leads to.
#pragma once

#include <array>
#include <cstdint>

#include "kso/ksoNode.h"

extern "C" {

// By node id; row 0 is the root.
extern const std::array<KSO_NodeInfo, 2839> ksoNodesLookupTab;
extern const uint32_t ksoMaxNodes;

// By type id.
extern const std::array<KSO_Type, 1646> ksoTypeDefsLookupTab;
extern const uint32_t ksoMaxTypeDefs;
extern const KSO_Field ksoDefinitionsFields[2];
extern const KSO_Field ksoFilterFailureFields[2];
extern const KSO_Field ksoIntOptionFields[1];
extern const KSO_Field ksoVolumeFields[2];

// Node ids, named by the path below the root.
extern const uint16_t KSO_NODE_definitions;
extern const uint16_t KSO_NODE_config;
extern const uint16_t KSO_NODE_config_intOpts;
extern const uint16_t KSO_NODE_iofilters;
extern const uint16_t KSO_NODE_iofilters_statusDisabledEvent;
extern const uint16_t KSO_NODE_modules;
extern const uint16_t KSO_NODE_resourceGroups;
extern const uint16_t KSO_NODE_system;
extern const uint16_t KSO_NODE_system_fsSwitch;
extern const uint16_t KSO_NODE_system_fsSwitch_volumes;
extern const uint16_t KSO_NODE_userworld;
extern const uint16_t KSO_NODE_userworld_cartel;
extern const uint16_t KSO_NODE_world;
extern const uint16_t KSO_NODE_world_name;
}
