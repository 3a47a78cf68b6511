/** Reads the controls of the window in front through the input helper. */
import { asList, asRecords, textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { capabilities } from '../../settings/build-identity.ts';
import { cut } from '../../shared/cut.ts';
import { shell } from '../../shell/index.ts';
import type { Display } from '../display-list.ts';
import { askInputHelper } from './input-helper.ts';
import type { LiveSession } from './live-sessions.ts';

/** A control on the screen. Positions and sizes are fractions of the display. */
export interface UiControl {
  i: number;
  type: string;
  name: string;
  fx: number;
  fy: number;
  fw: number;
  fh: number;
  password: boolean;
}

export interface FrontWindow {
  window: string;
  process: string;
  /** The window's handle, which tells apart windows with the same title. */
  hwnd: string;
}

/** The controls that a snapshot listed, for later steps that name a control by its index. */
export interface ScreenSnapshot {
  snapshot_id: string;
  display_index: number;
  elements: UiControl[];
  front: FrontWindow;
}

const UI_MAX_ELEMENTS = 120;
const UI_WALK_BUDGET_MS = 1200;
const OFF_MS = 60_000;

let uiOffUntil = 0;

export const lastSnapshots = new WeakMap<LiveSession, ScreenSnapshot>();

/** Lists the controls of the window in front. Undefined if none can be listed; the snapshot is then only a picture. */
export async function readUiElements(
  display: Display,
  snapshotId: string,
  signal: AbortSignal,
): Promise<Pick<ScreenSnapshot, 'elements' | 'front'> | undefined> {
  if (!capabilities().ui_automation || performance.now() < uiOffUntil) return undefined;
  try {
    const request = {
      op: 'elements',
      snapshot: snapshotId,
      on_display: display.index,
      exclude_pid: await shell.windowProcess(),
      max: UI_MAX_ELEMENTS,
      budget_ms: UI_WALK_BUDGET_MS,
    };
    const reply = await askInputHelper(request, { timeoutMs: 8000, signal });
    const kept = asRecords(asList(reply.elements)).filter(isOnDisplay).slice(0, UI_MAX_ELEMENTS);
    // agents name a control by its index, which must be the same in the helper's own list
    if (!kept.length || kept.some(({ i }, at) => i !== at)) return undefined;
    return { elements: kept.map(readControl), front: readFront(reply) };
  } catch (failure) {
    if (signal.aborted) throw failure;
    uiOffUntil = performance.now() + OFF_MS;
    return undefined;
  }
}

/** The window in front; undefined if the helper can't tell which it is. */
export async function frontWindow(signal: AbortSignal, timeoutMs = 5000): Promise<FrontWindow | undefined> {
  try {
    return readFront(await askInputHelper({ op: 'ui_front' }, { timeoutMs, signal }));
  } catch (failure) {
    if (signal.aborted) throw failure;
    return undefined;
  }
}

export function readFront({ window, process, hwnd }: Fields): FrontWindow {
  return {
    window: cut(textOrJson(window), 120),
    process: cut(textOrJson(process), 60),
    hwnd: textOrJson(hwnd),
  };
}

function isOnDisplay({ fx, fy }: Fields): boolean {
  return [fx, fy].every((part) => typeof part === 'number' && part >= 0 && part <= 1);
}

function readControl({ type, name, fx, fy, fw, fh, password }: Fields, i: number): UiControl {
  return {
    i,
    type: cut(textOrJson(type), 24),
    name: cut(textOrJson(name), 80),
    fx: Number(fx),
    fy: Number(fy),
    fw: Number(fw) || 0,
    fh: Number(fh) || 0,
    password: password === true,
  };
}
