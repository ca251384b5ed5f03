#include <zorbel/op.h>

#include <atomic>
#include <list>
#include <map>
#include <mutex>
#include <unordered_map>

namespace zorbel {
namespace {

struct Group {
  /*! \brief A list, since a trigger may add another one. */
  std::list<std::function<void(Op*)>> triggers;
  std::map<uint32_t, Op*> members;
};

/*! \brief What all operators have in common. */
struct OpManager {
  /*! \brief Recursive, since the triggers of groups set attributes. */
  std::recursive_mutex mutex;
  std::atomic<uint32_t> num_ops{0};
  /*! \brief The OpMap of each attribute, on the heap: whoever has fetched it keeps its address. */
  std::unordered_map<std::string, kestro::any> attr_maps;
  std::unordered_map<std::string, Group> groups;

  static OpManager& Global() {
    static auto* const inst = new OpManager;  // It lasts as long as the operators.
    return *inst;
  }
};

}  // namespace

Op::Op() : index_(OpManager::Global().num_ops++) {}

Op& Op::add_alias(const std::string& alias) {
  kestro::Registry<Op>::Get()->AddAlias(name, alias);
  return *this;
}

Op& Op::include(const std::string& group_name) {
  OpManager& manager = OpManager::Global();
  const std::lock_guard<std::recursive_mutex> lock(manager.mutex);
  Group& group = manager.groups[group_name];
  if (group.members.count(index_)) return *this;
  for (const auto& trigger : group.triggers) trigger(this);
  group.members.emplace(index_, this);
  return *this;
}

void Op::AddGroupTrigger(const std::string& group_name, std::function<void(Op*)> trigger) {
  OpManager& manager = OpManager::Global();
  const std::lock_guard<std::recursive_mutex> lock(manager.mutex);
  Group& group = manager.groups[group_name];
  group.triggers.push_back(trigger);
  for (const auto& [index, op] : group.members) trigger(op);
}

const Op* Op::Get(const std::string& name) {
  const Op* op = kestro::Registry<Op>::Get()->Find(name);
  CHECK(op != nullptr) << "Operator " << name << " is not registered (layers are once a graph is "
                       << "loaded or QVListAllOpNames() has been called)";
  return op;
}

void Op::UpdateAttrMap(const std::string& attr_name,
                       const std::function<void(kestro::any* map)>& updater) {
  OpManager& manager = OpManager::Global();
  const std::lock_guard<std::recursive_mutex> lock(manager.mutex);
  updater(&manager.attr_maps[attr_name]);
}

}  // namespace zorbel
