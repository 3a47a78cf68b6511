// Two people may change the same record. Whoever saves second says whose version stays.
import { codeOf, problem } from './errors.ts';
import type { Shell } from './shell.ts';
import { t } from './words.ts';

interface Ways<Answer, Newer> {
  newer(): Promise<Newer>;
  /** Saves over the newer version. */
  mine(newer: Newer): Promise<Answer>;
  /** What the owner has begun: it goes with the edited version. */
  copy?: { clashes(): string[]; end(): void };
  /** Lays that over the newer version. Where both haven't changed the same, nothing has to be asked. */
  lay?(newer: Newer): unknown;
  /** Whether the owner has changed anything, where that isn't a working copy's to say. */
  isBegun?(): boolean;
  /** Takes it in place of what was edited. */
  theirs(newer: Newer): unknown;
}

/** Refused because it isn't what was read before. */
export const isChanged = (failure: unknown) =>
  ['draft_changed_reload', 'document_changed_reload'].includes(codeOf(failure));

/** What was answered to the saving; nothing when the owner goes on editing, or takes the newer version. */
export async function orChosen<Answer, Newer>(
  { ctx }: Shell,
  save: () => Promise<Answer>,
  { newer, mine, theirs, copy, lay, isBegun }: Ways<Answer, Newer>,
): Promise<Answer | undefined> {
  try {
    // begun on an earlier visit, it may be older than what was read by now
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
  if (lay) {
    await lay(found);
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
