// A command on its way to an agent: one after the other for each agent, so that two quick messages arrive in order and in
// one conversation.
import { listeners } from '../../shared/listeners.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { paintKey } from '../live-model/board.ts';
import type { Mission } from '../live-model/mission-records.ts';
import { schedDels } from '../live-model/polling.ts';
import { fieldsOf, listIn, type Fields } from '../live-model/records.ts';
import { agentKey, S } from '../live-model/store.ts';
import { DEMO, FIXTURE } from '../page/environment.ts';
import { detailOf, HttpError } from '../page/platform-access.ts';
import { Live, type CommandExtras } from '../page/routes.ts';
import { clip, str } from '../page/text.ts';
import { t } from '../words/words.ts';
import { convLookup } from './conversation-lookup.ts';
import {
  dropMission,
  missionAnswered,
  missionMoved,
  newMission,
  pollMission,
  type MissionOptions,
} from './missions.ts';
import { setMissionTicker } from './mission-tools.ts';

/** True once the command was taken, else what to tell the owner; that is empty when the page goes to sign-in. */
export type Sent = true | { error: string };

export interface SendOptions extends MissionOptions {
  /** Goes with the text. */
  files?: CommandExtras;
  /** The agent's remembered conversation stays as it is. */
  apart?: boolean;
  /** The owner's own words in it, if they aren't the whole text. */
  typed?: string;
}

export interface Accepted {
  agentId: string;
  text: string;
  convId: string;
  /** The owner's message as the platform stored it. */
  row?: Fields;
  files?: CommandExtras;
}

/** A message has reached its conversation. */
export const commandAccepted = listeners<Accepted>();

/** Who plays the commands of the demo and of a data file. */
let play = (_mission: Mission) => {};
export const playCommandsWith = (player: typeof play) => void (play = player);

export async function sendCommandNow(
  agentId: string,
  text: string,
  useConv: boolean,
  options: SendOptions = {},
): Promise<Sent> {
  const mode = DEMO ? 'demo' : FIXTURE ? 'replay' : 'live';
  const mission = newMission(agentId, text, mode, options);
  if (mode !== 'live') {
    if (FIXTURE) commandAccepted.tell({ agentId, text, convId: '', files: options.files });
    play(mission);
    return true;
  }
  try {
    const known = useConv ? await convLookup(agentId) : '';
    takeUp(mission, known, fieldsOf(await Live.start(agentId, text, known, options.files)), options);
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

function takeUp(mission: Mission, known: string, answer: Fields, { files, apart }: SendOptions) {
  const { agentId, texts } = mission;
  const runId = str(answer.run_id);
  // an answer that came, but without a run, is a refusal
  if (!runId || answer.accepted === false) throw new HttpError(409, detailOf(answer) || 'not accepted');
  const convId = str(fieldsOf(answer.conversation).id) || known;
  if (convId && !apart) S.conv.set(agentId, convId);
  const row = listIn(answer, 'messages').find(({ role }) => role === 'user');
  commandAccepted.tell({ agentId, text: texts[0]!, convId, row, files });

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

/** By agent: the end of its line. It never fails. */
const SENDQ = new Map<string, Promise<unknown>>();

/** The line may be long and a file slow: whoever quits meanwhile finds the words again. */
function inLine(agentId: string, typed: string, send: () => Promise<Sent>): Promise<Sent> {
  const letGo = S.drafts.lend(agentId, typed);
  const sent = (SENDQ.get(agentId) ?? Promise.resolve()).then(send).finally(letGo);
  SENDQ.set(
    agentId,
    sent.catch(() => {}),
  );
  return sent;
}

export const sendCommand = (agentId: string, text: string, useConv: boolean, options: SendOptions = {}) =>
  inLine(agentId, options.typed ?? text, () => sendCommandNow(agentId, text, useConv, options));

/** For a message whose files are still being read. It keeps its place in the line. */
export const sendCommandWhen = (
  agentId: string,
  ready: Promise<({ text: string; hint?: Mission['hint'] } & CommandExtras) | undefined>,
  useConv: boolean,
  typed: string,
) =>
  inLine(agentId, typed, async () => {
    const message = await ready;
    if (!message?.text) return { error: '' };
    return sendCommandNow(agentId, message.text, useConv, { files: message, hint: message.hint });
  });
