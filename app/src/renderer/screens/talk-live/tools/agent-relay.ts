// Speaks with an agent for the owner, and handles what the agent asks to be allowed. A spoken yes counts only for the
// request that was just mentioned, which is remembered by its id, never for the one that has waited longest.
import { parsed } from '../../../../shared/json-text.ts';
import { approvalConversationId, approvalParts, approvalTool, isFree } from '../../../approval-card/index.ts';
import { asRecord, asText, errorText, readFailure } from '../../host/index.ts';
import type { Answer } from '../call/index.ts';
import type { Approval, Calls } from '../routes.ts';
import { t } from '../words.ts';
import { toolResults, decisionFailures } from './tool-results.ts';

interface PendingVoiceApproval {
  id: string;
  /** The name that the model uses when it speaks about the request. */
  title: string;
  /** The recipient, or the kind of action. Empty if the platform's description says everything. */
  summary: string;
  /** The platform's own description of the request. */
  words: string;
}

interface Choices {
  agent(): string;
  decidesBy(): 'voice' | 'click';
}

/** What the model was last told to say about a request. */
interface Spoken {
  /** The id of the request. Empty while the id isn't known, and if no request was mentioned. */
  id: string;
  /** Whether the model was told to name the request and to ask for a decision. */
  isQuestion: boolean;
  /** Whether the owner has spoken since the model said what it was told to say. */
  isHeard: boolean;
}

type Outcome = { isDecided: true; isApproved: boolean } | { isDecided: false; reason: string };

const nothingSpoken = (): Spoken => ({ id: '', isQuestion: false, isHeard: false });

export function openAgentRelay(calls: Calls, choices: Choices, changed: () => void) {
  let conversation = '';
  let waiting: Approval[] = [];
  /** The ids of all requests that were waiting at some time during this call. */
  let seen = new Set<string>();
  /** The request that the screen shows on a card, with buttons to approve or reject it. */
  let pending: PendingVoiceApproval | undefined;
  let spoken = nothingSpoken();
  let looking: Promise<void> | undefined;
  const deciding = new Map<string, Promise<Outcome>>();
  const decided = new Set<string>();
  /** Why the last decision couldn't be sent. */
  let failure = '';
  /** Identifies the current call. Answers that belong to an earlier call are dropped. */
  let current = {};

  function begin() {
    current = {};
    [conversation, waiting, seen, spoken] = ['', [], new Set(), nothingSpoken()];
    [pending, looking, failure] = [undefined, undefined, ''];
  }

  async function ask(message: string, answer: Answer) {
    const agent = choices.agent();
    if (!agent) return answer(toolResults.noAgent);
    const own = current;
    const said = nothingSpoken();
    spoken = nothingSpoken(); // a yes to "shall I try again?" must not approve an older request
    try {
      const told = await calls.tellAgent(agent, message, conversation);
      if (own === current) {
        conversation = told.conversation || conversation;
        if (told.reply) spoken = said;
      }
      answer(told.reply || toolResults.noReply, () => (said.isHeard = true));
    } catch (thrown) {
      answer(readFailure(thrown).status ? toolResults.noReply : toolResults.relayFault);
    }
    if (own === current) looking = look(agent, said);
  }

  /** Reads the waiting requests. A request that is new after an agent's reply is the one that the reply is about. */
  async function look(agent: string, reply = nothingSpoken()) {
    const own = current;
    const found = await calls.pendingApprovals(agent).catch(() => null);
    if (found === null || own !== current) return; // after a failure, the requests are read again with the next message
    waiting = found.filter(({ id }) => !decided.has(id));
    const ofThisCall = waiting.filter(
      (one) => conversation !== '' && approvalConversationId(one) === conversation,
    );
    const brought = ofThisCall.filter(({ id }) => !seen.has(id));
    if (brought.length === 1) reply.id = brought[0]!.id;
    for (const { id } of waiting) seen.add(id);
    show(brought[0] ?? waiting.find(({ id }) => id === pending?.id) ?? ofThisCall[0] ?? waiting[0]);
  }

  function show(request: Approval | undefined) {
    if (request?.id !== pending?.id) failure = '';
    pending = request && readApproval(request);
    changed();
  }

  /** Sends one decision for each request, even if the owner decides again meanwhile, by voice or by click. */
  function decide(id: string, isApproved: boolean): Promise<Outcome> {
    const underWay = deciding.get(id);
    if (underWay) return underWay;
    const decision = send(id, isApproved).finally(() => {
      deciding.delete(id);
      changed();
    });
    deciding.set(id, decision);
    changed();
    return decision;
  }

  async function send(id: string, isApproved: boolean): Promise<Outcome> {
    const isShown = () => pending?.id === id;
    try {
      await calls.decide(id, isApproved);
      decided.add(id);
      waiting = waiting.filter((one) => one.id !== id);
      if (isShown()) [pending, failure] = [undefined, ''];
      return { isDecided: true, isApproved };
    } catch (thrown) {
      if (isShown()) failure = errorText(thrown, t('approval_failed'));
      const { status } = readFailure(thrown);
      return { isDecided: false, reason: status ? decisionFailures.refused : decisionFailures.lost };
    }
  }

  async function decideByVoice(choice: 'yes' | 'no' | 'unclear', answer: Answer) {
    // if the owner has chosen to decide by click, the model can't decide: an agent's reply may have misled it
    if (choices.decidesBy() === 'click') return answer(toolResults.onlyByClick);
    if (choice === 'unclear') return answer(toolResults.decisionFailed(decisionFailures.unclear));
    const own = current;
    const meant = spoken; // `spoken` may change while the waiting requests are read
    const { isHeard } = meant;
    const asked = () => waiting.find(({ id }) => id === meant.id);
    await looking;
    if (own === current && !asked()) await (looking = look(choices.agent()));
    if (own !== current) return;
    const request = asked();
    if (!request || !isHeard || !isMeant(request, choice, meant)) return askAbout(request, answer);
    const { title } = readApproval(request);
    const outcome = await decide(request.id, choice === 'yes');
    if (!outcome.isDecided) answer(toolResults.decisionFailed(outcome.reason));
    else answer(outcome.isApproved ? toolResults.approved(title) : toolResults.rejected(title));
  }

  /**
   * Whether the owner's answer is meant for this request: the model asked about it, or no other request is waiting and
   * the answer is a no, or a yes to an action that is free of charge.
   */
  function isMeant(request: Approval, choice: 'yes' | 'no', { isQuestion }: Spoken) {
    const isPlain = waiting.length === 1 && (choice === 'no' || isFree(approvalTool(request)));
    return isQuestion || isPlain;
  }

  function askAbout(request: Approval | undefined, answer: Answer) {
    const next = request ?? waiting.find(({ id }) => id === pending?.id) ?? waiting[0];
    if (!next) return answer(toolResults.decisionFailed(decisionFailures.nothingPending));
    show(next);
    const question: Spoken = { id: next.id, isQuestion: true, isHeard: false };
    spoken = question;
    const words = toolResults.askFirst(readApproval(next).title, waiting.length === 1);
    answer(words, () => (question.isHeard = true));
  }

  return {
    begin,
    ask,
    decide,
    decideByVoice,
    pending: () => pending,
    isDeciding: () => pending !== undefined && deciding.has(pending.id),
    failure: () => failure,
  };
}

function readApproval(approval: Approval): PendingVoiceApproval {
  const { id, action_type, type } = approval;
  const action = approval.action ? asRecord(approval.action) : readAction(approval.action_json);
  const { title, detail } = approvalParts(approval);
  const words = title === t('approval_title') ? '' : [title, detail].filter(Boolean).join('\n');
  const to = asText(action.to);
  const goesTo = to && [t('approval_send_to', { to }), asText(action.subject)].filter(Boolean).join(' · ');
  const summary = goesTo || (words ? '' : action_type || type || t('approval_sensitive'));
  return { id, title: words ? title : summary, words, summary };
}

const readAction = (json: unknown) => asRecord(parsed(asText(json)));
