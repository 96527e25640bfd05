/* The module "vmm" of the monitor's image: all that the process looks up in the monitor by name.

   The image is linked, loaded and mapped, but its code never runs: the functions below only have
   addresses, and the monitor's own code (monitor/) does what they stand for. */

#define STUB hlt; .balign 16, 0xf4

        /* A variable and its entry in the table of its class: 40 bytes of name, place, size. */
        .macro SHARED_VARIABLE class, name, size
        .section .shared_\class, "aw", @nobits
        .balign 64
.Lvariable\@:
        .skip   \size
        .section .shared_\class\()_meta, "a", @progbits
.Lentry\@:
        .ascii  "\name"
        .org    .Lentry\@ + 40
        .long   .Lvariable\@ - .Lstart_\class, \size
        .endm

        /* The process tells functions by their distance from Monitor_Init, in steps of 16 bytes. */
        .macro FUNCTION name
        .text
        .globl  \name
        .type   \name, @function
\name:  STUB
        .size   \name, . - \name
        .section .scb, "a", @progbits
.Lentry\@:
        .ascii  "\name"
        .org    .Lentry\@ + 80
        .quad   \name, 0
        .endm

        .macro CLASS_START class
        .section .shared_\class, "aw", @nobits
        .balign 64
.Lstart_\class:
        .endm

        /* The copies of the virtual CPUs share no cache line. */
        .macro CLASS_END class
        .section .shared_\class, "aw", @nobits
        .balign 64
        .endm

        .irp    class, per_vm_qev, inter_vcpu_qev, per_vcpu_qev, per_vm, inter_vcpu, per_vcpu
        CLASS_START \class
        .endr

        .text
        .balign 16
        .globl  Monitor_Init
        .type   Monitor_Init, @function
Monitor_Init:
        STUB
        .size   Monitor_Init, . - Monitor_Init

#define SHARED(class, name, size) SHARED_VARIABLE class, name, size
#define CALLBACK(name) FUNCTION name
#include "monitor/interface.inc"

        /* Classes that only the monitor itself uses. */
        SHARED_VARIABLE per_vm, "monitorPrivate", 64
        SHARED_VARIABLE inter_vcpu, "monitorPrivate", 64
        SHARED_VARIABLE per_vcpu, "monitorPrivate", 64

        .irp    class, per_vm_qev, inter_vcpu_qev, per_vcpu_qev, per_vm, inter_vcpu, per_vcpu
        CLASS_END \class
        .endr

        /* Interrupts 0 to 255; that of vector 14 takes two places. */
        .text
        .globl  int_0
        .type   int_0, @function
int_0:  .fill   257 * 16, 1, 0xf4
        .size   int_0, . - int_0

        .section .rodata, "a", @progbits
        .quad   __vmm_pathnames_start, numVCPUsAsAddr

        /* Where Monitor_Init could fail: its address, kind 4 (NOT_REACHED), file and line. */
        .section .assert_info, "a", @progbits
        .quad   Monitor_Init
        .long   4
        .long   .Lpath + (1 << 16)
        .section ".assert_pathname_monitor/image/vmm.S", "a", @progbits
.Lpath: .byte   0

        /* Where the linker puts the monitor: code, data, and the rest. */
        .globl  MONITOR_READONLY_LINKER_VA, MONITOR_DATA_VA, MONITOR_VA
        .set    MONITOR_READONLY_LINKER_VA, 0xfffffffffc800000
        .set    MONITOR_DATA_VA, 0xfffffffffca00000
        .set    MONITOR_VA, 0xfffffffffd400000

        .section .note.GNU-stack, "", @progbits
