/* The modules of the monitor's image, each a file in a section of its name. */
        .macro MODULE name, file="variant.o"
        .section "\name\().vmm64", "", @progbits
        .balign 16
        .incbin "\file"
        .endm

        MODULE  vmm, "vmm.o"
        .irp    name, vprobe-vprobe, vprobe-none, hv-vt, hv-svm, gphys-ept, gphys-npt
        MODULE  \name
        .endr
        .irp    name, callstack-callstack, callstack-none, vmce-vmce, vmce-none
        MODULE  \name
        .endr
        .irp    name, viommu-vvtd, viommu-amd, viommu-none, gi-gi, gi-none
        MODULE  \name
        .endr
        .irp    name, pvscsi-pvscsi, buslogic-buslogic, ahci-ahci, nvme-nvme, qat-qat, pcip-pcip
        MODULE  \name
        .endr
        .irp    name, vorivi3-vorivi3, qevnet3-qevnet3, zorud-vrdma
        MODULE  \name
        .endr
