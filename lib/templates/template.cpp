#include "templates/template.hpp"

#include <deque>
#include <optional>

#include "json/writer.hpp"
#include "text/error.hpp"
#include "text/number.hpp"

namespace templates {
namespace {

const JsonValue kNull;

struct Scope {
  const JsonValue& value;
  const Scope* outer = nullptr;
  JsonValue loop = nullptr;
};

const JsonValue& member(const JsonValue& object, const JsonValue& key) {
  if (object.is_object() && key.is_string()) {
    auto found = object.find(key.get_ref<const std::string&>());
    if (found != object.end()) return *found;
  } else if (object.is_array()) {
    std::optional<std::uint64_t> index;
    if (key.is_number_unsigned()) index = key.get<std::uint64_t>();
    if (key.is_string()) index = text::to_unsigned(key.get_ref<const std::string&>());
    if (index && *index < object.size()) return object[*index];
  }
  return kNull;
}

class Rendering {
 public:
  explicit Rendering(const Language& language) : language_(language) {}

  void run(const Block& block, const Scope& scope) {
    for (const Statement& statement : block)
      std::visit([&](const auto& one) { run(one, scope); }, static_cast<const Statement::variant&>(statement));
  }

  std::string take_text() { return std::move(out_); }

 private:
  void run(const Text& text, const Scope&) { out_ += text.text; }

  void run(const Output& output, const Scope& scope) {
    const JsonValue& value = evaluate(output.value, scope);
    if (value.is_null()) return;
    std::string text = value.is_string() ? value.get<std::string>() : json::to_text(value);
    out_ += output.escaped ? language_.escape(text) : text;
  }

  void run(const If& choice, const Scope& scope) {
    run(language_.is_true(evaluate(choice.condition, scope)) ? choice.then : choice.otherwise, scope);
  }

  void run(const Each& each, const Scope& scope) {
    const JsonValue& values = evaluate(each.values, scope);
    if (!values.is_structured() || values.empty()) return run(each.otherwise, scope);
    std::size_t index = 0;
    for (auto element = values.begin(); element != values.end(); ++element, ++index) {
      JsonValue loop{{"index", index}, {"first", index == 0}, {"last", index + 1 == values.size()}};
      loop["key"] = values.is_object() ? JsonValue(element.key()) : JsonValue(index);
      run(each.body, {*element, &scope, std::move(loop)});
    }
  }

  void run(const With& with, const Scope& scope) { run(*with.body, {evaluate(with.value, scope), &scope}); }

  const JsonValue& evaluate(const Expression& expression, const Scope& scope) {
    return std::visit([&](const auto& one) -> const JsonValue& { return evaluate(one, scope); },
                      static_cast<const Expression::variant&>(expression));
  }

  const JsonValue& evaluate(const Constant& constant, const Scope&) { return constant.value; }

  const JsonValue& evaluate(const Context& context, const Scope& scope) {
    const Scope* found = &scope;
    for (std::size_t i = 0; i < context.above; ++i) {
      if (!found->outer) return context.above == kRoot.above ? found->value : kNull;
      found = found->outer;
    }
    return found->value;
  }

  const JsonValue& evaluate(const Loop& loop, const Scope& scope) {
    std::size_t above = loop.above;
    for (const Scope* found = &scope; found; found = found->outer)
      if (!found->loop.is_null() && above-- == 0) return found->loop;
    return kNull;
  }

  const JsonValue& evaluate(const Member& access, const Scope& scope) {
    return member(evaluate(access.object_and_key[0], scope), evaluate(access.object_and_key[1], scope));
  }

  const JsonValue& evaluate(const Call& call, const Scope& scope) {
    auto function = language_.functions.find(call.function);
    if (function == language_.functions.end()) throw Error("there is no function '{}'", call.function);
    std::vector<const JsonValue*> arguments;
    for (const Expression& argument : call.arguments) arguments.push_back(&evaluate(argument, scope));
    return made_.emplace_back(function->second(arguments));
  }

  const Language& language_;
  std::deque<JsonValue> made_;  // results of functions, which others may refer to
  std::string out_;
};

}  // namespace

std::string Template::render(const JsonValue& data) const {
  Rendering rendering(language_);
  rendering.run(body_, {data});
  return rendering.take_text();
}

}  // namespace templates
