// Sends commands. Each agent gets its commands one after the other, so that two quick messages arrive in order and in
// the same conversation.
import type { TeamOutcome } from '../../../shared/records/team.ts';
import { listeners } from '../../shared/listeners.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { paintKey } from '../live-model/board.ts';
import type { Conversation, Mission } from '../live-model/mission-records.ts';
import { schedDels } from '../live-model/polling.ts';
import { fieldsOf, listIn, type Fields } from '../live-model/records.ts';
import { agentKey, S } from '../live-model/store.ts';
import { DEMO, FIXTURE } from '../page/environment.ts';
import { answerIn, detailOf, HttpError } from '../page/platform-access.ts';
import { Live, startBody, type CommandExtras } from '../page/routes.ts';
import { clip, str } from '../page/text.ts';
import { t } from '../words/words.ts';
import { convLookup } from './conversation-lookup.ts';
import {
  filesToGo,
  handOver,
  isHandedOver,
  takeBack,
  type FileToGo,
  type SendingRules,
} from './hand-over.ts';
import {
  dropMission,
  missionAnswered,
  missionMoved,
  newMission,
  pollMission,
  type MissionOptions,
} from './missions.ts';
import { setMissionTicker } from './mission-tools.ts';
import { forgetUnheard, noteUnheard } from './unheard-messages.ts';

/** True once the command is accepted, else the error to show, which is empty if the sign-in page is about to open. */
export type Sent = true | { error: string };

interface SendOptions extends MissionOptions {
  /** The message's id; the same for every retry, see `takeMessageId`. */
  id?: string;
  /** What is sent in addition to the text. */
  files?: CommandExtras & { files?: FileToGo[] };
  /**
   * What the owner typed, if the page has added to it in `text`. Restored if the page ends before the message is sent.
   */
  typed?: string;
  /**
   * The conversation in which the message is sent. Without it, `useConv` decides between the agent's last conversation
   * and a new one.
   */
  conversation?: Conversation;
}

/** A message whose files are still being read. */
interface LaterCommand {
  id: string;
  /** The message to send; undefined if nothing is left to send. */
  ready: Promise<(MissionOptions & CommandExtras & { text: string }) | undefined>;
  files: FileToGo[];
  written: string;
  conversation?: Conversation;
}

interface Accepted {
  agentId: string;
  conversation: Conversation;
  /** The owner's message as the platform stored it. */
  row?: Fields;
}

/** Tells that the platform has accepted a message, and in which conversation. */
export const commandAccepted = listeners<Accepted>();

/**
 * Shows how a command is carried out where nothing is sent: in the demo, or with a data file in place of the platform.
 */
let play = (_mission: Mission) => {};
export const playCommandsWith = (player: typeof play) => void (play = player);

export const sendCommand = (agentId: string, text: string, useConv: boolean, options: SendOptions = {}) =>
  send(agentId, { useConv, waitsForEarlier: true }, text, options);

/** Sends without waiting for other messages to the agent, in a new conversation. */
export const sendCommandNow = (agentId: string, text: string, options: SendOptions = {}) =>
  send(agentId, { useConv: false, waitsForEarlier: false }, text, options);

function send(agentId: string, rules: SendingRules, text: string, options: SendOptions): Promise<Sent> {
  const { files, typed = text, id = crypto.randomUUID() } = options;
  if (!isHandedOver())
    return fromHere(agentId, rules, { id, typed }, (leaves) => start(agentId, rules, text, options, leaves));
  const ended = handOver(agentId, rules, {
    ...{ id, body: startBody(text, files), written: typed },
    files: files?.files && filesToGo(files.files),
  });
  return follow(newMission(agentId, text, 'live', options), ended);
}

/** Sends a message once its files have been read. Later messages to the same agent wait until then. */
export function sendCommandWhen(agentId: string, rules: SendingRules, later: LaterCommand): Promise<Sent> {
  const { id, ready, written, files, conversation } = later;
  if (!isHandedOver()) {
    return fromHere(agentId, rules, { id, typed: written }, async (leaves) => {
      const message = await ready;
      if (!message?.text) return { error: '' };
      return start(agentId, rules, message.text, { ...message, files: message, conversation }, leaves);
    });
  }
  const ended = handOver(agentId, rules, { id, body: startBody(''), written, files: filesToGo(files) });
  return ready.then(async (message) => {
    if (message?.text) return follow(newMission(agentId, message.text, 'live', message), ended);
    takeBack((await ended).id);
    return { error: '' };
  });
}

/** Follows a message that the app sends. If the message is refused, the caller gives the text back to the owner. */
export async function follow(mission: Mission, ended: Promise<TeamOutcome>): Promise<Sent> {
  const sent = await answered(mission, { id: '', isNew: false }, ended.then(answerIn));
  if (sent !== true) takeBack((await ended).id);
  return sent;
}

/** Maps each agent's id to a promise that is fulfilled when all messages to this agent were sent. It never rejects. */
const SENDQ = new Map<string, Promise<unknown>>();

/** Called just before a message is sent, with its whole text and the id of its conversation. */
type Leaves = (text: string, conversation: string) => void;

/**
 * Sends from this page. The text is stored until the platform has answered, in case the page is closed: first as a
 * draft, since the queue may be long, and once it is being sent, as a message that may have arrived.
 */
function fromHere(
  agentId: string,
  { waitsForEarlier }: SendingRules,
  { id, typed }: { id: string; typed: string },
  go: (leaves: Leaves) => Promise<Sent>,
): Promise<Sent> {
  const letGo = S.drafts.keepWhileSending(agentId, typed);
  const goNow = () =>
    go((text, conversation) => {
      noteUnheard({ id, agentId, conversation, text, written: typed, at: Date.now() });
      letGo();
    });
  const before = waitsForEarlier ? SENDQ.get(agentId) : undefined;
  const sent = (before ? before.then(goNow) : goNow()).finally(() => {
    letGo();
    forgetUnheard(id);
  });
  if (waitsForEarlier) {
    SENDQ.set(
      agentId,
      sent.catch(() => {}),
    );
  }
  return sent;
}

/**
 * Starts a command without the app: on the platform's site, in the demo, or with a data file in place of the platform.
 */
async function start(
  agentId: string,
  { useConv }: SendingRules,
  text: string,
  options: SendOptions,
  leaves: Leaves,
): Promise<Sent> {
  const mode = DEMO ? 'demo' : FIXTURE ? 'replay' : 'live';
  const mission = newMission(agentId, text, mode, options);
  const { files, conversation = { id: '', isNew: !useConv } } = options;
  if (mode === 'live') {
    if (!conversation.id && !conversation.isNew) conversation.id = await convLookup(agentId);
    leaves(text, conversation.id);
    return answered(mission, conversation, Live.start(agentId, text, conversation.id, files));
  }
  if (FIXTURE) commandAccepted.tell({ agentId, conversation });
  play(mission);
  return true;
}

/** Why a message was refused; empty if nothing more is known than that it wasn't sent. */
export function refusalOf(outcome: TeamOutcome): string {
  if (!outcome.status && !outcome.lost) return '';
  try {
    answerIn(outcome);
    return '';
  } catch (failure) {
    return refusalWords(failure);
  }
}

async function answered(
  mission: Mission,
  conversation: Conversation,
  answer: Promise<unknown>,
): Promise<Sent> {
  try {
    takeUp(mission, conversation, fieldsOf(await answer));
    return true;
  } catch (failure) {
    dropMission(mission, true);
    return { error: refusalWords(failure) };
  }
}

function refusalWords(failure: unknown): string {
  if (!(failure instanceof HttpError)) throw failure;
  if (failure.status === 401) return '';
  return failure.status ? t('sendFailed', { detail: failure.detail }) : failure.detail || t('network');
}

function takeUp(mission: Mission, conversation: Conversation, answer: Fields) {
  const { agentId, texts } = mission;
  const runId = str(answer.run_id);
  // the platform answers without a run if it refuses the message
  if (!runId || answer.accepted === false) throw new HttpError(409, detailOf(answer) || 'not accepted');
  const convId = str(fieldsOf(answer.conversation).id) || conversation.id;
  if (convId) {
    Object.assign(conversation, { id: convId, isNew: false });
    S.conv.set(agentId, convId);
  }
  const row = listIn(answer, 'messages').find(({ role }) => role === 'user');
  commandAccepted.tell({ agentId, conversation, row });

  const joined = [...S.missions.values()].find(
    (one) => one !== mission && !one.finished && one.runId === runId,
  );
  if (answer.followup && joined) {
    joined.texts.push(texts[0]!);
    dropMission(mission, false);
    S.lastMission.set(agentId, joined);
    return;
  }
  mission.runId = runId;
  mission.convId = convId;
  mission.userAt = serverMs(row?.created_at as string);
  setMissionTicker(mission, clip(answer.ack, 140) || t('tk_received'));
  missionMoved.tell({ mission, line: '' });
  const messageId = str(row?.id);
  if (convId && messageId) {
    void readReceipt(mission, (answer.followup ? str(answer.followup_run_id) : '') || runId, messageId);
  }
  pollMission(mission, 350);
  schedDels(400);
}

async function readReceipt(mission: Mission, runId: string, msgId: string) {
  const { agentId, convId } = mission;
  const answer = fieldsOf(await Live.ack(agentId, runId, convId, msgId).catch(() => undefined));
  const text = str(answer.text);
  const isOver = mission.finished && mission.result?.state !== 'stale';
  if (answer.accepted !== true || !text || mission.answer || isOver) return;
  mission.ack = { text, msgId };
  setMissionTicker(mission, clip(text, 140));
  paintKey(agentKey(agentId));
  missionAnswered.tell(mission);
}
