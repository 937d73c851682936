#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

#include "../support/Places.h"
#include "support/Unistring.h"

namespace Velmar {

// The lines of a table in tests/data, cut at "|" and without the spaces around each field. "\n" stands for a
// return.
inline std::vector<std::vector<unistring>> ReadCases(std::string const& name, std::size_t fieldCount) {
  std::vector<std::vector<unistring>> cases;
  std::ifstream file(std::string(kTestData) + "/" + name);
  for (std::string line; std::getline(file, line);) {
    if (line.empty() || line[0] == '#') continue;
    std::vector<unistring> fields;
    for (std::size_t begin = 0; begin <= line.size();) {
      std::size_t const end = std::min(line.find('|', begin), line.size());
      std::string field = line.substr(begin, end - begin);
      field.erase(field.find_last_not_of(' ') + 1);
      field.erase(0, field.find_first_not_of(' '));
      for (std::size_t at; (at = field.find("\\n")) != std::string::npos;) field.replace(at, 2, "\r");
      fields.push_back(unistring::FromUTF8(field));
      begin = end + 1;
    }
    EXPECT_EQ(fields.size(), fieldCount) << line;
    if (fields.size() == fieldCount) cases.push_back(std::move(fields));
  }
  EXPECT_FALSE(cases.empty()) << name;
  return cases;
}

}  // namespace Velmar
