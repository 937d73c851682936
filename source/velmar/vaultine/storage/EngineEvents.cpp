#include "vaultine/storage/EngineEvents.h"

#include <map>
#include <mutex>

#include "HBFile.h"

namespace Velmar {

namespace {

std::mutex sQueueMutex;
auto& sQueue = *new std::weak_ptr<MsgQ>;
bool sAccepts = false;
auto& sLogs = *new std::map<HBFile const*, std::shared_ptr<MsgQ>>;

std::shared_ptr<MsgQ> GetQueueOf(HBFile const& file) {
  std::lock_guard lock(sQueueMutex);
  if (std::shared_ptr<MsgQ> const ofApplication = sQueue.lock()) return ofApplication;
  auto const log = sLogs.find(&file);
  return log == sLogs.end() ? nullptr : log->second;
}

void Fill(EngineEventMsg& message, HBFile const& file, std::uint32_t one, std::uint32_t two,
          std::uint32_t three) {
  message.SetFileName(file.GetPath().GetBasename());
  message.SetPath(file.GetPath());
  message.SetFileSerialNumber(static_cast<std::uint32_t>(file.GetSerialNumber()));
  message.SetParamOne(one);
  message.SetParamTwo(two);
  message.SetParamThree(three);
}

}  // namespace

void EngineEventSender::SetEngineEventQ(std::weak_ptr<MsgQ> queue) {
  std::lock_guard lock(sQueueMutex);
  if (sAccepts) sQueue = std::move(queue);
}

std::shared_ptr<MsgQ> EngineEventSender::GetEngineEventQ() {
  std::lock_guard lock(sQueueMutex);
  return sQueue.lock();
}

void EngineEventSender::Accept(bool accept) {
  std::lock_guard lock(sQueueMutex);
  sAccepts = accept;
  sQueue.reset();
}

void EngineEventSender::SetLogQ(HBFile const& file, std::shared_ptr<MsgQ> queue) {
  std::lock_guard lock(sQueueMutex);
  if (queue) {
    sLogs[&file] = std::move(queue);
  } else {
    sLogs.erase(&file);
  }
}

void EngineEventSender::Send(std::int32_t event, std::uint32_t connectionId) {
  auto const queue = GetEngineEventQ();
  if (!queue) return;
  auto* const message = new EngineEventMsg(event);
  message->SetConnectionId(connectionId);
  queue->PostMsg(message);
}

void EngineEventSender::Send(std::int32_t event, std::uint32_t one, std::uint32_t two, std::uint32_t three) {
  auto const queue = GetEngineEventQ();
  if (!queue) return;
  auto* const message = new EngineEventMsg(event);
  message->SetParamOne(one);
  message->SetParamTwo(two);
  message->SetParamThree(three);
  queue->PostMsg(message);
}

void EngineEventSender::Send(std::int32_t event, HBFile const& file, std::uint32_t one, std::uint32_t two,
                             std::uint32_t three) {
  auto const queue = GetQueueOf(file);
  if (!queue) return;
  auto* const message = new EngineEventMsg(event);
  Fill(*message, file, one, two, three);
  queue->PostMsg(message);
}

void EngineEventSender::Send(std::int32_t event, HBFile const& file, HBAbstractKey const& key,
                             std::uint32_t one, std::uint32_t two, std::uint32_t three) {
  auto const queue = GetQueueOf(file);
  if (!queue) return;
  auto* const message = new EngineEventKeyMsg(event);
  Fill(*message, file, one, two, three);
  message->SetParamKey(key);
  queue->PostMsg(message);
}

void EngineEventSender::Send(std::int32_t event, UniversalPath const& path, std::uint32_t one,
                             std::uint32_t two) {
  auto const queue = GetEngineEventQ();
  if (!queue) return;
  auto* const message = new EngineEventMsg(event);
  message->SetPath(path);
  message->SetParamOne(one);
  message->SetParamTwo(two);
  queue->PostMsg(message);
}

}  // namespace Velmar
