#include "vaultine/frame/DBMesg.h"

#include <gtest/gtest.h>

#include "../storage/Hex.h"

namespace Velmar {
namespace {

std::string BytesOf(DBMesg& message) {
  message.Marshall();
  return Hex(message.MesgData(), message.SizeOf());
}

TEST(DBMesg, HasThisByteForm) {
  DBMesg message;
  EXPECT_EQ(BytesOf(message), "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 10");
  message.SendTo().Set(0x0102, nullptr);
  message.ReplyTo().Set(0x03, nullptr);
  message.AttnCode() = 0x1001;
  EXPECT_TRUE(message.Push(std::uint32_t{7}));
  EXPECT_TRUE(message.Push(HBSerialKey<5>(128)));
  EXPECT_TRUE(message.Push(unistring(u"é")));
  EXPECT_EQ(BytesOf(message),
            "00 00 01 02 00 00 00 03 00 00 10 01 00 03 00 1E "
            "00 00 00 07 00 04 03 02 80 00 00 04 00 E9 00 02");
}

TEST(DBMesg, GivesBackWhatArrived) {
  DBMesg sent;
  sent.ReplyTo().Set(5, nullptr);
  sent.Push(std::int32_t{-9});
  sent.Push(HBSerialKey<5>(300));
  sent.Push(std::uint8_t{1});
  sent.Push(std::int16_t{-2});
  sent.Push(unistring(400, u'x'));
  EXPECT_EQ(sent.GetItemCount(), 4);  // the text has no room
  sent.Marshall();

  DBMesg message(20);
  ASSERT_TRUE(message.SetAndUnmarshall(nullptr, sent.MesgData(), sent.SizeOf()));
  EXPECT_EQ(message.ReplyTo().GetSessionId(), 5u);
  EXPECT_EQ(message.GetFileId(), -9);
  HBKey<255> key;
  EXPECT_TRUE(message.GetMesgKey(key));
  EXPECT_EQ(key, HBSerialKey<5>(300));

  std::int16_t number = 0;
  EXPECT_TRUE(message.Pop(number));
  EXPECT_EQ(number, -2);
  EXPECT_FALSE(message.Pop(number));  // one byte
  EXPECT_TRUE(message.Pop(key));
  std::int32_t file = 0;
  EXPECT_TRUE(message.Pop(file));
  EXPECT_EQ(file, -9);
  EXPECT_TRUE(message.Pop(file));  // there it stays

  EXPECT_FALSE(message.SetDataIndex(4));
  EXPECT_TRUE(message.SetDataIndex(2));
  std::uint16_t index = 0;
  EXPECT_TRUE(message.PrevData(index));
  EXPECT_EQ(index, 1);
  EXPECT_TRUE(message.SetDataIndex(0));
  EXPECT_FALSE(message.PrevData(index));
}

TEST(DBMesg, CutsLongTexts) {
  DBMesg message(2000);
  EXPECT_TRUE(message.Push(unistring(301, u'x')));
  EXPECT_EQ(message.SizeOf(), 16u + 600 + 2);
  unistring text;
  EXPECT_TRUE(message.Pop(text));
  EXPECT_EQ(text, unistring(300, u'x'));
}

// Peers send messages, so no byte of them may lead outside.
TEST(DBMesg, RefusesDamagedBytes) {
  DBMesg sent;
  sent.Push(std::int32_t{7});
  sent.Push(HBSerialKey<5>(5));
  sent.Marshall();
  std::string const sound(reinterpret_cast<char const*>(sent.MesgData()), sent.SizeOf());

  DBMesg message;
  for (std::size_t size = 0; size < sound.size(); ++size) {
    EXPECT_FALSE(message.SetAndUnmarshall(nullptr, sound.data(), static_cast<std::uint32_t>(size))) << size;
    EXPECT_EQ(message.GetItemCount(), 0);
  }
  for (std::size_t const at :
       {12, 13, 14, 15, 20, 21, 25, 26}) {  // the count, the last item's place, the lengths
    std::string bytes = sound;
    ++bytes[at];
    EXPECT_FALSE(message.SetAndUnmarshall(nullptr, bytes.data(), static_cast<std::uint32_t>(bytes.size())))
        << at;
  }
  std::string bytes = sound;
  bytes[22] = '\x7F';  // the length of the key
  EXPECT_TRUE(message.SetAndUnmarshall(nullptr, bytes.data(), static_cast<std::uint32_t>(bytes.size())));
  HBKey<255> key;
  EXPECT_FALSE(message.GetMesgKey(key));
  EXPECT_FALSE(message.Pop(key));

  sent.Clear();
  sent.Push(std::uint16_t{7});
  sent.Push(std::int32_t{8});
  sent.SetFileId(~0);
  std::int32_t number = 0;
  std::uint16_t first = 0;
  EXPECT_TRUE(sent.Pop(number) && sent.Pop(first));
  EXPECT_EQ(number, 8);
  EXPECT_EQ(first, 7) << "no number of a file, and its length stands behind it";
}

std::uint32_t TakeCode(DBMesgList& list) {
  std::unique_ptr<DBMesg> const message = list.GetMessageW();
  return message ? message->AttnCode() : 0;
}

TEST(DBMesgList, HoldsBackInOrder) {
  DBMesgList list;
  auto const add = [&](std::uint32_t code) {
    auto message = std::make_unique<DBMesg>();
    message->AttnCode() = code;
    list.AddMessage(std::move(message));
  };
  for (std::uint32_t code = 1; code <= 4; ++code) add(code);
  list.ProcessMessages(
      [&](DBSession*, DBMesg& message) {
        if (message.AttnCode() == 1) add(5);  // arrives meanwhile
        return message.AttnCode() % 2 == 0;
      },
      nullptr);
  EXPECT_EQ(list.CountMessages(), 3u);
  EXPECT_EQ(TakeCode(list), 1u);
  EXPECT_EQ(TakeCode(list), 3u);
  EXPECT_EQ(TakeCode(list), 5u);
  EXPECT_FALSE(list.HasMessages());
  EXPECT_EQ(TakeCode(list), 0u);
  add(6);
  EXPECT_EQ(TakeCode(list), 6u);

  // The second finds no memory, and keeps none of the others from coming.
  for (std::uint32_t code = 1; code <= 4; ++code) add(code);
  std::string done;
  bool hasMemory = false;
  auto const process = [&] {
    list.ProcessMessages(
        [&](DBSession*, DBMesg& message) {
          if (message.AttnCode() == 2 && !hasMemory) throw std::bad_alloc();
          done += std::to_string(message.AttnCode());
          return true;
        },
        nullptr);
  };
  EXPECT_THROW(process(), std::bad_alloc);
  EXPECT_THROW(process(), std::bad_alloc);
  hasMemory = true;
  process();
  EXPECT_EQ(done, "1342");
  EXPECT_FALSE(list.HasMessages());
}

}  // namespace
}  // namespace Velmar
