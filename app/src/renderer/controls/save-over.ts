// Saves a record without overwriting what others have changed meanwhile. If both sides have changed the same field, the
// owner chooses.
//
// `saveOver(copy, { read, write, nameOf })` reads the record just before the save and applies only the owner's changes
// to it. `mergeBeforeSave` does the same but leaves the saving to the caller. Lines of a text are merged by
// `shared/merged-lines.ts`.
import './save-over.css';
import { button } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import { openDialog } from './open-dialog.ts';
import type { WorkingCopy } from './working-copy.ts';

/** The owner's changes: a working copy, or a text with its own rules for merging. */
type Changes<Value extends object> = Pick<
  WorkingCopy<Value>,
  'mergeRecord' | 'change' | 'clashes' | 'keepMine'
>;
type Copy<Value extends object> = Changes<Value> & Pick<WorkingCopy<Value>, 'send' | 'saved'>;

interface Reading<Value extends object> {
  /** Reads the current record from the platform, in the shape of the working copy. */
  read(): Promise<Value>;
  /**
   * Returns the label of a field, which the question to the owner shows. `sayValue` returns the text for any value that
   * isn't a text, a boolean or a list of these.
   */
  nameOf(field: string): string;
  sayValue?(field: string, value: unknown): string;
  /** The screen's signal: the dialog closes with the screen. */
  signal?: AbortSignal;
}

interface Save<Value extends object, Saved> extends Reading<Value> {
  /** Saves the whole merged record. */
  write(value: Value): Promise<Saved>;
}

/**
 * Merges the owner's changes into the current record and saves it. Returns the merged record and what `write` returned,
 * or undefined if the owner goes on editing. Throws if a call fails.
 */
export async function saveOver<Value extends object, Saved>(
  copy: Copy<Value>,
  { write, ...reading }: Save<Value, Saved>,
): Promise<{ value: Value; saved: Saved } | undefined> {
  const value = await mergeBeforeSave(copy, reading);
  if (!value) return undefined;
  return copy.send(async () => {
    const saved = await write(value);
    copy.saved(value);
    return { value, saved };
  });
}

/** The current record with the owner's changes, for the caller to save. Undefined if the owner goes on editing. */
export async function mergeBeforeSave<Value extends object>(
  copy: Changes<Value>,
  { read, ...question }: Reading<Value>,
): Promise<Value | undefined> {
  const now = await read();
  let value = copy.mergeRecord(now);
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

/** The text shown for a value that is a text, a boolean or a list of these. */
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
