/*
 * Feeds texts to the sizes parameter of one layer and checks that good lists come back from
 * GetParams in a single printed form, while each bad one makes Init fail with an error that quotes
 * it.
 */
#include <quorvel/operator.h>

#include <memory>

#include "testing.h"

TEST(FloatList, IsReadStrictlyAndPrintedShortly) {
  const std::unique_ptr<quorvel::OperatorProperty> layer(
      quorvel::OperatorProperty::Create("_contrib_MultiBoxPrior"));
  // One element keeps a trailing comma, and numbers print with six significant digits, so
  // 0.1234567 becomes 0.123457.
  const std::pair<const char*, const char*> good[] = {{"()", "()"},
                                                      {"(1)", "(1,)"},
                                                      {" ( -2e1 ,\t) ", "(-20,)"},
                                                      {"(.5, 0.1234567 )", "(0.5,0.123457)"}};
  for (const auto& [text, printed] : good) {
    layer->Init({{"sizes", text}});
    EXPECT_EQ(layer->GetParams()["sizes"], printed);
  }
  for (const std::string text :
       {"", "1", "[1]", "(", "( )", "(,1)", "(1,,2)", "(1 2)", "(1", "(1,", "(a)", "(1))"}) {
    EXPECT_ERROR(layer->Init({{"sizes", text}}), "for sizes expect  but value='" + text + "'");
  }
}
