// Every status of the hypervisor kernel in the order of its codes: name, errno value and text.
//
// Expanded by mlbStatus.h for the constants and by mlbStatus.cpp for the texts.
#pragma once

// clang-format off
#define MLB_STATUS_LIST(row) \
    row(MLB_FAILURE, EINVAL, "Failure") \
    row(MLB_WOULD_BLOCK, EAGAIN, "Operation would block") \
    row(MLB_NOT_FOUND, ENOENT, "Not found") \
    row(MLB_BUSY, EBUSY, "Busy") \
    row(MLB_EXISTS, EEXIST, "Already exists") \
    row(MLB_LIMIT_EXCEEDED, EFBIG, "Limit exceeded") \
    row(MLB_BAD_PARAM, EINVAL, "Bad parameter") \
    row(MLB_METADATA_READ_ERROR, EIO, "Metadata read error") \
    row(MLB_METADATA_WRITE_ERROR, EIO, "Metadata write error") \
    row(MLB_IO_ERROR, EIO, "I/O error") \
    row(MLB_READ_ERROR, EIO, "Read error") \
    row(MLB_WRITE_ERROR, EIO, "Write error") \
    row(MLB_INVALID_NAME, ENAMETOOLONG, "Invalid name") \
    row(MLB_INVALID_HANDLE, EBADF, "Invalid handle") \
    row(MLB_INVALID_ADAPTER, ENODEV, "No such adapter") \
    row(MLB_INVALID_TARGET, ENODEV, "No such target") \
    row(MLB_INVALID_PARTITION, ENXIO, "No such partition") \
    row(MLB_INVALID_FS, ENXIO, "No such file system") \
    row(MLB_INVALID_MEMMAP, EFAULT, "Invalid memory map") \
    row(MLB_NO_MEMORY, ENOMEM, "Out of memory") \
    row(MLB_NO_MEMORY_RETRY, ENOMEM, "Out of memory (ok to retry)") \
    row(MLB_NO_LPAGE_MEMORY, ENOMEM, "Out of large pages") \
    row(MLB_NO_RESOURCES, ENOMEM, "Out of resources") \
    row(MLB_NO_FREE_HANDLES, EMFILE, "Out of handles") \
    row(MLB_NUM_HANDLES_EXCEEDED, ENFILE, "Too many handles in use") \
    row(MLB_DEPRECATED_NO_FREE_PTR_BLOCKS, ENOSPC, "Out of pointer blocks") \
    row(MLB_DEPRECATED_NO_FREE_DATA_BLOCKS, ENOSPC, "Out of data blocks") \
    row(MLB_CORRUPT_REDOLOG, EBADF, "The redo log is corrupt") \
    row(MLB_STATUS_PENDING, EAGAIN, "Status is pending") \
    row(MLB_STATUS_FREE, EAGAIN, "Status is free") \
    row(MLB_UNSUPPORTED_CPU, ENODEV, "Unsupported CPU") \
    row(MLB_NOT_SUPPORTED, ENOSYS, "Not supported") \
    row(MLB_TIMEOUT, ETIMEDOUT, "Timeout") \
    row(MLB_READ_ONLY, EROFS, "Read only") \
    row(MLB_RESERVATION_CONFLICT, EAGAIN, "SCSI reservation conflict") \
    row(MLB_FS_LOCKED, EADDRINUSE, "File system is locked") \
    row(MLB_NOT_ENOUGH_SLOTS, ENFILE, "Not enough slots") \
    row(MLB_INVALID_ADDRESS, EFAULT, "Invalid address") \
    row(MLB_NOT_SHARED, ENOMEM, "Not shared") \
    row(MLB_SHARED, ENOMEM, "Shared") \
    row(MLB_KSEG_PAIR_FLUSHED, ENOMEM, "Mapped kernel pages were flushed") \
    row(MLB_MAX_ASYNCIO_PENDING, ENOMEM, "Too many asynchronous I/Os are pending") \
    row(MLB_VERSION_MISMATCH_MINOR, ENOSYS, "Minor version mismatch") \
    row(MLB_VERSION_MISMATCH_MAJOR, ENOSYS, "Major version mismatch") \
    row(MLB_IS_CONNECTED, EINVAL, "Already connected") \
    row(MLB_IS_DISCONNECTED, ENOTCONN, "Already disconnected") \
    row(MLB_IS_ENABLED, EINVAL, "Already enabled") \
    row(MLB_IS_DISABLED, EINVAL, "Already disabled") \
    row(MLB_NOT_INITIALIZED, EINVAL, "Not initialized") \
    row(MLB_WAIT_INTERRUPTED, EINTR, "Wait was interrupted") \
    row(MLB_NAME_TOO_LONG, ENAMETOOLONG, "Name is too long") \
    row(MLB_MISSING_FS_PES, ENODEV, "Physical extents of the file system are missing") \
    row(MLB_NICTEAMING_VALID_MASTER, EINVAL, "NIC team already has a valid master") \
    row(MLB_NICTEAMING_SLAVE, EEXIST, "NIC is already part of a team") \
    row(MLB_NICTEAMING_REGULAR_VMNIC, EINVAL, "NIC is not part of a team") \
    row(MLB_ABORT_NOT_RUNNING, ECANCELED, "Abort is not running") \
    row(MLB_NOT_READY, EIO, "Not ready") \
    row(MLB_CHECKSUM_MISMATCH, EIO, "Checksum mismatch") \
    row(MLB_VLAN_NO_HW_ACCEL, EINVAL, "No VLAN acceleration in hardware") \
    row(MLB_NO_VLAN_SUPPORT, EOPNOTSUPP, "VLANs are not supported") \
    row(MLB_NOT_VLAN_HANDLE, EINVAL, "Not a VLAN handle") \
    row(MLB_BAD_VLANID, EBADF, "Invalid VLAN id") \
    row(MLB_MIG_CONN_CLOSED, EINVAL, "Migration connection was closed") \
    row(MLB_NO_CONNECT, EIO, "No connection") \
    row(MLB_SEGMENT_OVERLAP, EINVAL, "Segments overlap") \
    row(MLB_BAD_MPS, EIO, "Damaged MPS table") \
    row(MLB_BAD_ACPI, EIO, "Damaged ACPI table") \
    row(MLB_RESUME_ERROR, EIO, "Could not resume") \
    row(MLB_NO_ADDRESS_SPACE, ENOMEM, "Out of address space") \
    row(MLB_BAD_ADDR_RANGE, EINVAL, "Bad address range") \
    row(MLB_ENETDOWN, ENETDOWN, "Network is down") \
    row(MLB_ENETUNREACH, ENETUNREACH, "Network is unreachable") \
    row(MLB_ENETRESET, ENETRESET, "Network dropped the connection on reset") \
    row(MLB_ECONNABORTED, ECONNABORTED, "Connection was aborted") \
    row(MLB_ECONNRESET, ECONNRESET, "Connection was reset by the peer") \
    row(MLB_ENOTCONN, ENOTCONN, "Socket is not connected") \
    row(MLB_ESHUTDOWN, ESHUTDOWN, "Socket has been shut down") \
    row(MLB_ETOOMANYREFS, ETOOMANYREFS, "Too many references") \
    row(MLB_ECONNREFUSED, ECONNREFUSED, "Connection refused") \
    row(MLB_EHOSTDOWN, EHOSTDOWN, "Host is down") \
    row(MLB_EHOSTUNREACH, EHOSTUNREACH, "No route to host") \
    row(MLB_EADDRINUSE, EADDRINUSE, "Address is already in use") \
    row(MLB_BROKEN_PIPE, EPIPE, "Broken pipe") \
    row(MLB_NOT_A_DIRECTORY, ENOTDIR, "Not a directory") \
    row(MLB_IS_A_DIRECTORY, EISDIR, "Is a directory") \
    row(MLB_NOT_EMPTY, ENOTEMPTY, "Directory is not empty") \
    row(MLB_NOT_IMPLEMENTED, ENOSYS, "Not implemented") \
    row(MLB_NO_SIGNAL_HANDLER, EINVAL, "No signal handler") \
    row(MLB_FATAL_SIGNAL_BLOCKED, EINVAL, "Fatal signal is blocked") \
    row(MLB_NO_ACCESS, EACCES, "Permission denied") \
    row(MLB_NO_PERMISSION, EPERM, "Operation not permitted") \
    row(MLB_UNDEFINED_SYSCALL, ENOSYS, "Undefined system call") \
    row(MLB_RESULT_TOO_LARGE, ERANGE, "Result is too large") \
    row(MLB_VLAN_FILTERED, ERANGE, "Dropped by the VLAN filter") \
    row(MLB_BAD_EXCFRAME, EFAULT, "Bad exception frame") \
    row(MLB_MODULE_NOT_LOADED, ENODEV, "Module is not loaded") \
    row(MLB_NO_SUCH_ZOMBIE, ECHILD, "No such zombie process") \
    row(MLB_NO_SUCH_CARTEL, ESRCH, "No such process group") \
    row(MLB_IS_A_SYMLINK, ELOOP, "Is a symbolic link") \
    row(MLB_CROSS_DEVICE_LINK, EXDEV, "Link crosses devices") \
    row(MLB_NOT_A_SOCKET, ENOTSOCK, "Not a socket") \
    row(MLB_ILLEGAL_SEEK, ESPIPE, "Illegal seek") \
    row(MLB_ADDRFAM_UNSUPP, EAFNOSUPPORT, "Address family is not supported") \
    row(MLB_ALREADY_CONNECTED, EISCONN, "Socket is already connected") \
    row(MLB_DEATH_PENDING, ENOENT, "World is about to end") \
    row(MLB_NO_CPU_ASSIGNMENT, EINVAL, "No CPU assignment") \
    row(MLB_CPU_MIN_INVALID, EINVAL, "Invalid minimum for CPU") \
    row(MLB_CPU_MINLIMIT_INVALID, EINVAL, "Invalid minimum limit for CPU") \
    row(MLB_CPU_MAX_INVALID, EINVAL, "Invalid maximum for CPU") \
    row(MLB_CPU_SHARES_INVALID, EINVAL, "Invalid shares for CPU") \
    row(MLB_CPU_MIN_OVERFLOW, EINVAL, "Minimum for CPU is too large") \
    row(MLB_CPU_MINLIMIT_OVERFLOW, EINVAL, "Minimum limit for CPU is too large") \
    row(MLB_CPU_MAX_OVERFLOW, EINVAL, "Maximum for CPU is too large") \
    row(MLB_CPU_MIN_GT_MINLIMIT, EINVAL, "Minimum for CPU is above its minimum limit") \
    row(MLB_CPU_MIN_GT_MAX, EINVAL, "Minimum for CPU is above its maximum") \
    row(MLB_CPU_MINLIMIT_LT_RESERVED, ENOSPC, "Minimum limit for CPU is below what is reserved") \
    row(MLB_CPU_MAX_LT_RESERVED, ENOSPC, "Maximum for CPU is below what is reserved") \
    row(MLB_CPU_ADMIT_FAILED, ENOSPC, "Not enough CPU resources to admit the request") \
    row(MLB_MEM_MIN_INVALID, EINVAL, "Invalid minimum for memory") \
    row(MLB_MEM_MINLIMIT_INVALID, EINVAL, "Invalid minimum limit for memory") \
    row(MLB_MEM_MAX_INVALID, EINVAL, "Invalid maximum for memory") \
    row(MLB_MEM_MIN_OVERFLOW, EINVAL, "Minimum for memory is too large") \
    row(MLB_MEM_MINLIMIT_OVERFLOW, EINVAL, "Minimum limit for memory is too large") \
    row(MLB_MEM_MAX_OVERFLOW, EINVAL, "Maximum for memory is too large") \
    row(MLB_MEM_MIN_GT_MINLIMIT, EINVAL, "Minimum for memory is above its minimum limit") \
    row(MLB_MEM_MIN_GT_MAX, EINVAL, "Minimum for memory is above its maximum") \
    row(MLB_MEM_MINLIMIT_LT_RESERVED, ENOSPC, \
        "Minimum limit for memory is below what is reserved") \
    row(MLB_MEM_MAX_LT_RESERVED, ENOSPC, "Maximum for memory is below what is reserved") \
    row(MLB_MEM_ADMIT_FAILED, ENOSPC, "Not enough memory resources to admit the request") \
    row(MLB_NO_SWAP_FILE, ENOENT, "No swap file") \
    row(MLB_BAD_PARAM_COUNT, EINVAL, "Bad parameter count") \
    row(MLB_BAD_PARAM_TYPE, EINVAL, "Bad parameter type") \
    row(MLB_UNMAP_RETRY, ENOMEM, "Could not unmap, suggest retry") \
    row(MLB_INVALID_IOCTL, ENOTTY, "Invalid control command") \
    row(MLB_MAPFAULT_RETRY, EBUSY, "Mapping fault, suggest retry") \
    row(MLB_EINPROGRESS, EINPROGRESS, "Operation is in progress") \
    row(MLB_ADDR_UNMAPPED, EFAULT, "Address temporarily unmapped") \
    row(MLB_INVALID_BUDDY_TYPE, ENOMEM, "Invalid buddy type") \
    row(MLB_LPAGE_INFO_NOT_FOUND, ENOMEM, "Large page information not found") \
    row(MLB_LPAGE_INFO_INVALID, EINVAL, "Invalid large page information") \
    row(MLB_SNAPSHOT_DEV, EIO, "Device is a snapshot") \
    row(MLB_IN_TRANSITION, EIO, "Object is in transition") \
    row(MLB_TXN_FULL, ENOSPC, "Transaction is full") \
    row(MLB_LOCK_NOT_FREE, EBUSY, "Lock is not free") \
    row(MLB_NUM_FILES_EXCEEDED, ENOSPC, "Too many files") \
    row(MLB_MIGRATE_PYX_FAILURE, EINVAL, "Migration of the process state failed") \
    row(MLB_KSO_LIST_OVERFLOW, EFBIG, "Sys-info list handler overflowed") \
    row(MLB_INVALID_WORLD, EINVAL, "Invalid world") \
    row(MLB_INVALID_VMM, EINVAL, "Invalid virtual machine monitor") \
    row(MLB_INVALID_TXN, EINVAL, "Invalid transaction") \
    row(MLB_FS_RETRY_OPERATION, EAGAIN, "Transient file system condition, suggest retry") \
    row(MLB_VCPU_LIMIT_EXCEEDED, EINVAL, "Too many virtual CPUs") \
    row(MLB_INVALID_METADATA, EINVAL, "Invalid metadata") \
    row(MLB_INVALID_PAGE_NUMBER, EINVAL, "Invalid page number") \
    row(MLB_NOT_EXEC, ENOEXEC, "Not an executable") \
    row(MLB_NFS_CONNECT_FAILURE, EHOSTDOWN, "Could not connect to the NFS server") \
    row(MLB_NFS_MOUNT_NOT_SUPPORTED, EINVAL, "NFS server does not support the MOUNT protocol") \
    row(MLB_NFS_NFS_NOT_SUPPORTED, EINVAL, "NFS server does not support the NFS protocol") \
    row(MLB_NFS_MOUNT_DENIED, EPERM, "NFS server refused the mount") \
    row(MLB_NFS_MOUNT_NOT_DIR, ENOTDIR, "NFS mount point is not a directory") \
    row(MLB_NFS_BAD_FSINFO, EACCES, "NFS server gave bad file system information") \
    row(MLB_NFS_VOLUME_LIMIT_EXCEEDED, EINVAL, "Too many NFS volumes") \
    row(MLB_NO_MEMORY_NICE, ENOMEM, "Out of memory, without trying hard") \
    row(MLB_MIGRATE_PREEMPTIVE_FAIL, ENOMEM, "Migration failed before it began") \
    row(MLB_CACHE_MISS, EFAULT, "Not in the cache") \
    row(MLB_STRESS_INDUCED_ERROR, EIO, "Error injected by a stress option") \
    row(MLB_TOO_MANY_LOCK_HOLDERS, EUSERS, "Too many lock holders") \
    row(MLB_NO_JOURNAL, EIO, "No journal") \
    row(MLB_RANK_VIOLATION, EDEADLK, "Lock ranks are violated") \
    row(MLB_MODULE_FAILED, ENODEV, "Module failed") \
    row(MLB_NO_MASTER_PTY, ENXIO, "No master pseudo-terminal") \
    row(MLB_NOT_IOABLE, EFAULT, "Memory can not be used for I/O") \
    row(MLB_NO_FREE_INODES, ENOSPC, "Out of inodes") \
    row(MLB_NO_MEMORY_FOR_FILEDATA, ENOSPC, "Out of memory for file data") \
    row(MLB_NO_TAR_SPACE, ENOSPC, "Out of space in the archive") \
    row(MLB_NO_FIFO_READER, ENXIO, "FIFO has no reader") \
    row(MLB_NO_SUCH_DEVICE, EINVAL, "No such device") \
    row(MLB_MEM_MIN_GT_MEMSIZE, EINVAL, "Minimum for memory is above the memory size") \
    row(MLB_NO_SUCH_VT, ENXIO, "No such virtual terminal") \
    row(MLB_TOO_MANY_ELEMENTS, E2BIG, "Too many elements") \
    row(MLB_SHAREDAREA_MISMATCH, ENOSYS, "Shared area mismatch") \
    row(MLB_EXEC_FAILURE, ESRCH, "Could not execute") \
    row(MLB_INVALID_MODULE, EINVAL, "Invalid module") \
    row(MLB_UNALIGNED_ADDRESS, EINVAL, "Address is not aligned on required boundary") \
    row(MLB_NOT_MAPPED, ENOMEM, "Not mapped") \
    row(MLB_NO_MESSAGE_SPACE, ENOMEM, "Out of message space") \
    row(MLB_EXCEPTION_HANDLER_INVALID, EINVAL, "Invalid exception handler") \
    row(MLB_EXCEPTION_NOT_HANDLED, EINVAL, "Exception was not handled") \
    row(MLB_INVALID_MULTIWRITER_OBJECT, EDEADLK, "Invalid object for several writers") \
    row(MLB_STORAGE_RETRY_OPERATION, EAGAIN, "Transient storage condition, suggest retry") \
    row(MLB_HBA_ERROR, EIO, "Host bus adapter error") \
    row(MLB_TIMER_INIT_FAILED, EINVAL, "Timer could not be initialized") \
    row(MLB_MODULE_NOT_FOUND, ENOENT, "Module not found") \
    row(MLB_NOT_SOCKET_OWNER, EINVAL, "Socket belongs to another owner") \
    row(MLB_KSO_HANDLER_NOT_FOUND, ENOENT, "Sys-info handler not found") \
    row(MLB_INVALID_MMAPPROTFLAGS, EINVAL, "Invalid mapping protection flags") \
    row(MLB_INVALID_MAPCONTIG_SIZE, EINVAL, "Invalid size for a contiguous mapping") \
    row(MLB_INVALID_MAPCONTIG_MAX, EINVAL, "Invalid maximum for a contiguous mapping") \
    row(MLB_INVALID_MAPCONTIG_FLAG, EINVAL, "Invalid flag for a contiguous mapping") \
    row(MLB_NOT_LAZY_MMINFO, EINVAL, "Mapping is not lazy") \
    row(MLB_MMINFO_WONT_SPLIT, EINVAL, "Mapping can not be split") \
    row(MLB_NO_CACHE_INFO, ENOENT, "No cache information") \
    row(MLB_CANNOT_REMAP_PINNED_MEMORY, EINVAL, "Pinned memory can not be remapped") \
    row(MLB_NO_SUCH_CARTELGROUP, ESRCH, "No such cartel group") \
    row(MLB_SPLOCKSTATS_DISABLED, EINVAL, "Lock statistics are disabled") \
    row(MLB_BAD_TAR_IMAGE, EINVAL, "Damaged archive image") \
    row(MLB_BRANCHED_ALREADY, EPERM, "Already branched") \
    row(MLB_NAME_RESERVED_FOR_BRANCH, EPERM, "Name is reserved for a branch") \
    row(MLB_CANNOT_BRANCH_UNLINKED, EPERM, "An unlinked file can not be branched") \
    row(MLB_MAX_RETRIES_EXCEEDED, EAGAIN, "Too many retries") \
    row(MLB_OPTLOCK_STOLEN, EAGAIN, "Optimistic lock was lost to another host") \
    row(MLB_NOT_MMAPABLE, ENODEV, "Can not be mapped into memory") \
    row(MLB_INVALID_CPU_AFFINITY, EINVAL, "Invalid CPU affinity") \
    row(MLB_DEVICE_NOT_PARTOF_LV, ENXIO, "Device is not part of the logical volume") \
    row(MLB_NO_SPACE, ENOSPC, "No space left on device") \
    row(MLB_KSO_INVALID_NODE_ID, EINVAL, "Invalid sys-info node id") \
    row(MLB_TOO_MANY_USERS, EUSERS, "Too many users") \
    row(MLB_EALREADY, EALREADY, "Operation is already in progress") \
    row(MLB_BUF_TOO_SMALL, EINVAL, "Buffer is too small") \
    row(MLB_SNAPSHOT_DEV_DISALLOWED, EACCES, "Snapshot devices are not allowed") \
    row(MLB_LVM_DEVICE_UNREACHABLE, EIO, "Volume manager can not reach the device") \
    row(MLB_CPU_INVALID_RESOURCE_UNITS, EINVAL, "Invalid units for CPU resources") \
    row(MLB_MEM_INVALID_RESOURCE_UNITS, EINVAL, "Invalid units for memory resources") \
    row(MLB_ABORTED, ECANCELED, "IO was aborted") \
    row(MLB_MEM_MIN_LT_RESERVED, ENOSPC, "Minimum for memory is below what is reserved") \
    row(MLB_MEM_MIN_LT_CONSUMED, ENOSPC, "Minimum for memory is below what is consumed") \
    row(MLB_MEM_MAX_LT_CONSUMED, ENOSPC, "Maximum for memory is below what is consumed") \
    row(MLB_TIMEOUT_RETRY_DEPRECATED, ETIMEDOUT, "Timeout (ok to retry)") \
    row(MLB_RESERVATION_LOST, EBUSY, "SCSI reservation was lost") \
    row(MLB_FS_STALE_METADATA, ENOENT, "File system metadata is stale") \
    row(MLB_NO_FCNTL_LOCK, ENOLCK, "No file lock") \
    row(MLB_NO_FCNTL_LOCK_HOLDER, ENOLCK, "No holder of the file lock") \
    row(MLB_UNUSED_233, EINVAL, "Unused status") \
    row(MLB_KSO_MODULE_NOT_FOUND, ENOENT, "Sys-info module not found") \
    row(MLB_LVM_RETRY_OPERATION, EAGAIN, "Volume manager is busy, suggest retry") \
    row(MLB_SNAPSHOT_LV_INCOMPLETE, EAGAIN, "Snapshot of the logical volume is incomplete") \
    row(MLB_MEDIUM_NOT_FOUND, EIO, "Medium not found") \
    row(MLB_MAX_PATHS_CLAIMED, ENOMEM, "All paths are claimed") \
    row(MLB_NOT_MOUNTABLE, ENODEV, "Can not be mounted") \
    row(MLB_MEMSIZE_GT_MEMSIZELIMIT, EINVAL, "Memory size is above its limit") \
    row(MLB_RECORD_WRITE_ERROR, EIO, "Could not write the recording") \
    row(MLB_REPLAY_READ_ERROR, EIO, "Could not read the recording") \
    row(MLB_REPLAY_TYPE_MISMATCH, EIO, "Recording holds another type of entry") \
    row(MLB_REPLAY_DIVERGENCE, EIO, "Replay departs from the recording") \
    row(MLB_FT_NOT_RESPONDING, ENOTCONN, "Fault tolerance partner is not responding") \
    row(MLB_NET_REPLAY_ERROR, EIO, "Network error during replay") \
    row(MLB_KROVERR_INVALID_KROVID, EINVAL, "Invalid parameter id") \
    row(MLB_KROVERR_FMT_LIMIT_EXCEEDED, EFBIG, "Parameter format is too long") \
    row(MLB_KROVERR_INVALID_FMT_STRING, EINVAL, "Invalid parameter format text") \
    row(MLB_KROVERR_INVALID_ATTR, EINVAL, "Invalid parameter attribute") \
    row(MLB_ELF_CORRUPT, EINVAL, "Damaged ELF file") \
    row(MLB_EADDRNOTAVAIL, EADDRNOTAVAIL, "Address is not available") \
    row(MLB_EDESTADDRREQ, EDESTADDRREQ, "Destination address required") \
    row(MLB_LVM_STALE_METADATA, EPERM, "Volume manager metadata is stale") \
    row(MLB_NO_RPC_TABLE, ENOENT, "No remote call table") \
    row(MLB_DUPLICATE_UID, EEXIST, "Duplicate unique id") \
    row(MLB_UNRESOLVED_SYMBOL, ENOENT, "Unresolved symbol") \
    row(MLB_DEVICE_NOT_OWNED, EINVAL, "Device has no owner") \
    row(MLB_DEVICE_NOT_NAMED, EINVAL, "Device has no name") \
    row(MLB_EPROTONOSUPPORT, EPROTONOSUPPORT, "Protocol is not supported") \
    row(MLB_EOPNOTSUPP, EOPNOTSUPP, "Operation is not supported on the socket") \
    row(MLB_UNDEFINED_MLBCALL, ENOSYS, "Undefined monitor call") \
    row(MLB_MIGRATE_MAX_DOWNTIME_EXCEEDED, ETIMEDOUT, \
        "Migration would stop the machine for too long") \
    row(MLB_LOCK_EXISTS, EEXIST, "Lock already exists") \
    row(MLB_MIGRATE_PRECOPY_NO_FORWARD_PROGRESS, EINVAL, \
        "Migration makes no progress in copying memory") \
    row(MLB_UID_CHANGED, EEXIST, "Unique id has changed") \
    row(MLB_GLIDORA_CONNECT_FAILED, ENOTCONN, "Could not connect to the storage agent") \
    row(MLB_NO_MIGRATION_IN_PROGRESS, ENOENT, "No migration is in progress") \
    row(MLB_EXEC_FILE_BUSY, ETXTBSY, "Executable file is busy") \
    row(MLB_FS_TIMEOUT_RETRY, ETIMEDOUT, "File system timeout, suggest retry") \
    row(MLB_COW_TIMEOUT_RETRY, ETIMEDOUT, "Copy-on-write timeout, suggest retry") \
    row(MLB_FS_LOCKSTATE_IN_TRANSITION_DEPRECATED, EBUSY, "File system lock is in transition") \
    row(MLB_FS_LOCK_LOST, EIO, "File system lock was lost") \
    row(MLB_NO_SPACE_ON_DEVICE, ENOSPC, "Device has no space left") \
    row(MLB_EOVERFLOW, EOVERFLOW, "Value is too large for its type") \
    row(MLB_MEM_SHARES_INVALID, EINVAL, "Invalid shares for memory") \
    row(MLB_LVM_INCONSISTENT_LOCKLESSOP, EAGAIN, \
        "Inconsistent volume manager operation without a lock") \
    row(MLB_INVALID_SECURITY_LABEL, EINVAL, "Invalid security label") \
    row(MLB_ACCESS_DENIED, EPERM, "Access denied") \
    row(MLB_WORK_COMPLETED, EALREADY, "Work is completed") \
    row(MLB_WORK_RUNNING, EINPROGRESS, "Work is running") \
    row(MLB_WORK_PENDING, EEXIST, "Work is pending") \
    row(MLB_WORK_INVALID, EINVAL, "Invalid work") \
    row(MLB_KROVERR_OVERFLOW, EFBIG, "Parameter overflow") \
    row(MLB_KROVERR_INVALID_CONTEXT, EINVAL, "Invalid parameter context") \
    row(MLB_KROVERR_LOCK_CONFLICT, EINVAL, "Parameter lock conflict") \
    row(MLB_RETRY, EINVAL, "Retry the operation") \
    row(MLB_NO_MODULE_HEAP, ENOMEM, "Module has no heap") \
    row(MLB_REMOTE_PAGE_FAULT_FAILURE, ENOMEM, "Remote page fault failed") \
    row(MLB_KSO_DATA_LENGTH_MISMATCH, EIO, "Sys-info data length does not match") \
    row(MLB_MAPPING_FAILED, EFAULT, "Mapping failed") \
    row(MLB_ATS_MISCOMPARE, EINVAL, "Atomic test and set found another value") \
    row(MLB_NO_BUFFERSPACE, ENOBUFS, "Out of buffer space") \
    row(MLB_FT_NOT_RUNNING, EINVAL, "Fault tolerance is not running") \
    row(MLB_UNUSED_295, EINVAL, "Unused status") \
    row(MLB_ELF_UNKNOWN_RELOCATIONS, EINVAL, "Unknown ELF relocations") \
    row(MLB_MESSAGE_TOO_LONG, EMSGSIZE, "Message is too long") \
    row(MLB_INVALID_NAMESPACE, ENOENT, "Invalid namespace") \
    row(MLB_SHUTTING_DOWN, EINVAL, "Shutting down") \
    row(MLB_SKIPPED_FREE, EINVAL, "Free was skipped") \
    row(MLB_GARN_ABORTED, ECANCELED, \
        "Cluster file system aborted the I/O by a virtual reset of the device") \
    row(MLB_NO_WRITE_ON_TARDISKS, EPERM, "Archive disks can not be written") \
    row(MLB_SVM_IO_RETRY, EBUSY, "Snapshot manager is busy, suggest retry") \
    row(MLB_UNUSED_304, EINVAL, "Unused status") \
    row(MLB_UNUSED_305, EINVAL, "Unused status") \
    row(MLB_PERM_DEV_LOSS, EIO, "Device is permanently unavailable") \
    row(MLB_SE_IO_RETRY, EBUSY, "Space-efficient disk is busy, suggest retry") \
    row(MLB_BAD_ADDR_SPACE, EINVAL, "Bad address space") \
    row(MLB_DMA_MAPPING_FAILED, EINVAL, "DMA mapping failed") \
    row(MLB_RESERVATION_GT_LIMIT, EINVAL, "Reservation is above the limit") \
    row(MLB_MODULE_NONAMESPACE, ENOENT, "Module has no namespace") \
    row(MLB_FS_OBJECT_UNLINKED, EINVAL, "File system object has been unlinked") \
    row(MLB_QEB_WIRE_INSTANCE_ABORTED, ECANCELED, "Replication instance was aborted") \
    row(MLB_QEB_WIRE_NEED_FULL_SYNC, EINVAL, "Replication needs a full synchronization") \
    row(MLB_QEB_WIRE_DISK_SET_MISMATCH, EINVAL, "Replication disk sets do not match") \
    row(MLB_QEB_WIRE_REQUEST_CHECKSUM_MISMATCH, EINVAL, \
        "Checksum of the replication request does not match") \
    row(MLB_QEB_WIRE_RESPONSE_CHECKSUM_MISMATCH, EINVAL, \
        "Checksum of the replication response does not match") \
    row(MLB_QEB_WIRE_GROUP_REMOVED, ENOENT, "Replication group was removed") \
    row(MLB_QEB_WIRE_GROUP_SESSION_REVOKED, EEXIST, "Replication group session was revoked") \
    row(MLB_QEB_WIRE_PROTOCOL_CORRUPTED, EINVAL, "Damaged replication protocol data") \
    row(MLB_PORTSET_HANDLE_NOT_MUTABLE, EINVAL, "Port set handle can not be changed") \
    row(MLB_SUSPEND_IO, EINVAL, "I/O is suspended") \
    row(MLB_NO_WORKING_PATHS, EINVAL, "No working paths") \
    row(MLB_EPROTOTYPE, EPROTOTYPE, "Wrong protocol type for the socket") \
    row(MLB_MODULE_CONSUMED_RESOURCE_COUNT_NOT_ZERO, EBUSY, \
        "Module has not given back all resources") \
    row(MLB_QEB_SERVER_DOES_NOT_SUPPORT_REQUEST, EOPNOTSUPP, \
        "Replication server does not support the request") \
    row(MLB_STALE_FILEHANDLE, ESTALE, "Stale file handle") \
    row(MLB_PLOX_UNBOUND, ENODEV, "Virtual volume is not bound") \
    row(MLB_DEVICE_NOT_READY_FAIL_OPEN, EPERM, "Device is not ready, open failed") \
    row(MLB_NOT_THIS_DEVICE, EINVAL, "Not this device") \
    row(MLB_IGNORE, EINVAL, "Ignored") \
    row(MLB_OBJECT_DESTROYED, EINVAL, "Object has been destroyed") \
    row(MLB_PLOX_PE_NOT_READY, EAGAIN, "Protocol endpoint of the virtual volume is not ready") \
    row(MLB_SCSI_PI_GUARD_ERROR, EIO, "Protection information has a wrong guard") \
    row(MLB_SCSI_PI_REF_ERROR, EIO, "Protection information has a wrong reference") \
    row(MLB_RES_META_STALE, EAGAIN, "Resource metadata is stale") \
    row(MLB_NOT_PINNED, ENOENT, "Not pinned") \
    row(MLB_BAD_SWAP_SCOPE, EINVAL, "Bad swap scope") \
    row(MLB_CONSUMED_GT_ZERO, EINVAL, "Consumption is above zero") \
    row(MLB_LOCK_HELD_BY_ZOMBIE_TXN, EBUSY, "Lock is held by a zombie transaction") \
    row(MLB_QEB_WIRE_FILE_IDENTICAL, EEXIST, "Replicated file is identical") \
    row(MLB_VOL_ALREADY_MOUNTED, EBUSY, "Volume is already mounted") \
    row(MLB_NO_VOLUMES, ENOMEM, "No volumes") \
    row(MLB_SB_NOT_FOUND, ENOENT, "Superblock not found") \
    row(MLB_NO_PMEM, ENOMEM, "Out of persistent memory") \
    row(MLB_OTHER, EINPROGRESS, "Other") \
    row(MLB_CANNOT_SHRINK, EPERM, "Can not be shrunk") \
    row(MLB_NOT_A_BASE, EPERM, "Not a base") \
    row(MLB_HAS_SNAPSHOTS, ECHILD, "Has snapshots") \
    row(MLB_LOCK_DROPPED, EAGAIN, "Lock was dropped") \
    row(MLB_PMEM_CORRUPTED, EIO, "Persistent memory is corrupted") \
    row(MLB_PMEM_DATA_CORRUPTED, EIO, "Data in persistent memory is corrupted") \
    row(MLB_INVALID_STATE, EINVAL, "Invalid state") \
    row(MLB_QEB_WIRE_INVALID_DISK_SIZE, EINVAL, "Invalid size of the replicated disk") \
    row(MLB_NOT_ENOUGH_NUMA_MEMORY, ENOMEM, "Not enough memory on the NUMA node") \
    row(MLB_QUOTA_LIMIT_EXCEEDED, EDQUOT, "Quota exceeded") \
    row(MLB_MIGRATE_INVALID_TRANSMIT_RATE, EINVAL, "Invalid migration transmit rate") \
    row(MLB_NFS41_VOLUME_LIMIT_EXCEEDED, EINVAL, "Too many NFS 4.1 volumes") \
    row(MLB_MIGRATE_UW_FAILURE, EINVAL, "Migration failed in a user world") \
    row(MLB_NFS_CONN_LIMIT_EXCEEDED, EINVAL, "Too many NFS connections") \
    row(MLB_REMAP_LARGE_PAGE, EAGAIN, "Remap the large page") \
    row(MLB_REMAP_PAGE, EAGAIN, "Remap the page") \
    row(MLB_NET_STACK_MISMATCH, EINVAL, "Network stack mismatch") \
    row(MLB_LAST_ERR, EINVAL, "Invalid error code") \
    row(MLB_GENERIC_LINUX_ERROR, EIO, "Generic service console error")
// clang-format on
