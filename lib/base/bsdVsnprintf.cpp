/*
 * Turns a printf format and its arguments into text, in a caller's buffer or in a malloc block
 * that grows. FormatReader cuts the format into literal text and conversions and asks a
 * BSDFmt_Arguments for values; Formatter describes what a conversion writes as a Field, adds its
 * length to a running total and appends the bytes. ListedArguments takes the values from a va_list
 * in order, unless the format contains a '$': then PassingTable reads the whole format first to
 * learn their types, because a va_list can't be entered in the middle. The bsd_ functions differ
 * in where the decimal point and grouping come from.
 */
#include "base/bsdVsnprintf.h"

#include <langinfo.h>
#include <limits.h>
#include <stdlib.h>
#include <string.h>
#include <wchar.h>

#include <algorithm>
#include <bit>
#include <string_view>
#include <vector>

#include "base/bsdFmt.h"
#include "base/owned.h"

namespace {

// Reads the conversions of a format, together with the widths and precisions that are arguments
// themselves. A format that names positions is read twice, for their types and for its text, and
// both must count positions alike.
class FormatReader {
public:
    FormatReader(const char* format, BSDFmt_Arguments& arguments)
        : at_(format), arguments_(arguments) {}

    // The text before the next conversion.
    std::string_view Literal() {
        const char* const start = at_;
        // Stops on the '%' or on the final NUL, the two places where Conversion can begin.
        at_ = strchrnul(at_, '%');
        return {start, static_cast<size_t>(at_ - start)};
    }

    // The conversion that begins here; one without a letter ends the format. FALSE when an argument
    // can't be had.
    bool Conversion(BSDFmt_Conversion* conversion);

    // The position moves on with each request, so "%2$d %d" takes the second argument and then the
    // third.
    bool Argument(const BSDFmt_Conversion& conversion, uint64_t* value) {
        return arguments_.Get(position_++, conversion, value);
    }

    int Position() const {
        return position_;
    }

private:
    int Number();
    BSDFmt_Size Size(char letter, BSDFmt_Size before);
    bool Asterisk(int* value);

    const char* at_;
    BSDFmt_Arguments& arguments_;
    int position_ = 1;
};

// A number too large for an int counts as the largest, which no text can satisfy.
int FormatReader::Number() {
    int64_t number = 0;
    for (; *at_ >= '0' && *at_ <= '9'; at_++) {
        // Cutting off at each digit keeps the product far inside 64 bits, however long the number
        // is. Without any digit the result is 0, which is what makes "%.f" mean a precision of 0.
        number = std::min<int64_t>(number * 10 + (*at_ - '0'), INT_MAX);
    }
    return static_cast<int>(number);
}

BSDFmt_Size FormatReader::Size(char letter, BSDFmt_Size before) {
    switch (letter) {
        case 'h':
            // The letters of "hh" come one at a time: the first gives Short, and the second finds
            // Short and gives Char. "ll" reaches LongLong the same way.
            return before == BSDFmt_Size::Short ? BSDFmt_Size::Char : BSDFmt_Size::Short;
        case 'l':
            return before == BSDFmt_Size::Long ? BSDFmt_Size::LongLong : BSDFmt_Size::Long;
        case 'L':
        case 'q':
            return BSDFmt_Size::LongLong;
        case 'j':
            return BSDFmt_Size::Max;
        case 't':
            return BSDFmt_Size::Difference;
        default:
            break;
    }
    // `at_` is already behind the letter here. strnlen keeps the view from running past the end of
    // a format that stops after the 'I'. "I64" is 64 bits wide, "I32" an int, and a bare 'I'
    // counts like 'z'.
    const std::string_view bits(at_, letter == 'I' ? strnlen(at_, 2) : 0);
    if (bits != "64" && bits != "32") {
        return BSDFmt_Size::Size;
    }
    at_ += 2;
    return bits == "64" ? BSDFmt_Size::Max : BSDFmt_Size::Int;
}

// Behind an asterisk: the next argument, or the one at the position that follows.
bool FormatReader::Asterisk(int* value) {
    static constexpr BSDFmt_Conversion asterisk = {.letter = '*'};
    const char* const start = at_;
    // A named width must not disturb the count for the value itself. In "%2$*1$d" the position is
    // 2, the width is fetched from 1, and 2 is put back for the 'd'. An unnamed one does use up a
    // position: "%*d" takes its width from the first argument and its value from the second.
    const int next = position_;
    const int position = Number();
    const bool named = position > 0 && *at_ == '$';
    if (named) {
        at_++;
        // One below the largest int, because Argument adds one afterwards.
        position_ = std::min(position, INT_MAX - 1);
    } else {
        // The digits belonged to no position, so they are given back for Conversion to read as a
        // width.
        at_ = start;
    }
    uint64_t argument;
    if (!Argument(asterisk, &argument)) {
        return false;
    }
    *value = static_cast<int>(argument);
    if (named) {
        position_ = next;
    }
    return true;
}

bool FormatReader::Conversion(BSDFmt_Conversion* conversion) {
    *conversion = {};
    if (*at_ == '%') {
        at_++;
    }
    while (*at_ != '\0') {
        const char letter = *at_++;
        switch (letter) {
            case '-':
                conversion->left = true;
                break;
            case '+':
                conversion->plus = true;
                break;
            case ' ':
                conversion->space = true;
                break;
            case '#':
                conversion->alternate = true;
                break;
            case '0':
                conversion->zero = true;
                break;
            case '\'':
                conversion->group = true;
                break;
            case '*':
                if (!Asterisk(&conversion->width)) {
                    return false;
                }
                // A negative width means its size with '-' set: -5 becomes 5, aligned left. The
                // smallest int has no positive counterpart and is raised by one before it is
                // negated.
                if (conversion->width < 0) {
                    conversion->left = true;
                    conversion->width = -std::max(conversion->width, -INT_MAX);
                }
                break;
            case '.':
                if (*at_ != '*') {
                    conversion->precision = Number();
                    break;
                }
                at_++;
                if (!Asterisk(&conversion->precision)) {
                    return false;
                }
                // Any negative precision counts as none given. It is brought to exactly -1 because
                // WideText hands it on to BSDFmt_WCharToUTF8, where -1 stands for no limit.
                conversion->precision = std::max(conversion->precision, -1);
                break;
            case '1' ... '9': {
                // Steps back so that Number sees the first digit too. A '$' behind the number
                // makes it a position, anything else a width; a leading '0' was taken as a flag
                // before it could get here.
                at_--;
                const int number = Number();
                if (*at_ == '$') {
                    at_++;
                    position_ = std::min(number, INT_MAX - 1);  // the next one is counted from it
                } else {
                    conversion->width = number;
                }
                break;
            }
            case 'h':
            case 'l':
            case 'L':
            case 'q':
            case 'j':
            case 't':
            case 'z':
            case 'Z':
            case 'I':
                conversion->size = Size(letter, conversion->size);
                break;
            case 'D':
            case 'O':
            case 'U':
            case 'C':
            case 'S':
                conversion->size = BSDFmt_Size::Long;
                // "%D" is the same as "%ld" and "%S" the same as "%ls", so the code behind this
                // sees small letters for these five.
                conversion->letter = static_cast<char>(letter - 'A' + 'a');
                return true;
            default:
                conversion->letter = letter;
                return true;
        }
    }
    return true;
}

// How an argument travels in a va_list.
enum class Passing : uint8_t { Nothing, Int, Word, Double, LongDouble };

Passing PassingOf(const BSDFmt_Conversion& conversion) {
    switch (conversion.letter) {
        case 'd':
        case 'i':
        case 'o':
        case 'u':
        case 'x':
        case 'X':
            // In a variable argument list char and short are promoted to int, so smaller sizes
            // travel as one. The comparison relies on the order of the enumerators in BSDFmt_Size.
            return conversion.size < BSDFmt_Size::Long ? Passing::Int : Passing::Word;
        case '*':
        case 'c':
            return Passing::Int;
        case 's':
        case 'p':
        case 'n':
            return Passing::Word;
        case 'a':
        case 'A':
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G':
            return conversion.size == BSDFmt_Size::LongLong ? Passing::LongDouble : Passing::Double;
        default:
            return Passing::Nothing;
    }
}

// Learns how the arguments of a format travel, by position.
class PassingTable final : public BSDFmt_Arguments {
public:
    explicit PassingTable(const char* format) {
        entries.reserve(8);
        FormatReader reader(format, *this);
        BSDFmt_Conversion conversion;
        uint64_t unused;
        do {
            reader.Literal();
            reader.Conversion(&conversion);
            if ((conversion.letter | 0x20) == 'a') {
                // It takes no argument, but may name one that others have to step over.
                Get(reader.Position(), conversion, &unused);
            } else if (PassingOf(conversion) != Passing::Nothing) {
                reader.Argument(conversion, &unused);
            }
        } while (conversion.letter != '\0');
    }

    bool Get(int position, const BSDFmt_Conversion& conversion, uint64_t* value) override {
        if (entries.size() < static_cast<size_t>(position)) {
            // Positions that the format skips count as int: "%3$d" alone makes three entries. One
            // that is named several times keeps the type of its last mention.
            entries.resize(position, Passing::Int);
        }
        entries[position - 1] = PassingOf(conversion);
        *value = 0;
        return true;
    }

    std::vector<Passing> entries;
};

// Takes the arguments one by one, or, when the format may name positions, all of them beforehand.
class ListedArguments final : public BSDFmt_Arguments {
public:
    // Running out of memory ends the process here.
    ListedArguments(const char* format, va_list arguments) noexcept : arguments_(arguments) {
        // A '$' in plain text leads here too, which does no harm: unnumbered conversions are
        // entered under their running positions, and Get finds them there.
        if (strchr(format, '$') != nullptr) {
            const PassingTable table(format);
            values_.reserve(table.entries.size());
            for (const Passing passing : table.entries) {
                values_.push_back(Fetch(passing));
            }
        }
    }

    bool Get(int position, const BSDFmt_Conversion& conversion, uint64_t* value) override {
        *value = values_.empty() ? Fetch(PassingOf(conversion)) : values_[position - 1];
        return true;
    }

private:
    uint64_t Fetch(Passing passing) {
        switch (passing) {
            case Passing::Int:
                // The sign is extended to 64 bits even for unsigned conversions. UnsignedValue
                // cuts it off again, so -1 under "%u" comes out as 4294967295.
                return static_cast<int64_t>(va_arg(arguments_, int));
            case Passing::Double:
                return std::bit_cast<uint64_t>(va_arg(arguments_, double));
            case Passing::LongDouble:
                // Narrowed to double, since a slot holds 64 bits; Formatter gets each real number
                // as the bits of a double.
                return std::bit_cast<uint64_t>(
                    static_cast<double>(va_arg(arguments_, long double)));
            default:
                return va_arg(arguments_, uint64_t);
        }
    }

    // On some platforms va_list is an array, which turns into a pointer when passed as a
    // parameter. The decayed type matches the parameter in either case.
    std::decay_t<va_list> arguments_;  // the caller's
    std::vector<uint64_t> values_;
};

// What a conversion writes, from left to right. Blanks to the width of the field go around it,
// zeros behind the head.
struct Field {
    std::string_view head = {};  // sign and "0x"
    // Runs of zeros are counted and not stored, so a precision of a million needs no larger
    // buffer. The views must stay valid until Put returns.
    int64_t zeros = 0;
    std::string_view body = {};
    int64_t zerosAfter = 0;
    std::string_view suffix = {};
};

class Formatter {
public:
    Formatter(BSDFmt_StrBuf& output, const BSDFmt_Numbers* numbers)
        : output_(output), numbers_(numbers) {}

    // The length of the whole text, or -1.
    int Format(const char* format, BSDFmt_Arguments& arguments);

private:
    bool Convert(BSDFmt_Conversion& conversion, uint64_t argument);
    bool Integer(BSDFmt_Conversion& conversion, uint64_t argument);
    bool Real(BSDFmt_Conversion& conversion, double value);
    bool ExponentForm(const BSDFmt_Conversion& conversion, std::string_view sign,
                      const BSDFmt_Decimal& decimal, int64_t digits);
    bool FixedForm(const BSDFmt_Conversion& conversion, std::string_view sign,
                   const BSDFmt_Decimal& decimal, int64_t precision);
    bool Character(const BSDFmt_Conversion& conversion, uint64_t argument);
    bool Text(const BSDFmt_Conversion& conversion, const char* text);
    bool WideText(const BSDFmt_Conversion& conversion, const wchar_t* text);
    bool Store(const BSDFmt_Conversion& conversion, void* target) const;

    const BSDFmt_Numbers& Numbers();

    bool PutPlain(std::string_view text);
    bool Put(const BSDFmt_Conversion& conversion, const Field& field);
    bool Count(int64_t length);
    void Append(std::string_view text);
    void Pad(const char (&run)[16], int64_t length);

    BSDFmt_StrBuf& output_;
    // NULL until Numbers() has asked the locale, then the address of `current_`. A copy of this
    // object would therefore still point into the first one.
    const BSDFmt_Numbers* numbers_;
    BSDFmt_Numbers current_;
    // Counts the whole text, also what a caller's buffer has no room for; `output_.index` counts
    // what was stored.
    int64_t length_ = 0;
};

int Formatter::Format(const char* format, BSDFmt_Arguments& arguments) {
    FormatReader reader(format, arguments);
    for (;;) {
        if (!PutPlain(reader.Literal())) {
            return -1;
        }
        BSDFmt_Conversion conversion;
        if (!reader.Conversion(&conversion)) {
            return -1;
        }
        if (conversion.letter == '\0') {
            // The cast loses nothing, because Count has refused every total above INT_MAX.
            return output_.error ? -1 : static_cast<int>(length_);
        }
        const bool unsupported = (conversion.letter | 0x20) == 'a';
        uint64_t argument = 0;
        if (PassingOf(conversion) != Passing::Nothing && !unsupported &&
            !reader.Argument(conversion, &argument)) {
            return -1;
        }
        if (!Convert(conversion, argument)) {
            return -1;
        }
    }
}

bool Formatter::Convert(BSDFmt_Conversion& conversion, uint64_t argument) {
    switch (conversion.letter) {
        case 'd':
        case 'i':
        case 'o':
        case 'u':
        case 'x':
        case 'X':
        case 'p':
            return Integer(conversion, argument);
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G':
            return Real(conversion, std::bit_cast<double>(argument));
        case 'c':
            return Character(conversion, argument);
        case 's':
            return conversion.size == BSDFmt_Size::Long
                       ? WideText(conversion, reinterpret_cast<const wchar_t*>(argument))
                       : Text(conversion, reinterpret_cast<const char*>(argument));
        case 'n':
            return Store(conversion, reinterpret_cast<void*>(argument));
        default:
            // The letter stands for itself and keeps its width: "%%" gives "%", and "%3%" gives
            // two blanks and a '%'.
            return Put(conversion, {.body = {&conversion.letter, 1}});
    }
}

int64_t SignedValue(BSDFmt_Size size, uint64_t argument) {
    switch (size) {
        case BSDFmt_Size::Char:
            // Drops the upper bits that the promotion to int added: 200 under "%hhd" prints as
            // -56.
            return static_cast<signed char>(argument);
        case BSDFmt_Size::Short:
            return static_cast<short>(argument);
        case BSDFmt_Size::Int:
            return static_cast<int>(argument);
        default:
            return static_cast<int64_t>(argument);
    }
}

uint64_t UnsignedValue(BSDFmt_Size size, uint64_t argument) {
    switch (size) {
        case BSDFmt_Size::Char:
            return static_cast<unsigned char>(argument);
        case BSDFmt_Size::Short:
            return static_cast<unsigned short>(argument);
        case BSDFmt_Size::Int:
            return static_cast<unsigned>(argument);
        default:
            return argument;
    }
}

std::string_view SignOf(const BSDFmt_Conversion& conversion, bool negative) {
    return negative ? "-" : conversion.plus ? "+" : conversion.space ? " " : "";
}

bool Formatter::Integer(BSDFmt_Conversion& conversion, uint64_t argument) {
    const char letter = conversion.letter;
    Field field;
    uint64_t value;
    if (letter == 'd' || letter == 'i') {
        const int64_t number = SignedValue(conversion.size, argument);
        // Negated as an unsigned number, because the smallest int64_t has no positive counterpart;
        // its magnitude, 9223372036854775808, fits here.
        value = number < 0 ? 0 - static_cast<uint64_t>(number) : number;
        field.head = SignOf(conversion, number < 0);
    } else {
        value = letter == 'p' ? argument : UnsignedValue(conversion.size, argument);
    }
    const bool hex = letter == 'x' || letter == 'X' || letter == 'p';
    const int base = hex ? 16 : letter == 'o' ? 8 : 10;
    if (conversion.alternate && value != 0 && letter != 'p' && hex) {
        field.head = letter == 'x' ? "0x" : "0X";
    }
    // Room enough for 64 bits: 22 octal digits and a leading 0, or 20 decimal digits with a
    // separator between any two.
    char digits[100];
    char* const end = digits + sizeof digits;
    char* first = end;
    // Zero with a precision of 0 writes no digit at all, except that "%#.0o" keeps its 0.
    if (value != 0 || conversion.precision != 0 || (base == 8 && conversion.alternate)) {
        const BSDFmt_Numbers numbers = conversion.group ? Numbers() : BSDFmt_Numbers{};
        // A pointer gets the capital digits and no "0x": 0xbeef under "%p" prints as BEEF.
        first = BSDFmt_UJToA(value, end, base, conversion.alternate,
                             letter == 'x' ? xdigs_lower : xdigs_upper, conversion.group,
                             numbers.thousandsSeparator, numbers.grouping);
    }
    field.body = {first, end};
    if (conversion.precision >= 0) {
        // A precision cancels the '0' flag, so 5 under "%08.3d" is padded with five blanks before
        // "005". The leading 0 of an octal number is among the digits already counted and so makes
        // up part of the precision.
        conversion.zero = false;
        field.zeros = std::max<int64_t>(conversion.precision - (end - first), 0);
    }
    return Put(conversion, field);
}

bool Formatter::Real(BSDFmt_Conversion& conversion, double value) {
    const char form = conversion.letter | 0x20;
    const bool upperCase = form != conversion.letter;
    int64_t precision = conversion.precision < 0 ? 6 : conversion.precision;
    if (form == 'e') {
        // "%.3e" wants three digits behind the point, but mode 2 counts significant ones, so it
        // asks for four. The sum is held in 64 bits because the precision may be INT_MAX.
        precision++;
    } else if (form == 'g') {
        precision = std::max<int64_t>(precision, 1);
    }
    BSDFmt_Decimal decimal;
    BSDFmt_ToDecimal(value, form == 'f' ? 3 : 2, std::min<int64_t>(precision, INT_MAX), &decimal);
    const std::string_view sign = SignOf(conversion, decimal.negative);
    if (!decimal.finite) {
        // Zeros before a word would make no sense: infinity under "%05f" gets two blanks.
        conversion.zero = false;
        const bool infinite = decimal.text[0] == 'i';
        const char* word = infinite ? (upperCase ? "INF" : "inf") : (upperCase ? "NAN" : "nan");
        return Put(conversion, {.head = sign, .body = word});
    }
    if (form == 'f') {
        return FixedForm(conversion, sign, decimal, precision);
    }
    if (form == 'e') {
        return ExponentForm(conversion, sign, decimal, precision);
    }
    // 'g' drops trailing zeros unless '#' asks for them. If no digit is left, FixedForm still
    // writes zeros for the whole part.
    while (decimal.length > 0 && decimal.text[decimal.length - 1] == '0') {
        decimal.length--;
    }
    const int64_t digits = conversion.alternate ? precision : decimal.length;
    // The exponent would be position - 1. With the usual precision of 6, 0.0001 (position -3) and
    // 100000 (position 6) stay fixed, while 0.00001 and 1000000 become "1e-05" and "1e+06".
    if (decimal.position > -4 && decimal.position <= precision) {
        return FixedForm(conversion, sign, decimal,
                         std::max<int64_t>(digits - decimal.position, 0));
    }
    return ExponentForm(conversion, sign, decimal, digits);
}

bool Formatter::ExponentForm(const BSDFmt_Conversion& conversion, std::string_view sign,
                             const BSDFmt_Decimal& decimal, int64_t digits) {
    char body[sizeof decimal.text + 1];
    char* end = body;
    *end++ = decimal.text[0];
    if (digits > 1 || conversion.alternate) {
        *end++ = Numbers().decimalPoint[0];
    }
    end = std::copy(decimal.text + 1, decimal.text + decimal.length, end);
    char exponent[12];
    const char letter = conversion.letter < 'a' ? 'E' : 'e';
    // One digit stands before the point, so the exponent is one less than the position: 1234.5 has
    // position 4 and ends in "e+03".
    const int length = BSDFmt_Exponent(exponent, decimal.position - 1, letter);
    // If 21 digits are wanted and `decimal` holds 17, four zeros go between the body and the
    // exponent.
    return Put(conversion, {.head = sign,
                            .body = {body, end},
                            .zerosAfter = digits - decimal.length,
                            .suffix = {exponent, static_cast<size_t>(length)}});
}

bool Formatter::FixedForm(const BSDFmt_Conversion& conversion, std::string_view sign,
                          const BSDFmt_Decimal& decimal, int64_t precision) {
    // A separator may follow every digit before the point.
    char body[2 * sizeof decimal.text];
    char* end = body;
    const int whole = std::max(decimal.position, 0);
    // The digits may end before the point does. With the text "12" and position 5, two are copied
    // and three zeros follow; with position 0 or less a single 0 stands before the point.
    const int given = std::min(whole, decimal.length);
    end = std::copy(decimal.text, decimal.text + given, end);
    end = std::fill_n(end, whole == 0 ? 1 : whole - given, '0');
    if (conversion.group && Numbers().grouping != nullptr) {
        // BSDFmt_Group writes backwards and needs a buffer of its own. It runs after the zeros are
        // filled in, so that they are grouped as well, and before the fraction, which isn't.
        char grouped[sizeof body];
        char* const last = grouped + sizeof grouped;
        const char* first =
            BSDFmt_Group(body, end - body, last, Numbers().thousandsSeparator, Numbers().grouping);
        end = std::copy(first, static_cast<const char*>(last), body);
    }
    if (precision > 0 || conversion.alternate) {
        *end++ = Numbers().decimalPoint[0];
    }
    const char* const fraction = end;
    // Zeros between the point and the first digit: 0.05 has the text "5" and position -1, which
    // gives one.
    end = std::fill_n(end, std::max(-decimal.position, 0), '0');
    end = std::copy(decimal.text + given, decimal.text + decimal.length, end);
    return Put(conversion,
               {.head = sign, .body = {body, end}, .zerosAfter = precision - (end - fraction)});
}

bool Formatter::Character(const BSDFmt_Conversion& conversion, uint64_t argument) {
    char bytes[MB_LEN_MAX] = {static_cast<char>(argument)};
    size_t length = 1;
    if (conversion.size == BSDFmt_Size::Long) {
        mbstate_t state = {};
        length = wcrtomb(bytes, static_cast<wchar_t>(argument), &state);
        // This is how wcrtomb reports a character that the locale can't express; the whole format
        // then fails with -1.
        if (length == SIZE_MAX) {
            return false;
        }
    }
    // The length is given explicitly, so a character 0 is written and counted like any other.
    return Put(conversion, {.body = {bytes, length}});
}

bool Formatter::Text(const BSDFmt_Conversion& conversion, const char* text) {
    if (text == nullptr) {
        // The precision applies to this word too: "%.3s" gives "(nu".
        text = "(null)";
    }
    if (conversion.precision < 0) {
        return conversion.width == 0 ? PutPlain(text) : Put(conversion, {.body = text});
    }
    // With a precision the text needs no NUL, as no byte beyond it is read. Bytes are counted, not
    // characters: "%.2s" of a character three bytes long writes nothing.
    const size_t length = strnlen(text, conversion.precision);
    return Put(conversion, {.body = {text, BSDFmt_WholeCharacters(text, length)}});
}

bool Formatter::WideText(const BSDFmt_Conversion& conversion, const wchar_t* text) {
    if (text == nullptr) {
        return Text(conversion, nullptr);
    }
    // The precision limits the converted bytes, not the wide characters. The block has to outlive
    // the call to Text, which copies from it.
    const Owned<char> converted(BSDFmt_WCharToUTF8(text, conversion.precision));
    return converted != nullptr && Text(conversion, converted.get());
}

bool Formatter::Store(const BSDFmt_Conversion& conversion, void* target) const {
    const size_t bytes = conversion.size == BSDFmt_Size::Char    ? sizeof(char)
                         : conversion.size == BSDFmt_Size::Short ? sizeof(short)
                         : conversion.size == BSDFmt_Size::Int   ? sizeof(int)
                                                                 : sizeof(long);
    // The low bytes of the 64-bit count are copied whatever the size of the target, and they come
    // first only in this byte order.
    static_assert(std::endian::native == std::endian::little);
    memcpy(target, &length_, bytes);
    return true;
}

// Most texts need no locale, so it is asked late; by nl_langinfo, because localeconv() isn't safe
// beside other threads. One byte is written for each sign, and the first of a longer character
// would spoil the text: such a point becomes '.', and such a separator isn't used.
const BSDFmt_Numbers& Formatter::Numbers() {
    if (numbers_ == nullptr) {
        // An empty sign fails the first test and one of several bytes the second. Without a
        // separator `grouping` is NULL, which switches grouping off.
        const auto isASCII = [](const char* sign) { return sign[0] > 0 && sign[1] == '\0'; };
        const char* const point = nl_langinfo(RADIXCHAR);
        const char* const separator = nl_langinfo(THOUSEP);
        current_ = {.decimalPoint = isASCII(point) ? point : ".",
                    .thousandsSeparator = separator[0],
                    .grouping = isASCII(separator) ? nl_langinfo(GROUPING) : nullptr};
        numbers_ = &current_;
    }
    return *numbers_;
}

bool Formatter::PutPlain(std::string_view text) {
    if (!Count(text.size())) {
        return false;
    }
    Append(text);
    return !output_.error;
}

bool Formatter::Put(const BSDFmt_Conversion& conversion, const Field& field) {
    const int64_t length = field.head.size() + field.zeros + field.body.size() + field.zerosAfter +
                           field.suffix.size();
    const int64_t padding = std::max<int64_t>(conversion.width - length, 0);
    // Checked before anything is written, so a field that would make the text too long leaves no
    // part of itself behind.
    if (!Count(length + padding)) {
        return false;
    }
    const bool zeroPadded = conversion.zero && !conversion.left;
    if (!conversion.left && !zeroPadded) {
        Pad(blanks, padding);
    }
    Append(field.head);
    // Zeros of the padding go behind the sign: -42 under "%05d" gives "-0042". With '-' set they
    // are dropped and blanks follow instead.
    Pad(zeroes, field.zeros + (zeroPadded ? padding : 0));
    Append(field.body);
    Pad(zeroes, field.zerosAfter);
    Append(field.suffix);
    if (conversion.left) {
        Pad(blanks, padding);
    }
    return !output_.error;
}

bool Formatter::Count(int64_t length) {
    length_ += length;
    return length_ <= INT_MAX;
}

void Formatter::Append(std::string_view text) {
    // An unused part of a Field is a view without data, and memcpy must not be given a null
    // pointer even for no bytes.
    if (text.empty()) {
        return;
    }
    // Strictly less, which keeps one byte for the NUL. A caller's buffer of size 0 fails this test
    // as well.
    if (text.size() < output_.size - output_.index) [[likely]] {
        memcpy(output_.buf + output_.index, text.data(), text.size());
        output_.index += text.size();
        return;
    }
    BSDFmt_IOV piece = {text.data(), text.size()};
    BSDFmt_UIO pieces = {&piece, 1, static_cast<int32_t>(text.size())};
    // The result can be ignored: a block that couldn't grow sets `error`, which Put and PutPlain
    // check. The length fits 32 bits because Count came first.
    BSDFmt_SFVWrite(&output_, &pieces);
}

void Formatter::Pad(const char (&run)[16], int64_t length) {
    // Writes at most 16 bytes at a time, so 40 becomes 16, 16 and 8; a length of 0 or less writes
    // nothing.
    for (; length > 0; length -= sizeof run) {
        Append({run, std::min<size_t>(length, sizeof run)});
    }
}

}  // namespace

int BSDFmt_Format(char** output, size_t size, const char* format, BSDFmt_Arguments& arguments,
                  const BSDFmt_Numbers* numbers) {
    BSDFmt_StrBuf text = {.alloc = *output == nullptr, .buf = *output, .size = size};
    // A NULL in `*output` asks for a new block, and `size` is then ignored.
    if (text.alloc) {
        const size_t length = strlen(format);
        // A first guess, longer than the format and a multiple of 64: 100 characters get 128
        // bytes, and so do exactly 64. An empty format needs its NUL alone.
        text.size = length == 0 ? 1 : length / 64 * 64 + 64;
        text.buf = static_cast<char*>(malloc(text.size));
        if (text.buf == nullptr) {
            return -1;
        }
    }
    const int length = Formatter(text, numbers).Format(format, arguments);
    // A caller's buffer of size 0 has no room even for the NUL and stays untouched; the length is
    // still returned.
    if (text.size > 0) {
        text.buf[text.index] = '\0';
    }
    // After a failure the block is freed and `*output` stays NULL. Otherwise the caller gets the
    // block, which may have moved while growing, and has to free it.
    if (text.alloc && length < 0) {
        free(text.buf);
    } else {
        *output = text.buf;
    }
    return length;
}

int bsd_vsnprintf(char** output, size_t size, const char* format, va_list arguments) {
    ListedArguments listed(format, arguments);
    // NULL leaves the signs to the current locale, asked when a conversion first needs them.
    return BSDFmt_Format(output, size, format, listed, nullptr);
}

int bsd_vsnprintf_c_locale(char** output, size_t size, const char* format, va_list arguments) {
    // Without a grouping the "'" flag has no effect, and the point is '.' whatever the locale.
    return bsd_vsnprintf_core(output, nullptr, ',', ".", size, format, arguments);
}

int bsd_vsnprintf_core(char** output, const char* grouping, char thousandsSeparator,
                       const char* decimalPoint, size_t size, const char* format,
                       va_list arguments) {
    ListedArguments listed(format, arguments);
    // The strings are not copied and have to last for the call. One byte of `decimalPoint` is
    // written, its first.
    const BSDFmt_Numbers numbers = {decimalPoint, thousandsSeparator, grouping};
    return BSDFmt_Format(output, size, format, listed, &numbers);
}
