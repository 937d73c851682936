#include "Pictures.h"

#include <chrono>
#include <mutex>
#include <thread>

#include "DBFieldCatalog.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "Life.h"
#include "support/ImageFormats.h"
#include "vaultine/containers/ContainerStore.h"

namespace Velmar {
namespace {

int GetNumber(std::string const& name) { return std::stoi(name.substr(name.find(' '))); }

std::string DrawPicture(CoordSize const& size) {
  Pixels pixels;
  Must(pixels.Resize(static_cast<std::uint64_t>(size.width.AsInt()),
                     static_cast<std::uint64_t>(size.height.AsInt())));
  std::string bytes;
  Must(WriteImage(QuadChar::kType_JPEG, 0.8, pixels, bytes));
  return bytes;
}

std::string MakeContentAnew(std::string const& name) {
  if (CoordSize const size = GetPictureSize(name); !size.IsEmpty()) return DrawPicture(size);
  constexpr std::size_t kSizes[] = {1, 300, 950, 5000, 40000, 200000, 1300000};
  auto random = static_cast<std::uint32_t>(GetNumber(name));
  std::string content(kSizes[random % std::size(kSizes)], '\0');
  for (char& c : content) c = static_cast<char>((random = random * 1664525 + 1013904223) >> 24);
  return name + content;
}

// There are few, and people look at them all the time.
std::string const& MakeContent(std::string const& name) {
  static std::mutex mutex;
  static std::map<std::string, std::string> known;
  std::lock_guard const lock(mutex);
  auto const [content, isNew] = known.try_emplace(name);
  if (isNew) content->second = MakeContentAnew(name);
  return content->second;
}

}  // namespace

CoordSize GetPictureSize(std::string const& name) {
  int const number = name.empty() ? 0 : GetNumber(name);
  if (number % 4 != 3) return {};
  return {20.0 + 15 * number, 700.0 - 17 * number};
}

void SetPicture(DBData& value, std::string const& name) {
  value.Clear(kDataContainer);
  DBBinaryData& picture = value.GetBinaryData(true);
  if (name.empty()) return;
  std::string const& content = MakeContent(name);
  UniversalPath path;
  path.SetName(U(name + ".jpg"));
  if (!GetPictureSize(name).IsEmpty())
    return Must(picture.LoadImageFromMemory(content.data(), static_cast<std::uint32_t>(content.size()),
                                            QuadChar::kType_JPEG, &path));
  Must(picture.GenerateFNAM(path, kType_Image));
  Must(picture.Add(QuadChar::kType_JPEG).Set(content.data(), content.size()));
}

std::string NamePicture(DBData& value) {
  DBBinaryData& picture = value.GetBinaryData();
  if (picture.GetCount() == 0) return value.GetAsText().AsUnistring().ToUTF8();
  ByteBuffer* data = nullptr;
  std::string_view content;
  Error error = picture.GetData(QuadChar::kType_JPEG, data);
  if (error == 0) error = data->GetWhole(content);
  if (error != 0) return "error " + std::to_string(error.GetCode());
  std::string const name = picture.GetFileName().GetBasename().ToUTF8();
  return content == MakeContent(name) ? name : name + " has other bytes";
}

void SweepPictures(DBFileUser& file) {
  using Clock = std::chrono::steady_clock;
  auto& store = static_cast<ContainerStore&>(DBContainerStore::Get());
  // Others may be at it, in the background.
  Clock::time_point const end = Clock::now() + std::chrono::seconds(60);
  for (store.SweepAll(file); !LibraryEntry::GetLoose(file.GetMainFile()).empty(); store.SweepAll(file)) {
    Must(Clock::now() < end, "pictures that no record has stay");
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

void ComparePictures(Life const& life) {
  DBFileUser& file = *life.people.front()->file;
  SweepPictures(file);
  std::set<std::string> outside;
  for (char16_t const* const name : {u"Customers", u"Orders"}) {
    Key const table(file.GetTableCatalog().GetKeyByName(name));
    std::map<std::uint64_t, std::uint32_t> used, counted;
    DBMemberTypedIterator<DBField> fields(file.GetTableProxy(table).GetFieldCatalog(), DBCatalog::kByKey);
    while (DBField const* const field = fields.GetNext()) {
      if (field->GetDataType() != kDataContainer) continue;
      DBRecordCursor record(file, table);
      for (std::int16_t i = 1; record.GetNext(); i = 1) {
        for (DBData value; i <= field->GetMaxRepetitions(); ++i) {
          Must(record.GetData(value, DBFieldSpec(table, field->GetKey(), i), *field));
          DBBinaryData& picture = value.GetBinaryData();
          if (!picture.GetStored()) continue;
          ++used[picture.GetKey().GetValue()];
          if (picture.GetRCType() != DBBinaryData::kEmbedded)
            outside.insert(UniversalPath(picture.GetRemoteFilepath(QuadChar::kType_JPEG, true)).StdioPath());
        }
      }
    }
    for (Key const& entry : LibraryEntry::GetAll(file.GetMainFile(), table))
      counted[entry.GetValue()] = LibraryEntry::GetCount(file.GetMainFile(), table, entry);
    Must(used == counted, "the pictures of a table are counted wrongly");
  }
  std::error_code none;
  for (auto const& entry : std::filesystem::recursive_directory_iterator(life.folder + "/Life", none))
    Must(!entry.is_regular_file() || outside.erase(entry.path().string()) != 0 || life.isOfBackup,
         entry.path(), " has no record");
  Must(outside.empty(), outside.size(), " pictures have no file");
}

}  // namespace Velmar
