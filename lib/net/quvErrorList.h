// Every automation error in the order of its table: name, code and text.
//
// Two codes stand for two errors each, of which the first is the one that is found. Expanded by
// quvError.h for the constants and by quvError.cpp for the texts.
#pragma once

// clang-format off
#define QUV_ERROR_LIST(row) \
    row(QUV_OK, 0, "The operation was successful") \
    row(QUV_E_OUT_OF_MEMORY, 2, "Memory allocation failed. Out of memory.") \
    row(QUV_E_INVALID_ARG, 3, "One of the parameters was invalid") \
    row(QUV_E_VMSTORE, 16, \
        "The system returned an error. Communication with the virtual machine might have been " \
        "interrupted.") \
    row(QUV_E_RPC_ERROR, 17, "A remote procedure call failed") \
    row(QUV_E_FILE_NOT_FOUND, 4, "A file was not found") \
    row(QUV_E_OBJECT_IS_BUSY, 5, \
        "This function cannot be performed because the handle is executing another function") \
    row(QUV_E_NOT_SUPPORTED, 6, "The operation is not supported") \
    row(QUV_E_FILE_ERROR, 7, "A file access error occurred on the host or guest operating system") \
    row(QUV_E_DISK_FULL, 8, \
        "An error occurred while writing a file; the disk is full. Data has not been saved. " \
        "Free some disk space and try again") \
    row(QUV_E_INCORRECT_FILE_TYPE, 9, "The file is of the wrong type for this operation") \
    row(QUV_E_CANCELLED, 10, "The operation was canceled") \
    row(QUV_E_FILE_READ_ONLY, 11, "The file is write-protected") \
    row(QUV_E_FILE_ALREADY_EXISTS, 12, "The file already exists") \
    row(QUV_E_FILE_ACCESS_ERROR, 13, "You do not have access rights to this file") \
    row(QUV_E_REQUIRES_LARGE_FILES, 14, "The file system does not support files of this size") \
    row(QUV_E_FILE_ALREADY_LOCKED, 15, "The file is already in use") \
    row(QUV_E_NOT_SUPPORTED_ON_REMOTE_OBJECT, 20, \
        "The operation is not supported on a remote object") \
    row(QUV_E_FILE_TOO_BIG, 21, "The file is too large for the file system") \
    row(QUV_E_FILE_NAME_INVALID, 22, "The file name is not valid") \
    row(QUV_E_ALREADY_EXISTS, 23, "The object already exists") \
    row(QUV_E_DUPLICATE_NAME, 41, "The name is already in use") \
    row(QUV_E_ARGUMENT_TOO_BIG, 44, "One of the parameters was too large") \
    row(QUV_E_BUFFER_TOOSMALL, 24, "The buffer is too small") \
    row(QUV_E_OBJECT_NOT_FOUND, 25, "The request refers to an object that does not exist") \
    row(QUV_E_HOST_NOT_CONNECTED, 26, "The host is not connected") \
    row(QUV_E_HOST_SERVER_NOT_AVAILABLE, 14015, "The server is not available") \
    row(QUV_E_VM_HOST_DISCONNECTED, 34, "The host of the virtual machine is disconnected") \
    row(QUV_E_VMSTORE_NOT_MOUNTED, 25, "The virtual machine is not mounted in the state database") \
    row(QUV_E_INVALID_UTF8_STRING, 27, "The string is not valid UTF-8") \
    row(QUV_E_OPERATION_ALREADY_IN_PROGRESS, 31, "The operation is already in progress") \
    row(QUV_E_CANNOT_WAIT_IN_CALLBACK, 28, "A callback cannot wait for another operation") \
    row(QUV_E_UNFINISHED_JOB, 29, "The operation has not finished yet") \
    row(QUV_E_NEED_KEY, 30, "A decryption key is required to perform the operation") \
    row(QUV_E_AUTHENTICATION_FAIL, 35, "The authentication failed") \
    row(QUV_E_HOST_CONNECTION_LOST, 36, "The connection to the host was lost") \
    row(QUV_E_DATACENTER_MISMATCH, 37, "The objects belong to different datacenters") \
    row(QUV_E_INVALID_DATASTORE_PATH, 38, "The datastore path is not valid") \
    row(QUV_E_INVALID_STATE, 39, "The operation is not possible in the current state") \
    row(QUV_E_NETWORK_FILE_COPY_FAILED, 40, "Copying a file over the network failed") \
    row(QUV_E_INVALID_DATACENTER, 42, "The datacenter is not valid") \
    row(QUV_E_INVALID_DATASTORE, 43, "The datastore is not valid") \
    row(QUV_E_INVALID_HANDLE, 1000, "The handle is not valid") \
    row(QUV_E_NOT_SUPPORTED_ON_HANDLE_TYPE, 1001, \
        "The operation is not supported on this type of handle") \
    row(QUV_E_TOO_MANY_HANDLES, 1002, "Too many handles are open") \
    row(QUV_E_NOT_FOUND, 2000, "The requested item was not found") \
    row(QUV_E_TYPE_MISMATCH, 2001, "The value has a different type than requested") \
    row(QUV_E_INVALID_XML, 2002, "The XML text is not valid") \
    row(QUV_E_TIMEOUT_WAITING_FOR_TOOLS, 3000, \
        "The tools in the guest operating system did not start in time") \
    row(QUV_E_UNRECOGNIZED_COMMAND, 3001, "The command is not recognized") \
    row(QUV_E_OP_NOT_SUPPORTED_ON_GUEST, 3003, \
        "The operation is not supported on this guest operating system") \
    row(QUV_E_PROGRAM_NOT_STARTED, 3004, \
        "The program could not be started in the guest operating system") \
    row(QUV_E_CANNOT_START_READ_ONLY_VM, 3005, "A read-only virtual machine cannot be powered on") \
    row(QUV_E_VM_NOT_RUNNING, 3006, "The virtual machine needs to be powered on") \
    row(QUV_E_VM_IS_RUNNING, 3007, "The virtual machine needs to be powered off") \
    row(QUV_E_CANNOT_CONNECT_TO_VM, 3008, "Cannot connect to the virtual machine") \
    row(QUV_E_POWEROP_SCRIPTS_NOT_AVAILABLE, 3009, \
        "The power scripts of the guest operating system are not available") \
    row(QUV_E_NO_GUEST_OS_INSTALLED, 3010, \
        "There is no operating system installed in the virtual machine") \
    row(QUV_E_VM_INSUFFICIENT_HOST_MEMORY, 3011, \
        "Not enough physical memory is available to power on this virtual machine") \
    row(QUV_E_SUSPEND_ERROR, 3012, "The virtual machine could not be suspended") \
    row(QUV_E_VM_NOT_ENOUGH_CPUS, 3013, \
        "This virtual machine is configured to run with 2 CPUs, but the host has only 1 CPU." \
        "                                                     " \
        "The virtual machine cannot be powered on.") \
    row(QUV_E_GUEST_USER_PERMISSIONS, 3015, \
        "Authentication failure or insufficient permissions in guest operating system") \
    row(QUV_E_HOST_USER_PERMISSIONS, 3014, \
        "Insufficient permissions in the host operating system") \
    row(QUV_E_TOOLS_NOT_RUNNING, 3016, "The tools are not running in the guest operating system") \
    row(QUV_E_GUEST_OPERATIONS_PROHIBITED, 3017, \
        "Operations in the guest are not allowed on this virtual machine") \
    row(QUV_E_ANON_GUEST_OPERATIONS_PROHIBITED, 3018, \
        "Anonymous operations in the guest are not allowed on this virtual machine") \
    row(QUV_E_ROOT_GUEST_OPERATIONS_PROHIBITED, 3019, \
        "Operations in the guest as its administrator are not allowed on this virtual machine") \
    row(QUV_E_MISSING_ANON_GUEST_ACCOUNT, 3023, \
        "The virtual machine has no account for anonymous operations in the guest") \
    row(QUV_E_CANNOT_AUTHENTICATE_WITH_GUEST, 3024, \
        "The guest operating system cannot authenticate users") \
    row(QUV_E_UNRECOGNIZED_COMMAND_IN_GUEST, 3025, \
        "The tools in the guest operating system do not recognize the command") \
    row(QUV_E_CONSOLE_GUEST_OPERATIONS_PROHIBITED, 3026, \
        "Operations in the guest as its console user are not allowed on this virtual machine") \
    row(QUV_E_MUST_BE_CONSOLE_USER, 3027, \
        "Only the console user of the guest operating system can run this command") \
    row(QUV_E_PYX_MSG_DIALOG_AND_NO_UI, 3028, \
        "The virtual machine waits for an answer, but there is no user interface to ask for " \
        "it") \
    row(QUV_E_OPERATION_NOT_ALLOWED_FOR_LOGIN_TYPE, 3031, \
        "The operation is not allowed for this type of login") \
    row(QUV_E_LOGIN_TYPE_NOT_SUPPORTED, 3032, "The type of login is not supported") \
    row(QUV_E_EMPTY_PASSWORD_NOT_ALLOWED_IN_GUEST, 3033, \
        "The guest operating system does not allow an empty password") \
    row(QUV_E_INTERACTIVE_SESSION_NOT_PRESENT, 3034, \
        "Nobody is logged on interactively in the guest operating system") \
    row(QUV_E_INTERACTIVE_SESSION_USER_MISMATCH, 3035, \
        "Another user is logged on interactively in the guest operating system") \
    row(QUV_E_OP_NOT_SUPPORTED_ON_NON_ZANDOR_VM, 3038, \
        "The operation is not supported on this type of virtual machine") \
    row(QUV_E_SUSPEND_DISABLED, 3040, "Suspending is disabled for this virtual machine") \
    row(QUV_E_CANNOT_POWER_ON_VM, 3041, "The virtual machine could not start") \
    row(QUV_E_VM_EXCEEDS_HOST_RESOURCE_LIMIT, 3042, \
        "The virtual machine exceeds the host's resource limits") \
    row(QUV_E_NO_DISPLAY_SERVER, 3043, "The guest operating system has no display server") \
    row(QUV_E_TOO_MANY_LOGONS, 3046, "Too many users are logged on in the guest operating system") \
    row(QUV_E_INVALID_AUTHENTICATION_SESSION, 3047, "The authentication session is not valid") \
    row(QUV_E_OMBRIX_OP_NOT_SUPPORTED_ON_GUEST, 3048, \
        "The guest operating system does not support this operation of the host") \
    row(QUV_E_TOOLS_TOO_OLD_FOR_OPERATION, 3049, \
        "The tools in the guest operating system are too old for this operation") \
    row(QUV_E_INVALID_LOGIN_CREDENTIALS, 3050, "The user name or password is incorrect") \
    row(QUV_E_GUEST_AUTHTYPE_DISABLED, 3051, \
        "The type of authentication is disabled in the guest operating system") \
    row(QUV_E_VM_NOT_FOUND, 4000, "The virtual machine was not found") \
    row(QUV_E_NOT_SUPPORTED_FOR_VM_VERSION, 4001, \
        "The operation is not supported for this version of virtual machine") \
    row(QUV_E_CANNOT_READ_VM_CONFIG, 4002, "Cannot read the virtual machine configuration file") \
    row(QUV_E_TEMPLATE_VM, 4003, "Cannot perform this operation on a template virtual machine") \
    row(QUV_E_VM_ALREADY_LOADED, 4004, "The virtual machine is already loaded") \
    row(QUV_E_VM_ALREADY_UP_TO_DATE, 4006, "The virtual machine is already up to date") \
    row(QUV_E_CANNOT_MOUNT_VM_IN_VMSTORE, 4007, \
        "The virtual machine cannot be mounted in the state database") \
    row(QUV_E_INVALID_SECONDARY_UUID, 4008, \
        "The identifier of the secondary virtual machine is not valid") \
    row(QUV_E_NO_SUCH_SECONDARY, 4009, "The secondary virtual machine does not exist") \
    row(QUV_E_SECONDARY_EXISTS, 4010, "The secondary virtual machine already exists") \
    row(QUV_E_VM_UNSUPPORTED_GUEST, 4011, \
        "The guest operating system of the virtual machine is not supported") \
    row(QUV_E_VM_CONFIG_ERROR, 4012, \
        "There is an error in the configuration of the virtual machine") \
    row(QUV_E_VM_IS_IN_VMTEAM, 5000, "The virtual machine belongs to a team") \
    row(QUV_E_VM_IS_NOT_IN_VMTEAM, 5001, "The virtual machine does not belong to a team") \
    row(QUV_E_VMTEAM_IS_RUNNING, 5002, "The team needs to be powered off") \
    row(QUV_E_VMTEAM_IS_NOT_RUNNING, 5007, "The team needs to be powered on") \
    row(QUV_E_DIFFERENT_VM, 5003, "The request refers to a different virtual machine") \
    row(QUV_E_REMOVE_NETWORK_IN_USE, 5004, "A network in use cannot be removed") \
    row(QUV_E_VMTEAM_IS_IN_POWER_OP, 5005, "A power operation of the team is in progress") \
    row(QUV_E_TOO_MANY_VMS, 5006, \
        "Unable to power on all virtual machines in the team. Ensure that the physical and " \
        "software resources on this machine can support this many powered on virtual " \
        "machines") \
    row(QUV_E_WRAPPER_DESKTOP_NOT_INSTALLED, 22001, "The desktop product is not installed") \
    row(QUV_E_WRAPPER_VERSION_NOT_FOUND, 22002, \
        "No matching version of the automation library was found") \
    row(QUV_E_WRAPPER_SERVICEPROVIDER_NOT_FOUND, 22003, "The service provider was not found") \
    row(QUV_E_WRAPPER_RUNNER_NOT_INSTALLED, 22004, \
        "The program that runs virtual machines is not installed") \
    row(QUV_E_WRAPPER_RUNTIME_NOT_INSTALLED, 22005, "The automation runtime is not installed") \
    row(QUV_E_WRAPPER_MULTIPLE_SERVICEPROVIDERS, 22006, \
        "More than one service provider matches the request") \
    row(QUV_E_UNRECOGNIZED_PROPERTY, 6000, "The property is not recognized") \
    row(QUV_E_INVALID_PROPERTY_VALUE, 6001, "The value of the property is not valid") \
    row(QUV_E_READ_ONLY_PROPERTY, 6002, "The property cannot be changed") \
    row(QUV_E_MISSING_REQUIRED_PROPERTY, 6003, "A required property is missing") \
    row(QUV_E_INVALID_SERIALIZED_DATA, 6004, "The serialized data is not valid") \
    row(QUV_E_PROPERTY_TYPE_MISMATCH, 6005, "The property is of a different type") \
    row(QUV_E_WORKING_COPY_EXISTS, 7003, "A working copy of the virtual machine already exists") \
    row(QUV_E_BAD_VM_INDEX, 8000, "There is no virtual machine with this index") \
    row(QUV_E_UNSUPPORTED_FILE_SYSTEM, 9000, "The file system is not supported") \
    row(QUV_E_INVALID_MESSAGE_HEADER, 10000, "The header of the message is not valid") \
    row(QUV_E_INVALID_MESSAGE_BODY, 10001, "The body of the message is not valid") \
    row(QUV_E_NOTHING_TO_REPAIR, 11000, "There is nothing to repair") \
    row(QUV_E_NEED_DIFFERENT_REPAIR, 11001, "The object needs a different repair") \
    row(QUV_E_SNAPSHOT_INVAL, 13000, "A snapshot-related error has occurred") \
    row(QUV_E_SNAPSHOT_DUMPER, 13001, "Unable to open the snapshot file") \
    row(QUV_E_SNAPSHOT_DISKLIB, 13002, "Disk error") \
    row(QUV_E_SNAPSHOT_NOTFOUND, 13003, "The snapshot does not exist") \
    row(QUV_E_SNAPSHOT_EXISTS, 13004, "The snapshot already exists") \
    row(QUV_E_SNAPSHOT_VERSION, 13005, "Snapshots are not allowed on this virtual machine") \
    row(QUV_E_SNAPSHOT_NOPERM, 13006, "Insufficient permissions") \
    row(QUV_E_SNAPSHOT_CONFIG, 13007, "There is an error in the configuration file") \
    row(QUV_E_SNAPSHOT_NOCHANGE, 13008, \
        "The state of the virtual machine has not changed since the last snapshot operation") \
    row(QUV_E_SNAPSHOT_CHECKPOINT, 13009, "Unable to save the snapshot file") \
    row(QUV_E_SNAPSHOT_LOCKED, 13010, "A snapshot operation is already in progress") \
    row(QUV_E_SNAPSHOT_INCONSISTENT, 13011, "The snapshot files are in an inconsistent state") \
    row(QUV_E_SNAPSHOT_NAMETOOLONG, 13012, "The filename is too long") \
    row(QUV_E_SNAPSHOT_QUVFILE, 13013, "Cannot snapshot all metadata files") \
    row(QUV_E_SNAPSHOT_DISKLOCKED, 13014, "One or more of the disks are busy") \
    row(QUV_E_SNAPSHOT_DUPLICATEDDISK, 13015, "The virtual disk is used multiple times") \
    row(QUV_E_SNAPSHOT_INDEPENDENTDISK, 13016, "The virtual disk is independent of snapshots") \
    row(QUV_E_SNAPSHOT_NONUNIQUE_NAME, 13017, "More than one snapshot has this name") \
    row(QUV_E_SNAPSHOT_MEMORY_ON_INDEPENDENT_DISK, 13018, \
        "Failed to take a memory snapshot because the virtual machine is configured with " \
        "independent disks") \
    row(QUV_E_SNAPSHOT_MAXSNAPSHOTS, 13019, "Exceeded the maximum number of permitted snapshots") \
    row(QUV_E_SNAPSHOT_MIN_FREE_SPACE, 13020, \
        "Available free space is less than the configured minimum free space") \
    row(QUV_E_SNAPSHOT_HIERARCHY_TOODEEP, 13021, "Snapshot hierarchy is too deep") \
    row(QUV_E_SNAPSHOT_QUIESCING_ERROR, 13023, "Failed to quiesce the virtual machine.") \
    row(QUV_E_SNAPSHOT_NOT_REVERTABLE, 13024, \
        "The virtual machine cannot go back to this snapshot") \
    row(QUV_E_SNAPSHOT_QUIESCING_UNAVAILABLE, 13025, \
        "Quiesced snapshots are not supported by the virtual machine.") \
    row(QUV_E_CANNOT_CONNECT_TO_HOST, 18000, "Cannot connect to the host") \
    row(QUV_E_NOT_FOR_REMOTE_HOST, 18001, "The operation is not supported on a remote host") \
    row(QUV_E_INVALID_HOSTNAME_SPECIFICATION, 18002, "The host name is not valid") \
    row(QUV_E_CRYPTO_UNKNOWN_ALGORITHM, 17000, "Security library error") \
    row(QUV_E_CRYPTO_BAD_BUFFER_SIZE, 17001, "Security library error") \
    row(QUV_E_CRYPTO_INVALID_OPERATION, 17002, "Security library error") \
    row(QUV_E_CRYPTO_RANDOM_DEVICE, 17003, "Security library error") \
    row(QUV_E_CRYPTO_NEED_PASSWORD, 17004, "A password is required for this operation") \
    row(QUV_E_CRYPTO_BAD_PASSWORD, 17005, "Incorrect password") \
    row(QUV_E_CRYPTO_NOT_IN_DICTIONARY, 17006, "Security library error") \
    row(QUV_E_CRYPTO_NO_CRYPTO, 17007, "Security library error") \
    row(QUV_E_CRYPTO_ERROR, 17008, "Security library error") \
    row(QUV_E_CRYPTO_BAD_FORMAT, 17009, "Security library error") \
    row(QUV_E_CRYPTO_LOCKED, 17010, "Security library error") \
    row(QUV_E_CRYPTO_EMPTY, 17011, "Security library error") \
    row(QUV_E_CRYPTO_KEYSAFE_LOCATOR, 17012, "Security library error") \
    row(QUV_E_SCREEN_CAPTURE_ERROR, 19000, "The screen could not be captured") \
    row(QUV_E_SCREEN_CAPTURE_COMPRESSION_FAIL, 19002, \
        "The captured screen could not be compressed") \
    row(QUV_E_SCREEN_CAPTURE_LARGE_DATA, 19003, "The captured screen is too large") \
    row(QUV_E_SCREEN_CAPTURE_BAD_FORMAT, 19001, \
        "The format requested for the captured screen is not supported") \
    row(QUV_E_DISK_INVAL, 16000, "One of the parameters supplied is invalid") \
    row(QUV_E_DISK_NOINIT, 16001, "The disk library has not been initialized") \
    row(QUV_E_DISK_NOIO, 16002, \
        "The called function requires the virtual disk to be opened for I/O") \
    row(QUV_E_DISK_PARTIALCHAIN, 16003, \
        "The called function cannot be performed on partial chains. Open the parent virtual " \
        "disk") \
    row(QUV_E_DISK_NEEDSREPAIR, 16006, "The specified virtual disk needs repair") \
    row(QUV_E_DISK_OUTOFRANGE, 16007, \
        "You have requested access to an area of the virtual disk that is out of bounds") \
    row(QUV_E_DISK_CID_MISMATCH, 16008, \
        "The parent virtual disk has been modified since the child was created. Parent " \
        "virtual disk's content ID does not match with the parent content ID in the child") \
    row(QUV_E_DISK_CANTSHRINK, 16009, \
        "The specified virtual disk cannot be shrunk because it is not the parent disk") \
    row(QUV_E_DISK_PARTMISMATCH, 16010, \
        "The partition table on the physical disk has changed since the disk was created. " \
        "Remove the physical disk from the virtual machine, then add it again") \
    row(QUV_E_DISK_UNSUPPORTEDDISKVERSION, 16011, \
        "The version of the virtual disk is newer than the version supported by this program") \
    row(QUV_E_DISK_OPENPARENT, 16012, "The parent of this virtual disk could not be opened") \
    row(QUV_E_DISK_NOTSUPPORTED, 16013, "The specified feature is not supported by this version") \
    row(QUV_E_DISK_NEEDKEY, 16014, "One or more required keys were not provided") \
    row(QUV_E_DISK_NOKEYOVERRIDE, 16015, \
        "Will not create an unencrypted child of an encrypted disk without explicit request") \
    row(QUV_E_DISK_NOTENCRYPTED, 16016, "Not an encrypted disk") \
    row(QUV_E_DISK_NOKEY, 16017, "No keys were supplied for encrypting the disk") \
    row(QUV_E_DISK_INVALIDPARTITIONTABLE, 16018, "The partition table is invalid") \
    row(QUV_E_DISK_NOTNORMAL, 16019, \
        "Only sparse extents with embedded descriptors can be encrypted") \
    row(QUV_E_DISK_NOTENCDESC, 16020, "Not an encrypted descriptor file") \
    row(QUV_E_DISK_NEEDGARN, 16022, "The file system is not GARN") \
    row(QUV_E_DISK_RAWTOOBIG, 16024, "The physical disk is too big") \
    row(QUV_E_DISK_TOOMANYOPENFILES, 16027, "The host's limit for open files has been exceeded") \
    row(QUV_E_DISK_TOOMANYREDO, 16028, "Too many levels of redo logs") \
    row(QUV_E_DISK_RAWTOOSMALL, 16029, "The physical disk is too small") \
    row(QUV_E_DISK_INVALIDCHAIN, 16030, \
        "Invalid disk chain: cannot mix hosted and managed style disks in the same chain") \
    row(QUV_E_DISK_INVALIDDISK, 16063, "The specified file is not a virtual disk") \
    row(QUV_E_DISK_KEY_NOTFOUND, 16052, "The key was not found in the disk database") \
    row(QUV_E_DISK_SUBSYSTEM_INIT_FAIL, 16053, \
        "A part of the disk library could not be initialized") \
    row(QUV_E_DISK_INVALID_CONNECTION, 16054, "The connection to the disk is not valid") \
    row(QUV_E_DISK_ENCODING, 16061, "Disk encoding error") \
    row(QUV_E_DISK_CANTREPAIR, 16062, "The virtual disk cannot be repaired") \
    row(QUV_E_DISK_NODEVICE, 16065, "The device does not exist") \
    row(QUV_E_DISK_UNSUPPORTEDDEVICE, 16066, \
        "The operation is not supported on this type of device") \
    row(QUV_E_DISK_THIN_NOT_SUPPORTED, 16070, "Thin virtual disks are not supported") \
    row(QUV_E_DISK_ZEROEDTHICK_NOT_SUPPORTED, 16071, \
        "Virtual disks that are zeroed on first use are not supported") \
    row(QUV_E_DISK_CAPACITY_MISMATCH, 16067, \
        "The parent virtual disk's capacity is not the same as child's capacity") \
    row(QUV_E_DISK_PARENT_NOTALLOWED, 16068, "Disk type cannot be allowed as parent") \
    row(QUV_E_DISK_ATTACH_ROOTLINK, 16069, "Both parent and child virtual disks are root links") \
    row(QUV_E_HOST_DISK_INVALID_VALUE, 14003, \
        "The specified device is not a valid physical disk device") \
    row(QUV_E_HOST_DISK_SECTORSIZE, 14004, "The disk sector size check failed") \
    row(QUV_E_HOST_FILE_ERROR_EOF, 14005, "Read beyond the end of file") \
    row(QUV_E_HOST_NETBLKDEV_HANDSHAKE, 14006, "Error in protocol") \
    row(QUV_E_HOST_SOCKET_CREATION_ERROR, 14007, "Unable to create a socket") \
    row(QUV_E_HOST_SERVER_NOT_FOUND, 14008, "The specified server could not be contacted") \
    row(QUV_E_HOST_NETWORK_CONN_REFUSED, 14009, "The server refused connection") \
    row(QUV_E_HOST_TCP_SOCKET_ERROR, 14010, "There was an error in communication") \
    row(QUV_E_HOST_TCP_CONN_LOST, 14011, "The connection was lost") \
    row(QUV_E_HOST_NBD_HASHFILE_VOLUME, 14012, "NBD_ERR_HASHFILE_VOLUME") \
    row(QUV_E_HOST_NBD_HASHFILE_INIT, 14013, "NBD_ERR_HASHFILE_INIT") \
    row(QUV_E_HOST_SERVER_SHUTDOWN, 14014, "The server shutdown") \
    row(QUV_E_GUEST_VOLUMES_NOT_FROZEN, 20000, \
        "The volumes of the guest operating system are not frozen") \
    row(QUV_E_NOT_A_FILE, 20001, "The object is not a file") \
    row(QUV_E_NOT_A_DIRECTORY, 20002, "The object is not a directory") \
    row(QUV_E_NO_SUCH_PROCESS, 20003, "No such process") \
    row(QUV_E_FILE_NAME_TOO_LONG, 20004, "File name too long") \
    row(QUV_E_OPERATION_DISABLED, 20005, "The operation is disabled") \
    row(QUV_E_DIRECTORY_NOT_EMPTY, 20006, "The specified directory is not empty") \
    row(QUV_E_SHARED_FOLDERS_MOUNT_FAIL, 20050, \
        "The shared folders could not be mounted in the guest operating system") \
    row(QUV_E_TOOLS_INSTALL_NO_IMAGE, 21000, \
        "There is no installation image of the tools for this guest operating system") \
    row(QUV_E_TOOLS_INSTALL_IMAGE_INACCESIBLE, 21001, \
        "The installation image of the tools cannot be accessed") \
    row(QUV_E_TOOLS_INSTALL_NO_DEVICE, 21002, \
        "The virtual machine has no device to install the tools from") \
    row(QUV_E_TOOLS_INSTALL_DEVICE_NOT_CONNECTED, 21003, \
        "The device to install the tools from is not connected") \
    row(QUV_E_TOOLS_INSTALL_CANCELLED, 21004, "The installation of the tools was canceled") \
    row(QUV_E_TOOLS_INSTALL_INIT_FAILED, 21005, \
        "The installation of the tools could not be started") \
    row(QUV_E_TOOLS_INSTALL_AUTO_NOT_SUPPORTED, 21006, \
        "The tools cannot be installed automatically in this guest operating system") \
    row(QUV_E_TOOLS_INSTALL_GUEST_NOT_READY, 21007, \
        "The guest operating system is not ready for installing the tools") \
    row(QUV_E_TOOLS_INSTALL_SIG_CHECK_FAILED, 21008, \
        "The signature of the installation image of the tools is not valid") \
    row(QUV_E_TOOLS_INSTALL_ERROR, 21009, "The installation of the tools failed") \
    row(QUV_E_TOOLS_INSTALL_ALREADY_UP_TO_DATE, 21010, "The tools are already up to date") \
    row(QUV_E_TOOLS_INSTALL_IN_PROGRESS, 21011, \
        "An installation of the tools is already in progress") \
    row(QUV_E_TOOLS_INSTALL_IMAGE_COPY_FAILED, 21012, \
        "The installation image of the tools could not be copied") \
    row(QUV_E_REG_INCORRECT_VALUE_TYPE, 25000, "The registry value is of a different type") \
    row(QUV_E_MNTAPI_MOUNTPT_NOT_FOUND, 24000, "The mount point was not found") \
    row(QUV_E_MNTAPI_MOUNTPT_IN_USE, 24001, "The mount point is already in use") \
    row(QUV_E_MNTAPI_DISK_NOT_FOUND, 24002, "The virtual disk to mount was not found") \
    row(QUV_E_MNTAPI_DISK_NOT_MOUNTED, 24003, "The virtual disk is not mounted") \
    row(QUV_E_MNTAPI_DISK_IS_MOUNTED, 24004, "The virtual disk is already mounted") \
    row(QUV_E_MNTAPI_DISK_NOT_SAFE, 24005, "The virtual disk cannot be mounted safely") \
    row(QUV_E_MNTAPI_DISK_CANT_OPEN, 24006, "The virtual disk to mount cannot be opened") \
    row(QUV_E_MNTAPI_CANT_READ_PARTS, 24007, "The partitions of the virtual disk cannot be read") \
    row(QUV_E_MNTAPI_UMOUNT_APP_NOT_FOUND, 24008, \
        "The program that unmounts virtual disks was not found") \
    row(QUV_E_MNTAPI_UMOUNT, 24009, "The virtual disk could not be unmounted") \
    row(QUV_E_MNTAPI_NO_MOUNTABLE_PARTITONS, 24010, \
        "The virtual disk has no partition that can be mounted") \
    row(QUV_E_MNTAPI_PARTITION_RANGE, 24011, "The virtual disk has no partition with this number") \
    row(QUV_E_MNTAPI_PERM, 24012, "Insufficient permissions to mount the virtual disk") \
    row(QUV_E_MNTAPI_DICT, 24013, "The list of mounted virtual disks cannot be accessed") \
    row(QUV_E_MNTAPI_DICT_LOCKED, 24014, "The list of mounted virtual disks is locked") \
    row(QUV_E_MNTAPI_OPEN_HANDLES, 24015, "Files on the mounted virtual disk are still open") \
    row(QUV_E_MNTAPI_CANT_MAKE_VAR_DIR, 24016, \
        "The directory for mounted virtual disks could not be created") \
    row(QUV_E_MNTAPI_NO_ROOT, 24017, "Only the superuser can mount virtual disks") \
    row(QUV_E_MNTAPI_LOOP_FAILED, 24018, "The loop device could not be set up") \
    row(QUV_E_MNTAPI_DAEMON, 24019, \
        "The process that serves mounted virtual disks could not be started") \
    row(QUV_E_MNTAPI_INTERNAL, 24020, "An internal error occurred while mounting or unmounting") \
    row(QUV_E_MNTAPI_SYSTEM, 24021, "A system call failed while mounting or unmounting") \
    row(QUV_E_MNTAPI_NO_CONNECTION_DETAILS, 24022, \
        "The details of the connection to the virtual disk are missing") \
    row(QUV_E_MNTAPI_INCOMPATIBLE_VERSION, 24300, \
        "The versions of the mount library and its driver do not match") \
    row(QUV_E_MNTAPI_OS_ERROR, 24301, \
        "The operating system reported an error while mounting or unmounting") \
    row(QUV_E_MNTAPI_DRIVE_LETTER_IN_USE, 24302, "The drive letter is already in use") \
    row(QUV_E_MNTAPI_DRIVE_LETTER_ALREADY_ASSIGNED, 24303, \
        "The volume already has a drive letter") \
    row(QUV_E_MNTAPI_VOLUME_NOT_MOUNTED, 24304, "The volume is not mounted") \
    row(QUV_E_MNTAPI_VOLUME_ALREADY_MOUNTED, 24305, "The volume is already mounted") \
    row(QUV_E_MNTAPI_FORMAT_FAILURE, 24306, "The volume could not be formatted") \
    row(QUV_E_MNTAPI_NO_DRIVER, 24307, "The driver that mounts virtual disks was not found") \
    row(QUV_E_MNTAPI_ALREADY_OPENED, 24308, "The volume is already open") \
    row(QUV_E_MNTAPI_ITEM_NOT_FOUND, 24309, "The item was not found on the mounted volume") \
    row(QUV_E_MNTAPI_UNSUPPROTED_BOOT_LOADER, 24310, \
        "The boot loader on the volume is not supported") \
    row(QUV_E_MNTAPI_UNSUPPROTED_OS, 24311, "The operating system on the volume is not supported") \
    row(QUV_E_MNTAPI_CODECONVERSION, 24312, "A text on the volume could not be converted") \
    row(QUV_E_MNTAPI_REGWRITE_ERROR, 24313, "The registry on the volume could not be written") \
    row(QUV_E_MNTAPI_UNSUPPORTED_FT_VOLUME, 24314, "Fault-tolerant volumes are not supported") \
    row(QUV_E_MNTAPI_PARTITION_NOT_FOUND, 24315, "The partition was not found") \
    row(QUV_E_MNTAPI_PUTFILE_ERROR, 24316, "A file could not be written to the volume") \
    row(QUV_E_MNTAPI_GETFILE_ERROR, 24317, "A file could not be read from the volume") \
    row(QUV_E_MNTAPI_REG_NOT_OPENED, 24318, "The registry on the volume is not open") \
    row(QUV_E_MNTAPI_REGDELKEY_ERROR, 24319, \
        "The registry key on the volume could not be deleted") \
    row(QUV_E_MNTAPI_CREATE_PARTITIONTABLE_ERROR, 24320, \
        "The partition table could not be created") \
    row(QUV_E_MNTAPI_OPEN_FAILURE, 24321, "The volume could not be opened") \
    row(QUV_E_MNTAPI_VOLUME_NOT_WRITABLE, 24322, "The volume cannot be written to") \
    row(QUV_ASYNC, 25000, "The operation completes asynchronously") \
    row(QUV_E_ASYNC_MIXEDMODE_UNSUPPORTED, 26000, \
        "Asynchronous and synchronous calls cannot be mixed") \
    row(QUV_E_NET_HTTP_UNSUPPORTED_PROTOCOL, 30001, "The protocol of the URL is not supported") \
    row(QUV_E_NET_HTTP_URL_MALFORMAT, 30003, "The URL is not valid") \
    row(QUV_E_NET_HTTP_COULDNT_RESOLVE_PROXY, 30005, \
        "The name of the proxy could not be resolved") \
    row(QUV_E_NET_HTTP_COULDNT_RESOLVE_HOST, 30006, \
        "The name of the server could not be resolved") \
    row(QUV_E_NET_HTTP_COULDNT_CONNECT, 30007, "Cannot connect to the server") \
    row(QUV_E_NET_HTTP_HTTP_RETURNED_ERROR, 30022, "The server returned an error") \
    row(QUV_E_NET_HTTP_OPERATION_TIMEDOUT, 30028, "The server did not answer in time") \
    row(QUV_E_NET_HTTP_SSL_CONNECT_ERROR, 30035, \
        "A secure connection to the server could not be set up") \
    row(QUV_E_NET_HTTP_TOO_MANY_REDIRECTS, 30047, "The server redirected the request too often") \
    row(QUV_E_NET_HTTP_TRANSFER, 30200, "The transfer failed") \
    row(QUV_E_NET_HTTP_SSL_SECURITY, 30201, "The identity of the server could not be verified") \
    row(QUV_E_NET_HTTP_GENERIC, 30202, "The request to the server failed") \
    row(QUV_E_REG_KEY_INVALID, 20008, "The registry key is not valid") \
    row(QUV_E_REG_KEY_ALREADY_EXISTS, 20011, "The registry key already exists") \
    row(QUV_E_REG_KEY_HAS_SUBKEYS, 20009, "The registry key has subkeys") \
    row(QUV_E_REG_KEY_PARENT_VOLATILE, 20012, "The parent of the registry key is volatile") \
    row(QUV_E_REG_VALUE_NOT_FOUND, 20010, "The registry value was not found") \
    row(QUV_E_FAIL, 1, "Unknown error")
// clang-format on
