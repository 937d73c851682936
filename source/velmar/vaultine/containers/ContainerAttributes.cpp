/*
 * Tells facts about a container, or about the file that a text names, one at a time or as a list
 * to read. The constructor settles which of the two it is. Get then picks a getter from
 * AttributeTable by the attribute's number, and the getters share the picture and the sound, which
 * are loaded on first need and kept. List walks the sections that Has admits and lets GetLine ask
 * Get for each row. A getter returns false where it has no answer.
 */
#include "vaultine/containers/ContainerAttributes.h"

#include "DBResource.h"
#include "support/File.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {

// An empty container counts as none, so the constructor goes on to read the argument as text. The
// result points into the arguments' data and must not outlive them.
DBBinaryData* FindContainer(DBArguments const& a) {
  if (a[0].GetType() != kDataContainer) return nullptr;
  DBBinaryData& container = a[0].GetData(a.GetFileUser()).GetBinaryData();
  return container.GetCount() == 0 ? nullptr : &container;
}

Error LoadNamedFile(DBArguments const& a, DBBinaryData& content, UniversalPath& path) {
  // Without a file user there is nothing to resolve the reference against, so that ends as a
  // missing file, and `content` and `path` stay as they were.
  return a.GetFileUser() ? content.LoadFromFileReference(a.GetText(0).AsUnistring(), *a.GetFileUser(), false,
                                                         path, DBBinaryData::kFormula)
                         : Error(kErrorDoesNotExist);
}

namespace {

// The first name is what formulas say, and the heading of a list; the second one stands in lists.
unistring GetAttributeName(std::int16_t attribute, std::uint32_t variant) {
  return DBResource::GetResourceString(157, static_cast<std::uint64_t>(attribute), variant);
}

bool SetNumber(DBData& answer, std::int64_t number) {
  answer.SetAsNumber(FixPt(number));
  return true;
}

// An invalid time leaves the answer as Get has cleared it, and the false goes straight on to the
// caller.
bool SetTimeStamp(DBData& answer, DateTime const& when) {
  if (when.IsValidTimeStamp()) answer.SetAsTimeStamp(when);
  return when.IsValidTimeStamp();
}

}  // namespace

// --- One row for each --------------------------------------------------------------------------------------

struct AttributeTable {
  using Facts = ContainerAttributes;
  using Getter = bool (*)(Facts& facts, DBData& answer);

  // --- General
  static bool FileName(Facts& f, DBData& answer) {
    // For a reference the name comes from its path, so it doesn't depend on the file having been
    // loaded. A container that can't be exported answers with an empty text, which still counts as
    // known.
    if (f.mIsReference || !f.mContainer) return f.SetText(answer, f.mPath.GetName());
    return f.SetText(answer, f.mContainer->IsExportable() ? f.mContainer->GetFileName().GetName() : u"");
  }
  static bool StorageType(Facts& f, DBData& answer) {
    bool const isStored = f.mContainer && !f.mIsReference;
    return f.SetText(
        answer, isStored ? f.mContainer->GetStorageType() : GetMessageText(f.mIsReference ? 1298 : 1299));
  }
  static bool Digest(Facts& f, DBData& answer) {
    unistring digest;
    // There are two sources: the content of a file, or the UTF-8 bytes of a text that is no
    // reference. A reference whose file didn't load fits neither, nor does a container that can't
    // be exported; the digest stays empty and the answer is false.
    if (f.mContainer && (f.mIsReference || f.mContainer->IsExportable())) {
      digest = f.mContainer->GetMasterMD5();
    } else if (!f.mContainer && !f.mIsReference) {
      std::string const text = f.mReference.ToUTF8();
      CRCContext context;
      context.Update(text.data(), text.size());
      digest = context.Get().ConvertToBase16String();
    }
    return !digest.empty() && f.SetText(answer, digest);
  }
  static bool FileSize(Facts& f, DBData& answer) {
    return f.mContainer && (f.mIsReference || f.mContainer->IsExportable()) &&
           SetNumber(answer, f.mContainer->GetMasterSize(true));
  }
  static bool InternalSize(Facts& f, DBData& answer) {
    // Without a stored container the text itself is what takes up room, counted in UTF-16 units:
    // "abc" gives 3. When a container was found, mReference was never filled and the count starts
    // from 0.
    std::int64_t inside = static_cast<std::int64_t>(f.mReference.size());
    std::int64_t outside = 0;
    std::int16_t files = 0;
    if (f.mContainer && !f.mIsReference) f.mContainer->GetTotalSize(inside, outside, files);
    return SetNumber(answer, inside);
  }
  static bool ExternalSize(Facts& f, DBData& answer) {
    // For a reference, the whole file lies outside. If it couldn't be loaded, FileSize returns
    // false and the size is unknown, whereas a plain text gets a known 0 below.
    if (f.mIsReference) return FileSize(f, answer);
    std::int64_t inside = 0;
    std::int64_t outside = 0;
    std::int16_t files = 0;
    if (f.mContainer) f.mContainer->GetTotalSize(inside, outside, files);
    return SetNumber(answer, outside);
  }
  static bool ExternalFiles(Facts& f, DBData& answer) {
    if (f.mIsReference) return f.SetText(answer, f.mPath.GetCommandLineFormat());
    unistring paths;
    // The null check stands in the loop's condition, so a plain text ends up with an empty list.
    // Entries without a remote path are skipped, and the separator goes only between paths, never
    // before the first.
    for (std::int32_t i = 0; f.mContainer && i < f.mContainer->GetCount(); ++i) {
      unistring const path = f.mContainer->GetRemoteFilepath(f.mContainer->GetType(i), false);
      if (!path.empty()) paths += (paths.empty() ? u"" : u"\r") + path;
    }
    return f.SetText(answer, paths);
  }

  // --- Pictures
  template <Coord CoordSize::*side>
  static bool Side(Facts& f, DBData& answer) {
    // GetSize gives an empty size for whatever isn't an image, so anything below 1 means unknown
    // and not a picture of no width.
    return f.GetSize().*side >= 1 && SetNumber(answer, (f.GetSize().*side).AsInt());
  }
  template <bool isVertical>
  static bool Resolution(Facts& f, DBData& answer) {
    // 72 stays where neither the container nor the picture puts in a value. The container is asked
    // first. It can't be null past the check, since GetPicture loads from nothing else.
    std::uint32_t dpi[] = {72, 72};
    Image2D const* const picture = f.GetPicture();
    if (!picture) return false;
    if (!f.mContainer->GetDPI(dpi[0], dpi[1])) picture->GetDPI(dpi[0], dpi[1]);
    return SetNumber(answer, dpi[isVertical]);
  }
  static bool Transparency(Facts& f, DBData& answer) {
    return f.GetPicture() && SetNumber(answer, f.GetPicture()->HasAlpha());
  }

  // --- What a camera tells
  static bool Orientation(Facts& f, DBData& answer) {
    Image2D const* const photo = f.GetPhoto();
    if (!photo) return false;
    int const turned = photo->GetIntrinsicOrientation();
    // 0 and 1 both mean not turned and give message 1300; 2 to 8 give 1301 to 1307. The numbers
    // from 1308 on are taken by the track row and by the addition below, which appears when the
    // photo's present orientation differs from the one it came with.
    unistring text = GetMessageText(static_cast<std::uint64_t>(turned >= 2 ? 1299 + turned : 1300));
    if (turned >= 2 && turned != photo->GetPhotoOrientation()) text += u", " + GetMessageText(1310);
    return f.SetText(answer, text);
  }
  static bool Created(Facts& f, DBData& answer) {
    return f.GetPhoto() && SetTimeStamp(answer, f.GetPhoto()->GetCreationTime());
  }
  static bool Modified(Facts& f, DBData& answer) {
    return f.GetPhoto() && SetTimeStamp(answer, f.GetPhoto()->GetModificationTime());
  }
  template <std::optional<double> (Image2D::*get)() const>
  static bool Degrees(Facts& f, DBData& answer) {
    constexpr double kSteps = 1e6;  // a hand's breadth
    // The optional tells a missing position from 0 degrees, which is a real one. 48.13712349
    // becomes 48137123.49, is rounded to 48137123 and shows as 48.137123, with the locale's
    // decimal separator.
    std::optional<double> const degrees = f.GetPhoto() ? (f.GetPhoto()->*get)() : std::nullopt;
    return degrees &&
           f.SetText(answer,
                     FixPt(std::round(*degrees * kSteps) / kSteps).AsUnistring(f.mFileUser.GetLocale()));
  }
  template <unistring (Image2D::*get)() const>
  static bool Camera(Facts& f, DBData& answer) {
    return f.GetPhoto() && f.SetText(answer, (f.GetPhoto()->*get)());
  }

  // --- Sounds
  template <unistring AudioMetadata::*text>
  static bool Tag(Facts& f, DBData& answer) {
    return f.GetSound() && f.SetText(answer, f.GetSound()->*text);
  }
  // "2024-05-07" shows as "2024 (5/7/2024)", as the file writes dates.
  static bool Date(Facts& f, DBData& answer) {
    if (!f.GetSound()) return false;
    unistring text = f.GetSound()->date;
    // Only the full form with both hyphens is taken apart; a bare year such as "2024" passes
    // unchanged. So does "2024-13-40", as it has the form but makes no valid date.
    if (text.size() == 10 && text[4] == u'-' && text[7] == u'-') {
      DateTime date;
      auto const part = [&](std::size_t at, std::size_t size) {
        return static_cast<int>(unistring(text.substr(at, size)).StringToNum());
      };
      date.SetDate(part(5, 2), part(8, 2), part(0, 4));
      if (date.IsValidDate())
        text = text.substr(0, 4) + u" (" + date.AsUnistring(f.mFileUser.GetLocale()) + u")";
    }
    return f.SetText(answer, text);
  }
  static bool Cover(Facts& f, DBData& answer) {
    AudioMetadata const* const sound = f.GetSound();
    if (!sound || sound->coverType == QuadChar()) return false;
    // Get has prepared the answer as text, so it must turn into a container before the picture can
    // go in. It stays one even if loading fails and the result is false.
    answer.Clear(kDataContainer);
    return answer.GetBinaryData(true).LoadImageFromByteBuffer(sound->cover, sound->coverType) == 0;
  }
  static bool Duration(Facts& f, DBData& answer) {
    if (!f.GetSound()) return false;
    DateTime length;
    // The metadata counts milliseconds, the time microseconds: 215000 becomes 215000000, which is
    // 0:03:35.
    length.SetMicroSecsSinceMidnight(f.GetSound()->milliseconds * 1000);
    answer.SetAsTime(length);
    return true;
  }
  static bool Track(Facts& f, DBData& answer) {
    return f.GetSound() && SetNumber(answer, f.GetSound()->track);
  }

  // --- Barcodes and signatures
  static bool BarcodeText(Facts& f, DBData& answer) {
    return f.mContainer && f.SetText(answer, f.mContainer->GetBarcodeText());
  }
  static bool BarcodeType(Facts& f, DBData& answer) {
    return f.mContainer && f.SetText(answer, f.mContainer->GetBarcodeType());
  }
  static bool Signed(Facts& f, DBData& answer) {
    DateTime when;
    // The order matters: GetSignature has to fill `when` before SetTimeStamp reads it.
    return f.mContainer && f.mContainer->GetSignature(when) == 0 && SetTimeStamp(answer, when);
  }

  // Get takes an attribute's number less kFileName as the index, so this order must match that of
  // the constants exactly: the height is at index 8. A new attribute needs its place in both, and
  // kFirst in List has to fit as well.
  static constexpr Getter kGetters[] = {FileName,
                                        StorageType,
                                        Digest,
                                        FileSize,
                                        InternalSize,
                                        ExternalSize,
                                        ExternalFiles,
                                        Side<&CoordSize::width>,
                                        Side<&CoordSize::height>,
                                        Resolution<false>,
                                        Resolution<true>,
                                        Transparency,
                                        Orientation,
                                        Created,
                                        Modified,
                                        Degrees<&Image2D::GetLatitude>,
                                        Degrees<&Image2D::GetLongitude>,
                                        Camera<&Image2D::GetCameraMake>,
                                        Camera<&Image2D::GetCameraModel>,
                                        Tag<&AudioMetadata::title>,
                                        Tag<&AudioMetadata::artist>,
                                        Tag<&AudioMetadata::album>,
                                        Date,
                                        Tag<&AudioMetadata::genre>,
                                        Tag<&AudioMetadata::composer>,
                                        Tag<&AudioMetadata::comment>,
                                        Cover,
                                        Duration,
                                        Track,
                                        BarcodeText,
                                        BarcodeType,
                                        Signed};
};

// --- Looking -----------------------------------------------------------------------------------------------

ContainerAttributes::ContainerAttributes(DBArguments const& a)
    : mFileUser(*a.GetFileUser()), mContainer(FindContainer(a)) {
  // The arguments must have a file user, as mFileUser is bound to it before this line. For a text,
  // mIsReference tells only whether it has the form of a reference; whether the file was there
  // shows in mContainer. That may point to this object's own mNamed, so a memberwise copy would
  // point into the first object.
  if (mContainer) return;
  unistring kind;
  mReference = a.GetText(0).AsUnistring();
  mIsReference = DBBinaryData::IsFileReferenceValid(mReference, kind);
  if (LoadNamedFile(a, mNamed, mPath) == 0) mContainer = &mNamed;
}

bool ContainerAttributes::SetText(DBData& answer, unistring const& text) const {
  return answer.SetAsText(text, mFileUser.GetLocale()) == 0;
}

Image2D* ContainerAttributes::GetPicture() {
  // The flag is set before anything else is checked, so a picture that can't be loaded isn't tried
  // again by each getter. mPicture keeps ownership; callers only borrow the pointer.
  if (!std::exchange(mHasPicture, true) && mContainer &&
      mContainer->GetMasterType().IsNativelySupportedImageType())
    mPicture = mContainer->LoadNativeImage();
  return mPicture.get();
}

Image2D* ContainerAttributes::GetPhoto() {
  QuadChar const type = mContainer ? mContainer->GetMasterType() : QuadChar();
  return type == QuadChar::kType_JPEG || type == QuadChar::kType_TIFF ? GetPicture() : nullptr;
}

AudioMetadata* ContainerAttributes::GetSound() {
  // Loaded at most once, like the picture, but without a look at the type first: a null result is
  // what tells Has that this is no sound.
  if (!std::exchange(mHasSound, true) && mContainer) mSound = mContainer->LoadAudioMetadata();
  return mSound.get();
}

CoordSize ContainerAttributes::GetSize() {
  if (!mContainer || !mContainer->GetMasterType().IsImageType()) return {};
  // Dimensions that the container already knows spare loading the picture, which is only the last
  // resort.
  if (mContainer->HasDimensions()) return mContainer->GetImageDimensions(DBBinaryData::kInPixels);
  return GetPicture() ? GetPicture()->GetDimensions() : CoordSize();
}

bool ContainerAttributes::Get(std::int16_t attribute, DBData& answer) {
  // Clearing first keeps an earlier value from showing through when a getter returns false. The
  // attribute must lie between kFileName and kSigned, for the index isn't checked.
  answer.Clear(kDataText);
  answer.SetLocale(mFileUser.GetLocale());
  return AttributeTable::kGetters[attribute - kFileName](*this, answer);
}

// --- Lists -------------------------------------------------------------------------------------------------

// Barcodes and signatures are drawn as pictures, of which nobody wants to know more.
bool ContainerAttributes::Has(std::int16_t section) {
  if (section == kGeneral) return true;
  if (!mContainer) return false;
  // A negative index means that the container has no such entry. This is settled before the switch
  // so that GetPhoto, which may load the whole picture, isn't called for a drawn one.
  bool const isSigned = mContainer->GetIndex(QuadChar::kType_SIGN) >= 0;
  bool const isDrawn = isSigned || mContainer->GetIndex(QuadChar::kType_BARCODE_TYPE) >= 0;
  switch (section) {
    case kImage:
      return !isDrawn && mContainer->GetMasterType().IsImageType();
    case kPhoto:
      return !isDrawn && GetPhoto();
    case kAudio:
      return GetSound() != nullptr;
    case kBarcode:
      return mContainer->GetIndex(QuadChar::kType_BARCODE) >= 0;
    default:
      return isSigned;
  }
}

unistring ContainerAttributes::List(std::int16_t wanted) {
  // Indexed by section, each entry being the section's first attribute and the next entry its end.
  // Barcodes run from kBarcodeText up to just before kSigned, which makes two rows. The leading 0
  // only fills the place before kGeneral, and the last entry closes the signature's section.
  constexpr std::int16_t kFirst[] = {0,      kFileName,    kWidth,  kOrientation,
                                     kTitle, kBarcodeText, kSigned, kSigned + 1};
  unistring list;
  for (std::int16_t section = kGeneral; section <= kSignature; ++section) {
    // The wanted section is compared first, as Has may load a picture or a sound just to answer.
    if ((wanted != kAll && wanted != section) || !Has(section)) continue;
    if (!list.empty()) list += u"\r\r";
    unistring lines;
    if (wanted == kAll) lines = u"[" + GetAttributeName(section, 1) + u"]";
    for (std::int16_t i = kFirst[section]; i < kFirst[section + 1]; ++i) {
      unistring const line = GetLine(i);
      // GetLine returns an empty line only for a missing digest; that row is dropped without
      // leaving a gap.
      if (!line.empty()) lines += (lines.empty() ? u"" : u"\r") + line;
    }
    list += lines;
  }
  return list;
}

unistring ContainerAttributes::GetLine(std::int16_t attribute) {
  DBData answer;
  bool const isKnown = Get(attribute, answer);
  // The range relies on the file, internal and external sizes following one another. These and the
  // two sides show "?" when unknown, while other rows keep their name with nothing behind it.
  bool const isSize =
      (attribute >= kFileSize && attribute <= kExternalSize) || attribute == kWidth || attribute == kHeight;
  unistring text;
  if (!isKnown) {
    if (attribute == kDigest) return {};
    if (isSize) text = u"?";
  } else if (attribute == kExternalFiles) {
    // The getter's answer may be several paths on lines of their own, which wouldn't fit one row,
    // so the list only shows whether the text is a reference.
    text = mIsReference ? u"1" : u"0";
  } else if (attribute == kTransparency) {
    text = answer.GetAsBoolean() ? u"1 (True)" : u"0 (False)";
  } else if (attribute == kCover) {
    // A picture can't stand in a line of text, so its type does, without the dot: ".jpg" gives
    // "jpg". GetSound isn't null here, as Cover has returned true.
    text = unistring(GetSound()->coverType.GetFileExtension().substr(1));
  } else {
    text = answer.GetAsText().AsUnistring();
  }
  if (isKnown && attribute == kTrack) {
    text += u" " + GetMessageText(1308);
    if (GetSound()->isCompilation) text += u" (" + GetMessageText(1309) + u")";
  }
  return GetAttributeName(attribute, 2) + (text.empty() ? u":" : u": ") + text;
}

}  // namespace Velmar
