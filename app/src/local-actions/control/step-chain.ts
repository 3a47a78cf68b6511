/** Runs up to six steps that an agent planned from one snapshot, while the same window is in front. */
import { asRecords, textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { clickElement } from './click-control.ts';
import type { LiveSession } from './live-sessions.ts';
import { frontWindow, lastSnapshots, type ScreenSnapshot } from './screen-controls.ts';

const MAX_CHAIN = 6;
/** Steps that a chain may contain although they don't name a control. */
const CHAIN_BLIND = ['type', 'key', 'scroll', 'wait'];

type RunStep = (session: LiveSession, payload: Fields, signal: AbortSignal) => Promise<Fields>;
/** What the agent is told about a step. `stop` is set if the chain ends with this step, and says why. */
type StepRecord = { ok: boolean; stop?: string } & Fields;

export async function runSteps(
  session: LiveSession,
  payload: Fields,
  signal: AbortSignal,
  runStep: RunStep,
): Promise<Fields> {
  const steps = asRecords(payload.steps).slice(0, MAX_CHAIN);
  if (!steps.length) throw new Error('run_steps needs steps');
  const look = lastSnapshots.get(session);
  const named = textOrJson(payload.snapshot_id);
  if (!look || (named && named !== look.snapshot_id)) {
    const detail = 'the chain belongs to an older look';
    return {
      done: false,
      stale_observation: true,
      code: 'stale_observation',
      detail,
      executed: 0,
      steps: [],
    };
  }

  const records: Fields[] = [];
  const end = (stopped_at: number, stopped_reason: string) => ({
    done: true,
    executed: records.filter(({ ok }) => ok).length,
    steps: records,
    stopped_at,
    stopped_reason,
    snapshot_id: look.snapshot_id,
  });
  if (!look.front.hwnd) return end(0, 'no_baseline');
  for (const [i, step] of steps.entries()) {
    const op = textOrJson(step.op);
    const moved = await windowMoved(look, signal);
    const { stop, ...told } = moved ?? (await runLink(session, look, { ...step, op }, signal, runStep));
    records.push({ i, op, ...told });
    if (stop) return end(i, stop);
  }
  return end(-1, '');
}

async function windowMoved({ front }: ScreenSnapshot, signal: AbortSignal): Promise<StepRecord | undefined> {
  const now = await frontWindow(signal);
  if (!now?.hwnd)
    return { ok: false, reason: 'the window in front could not be read', stop: 'window_unknown' };
  if (now.hwnd === front.hwnd && now.process === front.process) return undefined;
  return { ok: false, reason: 'another window came to the front', stop: 'window_changed' };
}

async function runLink(
  session: LiveSession,
  { snapshot_id }: ScreenSnapshot,
  step: Fields & { op: string },
  signal: AbortSignal,
  runStep: RunStep,
): Promise<StepRecord> {
  const { op } = step;
  if (op === 'click_element') {
    const answer = await clickElement(session, { ...step, snapshot_id }, signal, { verify: true });
    if (answer.done) return { ok: true, element: answer.element };
    const stop = answer.code === 'window_changed' ? answer.code : 'control_changed';
    return { ok: false, reason: answer.detail || 'the control is not where it was', stop };
  }
  if (!CHAIN_BLIND.includes(op))
    return { ok: false, reason: `${op} is not allowed inside a chain`, stop: 'unsupported_step' };

  const { typed, code, detail } = await runStep(session, step, signal);
  if (code === 'window_changed') return { ok: false, reason: detail, stop: code };
  if (op === 'key') return { ok: true, keys: step.keys };
  if (op !== 'type') return { ok: true };
  const text = typed === 'protected' ? '' : cut(textOrJson(step.text), 80);
  if (typed !== 'mismatch') return { ok: true, text, typed };
  const reason = 'the field does not hold the text as typed (characters were lost)';
  return { ok: false, text, typed, reason, stop: 'typing_lost' };
}
