// The word that clouds and meshes keep for each point: either a measured value, or a colour beside a coarse value.
//
// Bit 0 tells which. When it is clear, the whole word is a float that lost its lowest bit. When it is set, bytes 1, 2
// and 3 are red, green and blue, and bits 1 to 7 the value's step within a range that the caller knows: 0 to 126, or
// 127 for none. Files and tables hold these words as they are.
#pragma once

#include <bit>
#include <compare>
#include <cstdint>

namespace kyl::Data::Primitive {

struct ColorValue {
    enum class Type : std::uint32_t { Value, Colour };

    static constexpr float NoValue = 2e37f;
    static constexpr float NotCompressed = 2e38f;
    static constexpr std::uint8_t NoCode = 127;

    std::uint32_t Word = 0;  // the value 0

    constexpr ColorValue() = default;
    explicit constexpr ColorValue(std::uint32_t word) : Word(word) {}
    constexpr void Reset() { Word = 0; }
    constexpr auto operator<=>(const ColorValue&) const = default;  // by the word

    constexpr Type GetType() const { return Type(Word & 1u); }
    constexpr bool IsColour() const { return Word & 1u; }
    // Whether there is a value: a float that was measured, or the step beside a colour.
    constexpr bool HasValue() const {
        if (IsColour()) return GetValueComp127() != NoCode;
        return GetValueFloat() < NoValue / 2 && GetValueFloat() > -NoValue / 2;
    }

    constexpr void SetValueFloat(float value) { Word = std::bit_cast<std::uint32_t>(value) & ~1u; }
    constexpr float GetValueFloat() const { return IsColour() ? NoValue : std::bit_cast<float>(Word); }
    float GetValue(float min, float max) const { return IsColour() ? GetCompressedValue(min, max) : GetValueFloat(); }

    // The step of a value in [min, max], on a logarithmic scale when the range spans more than a factor of ten. A
    // value up to 1 % of the range outside counts as the bound, one further away as none. The colour stays.
    std::uint8_t SetCompressedValue(float value, float min, float max);
    constexpr void SetCompressedValue(std::uint8_t code) { Word = (Word & ~0xFFu) | (code & 127u) << 1 | 1u; }
    float GetCompressedValue(float min, float max) const;  // NotCompressed, NoValue, or what the step stands for
    constexpr std::int8_t GetValueComp127() const {        // the step, -1 for a float
        return IsColour() ? std::int8_t(Word >> 1 & 127u) : std::int8_t(-1);
    }

    // A word that was a value becomes a colour without a value; a colour keeps its value.
    constexpr void SetRGB(std::uint8_t r, std::uint8_t g, std::uint8_t b) {
        Word = std::uint32_t(b) << 24 | std::uint32_t(g) << 16 | std::uint32_t(r) << 8 | LowByteOfColour();
    }
    constexpr void SetRGB(const std::uint8_t* rgb) { SetRGB(rgb[0], rgb[1], rgb[2]); }
    constexpr void SetRGB(int r, int g, int b) { SetRGB(std::uint8_t(r), std::uint8_t(g), std::uint8_t(b)); }
    void SetRGB(float r, float g, float b);         // from 0 to 1
    constexpr void SetRGB(std::int32_t colorRef) {  // 0x00BBGGRR
        Word = std::uint32_t(colorRef) << 8 | LowByteOfColour();
    }
    // These take the low bytes, and only mark the word as a colour: call them on words that are colours already.
    constexpr void SetRGB(std::uint32_t r, std::uint32_t g, std::uint32_t b) {
        Word = (b & 255u) << 24 | (g & 255u) << 16 | (r & 255u) << 8 | (Word & 0xFFu) | 1u;
    }
    constexpr void SetRGB(std::uint16_t r, std::uint16_t g, std::uint16_t b) {
        SetRGB(std::uint32_t(r), std::uint32_t(g), std::uint32_t(b));
    }

    constexpr std::int32_t GetColorRef() const { return IsColour() ? std::int32_t(Word >> 8) : 0; }  // 0x00BBGGRR
    // 0; a value gives a middle grey and 1.
    constexpr int GetRGB(std::uint8_t& r, std::uint8_t& g, std::uint8_t& b) const {
        const std::uint32_t word = IsColour() ? Word : 0x80808000u;
        r = std::uint8_t(word >> 8), g = std::uint8_t(word >> 16), b = std::uint8_t(word >> 24);
        return IsColour() ? 0 : 1;
    }
    constexpr int GetRGB(std::uint8_t* rgb) const { return GetRGB(rgb[0], rgb[1], rgb[2]); }
    int GetRGB(std::uint32_t& r, std::uint32_t& g, std::uint32_t& b) const;
    int GetRGB(float& r, float& g, float& b) const;  // from 0 to 1

private:
    constexpr std::uint32_t LowByteOfColour() const { return IsColour() ? Word & 0xFFu : 0xFFu; }
};
static_assert(sizeof(ColorValue) == 4);

}  // namespace kyl::Data::Primitive
