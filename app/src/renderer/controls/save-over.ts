// A save is laid over the record as it stands now: what somebody else has changed meanwhile stays, and where both have
// changed the same, the owner says whose stays.
//
// `saveOver(copy, { read, write, nameOf })` reads the record just before the save and lays over it what the owner has
// changed. `laidOver` does the same for a save with more steps before it. Lines of a text join by
// `shared/merged-lines.ts`.
import './save-over.css';
import { button } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import { openDialog } from './open-dialog.ts';
import type { WorkingCopy } from './working-copy.ts';

/** What is laid over the record. A working copy does, and so does a text with rules of its own. */
type Changes<Value extends object> = Pick<WorkingCopy<Value>, 'over' | 'change' | 'clashes' | 'keepMine'>;
type Copy<Value extends object> = Changes<Value> & Pick<WorkingCopy<Value>, 'send' | 'saved'>;

interface Reading<Value extends object> {
  /** The record as the platform has it now, in the shape of the working copy. */
  read(): Promise<Value>;
  /** What the owner calls a field, and what stands in it, where that is more than a text, a tick or a list of them. */
  nameOf(field: string): string;
  sayValue?(field: string, value: unknown): string;
  /** The screen's `signal`. */
  signal?: AbortSignal;
}

interface Save<Value extends object, Saved> extends Reading<Value> {
  /** Sends all of it. */
  write(value: Value): Promise<Saved>;
}

/** Answers what `write` did; nothing when the owner goes on editing. A failure of either call is the caller's to say. */
export async function saveOver<Value extends object, Saved>(
  copy: Copy<Value>,
  { write, ...reading }: Save<Value, Saved>,
): Promise<{ value: Value; saved: Saved } | undefined> {
  const value = await laidOver(copy, reading);
  if (!value) return undefined;
  return copy.send(async () => {
    const saved = await write(value);
    copy.saved(value);
    return { value, saved };
  });
}

/** What is to be saved, for a save with more steps before it; nothing when the owner goes on editing. */
export async function laidOver<Value extends object>(
  copy: Changes<Value>,
  { read, ...question }: Reading<Value>,
): Promise<Value | undefined> {
  const now = await read();
  let value = copy.over(now);
  const clashes = copy.clashes();
  if (clashes.length) {
    const choice = await askWhose(clashes, value, now, question);
    if (!choice) return undefined;
    if (choice === 'theirs') {
      const theirs = now as Record<string, unknown>;
      value = { ...value, ...Object.fromEntries(clashes.map((field) => [field, theirs[field]])) };
      copy.change(value);
    }
    copy.keepMine();
  }
  return value;
}

type Question = Pick<Reading<object>, 'nameOf' | 'sayValue' | 'signal'>;

async function askWhose<Value extends object>(
  fields: string[],
  mine: Value,
  theirs: Value,
  { nameOf, sayValue = (_, value) => plain(value), signal }: Question,
) {
  const said = (from: object, field: string) => sayValue(field, (from as Record<string, unknown>)[field]);
  const rows = fields.map((field) =>
    h(
      'tr',
      h('th', { scope: 'row' }, nameOf(field)),
      [mine, theirs].map((from) => h('td', { dir: 'auto' }, said(from, field))),
    ),
  );
  const answer = (key: 'clash_theirs' | 'clash_mine', value: string) =>
    button(
      value === 'mine' ? 'primary' : '',
      () => t(key),
      () => dialog.node.close(value),
    );
  const heads = [null, t('clash_yours'), t('clash_now')];
  const dialog = openDialog({
    title: () => t('clash_title'),
    body: [
      h('p', t('clash_body')),
      h(
        'table.clashes',
        h(
          'thead',
          h(
            'tr',
            heads.map((head) => h('th', { scope: 'col' }, head)),
          ),
        ),
        h('tbody', rows),
      ),
    ],
    actions: [
      button(
        '',
        () => t('unsaved_stay'),
        () => dialog.node.close(''),
      ),
      answer('clash_theirs', 'theirs'),
      answer('clash_mine', 'mine'),
    ],
    signal,
  });
  await dialog.closed;
  return dialog.node.returnValue as '' | 'theirs' | 'mine';
}

/** A text, a tick or a list of them. */
export function plain(value: unknown): string {
  if (typeof value === 'boolean') return value ? '✓' : '–';
  if (typeof value === 'object')
    return (
      Object.values(value ?? {})
        .map(plain)
        .filter(Boolean)
        .join(', ') || '–'
    );
  return String(value ?? '');
}
