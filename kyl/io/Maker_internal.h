// How to reach the library's maker, for the headers of exchange files. Whoever ships it sets their own addresses here.
#pragma once

#include <string_view>

namespace kyl::IO::Maker {

inline constexpr std::string_view WebAddress = "www.example.invalid";
inline constexpr std::string_view MailAddress = "office@example.invalid";

}  // namespace kyl::IO::Maker
