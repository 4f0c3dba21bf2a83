#include "core/handle/handles.h"

#include <unordered_map>
#include <vector>

namespace tessel {
namespace {

std::mutex g_mutex;  // bindings only: no player is made, used or destroyed under it
// Never destroyed: players may still run, and call the application, while the process ends.
using Players = std::unordered_map<PlayerHandle, std::shared_ptr<HandleEntry>>;
Players& g_players = *new Players;

// Players of pooled handles that were given up. They live until the next pooled handle is made.
std::vector<std::shared_ptr<HandleEntry>> TakeRetired() {
  std::vector<std::shared_ptr<HandleEntry>> retired;
  std::lock_guard lock(g_mutex);
  std::erase_if(g_players, [&](const auto& binding) {
    if (binding.second->retired) retired.push_back(binding.second);
    return binding.second->retired;
  });
  return retired;
}

}  // namespace

std::shared_ptr<HandleEntry> FindHandle(PlayerHandle handle) {
  std::lock_guard lock(g_mutex);
  const auto found = g_players.find(handle);
  return found == g_players.end() ? nullptr : found->second;
}

ResultCode TQ_CreateHandle(PlayerHandle* handle, _THREAD_STATUS_ mode, int32_t player_id) {
  if (!handle) return TQ_ERR_PARAM;
  *handle = nullptr;
  try {
    if (mode == kPooledHandle) TakeRetired();
    auto entry = std::make_shared<HandleEntry>();
    if (mode == kPooledHandle) entry->lock = std::make_unique<PortLock>();
    entry->player = std::make_unique<CPlayer>(static_cast<uint32_t>(player_id));
    const PlayerHandle made = entry->player.get();
    std::lock_guard lock(g_mutex);
    g_players[made] = std::move(entry);
    *handle = made;
    return TQ_OK;
  } catch (const std::exception&) {
    return TQ_ERR_HANDLE;
  }
}

ResultCode TQ_DestroyHandle(PlayerHandle handle) {
  const std::shared_ptr<HandleEntry> entry = FindHandle(handle);
  if (!entry) return TQ_ERR_HANDLE;
  if (entry->lock) {
    std::lock_guard lock(g_mutex);
    entry->retired = true;
    return TQ_OK;
  }
  // A player cannot end inside its own callback: its thread would wait for itself.
  if (const ResultCode result = entry->player->Close(); result != TQ_OK) return result;
  std::lock_guard lock(g_mutex);
  g_players.erase(handle);
  return TQ_OK;
}

}  // namespace tessel
