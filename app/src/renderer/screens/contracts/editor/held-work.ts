// An edited contract waits while the owner is elsewhere, and for the next window. Each business has one.
import { keepWork, storedWork } from '../../../shared/stored-work.ts';
import type { MakingContext } from '../../kits/making/index.ts';
import { C } from '../words.ts';
import { isDirty, type Editor } from './state.ts';

const placeOf = ({ host: { owner, business } }: MakingContext) => [owner, business, 'contract'].join('|');

export function noteWork(ctx: MakingContext, editor: Editor) {
  const name = () => editor.spec.title.trim() || C('New contract');
  // what was only read for it is read again
  const work = isDirty(editor) ? { ...editor, contacts: null, waChoices: null } : undefined;
  keepWork(placeOf(ctx), name, work);
}

/** The editor has closed, whatever it held. */
export const endWork = (ctx: MakingContext) => keepWork(placeOf(ctx), () => '');

export const earlierWork = (ctx: MakingContext) => storedWork<Editor>(placeOf(ctx));
