#include "cloud/rest/CloudNames.h"

#include <functional>
#include <map>
#include <mutex>

#include "CloudFactory.h"
#include "CloudServices.h"
#include "ZORO.h"
#include "support/Clock.h"

namespace Velmar {

namespace {

using io::swagger::client::api::OrganizationApi;

constexpr std::uint32_t kSecondsKept = 600;
constexpr std::uint32_t kSecondsWithout = 30;  // formulas ask for each record, also where nobody answers
struct Known {
  Tick since;
  unistring name;
  std::uint32_t seconds;
};
std::mutex sMutex;
std::map<unistring, Known> sNames;  // by ids of all kinds

unistring Fetch(unistring const& id, std::function<unistring(OrganizationApi&)> const& ask) {
  if (id.empty()) return u"<Unknown>";
  {
    std::lock_guard const lock(sMutex);
    auto const found = sNames.find(id);
    if (found != sNames.end() && found->second.since.DiffCurrentSecs() < found->second.seconds)
      return found->second.name;
    if (found != sNames.end()) sNames.erase(found);
  }
  ZORO& identity = ZORO::GetInstance();
  bool const hasToken = !identity.GetToken(false).empty();
  if (!hasToken && identity.GetRefreshToken().empty())
    return id;  // nobody is signed in: the service wouldn't answer
  CloudFactory::ServiceURI service;
  unistring name;
  if (hasToken && CloudFactory::GetURL(CloudFactory::sBackOfficeName, service) == 0) {
    auto const settings = std::make_shared<io::swagger::client::api::ApiConfiguration>();
    settings->setBaseUrl(unistring::FromUTF8(service.host));
    OrganizationApi organizations(std::make_shared<io::swagger::client::api::ApiClient>(settings));
    name = ask(organizations);
  }
  Known const found{Tick::CurrentTick(), name.empty() ? id : name,
                    name.empty() ? kSecondsWithout : kSecondsKept};
  std::lock_guard const lock(sMutex);
  sNames.try_emplace(id, found);
  return found.name;
}

}  // namespace

unistring FetchTeamNameFromZOROTeamID(unistring const& teamID) {
  return Fetch(teamID, [&](OrganizationApi& organizations) {
    auto const data = organizations.getOrganizationById(teamID)->getData();
    auto const team = data ? data->getOrganization() : nullptr;
    return team ? team->getOrganizationName() : unistring();
  });
}

unistring FetchGroupNameFromZOROGroupID(unistring const& teamID, unistring const& groupID) {
  return Fetch(groupID, [&](OrganizationApi& organizations) {
    auto const data = organizations.getAllGroupsForOrganization(teamID)->getData();
    if (!data) return unistring();
    for (auto const& group : data->getItems()) {
      if (group && group->getGroupID().CaseInsensitiveEqual(groupID)) return group->getGroupName();
    }
    return unistring();
  });
}

unistring FetchEmailNameFromZOROEmailID(unistring const& teamID, unistring const& emailID) {
  return Fetch(emailID, [&](OrganizationApi& organizations) {
    auto const data = organizations.getAllUsersForOganization(teamID)->getData();
    if (!data) return unistring();
    for (auto const& user : data->getItems()) {
      if (user && user->getUserID().CaseInsensitiveEqual(emailID)) return user->getEmail();
    }
    return unistring();
  });
}

}  // namespace Velmar
