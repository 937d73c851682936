// Functions of formulas that look into pictures, sounds and files.

#include "vaultine/containers/ContainerFunctions.h"

#include "vaultine/calc/DBOpcodes.h"
#include "vaultine/containers/ContainerAttributes.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

namespace {

DBError SetUnknown(DBArguments const& a) {
  a.Result().SetToNaN();
  return 0;
}

DBError SetContainer(DBArguments const& a, DBBinaryData const& container) {
  DBData& data = a.Result().EditData(a.GetFileUser());
  data.Clear(kDataContainer);
  data.GetBinaryData(true) = container;
  a.Result().Update();
  return 0;
}

// --- Pictures ----------------------------------------------------------------------------------------------

// A text tells it in lines such as "size:640,480", of which the last one counts.
std::int64_t GetNamedSide(std::u16string_view text, Coord CoordSize::*side) {
  std::int64_t found = 0;
  while (!text.empty()) {
    unistring const line(text.substr(0, text.find(u'\r')));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    CoordSize const size = DBBinaryData::GetImageDimensionsFromFileReference(line);
    if (size.*side >= 1) found = (size.*side).AsInt();
  }
  return found;
}

DBError GetSide(DBArguments const& a, Coord CoordSize::*side) {
  DBBinaryData* const container = FindContainer(a);
  a.Result().SetNumber(
      FixPt(container ? std::int64_t{(container->GetImageDimensions(DBBinaryData::kInPixels).*side).AsInt()}
                      : GetNamedSide(a.GetText(0).View(), side)));
  return 0;
}
DBError GetWidth(DBArguments const& a) { return GetSide(a, &CoordSize::width); }
DBError GetHeight(DBArguments const& a) { return GetSide(a, &CoordSize::height); }

// A picture that needs no smaller one is its own thumbnail.
DBError GetThumbnail(DBArguments const& a) {
  CoordSize const size{a.GetNumber(1).AsCoord(), a.GetNumber(2).AsCoord()};
  if (!(size.width > 0 && size.height > 0)) return SetContainer(a, {});
  if (a[0].IsEmpty()) return 0;
  DBBinaryData named;
  UniversalPath path;
  DBBinaryData* picture = FindContainer(a);
  if (!picture && LoadNamedFile(a, named, path) == 0) picture = &named;
  if (!picture || !picture->GetMasterType().IsImageType()) return SetUnknown(a);
  if (!picture->ThumbnailMustBeUsed(picture->DetermineTypeToThumbnail()) &&
      !picture->ThumbnailCanBeUsed(size, false))
    return SetContainer(a, DBBinaryData(*picture));
  DBBinaryData thumbnail;
  return picture->GetExactThumbnailData(size, true, thumbnail) == 0 ? SetContainer(a, thumbnail)
                                                                    : SetUnknown(a);
}

// What lies in the database has no files that could be lost or changed.
DBError VerifyContainer(DBArguments const& a) {
  DBBinaryData* const container = FindContainer(a);
  Error warning;
  if (!container) return SetUnknown(a);
  Error const error = container->VerifyRemoteContainer(true, &warning);
  bool const isDistant = container->GetStored() && container->GetStored()->MayBeReadFromAfar();
  if (warning != 0 || (isDistant && error == kErrorMissing)) return SetUnknown(a);  // its host has it no more
  a.Result().SetBool(error == 0);
  return 0;
}

DBError GetContainerAttribute(DBArguments const& a) {
  DBFileUser const* const fileUser = a.GetFileUser();
  std::int16_t const attribute = fileUser ? fileUser->FindContainerAttribute(a.GetText(1).AsUnistring()) : -1;
  if (attribute < 0) return SetUnknown(a);
  if (a[0].IsEmpty()) {
    if (attribute < ContainerAttributes::kFileSize || attribute > ContainerAttributes::kExternalFiles)
      return SetUnknown(a);
    a.Result().SetNumber(FixPt(0));
    return 0;
  }
  ContainerAttributes attributes(a);
  if (attribute < ContainerAttributes::kFileName) {
    a.Result().SetText(attributes.List(attribute), fileUser);
    return 0;
  }
  DBData answer;
  if (!attributes.Get(attribute, answer)) return SetUnknown(a);
  a.Result().EditData(fileUser) = answer;
  a.Result().Update();
  return 0;
}

}  // namespace

void InstallContainerFunctions() {
  DBOpcodes::Install(3204, GetWidth);
  DBOpcodes::Install(3205, GetHeight);
  DBOpcodes::Install(3206, VerifyContainer);
  DBOpcodes::Install(3500, GetContainerAttribute);
  DBOpcodes::Install(3800, GetThumbnail);
}

}  // namespace Velmar
