// The expressions of installers' answers; only for the sources of this folder.
#pragma once
#include "templates/answer_words.hpp"
#include "templates/template.hpp"

namespace templates {

// Deeper trees would need more stack than there is. Within one tag, every operation counts, as each may hold the last.
inline constexpr int kDeepest = 200;

Expression call(std::string function, Expression first);

class AnswerExpressions : protected AnswerWords {
 protected:
  using AnswerWords::AnswerWords;

  Expression take_expression();
  Expression take_alternative();  // without a choice: "a if b else c"

  // No template can name the variable that holds the elements of the loop at this depth.
  static std::string elements_of_loop(int depth);

  int operations_ = 0, loops_ = 0;

 private:
  void count_operation();
  Expression take_first(std::string_view word, bool wanted, auto take_next);
  Expression take_negation();
  Expression take_comparison();
  std::string_view take_comparison_sign();
  Expression take_operation(std::size_t level);
  bool is_closing();
  Expression take_signed(bool with_filters);
  Expression take_call(std::string function, std::optional<Expression> value);
  Expression take_members(Expression value);
  Expression take_item(Expression value);
  Expression take_value();
  Expression take_list(std::string_view end);
  Expression take_object();
  Expression take_element();
  Expression loop_facts() const;
};

}  // namespace templates
