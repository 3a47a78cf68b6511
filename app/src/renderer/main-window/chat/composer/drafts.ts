// Binds the keeper of drafts to the box, to the owner's moves and to the store of the main process.
import { qv2 } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';
import { onPlace, onRenamed, openKeys } from '../../ground/place/index.ts';
import { beforeSignOut } from '../../ground/sign-in/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAsideInTurn } from '../run/index.ts';
import { boxDraft, forgetEdits, onBoxEdited, showInBox } from './box.ts';
import { makeDraftKeeper } from './draft-keeper.ts';
import type { Draft } from './outgoing-text.ts';

const account = () => state.user?.id ?? '';

export const drafts = makeDraftKeeper({
  read: ({ agentId, conversationId }) => qv2.draftRead(account(), agentId, conversationId),
  write: ({ agentId, conversationId }, text) => qv2.draftWrite(account(), agentId, conversationId, text),
  leaves: (at, id, text) =>
    qv2.draftLeaves(account(), { id, agentId: at.agentId, conversation: at.conversationId, text }),
  hasLeft: (id) => qv2.draftHasLeft(account(), id),
  show: showInBox,
  warn: (trouble) => sayAsideInTurn(() => t(trouble)),
});

/** A change of the draft that is no typing: it opens no list and leaves the focus where it is. */
export function keepInBox(change: Partial<Draft>) {
  showInBox({ ...boxDraft(), ...change });
  drafts.changed(boxDraft());
}

export function startDrafts() {
  onBoxEdited(() => drafts.changed(boxDraft()));
  onPlace('left', forgetEdits);
  onPlace('entered', () => drafts.enter(openKeys()));
  onRenamed(drafts.renamed);
  beforeSignOut(drafts.saveNow);
  // a page that is killed doesn't get to say goodbye, so losing the focus saves as well
  for (const event of ['blur', 'pagehide']) window.addEventListener(event, () => void drafts.saveNow());
}
