// Two people may change the same record. The one who saves second decides whose version stays.
import { codeOf, problem } from './errors.ts';
import type { Shell } from './shell.ts';
import { t } from './words.ts';

interface Versions<Answer, Newer> {
  newer(): Promise<Newer>;
  /** Saves the owner's version over the newer one. */
  mine(newer: Newer): Promise<Answer>;
  /** The owner's unsaved changes, as they are stored. They are deleted if the owner takes the newer version. */
  copy?: { clashes(): string[]; end(): void };
  /** Puts the owner's changes over the newer version. Asks only if both changed the same field. */
  merge?(newer: Newer): unknown;
  /** Whether the owner has changed anything. Only needed if there is no `copy`. */
  isBegun?(): boolean;
  /** Shows the newer version instead of the edited one. */
  theirs(newer: Newer): unknown;
}

/** Whether the save was refused because the record has changed since it was read. */
export const isChanged = (failure: unknown) =>
  ['draft_changed_reload', 'document_changed_reload'].includes(codeOf(failure));

/** Saves, and asks if there is a newer version. Undefined if the owner edits on or takes the newer one. */
export async function saveOrAsk<Answer, Newer>(
  { ctx }: Shell,
  save: () => Promise<Answer>,
  { newer, mine, theirs, copy, merge, isBegun }: Versions<Answer, Newer>,
): Promise<Answer | undefined> {
  try {
    // edits from an earlier visit may be based on an older version than the one read now
    if (copy?.clashes().length) throw problem('draft_changed_reload');
    return await save();
  } catch (failure) {
    if (!isChanged(failure)) throw failure;
  }
  const found = await newer();
  if (isBegun && !isBegun()) {
    await theirs(found);
    ctx.host.toast(t('This contract was changed elsewhere'));
    return undefined;
  }
  if (merge) {
    await merge(found);
    if (!copy?.clashes().length) return mine(found);
  }
  const choice = await ctx.dialog<'theirs' | 'mine' | ''>(
    t('This contract was changed elsewhere'),
    t('You have unsaved changes, and a newer version was saved in the meantime. Choose which one to keep.'),
    [
      { label: t('Keep editing'), value: '', kind: 'plain' },
      { label: t('Use the newer version'), value: 'theirs', kind: 'plain' },
      { label: t('Save mine over it'), value: 'mine', kind: 'primary' },
    ],
  );
  if (!choice) return undefined;
  if (choice === 'mine') return mine(found);
  copy?.end();
  await theirs(found);
  return undefined;
}
