// What the owner has begun on one record, as its editor says it: kept with each change, also on the disk, until the editor
// says that it was saved or given up. Nothing else ends it, and nothing brings it back.
//
// The editor names its record: `keeps: { ...ctx.copyOf('contact', contact?.id), fields: { name, email } }` in
// `ctx.dialog`, `openDialog` and `panelForm`; `useWorkingCopy` and `<Dialog copy>` in a web screen; `keepFields` around
// any other form; `openCopy` in an editor with a model. `copiesIn` gives each item of a list its own. A record's editor
// also shows `keptLine`, and whoever deletes a record calls `endCopies`. Where somebody else may delete it, `copyOf` is also
// told by which route it is read: `settled-copies.ts` then ends what nobody could find again.
//
// A copy holds texts and choices, only the changed ones, and is laid over the record as it stands at the next opening.
// It ends with `end()` once it was saved or sent, or when the owner gives it up; `saved(sent, record)` is for a form
// that stays open. What goes out goes by `send`, so that it isn't offered again meanwhile.
//
// Secrets aren't kept: a field for one has `data-secret` or the type "password", and its dialog asks before it drops
// it. A field that only passes, such as a search, has `data-passing`; `npm test` finds any other whose text is lost.
import type { RecordAddress } from '../../shared/records/screen.ts';
import { listeners } from '../shared/listeners.ts';
import { changedUnseen } from '../shared/outdated.ts';
import { endWork, keepWork, storedWork, storedWorkIds, writeWork, type WorkName } from './stored-work.ts';

/** Whose it is, and of what. */
export interface CopyPlace {
  id: string;
  /** A record that is there already, not the form for a new one: what was begun on it long ago is pointed out. */
  isRecord: boolean;
  /** As a sign-out names it. */
  name: WorkName;
  /** Where its record is read, if somebody else may delete that: the copy then ends too, see `settled-copies.ts`. */
  at?: RecordAddress;
}

type Fields = Record<string, unknown>;

/** Only what the owner has changed, and what stood there when they did. */
export interface Draft {
  base: Fields;
  value: Fields;
  /** An earlier window was sending it as it ended, and heard no answer. */
  wasSent?: boolean;
}

/** In this window. Mostly there is one; the next one is begun while the one before is being sent. */
interface Held extends Draft {
  isSending?: boolean;
  /** What went out last. Where its answer was lost, the platform may have it: that is nobody else's change. */
  sent?: Fields;
}

const held = new Map<string, Held[]>();
/** Tells the place where something came back that had been sent. */
const returned = listeners<string>();

/**
 * A long text isn't written out for it: it may be compared at every key. The platform may give a record's names back in
 * another order than they were sent in.
 */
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
 * `now` is the record as the platform has it, or the empty form. `onReturn` hears of what came back after its own form had
 * gone: it was refused, and the owner has begun nothing new here.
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
    if (isLate) changedUnseen();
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
  // a form that nothing can return to is free once it has gone
  let stop = () => {};
  let hasLeft = false;
  function listen() {
    stop();
    stop = returned.add(hear);
  }
  if (draftsAt(id).some(({ isSending }) => isSending)) listen();

  return {
    place,
    /** The owner had begun something before this was opened. */
    cameBack,
    /** Hears of it when nothing unsaved is left. */
    onEnd: ended.add,
    /** Where those changes are, for the line above a record; nothing once they have ended, whatever is typed since. */
    oldChanges: () => (isOld && begun().length ? (draft.isSending ? 'sent' : 'here') : undefined),
    /** Hears of it when that may have turned. */
    onTurn: turned.add,
    /** What is there now, with what the owner had begun laid over it. */
    value: merged,
    isBegun: () => begun().length > 0,
    /** The fields that somebody else has changed as well since the owner did. */
    clashes: () =>
      begun().filter(
        (key) => ![draft.base, draft.sent ?? draft.base].some((known) => isSame(there[key], known[key])),
      ),
    /** With each change, all of the form. */
    change(value: Value) {
      change(value as Fields);
    },
    /** The record was read again: what the owner hasn't changed follows. */
    over(record: Value): Value {
      there = record as Fields;
      if (!begun().length) end();
      return merged();
    },
    /** `sent` is stored, as `record`. What the owner has changed since is theirs still, and unsaved. */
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
    /** The owner's version stays where somebody else has changed the same. */
    keepMine() {
      draft.base = Object.fromEntries(changedIn(draft).map((key) => [key, there[key]]));
      store(place);
    },
    /** Saved, sent, or given up. */
    end,
    /**
     * Meanwhile it isn't offered again: whoever opens the form begins the next one. It comes back unless `send` has ended
     * it by then.
     */
    async send<Answer>(send: () => Answer): Promise<Awaited<Answer>> {
      const own = draft;
      const sent = { ...own.value };
      own.isSending = true;
      store(place);
      writeWork(); // the window may be killed before the answer
      turned.tell();
      try {
        return await send();
      } finally {
        Object.assign(own, { isSending: false, sent });
        store(place);
        turned.tell();
        // whoever has sent it hears of its answer first, and may end it
        setTimeout(() => changedIn(own).length && draftsAt(id).includes(own) && returned.tell(id));
      }
    },
    /**
     * The same for a form that empties itself at once, such as a message box: the next one is begun meanwhile. `send`
     * answers whether it went out.
     */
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
    /** The form has gone; what was begun in it stays. */
    leave() {
      hasLeft = true;
      stop();
    },
  };
}

/**
 * What was begun on each item of a list, such as the answers to comments: a copy for each, by the item's id. Nothing stands
 * there otherwise. `onReturn` hears of what was refused after its own view had gone.
 */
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
    /** The items on which something was begun. */
    ids: () =>
      [...new Set([...held.keys(), ...storedWorkIds()])].flatMap((at) => {
        const id = at.slice(start.length);
        return at.startsWith(start) && id && get(id) ? [id] : [];
      }),
    /** Ends it once `send` answers true. What is written meanwhile is the next one. */
    send: (id: string, send: () => Promise<boolean>) => of(id).sendAway(send),
  };
}

export type ItemCopies<Value extends object> = ReturnType<typeof copiesIn<Value>>;

/** With a record that was deleted, all that was begun on it goes too, also on its parts (`… /steps`). */
export function endCopies({ id }: Partial<CopyPlace> & Pick<CopyPlace, 'id'>) {
  for (const one of new Set([...held.keys(), ...storedWorkIds()])) {
    if (one !== id && !one.startsWith(`${id}/`)) continue;
    for (const draft of held.get(one) ?? []) Object.assign(draft, { base: {}, value: {} });
    held.delete(one);
    endWork(one);
  }
}
