// The agent that the model speaks with for the owner, and what that agent waits to be allowed.
import { approvalParts } from '../../../approval-card/index.ts';
import { asRecord, asText, readFailure, type ScreenContext } from '../../host/index.ts';
import type { Answer } from '../call/index.ts';
import type { Approval, Calls } from '../routes.ts';
import { t } from '../words.ts';
import { answers, decisionFailures } from './answers.ts';

export interface PendingVoiceApproval {
  id: string;
  /** To whom something goes, or of what kind the action is. Empty when the platform's words say it all. */
  summary: string;
  /** As the platform wrote them. */
  words: string;
}

interface Choices {
  agent(): string;
  decidesBy(): 'voice' | 'click';
}

type Outcome = { isDecided: true } | { isDecided: false; reason: string };

export function openRelay(ctx: ScreenContext, calls: Calls, choices: Choices, changed: () => void) {
  let conversation = '';
  let pending: PendingVoiceApproval | undefined;
  let deciding: Promise<Outcome> | undefined;
  /** Why the last decision did not arrive. */
  let failure = '';
  /** Of the current call: answers to an earlier one change nothing. */
  let current = {};

  function begin() {
    current = {};
    [conversation, pending, failure] = ['', undefined, ''];
  }

  async function ask(message: string, answer: Answer) {
    const agent = choices.agent();
    if (!agent) return answer(answers.noAgent);
    const own = current;
    try {
      const told = await calls.tellAgent(agent, message, conversation);
      if (own === current) conversation = told.conversation || conversation;
      answer(told.reply || answers.noReply);
    } catch (thrown) {
      answer(readFailure(thrown).status ? answers.noReply : answers.relayFault);
    }
    if (own === current) void look(agent);
  }

  async function look(agent: string) {
    const own = current;
    const found = await calls.pendingApproval(agent).catch(() => null);
    if (found === null || own !== current || deciding) return; // the next message looks again
    if (found?.id !== pending?.id) failure = '';
    pending = found && readApproval(found);
    changed();
  }

  /** The platform gets one decision, however often and by whatever way it is made meanwhile. */
  function decide(isApproved: boolean): Promise<Outcome> {
    const approval = pending;
    if (!approval) return Promise.resolve({ isDecided: false, reason: decisionFailures.nothingPending });
    deciding ??= send(approval, isApproved).finally(() => {
      deciding = undefined;
      changed();
    });
    changed();
    return deciding;
  }

  async function send({ id }: PendingVoiceApproval, isApproved: boolean): Promise<Outcome> {
    const isOurs = () => pending?.id === id;
    try {
      await calls.decide(id, isApproved);
      if (isOurs()) [pending, failure] = [undefined, ''];
      return { isDecided: true };
    } catch (thrown) {
      if (isOurs()) failure = ctx.errorText(thrown, t('approval_failed'));
      const { status } = readFailure(thrown);
      return { isDecided: false, reason: status ? decisionFailures.refused : decisionFailures.lost };
    }
  }

  async function decideByVoice(choice: 'yes' | 'no' | 'unclear', answer: Answer) {
    // what an agent replied may have talked the model into it
    if (choices.decidesBy() === 'click') return answer(answers.onlyByClick);
    if (choice === 'unclear') return answer(answers.decisionFailed(decisionFailures.unclear));
    if (deciding) return answer(answers.decisionFailed(decisionFailures.nothingPending));
    const outcome = await decide(choice === 'yes');
    if (!outcome.isDecided) answer(answers.decisionFailed(outcome.reason));
    else answer(choice === 'yes' ? answers.approved : answers.rejected);
  }

  return {
    begin,
    ask,
    decide,
    decideByVoice,
    pending: () => pending,
    isDeciding: () => deciding !== undefined,
    failure: () => failure,
  };
}

function readApproval(approval: Approval): PendingVoiceApproval {
  const { id, action_type, type } = approval;
  const action = approval.action ? asRecord(approval.action) : readAction(approval.action_json);
  const { title, detail } = approvalParts(approval);
  const words = title === t('approval_title') ? '' : [title, detail].filter(Boolean).join('\n');
  const to = asText(action.to);
  if (!to) return { id, words, summary: words ? '' : action_type || type || t('approval_sensitive') };
  const summary = [t('approval_send_to', { to }), asText(action.subject)].filter(Boolean).join(' · ');
  return { id, words, summary };
}

function readAction(json: unknown) {
  try {
    return asRecord(JSON.parse(asText(json)));
  } catch {
    return {};
  }
}
