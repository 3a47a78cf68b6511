// Binds the keeper of drafts to the box, to the owner's moves and to the store of the main process.
import { qv2 } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';
import { onPlace, onRenamed, openKeys } from '../../ground/place/index.ts';
import { beforeSignOut } from '../../ground/sign-in/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAsideInTurn } from '../run/index.ts';
import { boxDraft, forgetEdits, onBoxEdited, showInBox } from './box.ts';
import { makeDraftKeeper } from './draft-keeper.ts';
import { attachmentsOf, filesOf, type Draft } from './outgoing-text.ts';

const account = () => state.user?.id ?? '';

export const drafts = makeDraftKeeper({
  async read({ agentId, conversationId }) {
    const { text, files, message } = await qv2.draftRead(account(), agentId, conversationId);
    return { text, attachments: attachmentsOf(files), message };
  },
  write: ({ agentId, conversationId }, draft) =>
    qv2.draftWrite(account(), agentId, conversationId, {
      text: draft.text,
      files: filesOf(draft),
      message: draft.message,
    }),
  leaves: ({ agentId, conversationId: conversation }, id, sent) =>
    qv2.draftLeaves(account(), { id, agentId, conversation, text: sent.text, files: filesOf(sent) }),
  hasLeft: (id) => qv2.draftHasLeft(account(), id),
  show: showInBox,
  warn: (trouble) => sayAsideInTurn(() => t(trouble)),
});

/** A change of the draft that is no typing: it opens no list and leaves the focus where it is. */
export function keepInBox(change: Partial<Draft>) {
  showInBox({ ...boxDraft(), ...change });
  drafts.changed(boxDraft());
}

/**
 * For what takes a while, such as choosing a file: the answer changes the draft that is open now, wherever the owner is by
 * then, and says whether it is in the box.
 */
export function editLater(): (edit: (draft: Draft) => Partial<Draft>) => boolean {
  const draft = drafts.draftOf();
  return (edit) => {
    const isShown = draft.isShown();
    if (isShown) keepInBox(edit(boxDraft()));
    else draft.edit(edit);
    return isShown;
  };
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
