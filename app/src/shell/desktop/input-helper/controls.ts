// Reads a window's controls by the accessibility service. Texts in fields are only compared, never sent.
import { setTimeout as pause } from 'node:timers/promises';
import type { Bounds } from '../../types.ts';
import { busItself, callBus, connectBus, readBusProperty, type Bus, type Place } from '../bus.ts';
import type { ScreenWindow } from './screen.ts';

/** A part of a program: the program's address on the bus, and the part's path. */
type Part = [address: string, path: string];

export interface Control {
  part: Part;
  type: string;
  name: string;
  isPassword: boolean;
  /** The control's place on the screen, in pixels. */
  bounds: Bounds;
}

export type Typed = 'match' | 'mismatch' | 'unknown' | 'protected';

const states = { active: 1, defunct: 6, focused: 12, multiLine: 17, showing: 25 };
const password = 'password text';
const textRoles = ['entry', 'text', 'terminal', 'document web', 'paragraph', 'spin button'];
/** Controls that can be pressed or filled in. */
const controlRoles = new Set([
  ...['push button', 'button', 'toggle button', 'switch', 'check box', 'radio button', 'link', 'icon'],
  ...['combo box', 'entry', 'text', password, 'spin button', 'slider', 'page tab'],
  ...['menu', 'menu item', 'check menu item', 'radio menu item'],
  ...['list item', 'tree item', 'table cell', 'table column header', 'table row'],
]);
const labelledBy = 2;
const TAKEN_WITHIN_MS = 3000;

/** Connects to the accessibility service; null if there is none. */
export async function openControls() {
  const bus = await connectAccessibility();
  return bus && makeReader(bus);
}

async function connectAccessibility(): Promise<Bus | null> {
  const session = await connectBus('session');
  if (!session) return null;
  try {
    const [address] = await callBus(session, ['org.a11y.Bus', '/org/a11y/bus', 'org.a11y.Bus'], 'GetAddress');
    return await connectBus({ address: String(address) });
  } catch {
    return null;
  } finally {
    session.disconnect();
  }
}

function makeReader(bus: Bus) {
  const place = ([address, path]: Part, face: string): Place => [address, path, `org.a11y.atspi.${face}`];
  const call = async <Value>(part: Part, face: string, member: string, signature = '', ...body: unknown[]) =>
    (await callBus(bus, place(part, face), member, signature, ...body))[0] as Value;
  const property = (part: Part, face: string, name: string) => readBusProperty(bus, place(part, face), name);
  const childrenOf = (part: Part) => call<Part[]>(part, 'Accessible', 'GetChildren');
  const roleOf = (part: Part) => call<string>(part, 'Accessible', 'GetRoleName');
  const plainNameOf = async (part: Part) => String((await property(part, 'Accessible', 'Name')) ?? '').trim();

  async function stateOf(part: Part) {
    const [low = 0, high = 0] = await call<number[]>(part, 'Accessible', 'GetState');
    return (state: number) => Boolean((state < 32 ? low >>> state : high >>> (state - 32)) & 1);
  }

  async function boundsOf(part: Part): Promise<Bounds> {
    const onScreen = 0;
    const [x = 0, y = 0, width = 0, height = 0] = await call<number[]>(
      part,
      'Component',
      'GetExtents',
      'u',
      onScreen,
    );
    return { x, y, width, height };
  }

  /** The control's name, or that of the label beside it, or the control's description. */
  async function nameOf(part: Part): Promise<string> {
    const name = await plainNameOf(part);
    if (name) return name;
    const relations = await call<[kind: number, parts: Part[]][]>(part, 'Accessible', 'GetRelationSet');
    const label = relations.find(([kind]) => kind === labelledBy)?.[1][0];
    if (label) return plainNameOf(label);
    return String((await property(part, 'Accessible', 'Description')) ?? '').trim();
  }

  async function read(part: Part): Promise<Control> {
    const [type, name, bounds] = await Promise.all([roleOf(part), nameOf(part), boundsOf(part)]);
    return { part, type, name, bounds, isPassword: type === password };
  }

  /** Finds a window by its process and title. */
  async function partOf({ pid, title }: ScreenWindow): Promise<Part | undefined> {
    const registry: Part = ['org.a11y.atspi.Registry', '/org/a11y/atspi/accessible/root'];
    const programs = await childrenOf(registry);
    const pids = await Promise.all(
      programs.map(([address]) =>
        callBus(bus, busItself, 'GetConnectionUnixProcessID', 's', address).then(
          ([id]) => id,
          () => 0,
        ),
      ),
    );
    const own = programs.filter((_, at) => pids[at] === pid);
    const windows = (await Promise.all(own.map((one) => childrenOf(one).catch(() => [])))).flat();
    const facts = await Promise.all(
      windows.map(async (part) => {
        const [name, has] = await Promise.all([plainNameOf(part), stateOf(part)]).catch(
          () => ['', () => false] as const,
        );
        return { part, name, isActive: has(states.active) };
      }),
    );
    const named = facts.filter(({ name }) => name === title);
    return (named.find(({ isActive }) => isActive) ?? named[0] ?? facts.find(({ isActive }) => isActive))
      ?.part;
  }

  /** Visits visible parts, level by level, until the time `until`. If `visit` returns false, skips the parts inside. */
  async function walk(
    root: Part,
    until: number,
    visit: (part: Part, role: string, has: (state: number) => boolean) => unknown,
  ) {
    let level = await childrenOf(root);
    // asks for a whole level at once, since single calls would take seconds for a large window
    while (level.length && Date.now() < until) {
      const below = await Promise.all(
        level.map(async (part) => {
          try {
            const [role, has] = await Promise.all([roleOf(part), stateOf(part)]);
            if (!has(states.showing) || (await visit(part, role, has)) === false) return [];
            return await childrenOf(part);
          } catch {
            return []; // the part is no longer there
          }
        }),
      );
      level = below.flat();
    }
  }

  async function focusedField(window: ScreenWindow) {
    const root = await partOf(window);
    let found: { part: Part; role: string; isMultiLine: boolean } | undefined;
    if (root)
      await walk(root, Date.now() + 1500, (part, role, has) => {
        if (has(states.focused) && (role === password || textRoles.includes(role)))
          found = { part, role, isMultiLine: has(states.multiLine) };
        return !found;
      });
    return found;
  }

  return {
    /** Lists at most `max` controls, from top to bottom. Leaves out controls that have no size or can't be clicked. */
    async list(
      window: ScreenWindow,
      limits: { max: number; until: number },
      isReachable: (bounds: Bounds) => boolean,
    ) {
      const root = await partOf(window);
      const found: Control[] = [];
      if (!root) return found;
      await walk(root, limits.until, async (part, role) => {
        if (!controlRoles.has(role)) return;
        const control = await read(part);
        const { width, height } = control.bounds;
        if (width > 1 && height > 1 && isReachable(control.bounds)) found.push(control);
      });
      const rows = found.sort((one, other) => one.bounds.y - other.bounds.y || one.bounds.x - other.bounds.x);
      return rows.slice(0, limits.max);
    },

    /** The control's present state; undefined if it is no longer visible. */
    async findAgain({ part }: Control): Promise<Control | undefined> {
      try {
        const has = await stateOf(part);
        return has(states.showing) && !has(states.defunct) ? await read(part) : undefined;
      } catch {
        return undefined;
      }
    },

    /** Compares a typed text with the text before the caret in the focused field. Waits a moment for slow programs. */
    async compare(window: ScreenWindow, typed: string): Promise<Typed> {
      const field = await focusedField(window);
      if (!field) return 'unknown';
      if (field.role === password) return 'protected';
      if (typed.includes('\n') && !field.isMultiLine) return 'unknown'; // Enter may have submitted the text
      const length = [...typed].length;
      for (const until = Date.now() + TAKEN_WITHIN_MS; ; await pause(50)) {
        const caret = Number(await property(field.part, 'Text', 'CaretOffset'));
        if (!(caret >= 0)) return 'unknown';
        const start = Math.max(0, caret - length);
        const held = await call<string>(field.part, 'Text', 'GetText', 'ii', start, caret);
        if (held === typed) return 'match';
        if (Date.now() > until) return 'mismatch';
      }
    },
  };
}
