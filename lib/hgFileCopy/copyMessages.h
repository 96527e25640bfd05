// What the user is told when a copy fails.
#pragma once

#define HGFILECOPY_MESSAGE(id, text) "@&!*@*@(" id ")" text "\nCanceling the file copy operation.\n"

inline constexpr char MSG_NO_GET_TYPE[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.noGetType",
    "Cannot determine local file type. You might not have permission to perform the operation.");
inline constexpr char MSG_NO_SCAN_DIR[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.noScanDir",
    "Cannot scan local directory. You might not have permission to perform the operation.");
inline constexpr char MSG_ERR_READ_LOCAL_FILE[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.errReadLocalFile", "Cannot read file on host machine: \"%s\"");
inline constexpr char MSG_ERR_READ_CALLBACK[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.errReadLocalFileFromCallback",
                       "Cannot read data from callback for file: \"%s\"");
inline constexpr char MSG_NO_OPEN_LOCAL_READ[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noOpenLocalFileRead", "Cannot open local file for read.");
inline constexpr char MSG_NO_OPEN_LOCAL_WRITE[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noOpenLocalFileWrite", "Cannot open local file for write.");
inline constexpr char MSG_NO_OPEN_LOCAL_SYMLINK[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noOpenLocalSymlink", "Cannot open local symlink for read.");
inline constexpr char MSG_NO_WRITE_LOCAL_FILE[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noWriteLocalFile", "Cannot write to local file.");
inline constexpr char MSG_NO_WRITE_READER[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noWriteReaderProc", "Cannot write to reader procedure.");
inline constexpr char MSG_NO_CREATE_HOST_DIR[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.noCreateHostDir", "Cannot create directory on host machine.");
inline constexpr char MSG_NO_CREATE_SYMLINK[] =
    "@&!*@*@(msg.HGFileCopy.noCreateSymLink.copy)Cannot create symlink on host machine.\n"
    "Canceling the copy operation.\n";
inline constexpr char MSG_NO_GUEST_OPEN[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noGuestOpen", "Cannot open file on virtual machine.");
inline constexpr char MSG_NO_GUEST_READ[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noGuestRead", "Cannot read file on virtual machine.");
inline constexpr char MSG_NO_GUEST_WRITE[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noGuestWrite", "Cannot write file to virtual machine.");
inline constexpr char MSG_GUEST_WROTE_NOTHING[] =
    HGFILECOPY_MESSAGE("msg.dnd.noGuestWrite", "Cannot write file to virtual machine.");
inline constexpr char MSG_NO_GUEST_CLOSE[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noGuestClose", "Cannot close file on virtual machine.");
inline constexpr char MSG_NO_GUEST_GET_ATTR[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.noGuestGetAttr", "Cannot get attributes of file on virtual machine.");
inline constexpr char MSG_NO_GUEST_OPEN_SEARCH[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.noGuestOpenSearch", "Cannot copy files from virtual machine.");
inline constexpr char MSG_NO_GUEST_SEARCH_READ[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.noGuestSearchRead", "Cannot copy files from virtual machine.");
inline constexpr char MSG_NO_GUEST_SEARCH_CLOSE[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.noGuestSearchClose", "Cannot copy files from virtual machine.");
inline constexpr char MSG_NO_CREATE_DIR[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.noCreateDir", "Cannot create directory on virtual machine.");
inline constexpr char MSG_NO_SYMLINK_CREATE[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.noSymlinkCreate", "Cannot create symlink on virtual machine.");
inline constexpr char MSG_SYMLINK_NOT_SUPPORTED[] =
    "@&!*@*@(msg.HGFileCopy.symLinkNotSupported)You have attempted to copy one or more symbolic "
    "links to a guest OS that can not accept it. This might be because the guest file system does "
    "not support symbolic links or because you have not updated Zorvan Tools. Canceling the copy "
    "operation.";
inline constexpr char MSG_FILE_NAME_TOO_LONG[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.fileNameTooLong", "The name of the file in the virtual machine is too long.");
inline constexpr char MSG_TARGET_TOO_LONG[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.fileNameTooLongCopy",
                       "The target name of the symlink in the virtual machine is too long.");
inline constexpr char MSG_SYMLINK_NAME_TOO_LONG[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.symlinkNameTooLong",
                       "The name of the symlink in the virtual machine is too long.");
inline constexpr char MSG_NAME_TOO_LONG_REMOTE[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.nameTooLongRemote", "Remote file name is too long.");
inline constexpr char MSG_NAME_TOO_LONG_LOCAL[] =
    HGFILECOPY_MESSAGE("msg.HGFileCopy.nameTooLongLocal", "Local file name is too long.");
inline constexpr char MSG_NAME_CANT_CONVERT[] = HGFILECOPY_MESSAGE(
    "msg.HGFileCopy.fileNameCantConvertDnD",
    "The name of the file in the virtual machine could not be converted to native format.");

// The copy goes on without them.
inline constexpr char MSG_LEFT_OUT[] =
    "@&!*@*@(msg.HGFileCopy.leftOut)Sockets, pipes and devices can't be copied. Left out: \"%s\" "
    "(%u in all).\n";

#undef HGFILECOPY_MESSAGE
