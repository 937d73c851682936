#pragma once

#include <string>

#include "DBData.h"

namespace Velmar {

class DBFileUser;
class Life;

// Pictures have names in the model, which tell what is in them. They lie in the file, and beside it encrypted and open.
void SetPicture(DBData& value, std::string const& name);  // an empty one for no name
std::string NamePicture(DBData& value);                   // what it is instead, when it is none of ours
CoordSize GetPictureSize(std::string const& name);        // empty: nobody can look at that one

void SweepPictures(DBFileUser& file);  // until none is there that no record has
// While nobody works: each content is there once, with the number of its uses, and each file outside belongs to one.
void ComparePictures(Life const& life);

}  // namespace Velmar
