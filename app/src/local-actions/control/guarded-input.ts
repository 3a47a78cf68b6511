/**
 * Sends an agent's input only to the window that the agent knows to be in front: the one in its last snapshot, or one
 * that its own last input opened. If the owner has switched windows since, the input is refused.
 */
import { textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { sleep } from './cancellable.ts';
import { askInputHelper, type HelperRequest } from './input-helper.ts';
import type { LiveSession } from './live-sessions.ts';
import { frontWindow, readFront, type FrontWindow } from './screen-controls.ts';

/** Keys that switch to another window or open the system's menu. */
const LEADS_ELSEWHERE = /\b(alt|meta|super|win|windows|cmd)\b/i;

const known = new WeakMap<LiveSession, FrontWindow>();

interface Input {
  signal: AbortSignal;
  timeoutMs?: number;
  /** How long to wait after the input, so that the screen can change. */
  pauseMs?: number;
}

/** What the agent is told if another window has come to the front. */
export interface WindowChanged extends Fields {
  done: false;
  code: 'window_changed';
  detail: string;
}

/** Notes the front window before a snapshot's picture is taken: one that comes to the front later counts as unknown. */
export async function noteFrontWindow(session: LiveSession, signal: AbortSignal) {
  remember(session, await frontWindow(signal, 15_000));
}

export async function giveInput(
  session: LiveSession,
  request: HelperRequest,
  { signal, timeoutMs, pauseMs = 0 }: Input,
): Promise<{ refusal: WindowChanged; reply?: undefined } | { refusal?: undefined; reply: Fields }> {
  const before = known.get(session);
  const place = before && { window: before.hwnd };
  const reply = await askInputHelper({ ...request, ...place }, { timeoutMs, signal });
  if (reply.window_changed === true) return { refusal: refusalOf(request, Number(reply.characters) || 0) };

  await sleep(pauseMs, signal);
  const now = await frontWindow(signal);
  const clicked = readFront(reply);
  const taker = clicked.hwnd ? clicked : before;
  const isItsDoing =
    now?.process === taker?.process ||
    (request.op === 'key' && LEADS_ELSEWHERE.test(textOrJson(request.keys)));
  remember(session, !taker || isItsDoing ? (now ?? taker) : taker);
  return { reply };
}

function remember(session: LiveSession, front: FrontWindow | undefined) {
  if (front?.hwnd) known.set(session, front);
  else known.delete(session);
}

function refusalOf({ op, text }: HelperRequest, characters: number): WindowChanged {
  const done = characters
    ? `typing stopped at once, after ${characters} of ${[...textOrJson(text)].length} characters`
    : op === 'type'
      ? 'nothing was typed'
      : 'nothing was pressed there';
  const detail = `another window came to the front: ${done}. Take a new look before you go on.`;
  return { done: false, code: 'window_changed', detail };
}
