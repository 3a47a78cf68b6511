// An edited contract waits while the owner is elsewhere, and for the next window. Each business has one.
import { keepWork, storedWork } from '../../../controls/stored-work.ts';
import type { MakingContext } from '../../kits/making/index.ts';
import { isDirty, type Editor } from './state.ts';

const placeOf = ({ host: { owner, business } }: MakingContext) => [owner, business, 'contract'].join('|');

export function noteWork(ctx: MakingContext, editor: Editor) {
  const title = editor.spec.title.trim();
  // what was only read for it is read again
  const work = isDirty(editor) ? { ...editor, contacts: null, waChoices: null } : undefined;
  keepWork(placeOf(ctx), title ? () => title : 'contracts_title', work);
}

/** The editor has closed, whatever it held. */
export const endWork = (ctx: MakingContext) => keepWork(placeOf(ctx), 'contracts_title');

export const earlierWork = (ctx: MakingContext) => storedWork<Editor>(placeOf(ctx));
