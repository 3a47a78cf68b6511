// Connects the draft keeper to the text box, to changes of conversation and to the main process's store.
import { qv2 } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';
import { onPlace, onRenamed, openPlaceKeys } from '../../ground/place/index.ts';
import { beforeSignOut } from '../../ground/sign-in/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAsideInTurn } from '../run/index.ts';
import { boxDraft, forgetEdits, onBoxEdited, showInBox } from './box.ts';
import { makeDraftKeeper } from './draft-keeper.ts';
import { attachmentsOf, filesOf, type Draft } from './outgoing-text.ts';

export const account = () => state.user?.id ?? '';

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

/** Changes the open draft without opening a suggestion list or moving the focus. */
export function keepInBox(change: Partial<Draft>) {
  showInBox({ ...boxDraft(), ...change });
  drafts.changed(boxDraft());
}

/**
 * Returns a function that changes the draft that is shown now, even if another conversation is open by then. The
 * function returns whether this draft is still shown.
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
  onPlace('entered', () => drafts.enter(openPlaceKeys()));
  onRenamed(drafts.renamed);
  beforeSignOut(drafts.saveNow);
  // also saves the draft when the window loses the focus, because a killed page sends no `pagehide`
  for (const event of ['blur', 'pagehide']) window.addEventListener(event, () => void drafts.saveNow());
}
