// An encrypted disk that opens with a passphrase.
#include "object/keySafeUserRing.h"
#include "support.h"

// Creates an encrypted disk, writes a sector, and shows that opening it takes the key ring. The
// ring holds a key made from the passphrase; it goes into the creation parameters and later into
// each open that should succeed. It therefore has to outlive the parameters, which are destroyed
// as soon as the disk exists.
int main() {
    const ExampleFolder folder;
    if (!DiskLib_Init()) {
        return 1;
    }

    // Whoever has one of the ring's keys can open the disk. The disk's own key is made with it.
    KeySafeUserRing* ring = nullptr;
    // The passphrase is added only if the ring was made, as || stops at the first failure.
    if (KeySafeUserRing_Create(&ring) != KEYSAFE_ERROR_SUCCESS ||
        KeySafeUserRing_AddPassphrase(ring, "correct horse battery staple", "AES-256") !=
            KEYSAFE_ERROR_SUCCESS) {
        return 1;
    }
    DiskLibCryptoCreateParam* crypto = DiskLibCryptoCreateParam_Create(1);
    DiskLibCryptoCreateParam_SetUserRing(crypto, ring);

    std::string path = folder / "secret.qld";
    DiskLibCreateParam create = {};
    create.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    create.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    create.fileName = path.data();
    create.capacity = 2048;
    create.crypto = crypto;
    create.flags = CREATE_NO_FILTERS;  // the library encrypts, not an I/O filter
    Check(DiskLib_Create(&create, nullptr, nullptr), "create a disk");
    DiskLibCryptoCreateParam_Destroy(crypto);

    DiskLibHandle disk = nullptr;
    std::string text = "for your eyes only";
    text.resize(DISKLIB_SECTOR_SIZE);
    Check(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_PARENT, ring, &disk), "open a disk");
    Check(DiskLib_Write(disk, 0, 1, text.data(), nullptr, nullptr), "write");
    Check(DiskLib_Close(disk), "close a disk");

    // This open is meant to fail, so its error is printed and not passed to Check, which would end
    // the program.
    std::printf(
        "Without the passphrase: %s\n",
        DiskLib_Err2String(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk)));
    Check(DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_PARENT, ring, &disk), "open a disk");
    Check(DiskLib_Read(disk, 0, 1, text.data(), nullptr, nullptr), "read");
    // Printing stops at the first zero byte, which leaves out the padding of the sector.
    std::printf("With it: \"%s\"\n", text.c_str());
    Check(DiskLib_Close(disk), "close a disk");

    KeySafeUserRing_Destroy(ring);
    DiskLib_Exit();
    return 0;
}
