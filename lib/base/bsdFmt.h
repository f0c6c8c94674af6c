// What formatting is made of: digits, exponents, wide strings and the buffer that takes the text.
//
// The functions hold no state and may be called from any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cwchar>

extern "C" {

// Where a text is written: a caller's buffer, which holds what fits and leaves room for a NUL, or a
// block from malloc that grows.
struct BSDFmt_StrBuf {
    bool alloc;
    bool error;  // the block couldn't grow
    char* buf;
    size_t size;
    size_t index;  // bytes written
};

struct BSDFmt_IOV {
    const void* base;
    size_t length;
};

// Pieces waiting to be written.
struct BSDFmt_UIO {
    BSDFmt_IOV* iov;
    int32_t count;
    int32_t pending;  // their bytes together
};

// Runs of padding.
extern const char blanks[16];
extern const char zeroes[16];

extern const char xdigs_lower[17];
extern const char xdigs_upper[17];

// The decimal digits of a value: `digits` significant ones in mode 2, else that many after the
// decimal point; at most 17 are real, those beyond are left to the caller to fill with zeros.
// `position` is the number of digits before the point, 0 or less for small values, and `end` lies
// behind the last digit that isn't 0. Infinity and NaN give "inf" and "nan", with a '-' of their
// own. Free the result with freedtoa; NULL when memory runs out.
char* dtoa(double value, int mode, int digits, int* position, int* negative, char** end);
// No more precise: the value becomes a double first.
char* ldtoa(const long double* value, int mode, int digits, int* position, int* negative,
            char** end);
void freedtoa(char* digits);

// Writes a number backwards from `end` and returns its first character. Base 8 takes a leading 0
// when asked to, base 16 its digits from `hexDigits`, and base 10 a separator between groups when
// `group` is set; `grouping` is as in localeconv(), and NULL groups nothing.
char* BSDFmt_UJToA(uint64_t value, char* end, int base, bool octalPrefix, const char* hexDigits,
                   bool group, char thousandsSeparator, const char* grouping);

// "e+05" into `buffer`, at least two digits and no NUL. Returns the bytes written, at most 12.
int BSDFmt_Exponent(char* buffer, int exponent, char letter);

// A new UTF-8 text of at most `maximum` bytes (-1: no limit) made of whole characters; NULL when
// memory runs out. Surrogates come out in three bytes, what isn't a code point as U+FFFD.
char* BSDFmt_WCharToUTF8(const wchar_t* text, int maximum);

// Appends the pieces to the buffer. 0, or 1 when it couldn't grow. The first form also empties the
// list.
int BSDFmt_SPrint(BSDFmt_StrBuf* output, BSDFmt_UIO* pieces);
int BSDFmt_SFVWrite(BSDFmt_StrBuf* output, BSDFmt_UIO* pieces);

// The wide character of a single byte in the current locale, or WEOF.
wint_t bsd_btowc(int byte);
}

// What follows is for the engines themselves.

// A value in decimal as dtoa gives it, but in place. `text` holds "inf" or "nan" when it isn't
// finite.
struct BSDFmt_Decimal {
    bool finite;
    bool negative;
    int position;
    int length;
    char text[349];
};
void BSDFmt_ToDecimal(double value, int mode, int digits, BSDFmt_Decimal* decimal);

// Writes digits backwards from `end` with separators between their groups; returns the first.
char* BSDFmt_Group(const char* digits, size_t count, char* end, char thousandsSeparator,
                   const char* grouping);

// The length of `text` without the character that its end cuts in two, if there is one.
size_t BSDFmt_WholeCharacters(const char* text, size_t length);
