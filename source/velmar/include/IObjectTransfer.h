#pragma once

#include "HBKey.h"
#include "support/RefCounted.h"

namespace Velmar {

class QN_XML_Result;                             // an element, as the application has it
class QN_XML_Results : public RefCountedObj {};  // all of them

// How an application writes members of catalogs as XML, and reads them. See DBCatalogMember::CallSerializeToXML.
class VELMAR_EXPORT IObjectTransfer {
public:
  using Results = RefCountedObjPtr<QN_XML_Results>;
  virtual ~IObjectTransfer() = default;
  virtual void SetKey(HBAbstractKey const& member) = 0;  // which one is written next
  virtual Results SerializeToXML(Results const& results, QN_XML_Result* parent) = 0;
  virtual Results DeserializeFromXML(Results const& results, QN_XML_Result* parent) = 0;
};

}  // namespace Velmar
