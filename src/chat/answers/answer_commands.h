// Commands for short answers of models beside the chats: side questions, and texts for the editor.
#pragma once

#include "base/rpc/router.h"
#include "chat/answers/running_answers.h"

namespace brask {

struct Activity;
class DaemonModelCatalog;
class KernelJournalDirectory;
class SessionStore;
class SessionTurns;
class TokenUsage;

struct AnswerServices {
  RunningAnswers& side_questions;
  RunningAnswers& editor_texts;
  KernelJournalDirectory& journals;
  SessionStore& sessions;
  SessionTurns& turns;
  const DaemonModelCatalog& models;
  TokenUsage& usage;
  Activity& activity;
};

// All services have to outlive the router.
void add_answer_commands(Router& router, const AnswerServices& services);

}  // namespace brask
