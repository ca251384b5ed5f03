/*!
 * \file comma_locale.h
 * \brief A program whose numbers have decimal commas, as 12.345,6.
 */
#pragma once

#include <locale>
#include <string>

/*! \brief While it lives, new streams write and read numbers in that way by default. */
class CommaLocale {
 public:
  CommaLocale() : before_(std::locale::global({std::locale::classic(), new Commas})) {}
  ~CommaLocale() { std::locale::global(before_); }
  CommaLocale(const CommaLocale&) = delete;
  CommaLocale& operator=(const CommaLocale&) = delete;

 private:
  struct Commas : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    std::string do_grouping() const override { return "\3"; }
  };
  std::locale before_;
};
