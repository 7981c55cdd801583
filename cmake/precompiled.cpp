// The code of the precompiled headers. Some of their inline functions call what no library has;
// nobody uses those.
asm(".weak _ZNSt10filesystem7__cxx114path5_List4typeENS1_5_TypeE");
asm(".weak _ZN7testing8internal7PrintToEPKDuPSo");
asm(".weak _ZN7testing8internal15PrintU8StringToERKNSt7__cxx1112basic_stringIDuSt11char_traits"
    "IDuESaIDuEEEPSo");
