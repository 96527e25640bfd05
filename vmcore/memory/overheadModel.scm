;; What a virtual machine costs its host beside the guest's memory.
;;
;; The process evaluates this program at power-on and asks it for
;;
;;     (get-itemized-qev-overheads RESTORING)  a list of (CATEGORY PAGES KIND)
;;     (get-qev-overheads RESTORING)           the sums (ANONYMOUS PAGED NONPAGED) in pages
;;     (get-epc-size)                          pages of protected memory for enclaves
;;     (svga-get-fb-size-in-bytes RESTORING GUEST-ID PRESENT VGA-ONLY USE-3D LIMIT)
;;     (svga-get-primary-size-in-bytes ...)    the same arguments
;;
;; RESTORING is true when a saved machine is restored: it needs the sizes it was saved with. Pages
;; have 4,096 bytes. Categories are the numbers of ovhdMemCategories.inc. Kinds are
;;
;;     0 process memory that stays locked   1 monitor memory   2 device memory that stays locked
;;     3 the guest's memory   4 heap   5 static data and thread stacks   6 program text
;;
;; Locked memory (kinds 0, 1 and 2) is what the host must be able to spare before the machine
;; starts, so those numbers are what the process and the monitor allocate. Heap numbers are limits
;; that a busy machine stays below; the screens' and renderers' pools refuse to grow beyond them.
;;
;; "memsize" must be read with vmconfig-getlong: the question may be about another memory size than
;; the configured one.

;; ---- Guest systems: the names of "guestOS", sorted, and their numbers ----

(define guest-ids
  (list
    (cons "amazonlinux2-64" 0x505e)
    (cons "asianux3" 0x501f)
    (cons "asianux3-64" 0x5020)
    (cons "asianux4" 0x501f)
    (cons "asianux4-64" 0x5020)
    (cons "asianux5-64" 0x5022)
    (cons "asianux7-64" 0x5022)
    (cons "asianux8-64" 0x5022)
    (cons "centos" 0x5058)
    (cons "centos-64" 0x5059)
    (cons "centos6" 0x505a)
    (cons "centos6-64" 0x505b)
    (cons "centos7-64" 0x505c)
    (cons "centos8-64" 0x505d)
    (cons "coreos-64" 0x5022)
    (cons "darwin" 0x503a)
    (cons "darwin-64" 0x503b)
    (cons "darwin10" 0x503c)
    (cons "darwin10-64" 0x503d)
    (cons "darwin11" 0x503e)
    (cons "darwin11-64" 0x503f)
    (cons "darwin12-64" 0x5040)
    (cons "darwin13-64" 0x5041)
    (cons "darwin14-64" 0x5042)
    (cons "darwin15-64" 0x5043)
    (cons "darwin16-64" 0x5044)
    (cons "darwin17-64" 0x5045)
    (cons "darwin18-64" 0x5046)
    (cons "debian10" 0x502a)
    (cons "debian10-64" 0x502b)
    (cons "debian4" 0x502a)
    (cons "debian4-64" 0x502b)
    (cons "debian5" 0x502a)
    (cons "debian5-64" 0x502b)
    (cons "debian6" 0x502a)
    (cons "debian6-64" 0x502b)
    (cons "debian7" 0x502a)
    (cons "debian7-64" 0x502b)
    (cons "debian8" 0x502a)
    (cons "debian8-64" 0x502b)
    (cons "debian9" 0x502a)
    (cons "debian9-64" 0x502b)
    (cons "dos" 0x5001)
    (cons "eComStation" 0x501b)
    (cons "eComStation2" 0x501c)
    (cons "fedora" 0x501f)
    (cons "fedora-64" 0x5020)
    (cons "freeBSD" 0x502e)
    (cons "freeBSD-64" 0x502f)
    (cons "freeBSD11" 0x5030)
    (cons "freeBSD11-64" 0x5031)
    (cons "freeBSD12" 0x5032)
    (cons "freeBSD12-64" 0x5033)
    (cons "linux" 0x5025)
    (cons "longhorn" 0x500c)
    (cons "longhorn-64" 0x500d)
    (cons "mandrake" 0x501f)
    (cons "mandrake-64" 0x5020)
    (cons "mandriva" 0x501f)
    (cons "mandriva-64" 0x5020)
    (cons "netware4" 0x5049)
    (cons "netware5" 0x504a)
    (cons "netware6" 0x504b)
    (cons "nld9" 0x501f)
    (cons "nt4" 0x5006)
    (cons "oes" 0x501f)
    (cons "openserver5" 0x5047)
    (cons "openserver6" 0x5047)
    (cons "opensuse" 0x501f)
    (cons "opensuse-64" 0x5020)
    (cons "oraclelinux" 0x5052)
    (cons "oraclelinux-64" 0x5053)
    (cons "oraclelinux6" 0x5054)
    (cons "oraclelinux6-64" 0x5055)
    (cons "oraclelinux7-64" 0x5056)
    (cons "oraclelinux8-64" 0x5057)
    (cons "os2" 0x501a)
    (cons "os2experimental" 0x501a)
    (cons "other" 0x5027)
    (cons "other-64" 0x5028)
    (cons "other24xlinux" 0x501d)
    (cons "other24xlinux-64" 0x501e)
    (cons "other26xlinux" 0x501f)
    (cons "other26xlinux-64" 0x5020)
    (cons "other3xlinux" 0x5021)
    (cons "other3xlinux-64" 0x5022)
    (cons "other4xlinux" 0x5023)
    (cons "other4xlinux-64" 0x5024)
    (cons "otherlinux" 0x5025)
    (cons "otherlinux-64" 0x5026)
    (cons "redhat" 0x501f)
    (cons "rhel2" 0x501d)
    (cons "rhel3" 0x501d)
    (cons "rhel3-64" 0x501e)
    (cons "rhel4" 0x501f)
    (cons "rhel4-64" 0x5020)
    (cons "rhel5" 0x501f)
    (cons "rhel5-64" 0x5020)
    (cons "rhel6" 0x502c)
    (cons "rhel6-64" 0x502d)
    (cons "rhel7" 0x502c)
    (cons "rhel7-64" 0x502d)
    (cons "rhel8-64" 0x502d)
    (cons "sjds" 0x501d)
    (cons "sles" 0x501f)
    (cons "sles-64" 0x5020)
    (cons "sles10" 0x501f)
    (cons "sles10-64" 0x5020)
    (cons "sles11" 0x501f)
    (cons "sles11-64" 0x5020)
    (cons "sles12" 0x501f)
    (cons "sles12-64" 0x5020)
    (cons "sles15-64" 0x5022)
    (cons "solaris10" 0x5037)
    (cons "solaris10-64" 0x5038)
    (cons "solaris11-64" 0x5039)
    (cons "solaris6" 0x5034)
    (cons "solaris7" 0x5034)
    (cons "solaris8" 0x5035)
    (cons "solaris9" 0x5036)
    (cons "suse" 0x501f)
    (cons "suse-64" 0x5020)
    (cons "turbolinux" 0x501f)
    (cons "turbolinux-64" 0x5020)
    (cons "ubuntu" 0x5029)
    (cons "ubuntu-64" 0x5020)
    (cons "unixware7" 0x5048)
    (cons "whistler" 0x5008)
    (cons "win2000" 0x5007)
    (cons "win2000AdvServ" 0x5007)
    (cons "win2000Pro" 0x5007)
    (cons "win2000Serv" 0x5007)
    (cons "win31" 0x5002)
    (cons "win95" 0x5003)
    (cons "win98" 0x5004)
    (cons "windows7" 0x5010)
    (cons "windows7-64" 0x5011)
    (cons "windows7Server64Guest" 0x5012)
    (cons "windows7srv-64" 0x5012)
    (cons "windows8" 0x5013)
    (cons "windows8-64" 0x5014)
    (cons "windows8srv-64" 0x5015)
    (cons "windows9" 0x5016)
    (cons "windows9-64" 0x5017)
    (cons "windows9srv-64" 0x5018)
    (cons "winHyperV" 0x5019)
    (cons "winLonghorn64Guest" 0x500d)
    (cons "winLonghornGuest" 0x500c)
    (cons "winMe" 0x5005)
    (cons "winNetBusiness" 0x500a)
    (cons "winNetDatacenter" 0x500a)
    (cons "winNetDatacenter-64" 0x500b)
    (cons "winNetEnterprise" 0x500a)
    (cons "winNetEnterprise-64" 0x500b)
    (cons "winNetStandard" 0x500a)
    (cons "winNetStandard-64" 0x500b)
    (cons "winNetWeb" 0x500a)
    (cons "winNT" 0x5006)
    (cons "winServer2008Cluster-32" 0x500c)
    (cons "winServer2008Cluster-64" 0x500d)
    (cons "winServer2008Datacenter-32" 0x500c)
    (cons "winServer2008Datacenter-64" 0x500d)
    (cons "winServer2008DatacenterCore-32" 0x500c)
    (cons "winServer2008DatacenterCore-64" 0x500d)
    (cons "winServer2008Enterprise-32" 0x500c)
    (cons "winServer2008Enterprise-64" 0x500d)
    (cons "winServer2008EnterpriseCore-32" 0x500c)
    (cons "winServer2008EnterpriseCore-64" 0x500d)
    (cons "winServer2008SmallBusiness-32" 0x500c)
    (cons "winServer2008SmallBusiness-64" 0x500d)
    (cons "winServer2008SmallBusinessPremium-32" 0x500c)
    (cons "winServer2008SmallBusinessPremium-64" 0x500d)
    (cons "winServer2008Standard-32" 0x500c)
    (cons "winServer2008Standard-64" 0x500d)
    (cons "winServer2008StandardCore-32" 0x500c)
    (cons "winServer2008StandardCore-64" 0x500d)
    (cons "winServer2008Web-32" 0x500c)
    (cons "winServer2008Web-64" 0x500d)
    (cons "winVista" 0x500e)
    (cons "winVista-64" 0x500f)
    (cons "winXPHome" 0x5008)
    (cons "winXPPro" 0x5008)
    (cons "winXPPro-64" 0x5009)
    (cons "zorvan-glimra-64" 0x5051)
    (cons "zulkernel" 0x504c)
    (cons "zulkernel5" 0x504d)
    (cons "zulkernel6" 0x504e)
    (cons "zulkernel65" 0x504f)
    (cons "zulkernel7" 0x5050)))

(define (find-guest name rows)
  (cond ((null? rows) 0)
        ((string-ci=? name (car (car rows))) (cdr (car rows)))
        ((string-ci<? name (car (car rows))) 0)
        (else (find-guest name (cdr rows)))))

;; 0 for a system that isn't known.
(define (guest-id)
  (define name (vmconfig-getstr () "guestOS"))
  (define hint (vmconfig-getstr () "hint.guestOS"))
  (cond ((string? name) (find-guest name guest-ids))
        ((string? hint) (find-guest hint guest-ids))
        (else 0)))

;; Systems up to Windows Me and NT 4, and OS/2, whose drivers fail with more than 16 MB of video
;; memory.
(define (old-video-driver? id)
  (or (and (>= id 0x5001) (<= id 0x5006))
      (and (>= id 0x501a) (<= id 0x501c))))

(define (darwin? id) (and (>= id 0x503a) (<= id 0x5046)))

;; ---- Units and settings ----

(define (mb->pages mb) (arithmetic-shift mb 8))
(define (bytes->pages bytes) (arithmetic-shift (+ bytes 4095) -12))
(define (divide-up a b) (/ (+ a b -1) b))
(define (when-true flag pages) (if flag pages 0))

(define (set? key) (vmconfig-getbool #f key))
(define (host? name) (if (hostconfig-getbool name) #t #f))
(define (host-number name)
  (let ((value (hostconfig-getint name)))
    (if (null? value) 0 (max 0 value))))

;; A feature of the virtual hardware, which the configuration can force on or off.
(define (hardware? feature first-version)
  (if (vmconfig-notset feature)
      (>= (vmconfig-getlong 1 "virtualHW.version") first-version)
      (vmconfig-getbool #f feature)))

(define (num-vcpus) (max 1 (vmconfig-getlong 1 "numVCPUs")))
(define (guest-pages) (mb->pages (max 0 (vmconfig-getlong 32 "memsize"))))

;; The number of devices PREFIX0, PREFIX1, ... below LIMIT that are present and for which
;; (test NAME) holds.
(define (count-devices prefix limit test)
  (define (from n)
    (if (>= n limit)
        0
        (let ((name (string-append prefix (tostring n))))
          (+ (if (set? (string-append name ".present")) (if (test name) 1 0) 0)
             (from (+ n 1))))))
  (from 0))

(define (any? name) #t)
(define (is-kind? kind)
  (lambda (name) (string-ci=? kind (vmconfig-getstr "" (string-append name ".virtualDev")))))

;; ---- Guest-physical address space ----

;; Pages from 0 to the end of memory: the hole below 4 GB moves what it covers above them, and so
;; does the one that some processors keep for their interconnect.
(define (address-space-pages guest-pages)
  (define hole-mb
    (cond ((not (vmconfig-notset "pciHole.dynStart")) (vmconfig-getlong 3072 "pciHole.dynStart"))
          (else (vmconfig-getlong 3072 "pciHole.start"))))
  (define hole-start (mb->pages (min 4096 (max 0 hole-mb))))
  (define below (if (> guest-pages hole-start) (+ guest-pages (- 0x100000 hole-start)) guest-pages))
  (define ht-start (vmconfig-getint64 0 "mainMem.htHoleStartPPN"))
  (define ht-size (vmconfig-getint64 0 "mainMem.htHoleSize"))
  (define above (if (and (> ht-start 0) (> below ht-start)) (+ below (max 0 ht-size)) below))
  (define mmio
    (if (set? "pciPassthru.use64bitMMIO")
        (mb->pages (* 1024 (max 0 (vmconfig-getlong 64 "pciPassthru.64bitMMIOSizeGB"))))
        0))
  (define phys-bits (vmconfig-getlong 0 "monitor.phys_bits"))
  (min (+ above mmio)
       (arithmetic-shift 1 (- (if (and (>= phys-bits 32) (<= phys-bits 52)) phys-bits 45) 12))))

;; A tree of page tables with 512 entries each over that many pages.
(define (page-table-pages pages)
  (+ (divide-up pages 0x200) (divide-up pages 0x40000) (divide-up pages 0x8000000) 1))

;; ---- Disks with I/O filters ----

(define (disk-key n name) (string-append "#disk" (tostring n) name))

(define (filters-of n)
  (string-tokenize (vmconfig-getstr "" (disk-key n ".ddb.iofilters")) "," " "))

(define (member? name names)
  (cond ((null? names) #f)
        ((string-ci=? name (car names)) #t)
        (else (member? name (cdr names)))))

(define (sum-filters names bytes-of)
  (if (null? names) 0 (+ (bytes-of (car names)) (sum-filters (cdr names) bytes-of))))

(define (add-new names known)
  (cond ((null? names) known)
        ((member? (car names) known) (add-new (cdr names) known))
        (else (add-new (cdr names) (cons (car names) known)))))

;; Requests that a disk has under way at most.
(define max-disk-ios 64)

;; Disks are numbered in sets of 100, each without gaps. `visit` turns what has been found so far
;; and a disk's number into what has been found with that disk.
(define (fold-disks visit found)
  (define (within n end found)
    (cond ((= n end) found)
          ((null? (vmconfig-getstr () (disk-key n ".label"))) found)
          (else (within (+ n 1) end (visit found n)))))
  (define (sets first found)
    (if (>= first 1000) found (sets (+ first 100) (within first (+ first 100) found))))
  (sets 0 found))

(define (filter-heap-bytes)
  (fold-disks
    (lambda (bytes n)
      (let ((filters (filters-of n)))
        (if (null? filters)
            bytes
            (+ bytes 0x3a00
               (sum-filters filters
                 (lambda (name)
                   (+ (host-number (string-append name ".static"))
                      (* max-disk-ios (host-number (string-append name ".per-io"))))))))))
    0))

(define (filter-mapped-bytes)
  (fold-disks
    (lambda (bytes n)
      (let ((filters (filters-of n))
            (capacity-mb (max 0 (vmconfig-getint64 0 (disk-key n ".capacityMB")))))
        (if (null? filters)
            bytes
            (+ bytes 0x3600
               (sum-filters filters
                 (lambda (name)
                   (* capacity-mb (host-number (string-append name ".per-mb")))))))))
    0))

;; What a filter needs once, however many disks have it.
(define (filter-global-bytes)
  (sum-filters (fold-disks (lambda (names n) (add-new (filters-of n) names)) ())
               (lambda (name) (host-number (string-append name ".global")))))

;; ---- Graphics ----

(define (vga-only?) (and (hardware? "svga.allowVgaOnlyMode" 10) (set? "svga.vgaOnly")))
(define (use-3d?)
  (and (not (vga-only?)) (hardware? "mks.enable3d.available" 4) (set? "mks.enable3d")))
(define (guest-backed?) (and (not (vga-only?)) (hardware? "svga.enableGBObjects" 11)))
(define (svga-present?) (vmconfig-getbool #t "svga.present"))

;; Enough for the firmware, text and a first picture.
(define min-fb-bytes 0x400000)
;; All displays of the largest supported arrangement.
(define max-fb-bytes 0x8000000)

(define (wanted-video-bytes guest limit)
  (define wanted
    (if (vmconfig-getbool #t "svga.autodetect")
        max-fb-bytes
        (vmconfig-getlong 0x1000000 "svga.vramSize")))
  (define bytes (max min-fb-bytes (min wanted limit)))
  (bitwise-and (if (old-video-driver? guest) (min bytes 0x1000000) bytes) -4096))

;; Boot loaders and other systems set modes in it, whatever the guest's usual driver draws into.
(define (svga-get-fb-size-in-bytes restoring guest present vga-only use-3d limit)
  (cond ((not present) 0)
        (restoring (vmconfig-getlong max-fb-bytes "skelp.checkpointFBSize"))
        (vga-only min-fb-bytes)
        (else (wanted-video-bytes guest limit))))

;; What all displays together may take, wherever they are kept.
(define (svga-get-primary-size-in-bytes restoring guest present vga-only use-3d limit)
  (cond ((not present) 0)
        (restoring
          (vmconfig-getlong (vmconfig-getlong max-fb-bytes "skelp.checkpointFBSize")
                            "skelp.checkpointSVGAPrimarySize"))
        (vga-only min-fb-bytes)
        (else (wanted-video-bytes guest limit))))

(define (graphics-memory-pages restoring)
  (define most (if (hardware? "svga.maxGraphicsMemory3GB" 16) 0x300000 0x200000))
  (define configured (max 0x8000 (min most (vmconfig-getlong 0x40000 "svga.graphicsMemoryKB"))))
  (define saved (vmconfig-getlong 0 "skelp.svga.graphicsMemoryKB"))
  (arithmetic-shift (if (and restoring (> saved 0)) saved configured) -2))

;; Without objects in guest memory, the host keeps them all.
(define (host-object-pages)
  (define bytes (vmconfig-getlong 0x30000000 "svga.hostMinimumMemorySize"))
  (bytes->pages (min 0x40000000 (max 0 bytes))))

;; Which renderers the screens may use: -1 leaves it to the host.
(define (accelerated?)
  (and (not (= (vmconfig-gettristate -1 "mks.allowAcceleratedRenderers") 0))
       (not (= (vmconfig-gettristate -1 "mks.enableGLRenderer") 0))
       (not (string-ci=? (vmconfig-getstr "automatic" "mks.use3dRenderer") "software"))))
(define (gl-for-screens?) (= (vmconfig-gettristate -1 "mks.prefer3dRenderer") 1))
(define (llvm-memory-mb) (max 0 (vmconfig-getlong 48 "mks.sw.llvmMemory")))
(define (software-3d?) (not (= (vmconfig-gettristate -1 "mks.enableSoftwareRenderer") 0)))

;; ---- Enclaves and persistent memory ----

(define (get-epc-size)
  (define mb (vmconfig-getlong 0 "sgx.epcSize"))
  (if (and (> mb 0) (hardware? "sgx.available" 17) (host? "sgx-capable")) (mb->pages mb) 0))

(define (nvdimm-pages)
  (define (from n)
    (let ((name (string-append "nvdimm0:" (tostring n))))
      (if (set? (string-append name ".present"))
          (+ (mb->pages (max 0 (vmconfig-getint64 0 (string-append name ".size")))) (from (+ n 1)))
          0)))
  (if (and (set? "nvdimm0.present") (hardware? "nvdimm.available" 14)) (from 0) 0))

;; ---- All categories ----

;; What the software processor makes of the guest's code (vmmon/soft), with its tables: 9 MiB for each
;; part that all processors share, and 57 MiB for each processor. "code-parts" depends on the host's
;; memory, on "memsize" and on "numVCPUs".
(define (translation-pages vcpus)
  (+ (* (mb->pages 9) (host-number "code-parts")) (* (mb->pages 57) vcpus)))

(define (get-itemized-qev-overheads restoring)
  ;; The machine
  (define vcpus (num-vcpus))
  (define guest (guest-id))
  (define memory (guest-pages))
  (define epc (get-epc-size))
  (define space (address-space-pages (+ memory epc (nvdimm-pages))))
  (define nested-tables (page-table-pages space))
  (define table-copies
    (if (vmconfig-getbool (not (host? "in-any-vm")) "gphys.shareNPT") 1 vcpus))
  (define intel (host? "is-intel"))

  ;; Its features
  (define vbs (and (set? "windows.vbs.enabled") (hardware? "windows.vbs.available" 14)))
  (define vhv (or (and (hardware? "vhv.enable" 9) (set? "vhv.enable")) vbs))
  (define execute-control
    (and vbs (host? "mbx-capable") (vmconfig-getbool #t "vvt.simMBX.permitted")))
  (define integrity
    (and (set? "guestIntegrity.enable") (hardware? "guestIntegrity.available" 13)))
  (define probes (set? "vprobe.enable"))
  (define tolerant (set? "ftcpt.enabled"))
  (define call-stacks (set? "monitor.callstack"))
  (define efi
    (string-ci=? (vmconfig-getstr (if (darwin? guest) "efi" "bios") "firmware") "efi"))

  ;; Its devices
  (define nics (count-devices "ethernet" 10 any?))
  (define pvscsis (count-devices "scsi" 4 (is-kind? "pvscsi")))
  (define large-pvscsis
    (count-devices "scsi" 4
      (lambda (name)
        (and ((is-kind? "pvscsi") name)
             (> (vmconfig-getlong 16 (string-append name ".maxTargets")) 16)))))
  (define sas (count-devices "scsi" 4 (is-kind? "lsisas1068")))
  (define lsis (+ sas (count-devices "scsi" 4 (is-kind? "lsilogic"))))
  (define buslogics (- (count-devices "scsi" 4 any?) pvscsis lsis))
  (define satas (count-devices "sata" 4 any?))
  (define nvmes (count-devices "nvme" 4 any?))
  (define passthrough (count-devices "pciPassthru" 16 any?))
  (define functions
    (count-devices "pciPassthru" 16
      (lambda (name)
        (if (parse-dec-sbdf (vmconfig-getstr (vmconfig-getstr "" (string-append name ".id"))
                                             (string-append name ".pfId")))
            #t #f))))
  ;; A plug-in keeps its device's state for checkpoints.
  (define plugin-state
    (if (vmconfig-getbool #t "qev.plugin.vmiop.checkpointAllowed") (mb->pages passthrough) 0))

  ;; Its graphics
  (define svga (svga-present?))
  (define vga (vga-only?))
  (define gb (guest-backed?))
  (define 3d (and svga (use-3d?)))
  (define dx (and 3d (hardware? "svga.enableDX" 12)))
  (define frame-buffer
    (bytes->pages (svga-get-fb-size-in-bytes restoring guest svga vga 3d 0x10000000)))
  (define primary
    (bytes->pages (svga-get-primary-size-in-bytes restoring guest svga vga 3d 0x10000000)))
  (define gl (and svga (accelerated?) (or 3d (gl-for-screens?))))
  (define graphics-memory (if 3d (graphics-memory-pages restoring) 0))

  ;; The process's heap: its own needs, and requests under way
  (define heap-mb
    (+ 26 8 (when-true 3d 8) (when-true probes 15) (/ vcpus 16)
       (* 2 pvscsis) (* 4 large-pvscsis) (* 4 passthrough) (* 2 functions)))
  (define tracking
    (if (set? "qev.allocTrack.enabled")
        (* 4096 (max 1 (vmconfig-getlong 1 "qev.allocTrack.mode")))
        0))

  (list
    ;; The monitor
    (list 0 (* 98 vcpus) 1)
    (list 1 (divide-up space 1024) 1)
    (list 2 (divide-up (divide-up space 0x200) 128) 1)
    (list 3 (divide-up (divide-up space 0x40000) 512) 1)
    (list 4 1 1)
    (list 5 (* 2 vcpus) 1)
    (list 6 (* 24 vcpus) 1)
    (list 7 (if (host? "software-processor") (translation-pages vcpus) (* 513 vcpus)) 1)
    (list 8 (* 4 vcpus) 1)
    (list 9 (+ (divide-up space 0x80000) 8) 1)
    (list 10 (* 2 vcpus) 1)
    (list 11 vcpus 1)
    (list 12 (* 3 vcpus) 1)
    (list 13 (when-true vhv (* 8 vcpus)) 1)
    (list 14 (when-true vhv (* 128 vcpus)) 1)
    (list 15 (when-true vhv (* (if execute-control 128 64) vcpus)) 1)
    (list 16 (when-true vhv (page-table-pages (divide-up memory 512))) 1)
    (list 17 (when-true (not intel) vcpus) 1)
    (list 18 (when-true call-stacks (* 64 vcpus)) 1)
    (list 19 (* 4 vcpus) 1)
    (list 20 512 1)
    (list 21 (* 16 vcpus) 1)
    (list 22 (* 16 vcpus) 1)
    (list 23 (* 8 vcpus) 1)
    (list 24 (* 10 vcpus) 1)
    (list 25 (max 0 (vmconfig-getlong 256 "gphys.quota.traced")) 1)
    (list 26 (* nested-tables table-copies) 1)
    (list 27 (when-true integrity nested-tables) 1)
    (list 28 (max 0 (vmconfig-getlong 512 "gphys.quota.notrace")) 1)
    (list 29 2 1)
    (list 30 1 1)
    (list 31 8 1)
    (list 32 8 1)
    (list 33 nics 1)
    (list 34 (* 4 buslogics) 1)
    (list 35 (* 8 satas) 1)
    (list 36 (* 8 nvmes) 1)
    (list 37 (* 32 nvmes) 1)
    (list 38 (* 32 pvscsis) 1)
    (list 39 (* 16 lsis) 1)
    (list 40 (when-true tolerant (+ 256 (divide-up memory 0x8000))) 1)
    (list 41 (* 4 (+ buslogics lsis pvscsis satas nvmes)) 1)
    (list 42 (when-true probes (* 64 (+ vcpus 1))) 1)
    (list 43 (when-true (host? "pt-capable") (* 8 vcpus)) 1)

    ;; Shared with the monitor
    (list 44 (+ 512 (* 64 vcpus)) 0)
    (list 45 (+ (divide-up space 0x8000) 1) 0)
    (list 46 64 4)
    (list 47 (* 16 vcpus) 4)
    (list 48 64 4)
    (list 49 64 4)
    (list 50 16 4)
    (list 51 (+ (divide-up space 0x200) 64) 0)
    (list 52 (when-true probes 1024) 0)
    (list 53 16 0)
    (list 54 64 0)
    (list 55 1 0)
    (list 56 4 0)
    (list 57 2 0)

    ;; Devices and their firmware
    (list 58 (* 2 vcpus) 2)
    (list 59 1 2)
    (list 60 16 2)
    (list 61 (* 8 nics) 2)
    (list 62 (* 64 nics) 0)
    (list 63 1 2)
    (list 64 (when-true (> (- lsis sas) 0) 16) 2)
    (list 65 (* 16 lsis) 0)
    (list 66 (* 16 passthrough) 2)
    (list 67 (when-true (> pvscsis 0) 16) 2)
    (list 68 pvscsis 2)
    (list 69 (when-true (> sas 0) 16) 2)
    (list 70 (if efi 1024 128) 2)
    (list 71 (when-true (> satas 0) 16) 2)
    (list 72 (when-true (> nvmes 0) 16) 2)
    (list 73 (if (and efi (not (set? "efi.legacyBoot.enabled"))) 512 128) 2)
    (list 74 (bytes->pages (filter-heap-bytes)) 4)
    (list 75 (bytes->pages (filter-mapped-bytes)) 0)
    (list 76 (bytes->pages (filter-global-bytes)) 0)
    (list 77 (+ 256 (* 8 vcpus)) 2)
    (list 78 frame-buffer 2)
    (list 79 (when-true (and svga (not vga)) 512) 2)
    (list 80 4 2)
    (list 81 1 2)
    (list 82 16 2)
    (list 83 2 2)
    (list 84 2 2)
    (list 85 8 2)

    ;; The guest's memory, for the record
    (list 86 memory 3)

    ;; What the process gives the monitor
    (list 87 (when-true (not intel) (* 2 vcpus)) 0)
    (list 88 (when-true (not intel) 3) 0)
    (list 89 2 0)
    (list 90 (when-true vhv 2) 0)
    (list 91 vcpus 0)
    (list 92 (when-true vhv vcpus) 0)
    (list 93 (* 8 (+ passthrough functions)) 2)
    (list 96 (+ 9 (* 17 vcpus)) 0)
    (list 97 (* 10 vcpus) 0)
    (list 98 1024 0)
    (list 99 512 0)
    (list 100 (when-true tolerant 1024) 0)
    (list 101 (mb->pages 16) 4)
    (list 102 (when-true (set? "nvdimm0.present") 1) 2)
    (list 104 epc 2)

    ;; Graphics objects: tables that fill up with use
    (list 105 (when-true svga (if (or 3d gb) 8192 64)) 4)
    (list 106 (when-true (or 3d gb) 256) 4)
    (list 107 (when-true (and 3d (not gb)) 2048) 4)
    (list 108 (when-true (and 3d (not gb)) 512) 4)
    (list 109 (when-true (and 3d (not gb)) 512) 4)
    (list 110 (when-true (or 3d gb) 1024) 4)
    (list 111 (when-true 3d 1024) 4)
    (list 112 (when-true 3d 8192) 4)
    (list 113 (when-true 3d 2048) 4)
    (list 114 (when-true (or 3d gb) 512) 4)
    (list 115 (when-true dx 64) 4)
    (list 116 (when-true dx 16) 4)
    (list 117 (when-true dx 512) 4)
    (list 118 0 4)
    (list 119 (when-true dx 16) 4)
    (list 120 (when-true dx 64) 4)
    (list 121 (when-true dx 16) 4)
    (list 122 (when-true dx 16) 4)
    (list 123 (when-true dx 128) 4)
    (list 124 (when-true dx 1024) 4)
    (list 125 (when-true dx 512) 4)
    (list 126 (when-true dx 16384) 4)
    (list 127 (when-true dx 64) 4)
    (list 128 (when-true dx 128) 4)
    (list 129 (when-true 3d 16) 4)
    (list 130 (when-true 3d 16) 4)

    ;; The process itself
    (list 131 tracking 4)
    (list 132 0 4)
    (list 133 (mb->pages (max 0 (vmconfig-getlong 0 "qev.callstackMaxFootprintMB"))) 4)
    (list 134 10240 5)
    (list 135 3584 5)
    (list 136 (+ (mb->pages heap-mb) plugin-state) 4)
    (list 137 (mb->pages 4) 4)

    ;; Screens, remote displays and renderers: the limits of their pools
    (list 138 64 4)
    (list 139 512 4)
    (list 140 (+ (mb->pages 16) (* 2 graphics-memory)) 4)
    (list 141 (when-true (and 3d (not gb)) (+ (host-object-pages) (mb->pages 256))) 4)
    (list 142 (if gl (mb->pages 512) (mb->pages 16)) 4)
    (list 143 (if gl (mb->pages 512) (mb->pages 16)) 4)
    (list 144 (when-true (software-3d?) (mb->pages (llvm-memory-mb))) 4)
    (list 145 (+ (mb->pages 16) primary) 4)
    (list 146 (+ (mb->pages 16) primary) 4)
    (list 147 (+ (mb->pages 16) primary) 4)
    (list 148 (mb->pages 16) 4)
    (list 149 (when-true (set? "mks.enableHardwareVideo") (mb->pages 884)) 4)

    (list 150 16 4)
    (list 151 10 4)
    (list 152 (when-true tolerant (mb->pages 64)) 4)
    (list 153 64 4)
    (list 154 (mb->pages 28) 6)
    (list 155 15360 6)
    (list 156 (* (+ 3 vcpus (if (set? "vcpu.hotadd") 8 0) 64) 512) 5)))

;; ---- Sums ----

;; "sched.mem.qevMin" (MB) replaces the locked memory of process and devices.
(define (get-qev-overheads restoring)
  (define itemize-locked (vmconfig-notset "sched.mem.qevMin"))
  (define (sum items anonymous paged nonpaged)
    (if (null? items)
        (list anonymous paged nonpaged)
        (let ((rest (cdr items))
              (pages (car (cdr (car items))))
              (kind (car (cdr (cdr (car items))))))
          (cond ((= kind 1) (sum rest (+ anonymous pages) paged nonpaged))
                ((or (= kind 4) (= kind 5)) (sum rest anonymous (+ paged pages) nonpaged))
                ((and itemize-locked (or (= kind 0) (= kind 2)))
                 (sum rest anonymous paged (+ nonpaged pages)))
                (else (sum rest anonymous paged nonpaged))))))
  (sum (get-itemized-qev-overheads restoring)
       0 0 (mb->pages (+ 5 (max 0 (vmconfig-getlong 0 "sched.mem.qevMin"))))))

;; The program is complete.
#t
