#include "../records/Shop.h"
#include "HBStreams.h"

namespace Velmar {
namespace {

// An application of that version, on a system of that one.
class Visitor : public DBSession {
public:
  Visitor(unistring applicationVersion, unistring systemVersion)
      : application(std::move(applicationVersion)), system(std::move(systemVersion)) {}
  unistring const application;
  unistring const system;

protected:
  class User : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    DBError GetValue(std::uint16_t selector, DBCursor const* cursor, std::int16_t repetition,
                     DBData& value) override {
      auto const& visitor = static_cast<Visitor const&>(GetSession());
      if (selector == 1001) return value.SetAsText(visitor.application, GetLocale());
      if (selector == 1028) return value.SetAsText(visitor.system, GetLocale());
      return DBFileUser::GetValue(selector, cursor, repetition, value);
    }
  };
  DBError CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                               std::shared_ptr<DBFileUser>& fileUser) override {
    fileUser = DBFileUser::Initialize(std::make_unique<User>(*this, file, std::move(tempFile)));
    return 0;
  }
};

struct Recent {
  int last;
  std::vector<std::pair<std::uint32_t, std::string>> texts;
};

class UsageRecordsTest : public Shop {
protected:
  // Opens the file, and changes it or not.
  void Visit(unistring const& application, unistring const& system, bool changes, std::uint32_t flags = 0) {
    Visitor visitor(application, system);
    std::shared_ptr<DBFileUser> visited;
    ASSERT_EQ(visitor.OpenFileUser(visited, engine.GetPath(), nullptr, {}, flags), 0);
    DBTransaction transaction;
    DBRecordCursor order(*visited, orders);
    if (changes) {
      EXPECT_EQ(order.Create(transaction), 0);
      EXPECT_EQ(transaction.Commit(), 0);
    }
    order = DBRecordCursor(*visited, orders);
    visited.reset();
  }
  // The numbers with which a record begins, and the lists behind them.
  template <class T>
  std::vector<T> Read(HBKey<2> const& key, std::size_t kept, std::vector<Recent>& lists) {
    std::shared_ptr<DBFileUser> reader;
    EXPECT_EQ(session.OpenFileUser(reader, engine.GetPath()), 0);
    HBKey<5> path;
    path.Concat(KStatus, key);
    std::vector<T> numbers(3);
    {
      HBCharIStream in(HBPosition(reader->GetMainFile(), KNull), path);
      for (T& number : numbers) in.Get(number);
      in.Skip(kept);
      for (Recent& list : lists) {
        list.last = static_cast<std::int8_t>(in.GetByte());
        for (int i = 0; i < 16; ++i) {
          std::uint32_t const count = in.Get<std::uint32_t>();
          unistring text;
          in.Get(text);
          if (count != 0) list.texts.emplace_back(count, text.ToUTF8());
        }
      }
      EXPECT_FALSE(in.HasFailed());
      EXPECT_LT(in.Peek(), 0);
    }
    EXPECT_EQ(session.CloseFileUser(reader), 0);
    return numbers;
  }
};

TEST_F(UsageRecordsTest, TellWhatHasChangedAFile) {
  using Numbers = std::vector<std::uint16_t>;
  constexpr HBKey<2> kApplications(0x08);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  Visit(u"19.4", u"11", true);
  Visit(u"17.0.3", u"11", true);
  Visit(u"19.4", u"12", true);
  Visit(u"20.1", u"12", false);
  Visit(u"20.1", u"12", true, 0x800);
  std::vector<Recent> lists(2);
  EXPECT_EQ(Read<std::uint16_t>(kApplications, 32, lists), (Numbers{19400, 17000, 19400}));
  ASSERT_EQ(lists[0].texts.size(), 3u) << "the one that has made the file is the first";
  EXPECT_EQ(lists[0].texts[1], std::pair(2u, std::string("19.4")));
  EXPECT_EQ(lists[0].texts[2], std::pair(1u, std::string("17.0.3")));

  for (int i = 0; i < 16; ++i) Visit(u"19.4", u"of " + unistring::FromASCII(std::to_string(i)), true);
  lists = std::vector<Recent>(2);
  Read<std::uint16_t>(kApplications, 32, lists);
  ASSERT_EQ(lists[1].texts.size(), 16u);
  EXPECT_EQ(lists[1].texts[static_cast<std::size_t>(lists[1].last)].second.substr(1), " of 15");
  std::vector<Recent> builds(1);
  EXPECT_EQ(Read<std::uint64_t>(KSummary, 8, builds), std::vector<std::uint64_t>(3, 378649));
  EXPECT_EQ(builds[0].texts, (decltype(builds[0].texts){{20u, "378649"}}));
}

}  // namespace
}  // namespace Velmar
