// While it lives, the program is one of a German desktop, whose numbers have a comma.
#pragma once

#include "tests/support/temporary_directory.h"

#include <clocale>
#include <cstdlib>
#include <gtest/gtest.h>

namespace orva::test {

class GermanLocale {
 public:
  GermanLocale() {
    EXPECT_EQ(std::system(("localedef -i de_DE -f UTF-8 " + directory.File("de_DE.UTF-8")).c_str()), 0);
    setenv("LOCPATH", directory.File("").c_str(), 1);
    EXPECT_TRUE(std::setlocale(LC_ALL, "de_DE.UTF-8"));
  }
  ~GermanLocale() {
    EXPECT_STREQ(std::localeconv()->decimal_point, ",") << "the library has changed it";
    std::setlocale(LC_ALL, "C");
  }

 private:
  const TemporaryDirectory directory;
};

} // namespace orva::test
