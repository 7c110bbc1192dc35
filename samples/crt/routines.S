/* Where the C library of a game would be. The recompiled program calls the runtime's routines instead, as crt.toml
   says; these here would fail each of its checks. */

.section .text.entry,"ax",@progbits
.irp name, \
    RtlAllocateHeap, RtlFreeHeap, RtlSizeHeap, RtlReAllocateHeap, \
    CreateFileA, ReadFile, WriteFile, SetFilePointer, CloseHandle, \
    FindFirstFileA, FindNextFileA, FindClose, CreateDirectoryA, RemoveDirectoryA, \
    CopyFileA, MoveFileA, DeleteFileA, \
    memset, memcpy, lstrcatA, lstrlenA, strtok, \
    ConvertThreadToFiber, CreateFiber, SwitchToFiber, DeleteFiber
  .globl \name
  .type \name,@function
  .p2align 4
\name:
  li 3, -1
  blr
  .size \name, 8
.endr
