#include "templates/template.hpp"

#include <deque>
#include <optional>

#include "json/writer.hpp"
#include "text/error.hpp"
#include "text/number.hpp"

namespace templates {
namespace {

constexpr std::size_t kStep = 100;  // bytes that count for one step

struct Scope {
  const JsonValue& value;
  const Scope* outer = nullptr;
  JsonValue loop = nullptr;
  std::map<std::string_view, const JsonValue*> variables = {};
};

const JsonValue* member(const JsonValue& object, const JsonValue& key) {
  if (object.is_discarded()) throw Error("there is nothing that could have {}", json::to_text(key));
  if (object.is_object() && key.is_string()) {
    auto found = object.find(key.get_ref<const std::string&>());
    if (found != object.end()) return &*found;
  } else if (object.is_array()) {
    std::optional<std::uint64_t> index;
    if (key.is_number_integer() && key >= 0) index = key.get<std::uint64_t>();
    if (key.is_string()) index = text::to_unsigned(key.get_ref<const std::string&>());
    if (index && *index < object.size()) return &object[*index];
  }
  return nullptr;
}

class Rendering {
 public:
  explicit Rendering(const Language& language) : language_(language), budget_(language.budget) {}

  void run(const Block& block, Scope& scope) {
    for (const Statement& statement : block) {
      spend(kStep);
      std::visit([&](const auto& one) { run(one, scope); }, static_cast<const Statement::variant&>(statement));
    }
  }

  std::string take_text() { return std::move(out_); }

 private:
  void spend(std::size_t size) {
    if (size > budget_) throw Error("this takes too long or too much memory");
    budget_ -= size;
  }

  void run(const Text& text, const Scope&) {
    spend(text.text.size());
    out_ += text.text;
  }

  void run(const Output& output, const Scope& scope) {
    const JsonValue& value = evaluate(output.value, scope);
    spend(size_of(value));
    std::string text = language_.to_text(value);
    out_ += output.escaped ? language_.escape(text) : text;
  }

  void run(const If& choice, Scope& scope) {
    run(language_.is_true(evaluate(choice.condition, scope)) ? choice.then : choice.otherwise, scope);
  }

  void run(const Each& each, Scope& scope) {
    const JsonValue& values = evaluate(each.values, scope);
    if (!values.is_structured() || values.empty()) return run(each.otherwise, scope);
    std::size_t index = 0;
    for (auto element = values.begin(); element != values.end(); ++element, ++index) {
      spend(kStep);
      JsonValue loop{{"index", index}, {"first", index == 0}, {"last", index + 1 == values.size()}};
      loop["length"] = values.size();
      loop["key"] = values.is_object() ? JsonValue(element.key()) : JsonValue(index);
      Scope inside{*element, &scope, std::move(loop)};
      run(each.body, inside);
    }
  }

  void run(const With& with, const Scope& scope) {
    Scope inside{evaluate(with.value, scope), &scope};
    run(*with.body, inside);
  }

  void run(const Set& set, Scope& scope) { scope.variables[set.variable] = &evaluate(set.value, scope); }

  const JsonValue& evaluate(const Expression& expression, const Scope& scope) {
    spend(kStep);
    return std::visit([&](const auto& one) -> const JsonValue& { return evaluate(one, scope); },
                      static_cast<const Expression::variant&>(expression));
  }

  const JsonValue& evaluate(const Constant& constant, const Scope&) { return constant.value; }

  const JsonValue& evaluate(const Context& context, const Scope& scope) {
    const Scope* found = &scope;
    for (std::size_t i = 0; i < context.above; ++i) {
      if (!found->outer) return context.above == kRoot.above ? found->value : language_.missing;
      found = found->outer;
    }
    return found->value;
  }

  const JsonValue& evaluate(const Loop& loop, const Scope& scope) {
    std::size_t above = loop.above;
    for (const Scope* found = &scope; found; found = found->outer)
      if (!found->loop.is_null() && above-- == 0) return found->loop;
    return language_.missing;
  }

  const JsonValue& evaluate(const Variable& variable, const Scope& scope) {
    const Scope* found = &scope;
    for (;; found = found->outer) {
      auto known = found->variables.find(variable.name);
      if (known != found->variables.end()) return *known->second;
      if (!found->outer) break;
    }
    return existing(member(found->value, variable.name));
  }

  const JsonValue& evaluate(const Member& access, const Scope& scope) {
    const JsonValue& object = evaluate(access.object_and_key[0], scope);
    return existing(member(object, evaluate(access.object_and_key[1], scope)));
  }

  const JsonValue& existing(const JsonValue* value) const { return value ? *value : language_.missing; }

  const JsonValue& evaluate(const Call& call, const Scope& scope) {
    auto function = language_.functions.find(call.function);
    if (function == language_.functions.end()) throw Error("there is no function '{}'", call.function);
    std::vector<const JsonValue*> arguments;
    for (const Expression& argument : call.arguments) {
      arguments.push_back(&evaluate(argument, scope));
      spend(size_of(*arguments.back()));
    }
    if (function->second.size) spend(function->second.size(arguments));
    return made_.emplace_back(function->second.call(arguments));
  }

  const JsonValue& evaluate(const Choice& choice, const Scope& scope) {
    const auto& parts = choice.condition_then_otherwise;
    return evaluate(language_.is_true(evaluate(parts[0], scope)) ? parts[1] : parts[2], scope);
  }

  const JsonValue& evaluate(const First& first, const Scope& scope) {
    for (const Expression& value : std::span(first.values).first(first.values.size() - 1))
      if (const JsonValue& found = evaluate(value, scope); language_.is_true(found) == first.wanted) return found;
    return evaluate(first.values.back(), scope);
  }

  const Language& language_;
  std::size_t budget_;
  std::deque<JsonValue> made_;  // results of functions, which others may refer to
  std::string out_;
};

}  // namespace

std::string to_text(const JsonValue& value) {
  if (value.is_string()) return value.get<std::string>();
  return value.is_null() || value.is_discarded() ? "" : json::to_text(value);
}

std::size_t size_of(const JsonValue& value) {
  constexpr std::size_t kPlace = 64;  // in a list, an object or the heap
  std::size_t size = kPlace;
  if (value.is_string()) size += value.get_ref<const std::string&>().size();
  if (value.is_array())
    for (const JsonValue& element : value) size += size_of(element);
  if (value.is_object())
    for (const auto& [name, element] : value.items()) size += kPlace + name.size() + size_of(element);
  return size;
}

std::string Template::render(const JsonValue& data) const {
  Rendering rendering(language_);
  Scope scope{data};
  rendering.run(body_, scope);
  return rendering.take_text();
}

}  // namespace templates
