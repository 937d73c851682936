#pragma once

#include <memory>

#include "DBBinaryData.h"
#include "DBFileUser.h"
#include "support/Image2D.h"
#include "support/MediaMetadata.h"
#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

// The first argument as a container; null when it has no streams, but may name a file.
DBBinaryData* FindContainer(DBArguments const& a);
// The file that it names, as a value. 20405: it names none, or none that can be seen.
Error LoadNamedFile(DBArguments const& a, DBBinaryData& content, UniversalPath& path);

// What a container, or the file that a text names, tells about itself. Pictures and tags are read when they are asked for.
class ContainerAttributes {
public:
  // In the order of their names in the texts that people read. The first ones stand for lists of others.
  enum Attribute : std::int16_t {
    kAll = 0,
    kGeneral = 1,
    kImage = 2,
    kPhoto = 3,
    kAudio = 4,
    kBarcode = 5,
    kSignature = 6,
    kFileName = 7,
    kDigest = 9,
    kFileSize = 10,
    kExternalSize = 12,
    kExternalFiles = 13,
    kWidth = 14,
    kHeight = 15,
    kTransparency = 18,
    kOrientation = 19,
    kTitle = 26,
    kCover = 33,
    kTrack = 35,
    kBarcodeText = 36,
    kSigned = 38,
  };

  explicit ContainerAttributes(DBArguments const& a);
  bool Get(std::int16_t attribute, DBData& answer);  // false: it tells nothing of that
  unistring List(std::int16_t wanted);

private:
  friend struct AttributeTable;
  bool Has(std::int16_t section);
  unistring GetLine(std::int16_t attribute);
  bool SetText(DBData& answer, unistring const& text) const;
  Image2D* GetPicture();  // null: there is none that can be decoded
  Image2D* GetPhoto();    // which tells of its camera
  AudioMetadata* GetSound();
  CoordSize GetSize();

  DBFileUser const& mFileUser;
  unistring mReference;       // the text
  bool mIsReference = false;  // it names a file, which may have gone
  DBBinaryData mNamed;
  UniversalPath mPath;
  DBBinaryData* mContainer;  // null: neither is there
  std::unique_ptr<Image2D> mPicture;
  std::unique_ptr<AudioMetadata> mSound;
  bool mHasPicture = false;  // whether they were looked for
  bool mHasSound = false;
};

}  // namespace Velmar
