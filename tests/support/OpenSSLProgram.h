#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>

#include "../storage/Hex.h"
#include "TestFolder.h"

namespace Velmar {

inline std::string Digits(std::string const& bytes) {
  std::string digits = Hex(bytes.data(), bytes.size());
  std::erase(digits, ' ');
  return digits;
}

// The command line of OpenSSL, in a folder of its own.
class OpenSSLProgram {
public:
  std::string Run(std::string const& arguments) const {
    std::string const command = "cd '" + folder.GetPath() + "' && openssl " + arguments + " 2>&1";
    std::FILE* const output = ::popen(command.c_str(), "r");
    std::string text;
    std::array<char, 4096> piece;
    while (std::size_t const size = std::fread(piece.data(), 1, piece.size(), output))
      text.append(piece.data(), size);
    EXPECT_EQ(::pclose(output), 0) << arguments << ": " << text;
    return text;
  }
  void Write(std::string const& name, std::string const& bytes) const {
    std::ofstream(folder.GetPath() + "/" + name, std::ios::binary) << bytes;
  }
  std::string Read(std::string const& name) const {
    std::ifstream file(folder.GetPath() + "/" + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  TestFolder folder;
};

}  // namespace Velmar
