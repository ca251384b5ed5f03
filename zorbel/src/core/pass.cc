/*
 * Runs a list of named passes over a graph, each taking the result of the one before. A pass is
 * looked up in the registry and run when the graph attributes it requires are there; missing ones
 * are reported, not computed.
 */
#include <zorbel/pass.h>

#include <algorithm>
#include <utility>

namespace zorbel {

Graph ApplyPasses(Graph src, const std::vector<std::string>& passes) {
  std::vector<const PassFunctionReg*> regs;
  // All names are resolved first, so an unknown one fails before any pass has run.
  for (const std::string& name : passes) {
    const PassFunctionReg* reg = kestro::Registry<PassFunctionReg>::Get()->Find(name);
    CHECK(reg != nullptr) << "Cannot find pass " << name << " in the registry";
    regs.push_back(reg);
  }
  for (const PassFunctionReg* reg : regs) {
    for (const std::string& attr : reg->graph_attrs_required) {
      if (src.attrs.count(attr)) continue;
      // The provider is sought just to name it in the message.
      const PassFunctionReg* provider = FindPassDep(attr);
      LOG(FATAL) << "Graph attr dependency " << attr << " is required by pass " << reg->name
                 << " but is not available "
                 << (provider ? " The attribute is provided by pass " + provider->name : "");
    }
    src = reg->body(std::move(src));
  }
  return src;
}

Graph ApplyPass(Graph src, const std::string& pass) { return ApplyPasses(std::move(src), {pass}); }

const PassFunctionReg* FindPassDep(const std::string& attr_name) {
  for (const PassFunctionReg* reg : kestro::Registry<PassFunctionReg>::Get()->List()) {
    const std::vector<std::string>& provided = reg->graph_attrs_provided;
    if (std::find(provided.begin(), provided.end(), attr_name) != provided.end()) return reg;
  }
  return nullptr;
}

}  // namespace zorbel
