// MakeRestClient MODELS OPERATIONS FOLDER: writes the classes of the cloud's administration service. How the two files
// are written stands at their tops.
#include <algorithm>
#include <cctype>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace {

using Words = std::vector<std::string>;
using Text = std::string;

// Each line without comments as its words, under the class whose name stands alone at the margin before it.
struct Section {
  Text name;
  std::vector<Words> lines;
};

std::vector<Section> Read(char const* path) {
  std::vector<Section> sections;
  std::ifstream file(path);
  for (Text line; std::getline(file, line);) {
    if (line.empty() || line[0] == '#') continue;
    std::istringstream in(line);
    Words const words{std::istream_iterator<Text>(in), {}};
    if (line[0] != ' ') {
      sections.push_back({words[0], {}});
    } else if (!sections.empty()) {
      sections.back().lines.push_back(words);
    }
  }
  return sections;
}

Text Capital(Text text) {
  if (!text.empty()) text[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(text[0])));
  return text;
}
Text Small(Text text) {
  if (!text.empty()) text[0] = static_cast<char>(std::tolower(static_cast<unsigned char>(text[0])));
  return text;
}

// "Organization_Name" or "/portal/{User_ID}" without what parts their words, each with a capital.
Text Joined(Text const& text) {
  Text joined;
  bool begins = true;
  for (char const c : text) {
    if (!std::isalnum(static_cast<unsigned char>(c))) {
      begins = true;
    } else {
      joined += begins ? Capital(Text(1, c)) : Text(1, c);
      begins = false;
    }
  }
  return joined;
}

bool Cut(Text& text, char end) {
  bool const has = !text.empty() && text.back() == end;
  if (has) text.pop_back();
  return has;
}

void WriteModel(Section const& model, std::ostream& header, std::ostream& source) {
  std::ostringstream members, fields, visits;
  for (Words words : model.lines) {
    Text key = words[0];
    bool const isOptional = Cut(key, '?');
    Text const kind = words.size() == 1 ? "text" : words[1], name = Joined(key), member = "m" + name;
    bool const isList = kind == "list" || kind == "texts";
    std::map<Text, std::pair<Text, Text>> const plain{
        {"text", {"unistring", "Text"}},
        {"flag", {"bool", "Flag"}},
        {"number", {"std::int32_t", "Number"}},
        {"texts", {"std::vector<unistring>", "Texts"}},
        {"list", {"std::vector<std::shared_ptr<" + words.back() + ">>", "List"}}};
    auto const found = plain.find(kind);
    auto const [type, visit] =
        found != plain.end() ? found->second : std::pair("std::shared_ptr<" + kind + ">", Text("Nested"));
    Text const argument = kind == "flag" || kind == "number" ? type : type + " const&",
               isSet = member + "IsSet";
    members << "  " << type << (isList ? "& " : " ") << (kind == "flag" ? "is" : "get") << name << "()"
            << (isList ? "" : " const") << " { return " << member << "; }\n"
            << "  void set" << name << "(" << argument << " value) { " << member << " = value;"
            << (isOptional ? " " + isSet + " = true;" : "") << " }\n";
    fields << "  " << type << " " << member << "{};\n";
    if (isOptional) {
      members << "  bool " << Small(name) << "IsSet() const { return " << isSet << "; }\n"
              << "  void unset" << Capital(key) << "() { " << isSet << " = false; }\n";
      fields << "  bool " << isSet << " = false;\n";
    }
    visits << "  visitor." << visit << "(\"" << key << "\", " << member
           << (isList       ? ""
               : isOptional ? ", &" + isSet
                            : ", nullptr")
           << ");\n";
  }
  header << "class VELMAR_EXPORT " << model.name << " : public FieldModel {\npublic:\n"
         << members.str() << "\nprivate:\n  void VisitFields(FieldVisitor& visitor) override;\n"
         << fields.str() << "};\n\n";
  source << "void " << model.name << "::VisitFields(FieldVisitor&" << (model.lines.empty() ? "" : " visitor")
         << ") {\n"
         << visits.str() << "}\n";
}

// A member function: its arguments, and the steps that put each of them into the request.
struct Function {
  Words path, headers, query, model, optional;
  Text steps;

  void Add(Words& to, Text const& type, Text const& key, Text const& step) {
    Text const name = Small(Joined(key));
    to.push_back(type + " const& " + name);
    steps += "\n      ." + step + "(\"" + key + "\", " + name + ")";
  }
  Text Arguments() const {
    Text list;
    for (Words const* some : {&path, &headers, &query, &model, &optional})
      for (Text const& argument : *some) list += (list.empty() ? "" : ", ") + argument;
    return list;
  }
};

void ReadPlaces(Text const& target, Function& function) {
  for (std::size_t at = 0, end; (at = target.find('{', at)) != target.npos; at = end) {
    end = target.find('}', at);
    Text const place = target.substr(at + 1, end - at - 1);
    if (place[0] == '?') {
      std::istringstream keys(place.substr(1));
      for (Text key; std::getline(keys, key, ',');) {
        Text const type = Cut(key, '*') ? "bool" : "unistring";
        function.Add(function.optional, "boost::optional<" + type + ">", key, "Query");
      }
    } else if (target[at - 1] == '=') {
      function.Add(function.query, "unistring", place, "Query");
    } else {
      function.Add(function.path, "unistring", place, "Path");
    }
  }
}

void WriteOperation(Text const& service, Words const& words, std::ostream& header, std::ostream& source) {
  Text path = words[1].substr(0, words[1].find('?')), verb = words[0];
  Cut(path, '{');
  std::transform(verb.begin() + 1, verb.end(), verb.begin() + 1,
                 [](unsigned char c) { return std::tolower(c); });
  Text name = Small(Joined(path)) + verb, result = "SampleResponse";
  Function function;
  ReadPlaces(words[1], function);
  for (std::size_t i = 2; i < words.size(); ++i) {
    Text word = words[i];
    if (word == "->") {
      result = words[++i];
    } else if (word == "key") {
      function.steps += "\n      .WithKey()";
    } else if (Cut(word, ':')) {
      function.Add(function.headers, "unistring", word, "Header");
    } else if (std::islower(static_cast<unsigned char>(word[0]))) {
      name = word;
    } else {
      bool const isOptional = Cut(word, '?');
      Text const pointer = "std::shared_ptr<model::" + word + ">";
      function.model = {(isOptional ? "boost::optional<" + pointer + ">" : pointer) + " const& body"};
      function.steps += isOptional ? "\n      .SendOptional(body.value_or(nullptr))" : "\n      .Send(body)";
    }
  }
  Text const type = "std::shared_ptr<model::" + result + ">", arguments = function.Arguments();
  header << "  " << type << " " << name << "(" << arguments << ");\n";
  source << "\n"
         << type << " " << service << "::" << name << "(" << arguments
         << ") {\n  return Operation(mClient, \"" << words[0] << "\", \"" << path << "\")" << function.steps
         << "\n      .For<model::" << result << ">();\n}\n";
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 4) return std::cerr << "MakeRestClient MODELS OPERATIONS FOLDER\n", 2;
  Text const folder = arguments[3], made = "// Made by MakeRestClient.\n";
  std::ofstream header(folder + "/CloudModels.h"), source(folder + "/CloudModels.cpp");
  header << "#pragma once\n"
         << made << "#include \"FieldModel.h\"\n\nnamespace io::swagger::client::model {\n\n";
  source << made << "#include \"CloudModels.h\"\n\nnamespace io::swagger::client::model {\n\n";
  for (Section const& model : Read(arguments[1])) WriteModel(model, header, source);
  header << "}\n";
  source << "}\n";
  std::ofstream services(folder + "/CloudServices.h"), calls(folder + "/CloudServices.cpp");
  services
      << "#pragma once\n"
      << made
      << "#include \"ApiClient.h\"\n#include \"CloudModels.h\"\n\nnamespace io::swagger::client::api {\n";
  calls << made << "#include \"CloudServices.h\"\n\nnamespace io::swagger::client::api {\n";
  for (Section const& service : Read(arguments[2])) {
    services << "\nclass VELMAR_EXPORT " << service.name << " {\npublic:\n  " << service.name
             << "(std::shared_ptr<ApiClient> client) : mClient(std::move(client)) {}\n  virtual ~"
             << service.name << "() = default;\n\n";
    for (Words const& line : service.lines) WriteOperation(service.name, line, services, calls);
    services << "\nprivate:\n  std::shared_ptr<ApiClient> mClient;\n};\n";
  }
  services << "}\n";
  calls << "}\n";
  return header && source && services && calls ? 0 : 1;
}
