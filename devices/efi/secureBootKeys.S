/* The certificates with which the databases of secure boot begin: see secureBootVariables.cc. */
        .section .rodata
        .globl  microsoftKEK2011, microsoftUEFI2011, microsoftWindows2011, zorvanSigning
        .globl  secureBootKeysEnd
microsoftKEK2011:
        .incbin "devices/efi/keys/microsoftKEK2011.der"
microsoftUEFI2011:
        .incbin "devices/efi/keys/microsoftUEFI2011.der"
microsoftWindows2011:
        .incbin "devices/efi/keys/microsoftWindows2011.der"
zorvanSigning:
        .incbin "devices/efi/keys/zorvanSigning.der"
secureBootKeysEnd:
        .section .note.GNU-stack, "", @progbits
