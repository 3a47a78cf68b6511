// Working copies: what the owner has changed in a record's editor but not saved yet. Each change is stored, also on
// disk, until the editor reports it as saved or discarded. Closing the editor or the app doesn't end a copy. A copy
// that has ended can't be restored.
//
// How an editor gets one: `keeps: { ...ctx.copyOf('contact', contact?.id), fields: { name, email } }` in `ctx.dialog`,
// `openDialog` and `panelForm`; `useWorkingCopy` and `<Dialog copy>` in `web-screens/`; `keepFields` for other forms;
// `openCopy` in an editor that calls the copy's `change` itself; `copiesIn` for the items of a list. A record's editor
// also shows `earlierChangesNote`. Code that deletes a record calls `endCopies`. If somebody else may delete the
// record, also give `copyOf` the route that reads it: `obsolete-copies.ts` then removes the copies of deleted records,
// which nobody could open again.
//
// A copy holds only the changed texts and choices, and is applied to the current record at the next opening. It ends
// with `end()` once it was saved, sent or discarded; `saved(sent, record)` is for a form that stays open. Send through
// `send`, so that no form opens with the copy's changes meanwhile.
//
// Secrets aren't kept: mark their fields with `data-secret` or the type "password", and the dialog asks before it drops
// them. Mark temporary fields, such as a search, with `data-passing`; `npm test` finds any other field whose text is
// lost.
import type { RecordAddress } from '../../shared/records/screen.ts';
import { listeners } from '../shared/listeners.ts';
import { readOutdated } from '../shared/outdated.ts';
import { endWork, keepWork, storedWork, storedWorkIds, writeWork, type WorkName } from './stored-work.ts';

/** Identifies the record or form that a copy belongs to. */
export interface CopyPlace {
  id: string;
  /**
   * True for an existing record, false for the form of a new one. `earlierChangesNote` shows nothing in such a form.
   */
  isRecord: boolean;
  /** The name shown when a sign-out lists unsaved work. */
  name: WorkName;
  /** The route that reads the record. Needed if somebody else may delete the record: the copy then ends too. */
  at?: RecordAddress;
}

type Fields = Record<string, unknown>;

/** The fields that the owner has changed, and the values they had before. */
export interface Draft {
  base: Fields;
  value: Fields;
  /** Whether an earlier window was closed after it had sent this draft, and before the platform answered. */
  wasSent?: boolean;
}

/**
 * A draft in this window. A record usually has only one. While that draft is being sent, the owner may begin another.
 */
interface Held extends Draft {
  isSending?: boolean;
  /**
   * The values last sent. The platform may have stored them without answering. A record with these values then wasn't
   * changed by somebody else.
   */
  sent?: Fields;
}

const held = new Map<string, Held[]>();
/** Tells the `id` of a record or form when its draft was sent but not saved. */
const returned = listeners<string>();

/** Compares two values: texts directly, since they may be long, and objects in any key order. */
export const isSame = (one: unknown, other: unknown) =>
  Object.is(one, other) ||
  (typeof one !== 'string' &&
    typeof other !== 'string' &&
    (JSON.stringify(one) === JSON.stringify(other) ||
      (!!one && typeof one === 'object' && JSON.stringify(one, inOrder) === JSON.stringify(other, inOrder))));

const inOrder = (_: string, value: unknown) =>
  value && typeof value === 'object' && !Array.isArray(value)
    ? Object.fromEntries(Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1)))
    : value;

const changedIn = ({ base, value }: Draft) => Object.keys({ ...base, ...value });

function draftsAt(id: string): Held[] {
  const known = held.get(id);
  if (known) return known;
  const stored = storedWork<Draft[]>(id);
  const drafts = Array.isArray(stored) ? stored : [];
  held.set(id, drafts);
  return drafts;
}

function store({ id, name, at }: CopyPlace) {
  const begun = draftsAt(id).filter((draft) => changedIn(draft).length);
  if (!begun.length) endWork(id);
  else
    keepWork(id, {
      ...{ name, at },
      value: begun.map(({ base, value, isSending }) => ({ base, value, wasSent: isSending })),
    });
}

export type WorkingCopy<Value extends object> = ReturnType<typeof openCopy<Value>>;

/**
 * Opens the working copy of a record or form. `now` is the record as the platform has it, or the empty form. `onReturn`
 * is called when a draft that was sent comes back because it wasn't saved, unless the owner has begun a new one.
 */
export function openCopy<Value extends object>(
  place: CopyPlace,
  now: Value,
  onReturn?: (value: Value) => void,
) {
  const { id } = place;
  let there = now as Fields;
  let draft = take();
  const ended = listeners();
  const turned = listeners();
  const begun = () => changedIn(draft).filter((key) => !isSame(draft.value[key], there[key]));
  const cameBack = begun().length > 0;
  let isOld = cameBack;

  function take(): Held {
    const free = draftsAt(id).filter(({ isSending }) => !isSending);
    const known = free.findLast((one) => changedIn(one).length) ?? free.at(-1);
    if (known) return known;
    const first = { base: {}, value: {} };
    held.set(id, [...draftsAt(id), first]);
    return first;
  }
  function drop(own: Held) {
    held.set(
      id,
      draftsAt(id).filter((one) => one !== own),
    );
    store(place);
  }
  function end() {
    const isLate = draft.isSending && hasLeft;
    Object.assign(draft, { base: {}, value: {} });
    isOld = false;
    drop(draft);
    if (isLate) readOutdated();
    ended.tell();
    turned.tell();
  }
  function change(next: Fields) {
    const own = Object.keys({ ...there, ...next }).filter((key) => !isSame(next[key], there[key]));
    const known = new Set(changedIn(draft));
    const only = (from: (key: string) => Fields) =>
      Object.fromEntries(own.flatMap((key) => (key in from(key) ? [[key, from(key)[key]]] : [])));
    const base = only((key) => (known.has(key) ? draft.base : there));
    Object.assign(draft, { base, value: only(() => next) });
    if (!draftsAt(id).includes(draft)) held.set(id, [...draftsAt(id), draft]);
    store(place);
    turned.tell();
  }
  function merged(): Value {
    const value = { ...there };
    for (const key of begun())
      if (key in draft.value) value[key] = draft.value[key];
      else delete value[key];
    return value as Value;
  }

  function hear(at: string) {
    if (at !== id || draft.isSending || begun().length) return;
    drop(draft);
    draft = take();
    if (begun().length) onReturn?.(merged());
  }
  // listens only if a draft may come back: the listener would keep a closed form in memory
  let stop = () => {};
  let hasLeft = false;
  function listen() {
    stop();
    stop = returned.add(hear);
  }
  if (draftsAt(id).some(({ isSending }) => isSending)) listen();

  return {
    place,
    /** True if there were unsaved changes before this opening. */
    cameBack,
    /** Adds a listener that is called when no unsaved changes are left. */
    onEnd: ended.add,
    /**
     * Tells whether there are changes from before this opening: "here" if they are unsaved, "sent" while they are being
     * sent, undefined if there are none. `earlierChangesNote` uses it.
     */
    oldChanges: () => (isOld && begun().length ? (draft.isSending ? 'sent' : 'here') : undefined),
    /** Adds a listener that is called when `oldChanges` may have changed. */
    onTurn: turned.add,
    /** The current record with the owner's changes applied. */
    value: merged,
    isBegun: () => begun().length > 0,
    /** The fields that both the owner and somebody else have changed. */
    clashes: () =>
      begun().filter(
        (key) => ![draft.base, draft.sent ?? draft.base].some((known) => isSame(there[key], known[key])),
      ),
    /** Notes the form's changes. Call it at each change with all values of the form. */
    change(value: Value) {
      change(value as Fields);
    },
    /** Updates the fields that the owner hasn't changed. Call it when the record was read again. */
    mergeRecord(record: Value): Value {
      there = record as Fields;
      if (!begun().length) end();
      return merged();
    },
    /**
     * Call it when the platform has stored the values `sent`. `record` is the record as it is now. What the owner has
     * changed since sending stays unsaved.
     */
    saved(sent: Value, record = sent): Value {
      const latest = merged() as Fields;
      const since = Object.keys({ ...(sent as Fields), ...latest }).filter(
        (key) => !isSame(latest[key], (sent as Fields)[key]),
      );
      end();
      there = record as Fields;
      if (since.length) change({ ...there, ...Object.fromEntries(since.map((key) => [key, latest[key]])) });
      return merged();
    },
    /** Keeps the owner's version of the fields that somebody else has changed too. */
    keepMine() {
      draft.base = Object.fromEntries(changedIn(draft).map((key) => [key, there[key]]));
      store(place);
    },
    /** Call it once the changes were saved, sent or discarded. */
    end,
    /**
     * Runs `send`. A form opened meanwhile doesn't show the changes. Afterwards they count as unsaved again, unless
     * `end` was called.
     */
    async send<Answer>(send: () => Answer): Promise<Awaited<Answer>> {
      const own = draft;
      const sent = { ...own.value };
      own.isSending = true;
      store(place);
      writeWork(); // the app may be killed before the platform answers
      turned.tell();
      try {
        return await send();
      } finally {
        Object.assign(own, { isSending: false, sent });
        store(place);
        turned.tell();
        // the check waits a moment, so that the caller can end the copy first
        setTimeout(() => changedIn(own).length && draftsAt(id).includes(own) && returned.tell(id));
      }
    },
    /** Like `send`, for a form that is emptied at once, such as a message box. Returns whether the text was sent. */
    async sendAway(send: () => Promise<boolean>): Promise<boolean> {
      const own = draft;
      own.isSending = true;
      draft = take();
      listen();
      let isSent = false;
      try {
        isSent = await send();
      } finally {
        own.isSending = false;
        if (isSent) drop(own);
        else returned.tell(id);
      }
      return isSent;
    },
    /** Call it when the form is closed; its changes stay. */
    leave() {
      hasLeft = true;
      stop();
    },
  };
}

/** Working copies for a list's items, by id. `onReturn` gets a draft that comes back because it couldn't be sent. */
export function copiesIn<Value extends object>(
  placeOf: (id: string) => CopyPlace,
  onLeave: (leave: () => void) => unknown,
  onReturn?: (id: string, value: Value) => unknown,
) {
  const opened = new Map<string, WorkingCopy<Partial<Value>>>();
  onLeave(() => opened.forEach(({ leave }) => leave()));
  const start = placeOf('').id;

  function of(id: string) {
    const back = (value: Partial<Value>) => onReturn?.(id, value as Value);
    const copy = opened.get(id) ?? openCopy<Partial<Value>>(placeOf(id), {}, back);
    opened.set(id, copy);
    return copy;
  }
  const get = (id: string) => (of(id).isBegun() ? (of(id).value() as Value) : undefined);
  return {
    of,
    get,
    set: (id: string, value: Value) => of(id).change(value),
    delete: (id: string) => of(id).end(),
    /** The ids of the items with unsaved input. */
    ids: () =>
      [...new Set([...held.keys(), ...storedWorkIds()])].flatMap((at) => {
        const id = at.slice(start.length);
        return at.startsWith(start) && id && get(id) ? [id] : [];
      }),
    /** Ends the copy once `send` returns true. Anything written meanwhile is a new draft. */
    send: (id: string, send: () => Promise<boolean>) => of(id).sendAway(send),
  };
}

export type ItemCopies<Value extends object> = ReturnType<typeof copiesIn<Value>>;

/** Ends the working copies of a deleted record and of its parts, whose ids begin with the record's id and a slash. */
export function endCopies({ id }: Partial<CopyPlace> & Pick<CopyPlace, 'id'>) {
  for (const one of new Set([...held.keys(), ...storedWorkIds()])) {
    if (one !== id && !one.startsWith(`${id}/`)) continue;
    for (const draft of held.get(one) ?? []) Object.assign(draft, { base: {}, value: {} });
    held.delete(one);
    endWork(one);
  }
}
