// What an agent needs from the owner during its work: an answer, an approval or an account. The owner finds each need
// under "Waiting for you". After the owner's decision, the work continues in a new run.
import { randomUUID } from 'node:crypto';
import type { AccessNeed, ApprovalNeed, Need, QuestionNeed, Script } from '../agents/script.ts';
import type { Connections } from '../connections/connections.ts';
import type { Conversation, ConversationStore } from '../conversations/conversation-store.ts';
import { takeAnswer } from '../scenes/decisions.ts';
import { timeNow, type Call } from '../server/routes.ts';
import type { Waiting } from './waiting.ts';

/** The run that needs something from the owner. */
interface Asker {
  /** The owner's message that started the work. */
  call: Call;
  agentId: string;
  conversation: Conversation;
  runId: string;
  /**
   * Starts the conversation's next run and returns its id. If a run is still active, only returns the id of that run.
   */
  goOn(script: Script): string;
}

/** The events that a run sends for a need. Without `awaits` its script continues. */
export interface Raised {
  events: Record<string, unknown>[];
  awaits?: 'awaiting_user_input' | 'awaiting_approval';
}

/** A question as stored in its message. */
type InputRequest = Omit<QuestionNeed, 'then'> & { id: string; conversation_id: string };

const SIGN_IN_MS = 8000;

const idsOf = (id: string) => ({ input_request_id: id, team_mission_input_request_id: id });

export type Needs = ReturnType<typeof openNeeds>;

export function openNeeds(
  store: ConversationStore,
  waiting: Waiting,
  connections: Connections,
  isAlwaysApproved: (call: Call, tool: string, agentId: string) => boolean,
) {
  const questions = new Map<Conversation, { id: string; then: Script }>();

  // a question that was open when the platform ended still waits, but the script that would use its answer is lost
  for (const conversation of store.all()) {
    const open = conversation.messages.findLast(({ status }) => status === 'awaiting_user_input');
    const request = open?.metadata.input_request as InputRequest | undefined;
    // a conversation that was continued from an earlier message of another one has a copy of the question, which wasn't
    // asked there
    if (request?.conversation_id === conversation.id) awaitAnswer(conversation, request, takeAnswer);
  }

  function raise(need: Need, asker: Asker): Raised {
    if ('question' in need) return raiseQuestion(need, asker);
    return 'tool' in need ? raiseApproval(need, asker) : raiseAccess(need, asker);
  }

  function raiseQuestion(
    { then, ...asked }: QuestionNeed,
    { conversation, runId }: Pick<Asker, 'conversation' | 'runId'>,
  ): Raised {
    const id = randomUUID();
    const { question, options = [] } = asked;
    const input_request = {
      id,
      ...asked,
      choices: options.map(({ label, value = label }) => ({ label, value })),
      run_id: runId,
      conversation_id: conversation.id,
      requested_at: timeNow(),
    };
    const metadata = { ...idsOf(id), input_request };
    awaitAnswer(conversation, input_request, then);
    store.write(conversation, {
      role: 'assistant',
      content: 'I need your answer before I continue.',
      status: 'awaiting_user_input',
      run_id: runId,
      metadata,
    });
    return {
      events: [{ event_type: 'user_input_requested', message: question, metadata }],
      awaits: 'awaiting_user_input',
    };
  }

  function awaitAnswer(conversation: Conversation, request: InputRequest, then: Script) {
    const { id, question, options = [] } = request;
    waiting.addWaiting({
      id,
      type: 'question',
      agentId: conversation.agent_id,
      conversationId: conversation.id,
      text: question,
      more: { ...request, ...idsOf(id), choices: options.map(({ label }) => label) },
    });
    questions.set(conversation, { id, then });
  }

  function raiseApproval({ tool, title, summary, then }: ApprovalNeed, asker: Asker): Raised {
    const { call, agentId, conversation, runId, goOn } = asker;
    if (isAlwaysApproved(call, tool, agentId)) return { events: [] };
    const action = {
      tool,
      description: title,
      _human: { title, summary },
      _approval_context: { conversation_id: conversation.id },
    };
    const approval_id = waiting.addWaiting({
      type: 'approval',
      agentId,
      conversationId: conversation.id,
      text: title,
      more: { tool, action, run_id: runId },
      decided: (yes) => (yes ? goOn(then) : ''),
    });
    const metadata = { approval_id, approval_preview: `${title} — ${summary}` };
    return {
      events: [{ event_type: 'approval_requested', message: title, tool, metadata }],
      awaits: 'awaiting_approval',
    };
  }

  function raiseAccess(need: AccessNeed, { call, agentId, conversation, runId, goOn }: Asker): Raised {
    const { target, label, reason, accounts = [], colleagueId, then } = need;
    const known = connections.instancesOf(call, target).map((instance) => instance.label);
    for (const account of accounts) if (!known.includes(account)) connections.addAccount(target, account);
    if (!accounts.length) connections.finishSignInsAfter(SIGN_IN_MS, target, `Bakery ${label.toLowerCase()}`);
    waiting.addWaiting({
      type: 'access',
      agentId: colleagueId ?? agentId,
      conversationId: conversation.id,
      text: label,
      more: { target, reason, run_id: runId },
      decided: (yes) => goOn(then(yes)),
    });
    return { events: [{ event_type: 'tool_needs_connection', message: `Needs access: ${label}` }] };
  }

  return {
    raise,
    raiseQuestion,
    waitsIn: waiting.waitsIn,
    /** The conversation's open question. Undefined if the question no longer waits for the owner. */
    questionIn(conversation: Conversation) {
      const question = questions.get(conversation);
      return question && waiting.isWaiting(question.id) ? question : undefined;
    },
    closeQuestion(conversation: Conversation, id: string) {
      waiting.endWaiting(id);
      const messages = conversation.messages.map((message) =>
        message.metadata.input_request_id === id ? { ...message, status: 'completed' } : message,
      );
      store.change(conversation, { messages });
    },
  };
}
