/*
 * Registers three tiny passes that leave a trace of letters in a graph attribute, and checks that
 * a list of passes runs in the given order and stops when a required attribute is absent. The
 * trace shows which passes ran and how often.
 */
#include <zorbel/pass.h>

#include <string>
#include <vector>

#include "testing.h"

using namespace zorbel;

namespace {

/*! \brief A pass that appends a letter to the attribute "test_trace". */
PassFunction Trace(char letter) {
  return [letter](Graph graph) {
    std::string trace;
    // The first pass of a list finds no trace and starts with an empty one.
    if (graph.attrs.count("test_trace")) trace = graph.MoveCopyAttr<std::string>("test_trace");
    graph.SetAttr("test_trace", trace + letter);
    return graph;
  };
}

// "test_never" is declared but not set by the pass, and the run below still succeeds.
ZORBEL_REGISTER_PASS("_TestProvider")
    .set_function(Trace('p'))
    .provide_graph_attr("test_trace")
    .provide_graph_attr("test_never");
ZORBEL_REGISTER_PASS("_TestUser").set_function(Trace('u')).require_graph_attr("test_trace");
// No pass here provides "test_orphan", which gives the error without a hint at a provider.
ZORBEL_REGISTER_PASS("_TestOrphan").set_function(Trace('o')).require_graph_attr("test_orphan");

std::string Apply(const std::vector<std::string>& passes) {
  return ApplyPasses(Graph(), passes).GetAttr<std::string>("test_trace");
}

}  // namespace

TEST(Pass, RunsAfterThePassesThatItNeeds) {
  // `_TestUser` finds the attribute left by the first pass, and running the provider again only
  // adds another "p".
  EXPECT_EQ(Apply({"_TestProvider", "_TestUser", "_TestProvider"}), "pup");
  // The missing provider is named in the message but not run on its own.
  EXPECT_ERROR(
      Apply({"_TestUser"}),
      ": Graph attr dependency test_trace is required by pass _TestUser but is not available  "
      "The attribute is provided by pass _TestProvider");
  EXPECT_ERROR(Apply({"_TestOrphan"}),
               "Graph attr dependency test_orphan is required by pass _TestOrphan but is not "
               "available \n");
  EXPECT_ERROR(Apply({"_TestProvider", "_TestNobody"}),
               "Cannot find pass _TestNobody in the registry");
}
