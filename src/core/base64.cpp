/*
 * Converts between bytes and Base64 text. Both directions build their result in a fresh block and
 * hand it to the caller's holder only on success, while the caller gets a bare pointer into it.
 * That pointer stays valid until the next successful call of the same direction with that holder,
 * or until the holder goes away. One table, derived from the alphabet, classifies each input
 * character for the decoder.
 */
#include "core/base64.h"

#include <array>
#include <climits>

#include "core/status.h"

namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr int kLineBytes = 57;  // 76 characters
constexpr uint8_t kForeign = 0x80;
constexpr uint8_t kLineBreak = 0x81;
constexpr uint8_t kPadding = 0x82;

// The value of each character: six bits, or one of the special values above.
constexpr std::array<uint8_t, 256> kValues = [] {
    std::array<uint8_t, 256> values{};
    values.fill(kForeign);
    for (int i = 0; i < 64; ++i) values[uint8_t(kAlphabet[i])] = uint8_t(i);
    values['\r'] = values['\n'] = kLineBreak;
    values['='] = kPadding;
    return values;
}();

char* EncodeGroup(unsigned group, char* out) {
    out[0] = kAlphabet[group >> 18];
    out[1] = kAlphabet[group >> 12 & 63];
    out[2] = kAlphabet[group >> 6 & 63];
    out[3] = kAlphabet[group & 63];
    return out + 4;
}

}  // namespace

int ZBase64Encode(CZByteBuffer* holder, const void* bytes, int count, const char** text, int* length) {
    if (count < 0) count = 0;
    // An upper bound with room for the line breaks, padding and terminator, in 64 bits so that it
    // can't overflow. For 57 bytes it is 76 + 10 + 4 = 90, of which 79 are used.
    const int64_t size = int64_t(count) * 4 / 3 + 10 + (int64_t(count) / kLineBytes + 1) * 2;
    *text = nullptr;
    *length = 0;
    if (size > INT_MAX) return kZFailed;
    auto block = std::make_unique_for_overwrite<char[]>(size_t(size));

    // Whole groups, with a break after each full line of them.
    const uint8_t* in = static_cast<const uint8_t*>(bytes);
    const uint8_t* groupsEnd = in + count / 3 * 3;
    char* out = block.get();
    while (in < groupsEnd) {
        // Only a full line gets a break: 57 bytes end with one, while 60 bytes give 76 characters,
        // a break and 4 more without one.
        const bool fullLine = groupsEnd - in >= kLineBytes;
        const uint8_t* lineEnd = fullLine ? in + kLineBytes : groupsEnd;
        for (; in < lineEnd; in += 3) out = EncodeGroup(unsigned(in[0] << 16 | in[1] << 8 | in[2]), out);
        if (fullLine) {
            *out++ = '\r';
            *out++ = '\n';
        }
    }

    // The last one or two bytes.
    if (const int rest = count % 3) {
        // The missing bytes count as zero, and their characters are then overwritten. The single
        // byte 0x4D gives "TQAA", which becomes "TQ==".
        out = EncodeGroup(unsigned(in[0] << 16 | (rest == 2 ? in[1] << 8 : 0)), out);
        out[-1] = '=';
        if (rest == 1) out[-2] = '=';
    }
    *out = 0;
    *text = block.get();
    *length = int(out - block.get());
    holder->SetText(std::move(block));
    return kZDone;
}

int ZBase64Decode(CZByteBuffer* holder, const char* text, int length, const uint8_t** bytes, int* count) {
    *bytes = nullptr;
    *count = 0;
    if (!text || length < 0) length = 0;
    auto block = std::make_unique_for_overwrite<uint8_t[]>(size_t(length) + 1);
    const uint8_t* in = reinterpret_cast<const uint8_t*>(text);
    const uint8_t* end = in + length;
    uint8_t* out = block.get();

    unsigned group = 0;
    int gathered = 0;
    while (in < end) {
        // Four characters of the alphabet side by side are the common case.
        if (gathered == 0 && end - in >= 4) {
            const unsigned a = kValues[in[0]], b = kValues[in[1]], c = kValues[in[2]], d = kValues[in[3]];
            // The special values all have bit 7 set, so one comparison rejects a group that
            // contains any of them. The loop below then takes its characters singly, until a group
            // is complete again.
            if ((a | b | c | d) < 64) {
                out[0] = uint8_t(a << 2 | b >> 4);
                out[1] = uint8_t(b << 4 | c >> 2);
                out[2] = uint8_t(c << 6 | d);
                out += 3;
                in += 4;
                continue;
            }
        }

        const uint8_t value = kValues[*in++];
        if (value == kPadding) break;
        if (value == kLineBreak) continue;
        // The holder is untouched here, so its earlier bytes survive a failure.
        if (value == kForeign) return kZFailed;
        // The group is never reset: older bits move above bit 23, and the casts to bytes drop
        // them.
        group = group << 6 | value;
        if (++gathered == 4) {
            *out++ = uint8_t(group >> 16);
            *out++ = uint8_t(group >> 8);
            *out++ = uint8_t(group);
            gathered = 0;
        }
    }

    // Two characters hold one more byte, three hold two.
    if (gathered == 2) *out++ = uint8_t(group >> 4);
    // Three characters are 18 bits, of which the lowest 2 are filler; two are 12 bits with 4 of
    // filler. A single left-over character holds less than a byte and is dropped without an error.
    if (gathered == 3) {
        *out++ = uint8_t(group >> 10);
        *out++ = uint8_t(group >> 2);
    }
    *bytes = block.get();
    *count = int(out - block.get());
    holder->SetBytes(std::move(block));
    return kZDone;
}
