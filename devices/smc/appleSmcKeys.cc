#include "devices/smc/appleSmcKeys.h"

#include <algorithm>
#include <string_view>

#include "lib/misc/encoding/bigEndian.h"

namespace {

// The keys in the order in which the guest can list them. Shorter names end in blanks.
constexpr char kNamesV0[] =
    "#KEY +LKS ACEN ACFP ACID AL! ALA0 ALA1 ALA2 ALA3 ALA4 ALA5 ALAT ALI0 ALI1 ALL0 ALL1 ALSC "
    "ALSF ALSL ALT0 ALT1 ALTH ALV0 ALV1 AUPO B0AC B0AP B0AV B0Al B0Am B0BI B0FC B0LI B0RI B0RM "
    "B0St B2DR B4PS B4PW BATP BC1V BC2V BC3V BIGE BISE BNum BRSC BSDC BSIn CLKT CRCB CRCU DPLM "
    "EPCA EPCF EPCI EPCV EPMA EPMI EPUA EPUF EPUI EPUV EVCT EVMD EVRD F0Ac F0ID F0Mn F0Mt F0Mx "
    "F0Sf F0Tg F1Ac F1ID F1Mn F1Mt F1Mx F1Sf F1Tg FNum FPhz FS! HDBS HDST HDSW HIBW IC0C IC0c "
    "ID0R ID0r IG0C IG0c IG1C IG1c IN0R IN0r IN1R IN1r IN2R IN2r IP0R IP0r LAcN LAtN LCCN LCCQ "
    "LCKA LCSA LCTN LCTQ LDSP LKSB LS! LSCF LSDD LSDU LSFD LSFU LSLB LSLF LSLN LSOF LSOO LSPV "
    "LSRB LSSB LSSE LSSS LSSV LSUP MACA MACM MACR MOCF MOCN MOHD MOHT MOLD MOLT MOST MO_X MO_Y "
    "MO_Z MSAL MSAR MSAc MSAg MSAm MSBC MSBP MSBc MSBp MSC0 MSC1 MSC2 MSC3 MSCP MSCR MSCS MSCT "
    "MSCa MSCb MSCc MSCd MSCl MSCm MSCn MSCo MSDW MSLD MSPA MSPS MSPZ MSSD MSSE MSSF MSSP MSSS "
    "MSTC MSTM MSTc MSTg MSTm MSWR NATJ NATi NTOK ONMI PC0C PD0R PG0C PG1C PHPC PN0R PN1R PN2R "
    "PP0R PTHC RBr REV RMde RPlt RSvn RVBF RVUF SAS! SDRd SIS! SM0x SM0y SM0z SPH0 SPHS SPHT "
    "SPHZ SPS! TB0T TC0D TC0P TG0D TG0H TTF0 TW0P Th0H Th1H Th2H Tm0P Ts0P UPRC VC0C VC0c VG0C "
    "VG0c VG1C VP0R VP0r zDBG zSCI ";
constexpr char kNamesV1[] =
    "#KEY $Adr $Num +LKS ADC0 ADC1 ADC2 ADC3 ADC4 ADC5 ADC6 ADC7 ADC8 ADC9 ADCa ADCb ADCc ADCd "
    "ADCe ADCf ADCg ADCh ADCi ADCj ADCk ADCl ADCm ADCn ALSC AUPO BATP BEMB BNum BSIn CLK! CLKC "
    "CLKH CLKS CLKT CLSD CLWK CRCA CRCB CRCC CRCF CRCK CRCR CRCU CRCa CRCb CRCc CRCr CRCu DID0 "
    "DID1 DM0C DM0F DM0I DM0M DM0P DM0S DM0T DM0b DM0g DM0h DM1C DM1F DM1I DM1M DM1P DM1S DM1T "
    "DM1b DM1g DM1h DMP! DMS! DPLM DT0A DT0B DT0C DT1A DT1B DT1C ECIP ECIT EECC ENV0 EPCA EPCF "
    "EPCI EPCV EPMA EPMI EPUA EPUF EPUI EPUV EVCT EVHF EVMD EVRD EVSL F0Ac F0ID F0Mn F0Mt F0Mx "
    "F0Tg FNum FPDc FRmn FRmp FS! FSDc G3AO G3WD HBKP HBKT HDBS HDST HDSW IAPC IAPc IC0C IC0R "
    "IC0c IC0r IC1C IC1c IC2C IC2c ID0R ID0r ID1R ID1r IH1R IH1r IH2R IH2r IM0C IM0c IN0R IN0r "
    "IN1R IN1r LAcN LAtN LC2D LC2E LCCC LCCN LCCQ LCKA LCKN LCLD LCLG LCSA LCTN LCTQ LDEN LDI2 "
    "LDKN LDLG LDS4 LDSP LDT1 LDT2 LDT4 LDTF LDWE LS! LSCF LSDD LSDU LSFD LSFU LSLB LSLF LSLN "
    "LSOF LSOO LSPV LSRB LSSB LSSE LSSS LSSV LSUP MACA MACM MACR MSAL MSAc MSAf MSAg MSAm MSDW "
    "MSG3 MSLD MSLF MSLG MSLP MSLS MSLT MSLU MSPA MSPB MSPC MSPI MSPM MSPS MSPT MSRC MSSD MSSF "
    "MSSG MSSP MSSR MSSS MSTC MSTS MSTc MSTe MSTf MSTi MSTm MSWr MSXC MSXD MSXK MSXN MSXS MSXb "
    "MSXc MSXd MSXk MSXm MSXn MSXs MSa! MSac MSaf MSag MSam MSap MSci MScr MSii MSir MVDS MVS4 "
    "NATJ NATi NOPB NTOK ONMI PAPC PC0C PC0R PC0Z PC1C PC2C PCP2 PCPC PCPG PCPL PCPT PD0D PD0E "
    "PD0F PD0J PD0K PD1R PDCC PDTR PDTZ PFHC PH1R PH2R PHPC PM0C PN0R PN1R PSHC PSTR PZ0E PZ0F "
    "PZ0T PZ1T PZGT RBr REV RMde RPlt RSvn RVBF RVCR RVUF SAS! SBF SBFC SBFD SBFE SBFL SBFN "
    "SBFU SBFV SCIA SCIB SCII SCIL SCXC SDAF SDAS SFBR SIS! SIT! SMBC SMBG SMBR SMBS SMBW SPDO "
    "SPH0 SPHR SPHS SPHT SPHZ SPT! SPU! SPV! SRS! TA0P TA0p TA1P TA1p TC0C TC0D TC0E TC0F TC0G "
    "TC0J TC0P TC0c TC0d TC0p TC1C TC1c TC2C TC2c TC3C TC3c TCFC TCGC TCGc TCPG TCSC TCSc TCTD "
    "TCXC TCXc TCXr TH0A TH0B TH0C TH0F TH0O TH0X TH0a TH0b TH0c TH0o TH1A TH1B TH1C TH1F TH1O "
    "TH1X TH1a TH1b TH1c TH1o TI0P TI0p TI1P TI1p TM0P TM0S TM0p TMBS TP0P TP0p TPCD TPCd TW0P "
    "TW0p Tp0C Ts0G Ts0S UBDC UFIS UPRC UREV URPP URWD USR0 USR1 USR2 USR3 VC0C VC0Z VC0c VC2C "
    "VC2c VD0R VD0Z VD0r VM0R VM0r VN0R VN0r Vp0C Vp0c WCPD WCPW WKEN WOr0 WOw0 ZPEN zDBG zDSF ";

constexpr uint8_t kReadWrite = SMC_KEY_READABLE | SMC_KEY_WRITABLE;

// The first row whose prefix a key has describes it. Values are those of an idle machine.
constexpr struct {
    std::string_view prefix;
    char type[5];
    uint8_t length;
    uint8_t attributes;
    uint8_t initial[8];
} kKinds[] = {
    {"#KEY", "ui32", 4, SMC_KEY_READABLE, {}},  // the number of keys
    {"ALV", "{alv", 6, kReadWrite, {}},
    {"NTOK", "ui8 ", 1, SMC_KEY_WRITABLE | SMC_KEY_FUNCTION, {}},
    {"REV", "{rev", 6, SMC_KEY_READABLE, {1, 0, 0x0F, 0, 0, 1}},
    {"RV", "{rev", 6, SMC_KEY_READABLE, {1, 0, 0x0F, 0, 0, 1}},
    {"RPlt", "ch8*", 8, SMC_KEY_READABLE, {'z', 'o', 'r', 'v', 'a', 'n'}},
    {"RBr", "ch8*", 8, SMC_KEY_READABLE, {'z', 'o', 'r', 'v', 'a', 'n'}},
    {"RSvn", "ui32", 4, SMC_KEY_READABLE, {0, 0, 0, 1}},
    {"CLKT", "ui32", 4, kReadWrite, {}},
    {"EPCI", "ui32", 4, SMC_KEY_READABLE, {}},
    {"$Adr", "ui32", 4, SMC_KEY_READABLE, {0, 0, 3, 0}},
    {"$Num", "ui8 ", 1, SMC_KEY_READABLE, {1}},
    {"NATi", "ui16", 2, kReadWrite, {}},
    {"FNum", "ui8 ", 1, SMC_KEY_READABLE, {1}},
    {"F0ID", "{fds", 16, SMC_KEY_READABLE, {}},
    {"F1ID", "{fds", 16, SMC_KEY_READABLE, {}},
    {"F0", "fpe2", 2, kReadWrite, {0x1F, 0x40}},  // 2000 turns a minute
    {"F1", "fpe2", 2, kReadWrite, {0x1F, 0x40}},
    {"FS! ", "ui16", 2, kReadWrite, {}},
    {"T", "sp78", 2, SMC_KEY_READABLE, {30}},  // degrees
    {"I", "sp78", 2, SMC_KEY_READABLE, {}},
    {"P", "sp78", 2, SMC_KEY_READABLE, {}},
    {"V", "sp78", 2, SMC_KEY_READABLE, {12}},
    {"MO_", "sp78", 2, SMC_KEY_READABLE, {0, 1}},  // motion: drivers take 0 for a sensor that's off
    {"MOCN", "ui16", 2, kReadWrite, {}},
    {"LKSB", "{lkb", 2, kReadWrite, {}},
    {"", "ui8 ", 1, kReadWrite, {}},
};

AppleSMCKeyTable MakeTable(std::string_view names) {
    AppleSMCKeyTable table = {};
    while (!names.empty()) {
        const size_t length = names.find(' ');
        char name[5] = "    ";
        names.copy(name, length);
        names.remove_prefix(length + 1);
        const auto* const kind = std::ranges::find_if(kKinds, [&](const auto& row) {
            return std::string_view(name).starts_with(row.prefix);
        });
        AppleSMCKey key = {
            AppleSMCCode(name), AppleSMCCode(kind->type), kind->length, kind->attributes, {},
            table.dataSize};
        std::ranges::copy(kind->initial, key.initial);
        table.keys.push_back(key);
        table.dataSize += key.length;
    }
    StoreBigEndian(table.keys.front().initial, static_cast<uint32_t>(table.keys.size()));
    return table;
}

}  // namespace

const AppleSMCKey* AppleSMCKeyTable::Find(uint32_t key) const {
    const auto found = std::ranges::find(keys, key, &AppleSMCKey::key);
    return found == keys.end() ? nullptr : &*found;
}

const AppleSMCKeyTable& AppleSMC_GetKeyTable(int version) {
    static const AppleSMCKeyTable tables[] = {MakeTable(kNamesV0), MakeTable(kNamesV1)};
    return tables[version];
}
