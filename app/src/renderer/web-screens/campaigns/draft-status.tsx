import { Dialog, useOneAction } from '../kit/index.ts';
import { useI18n, type Speech } from '../runtime/index.ts';
import type { useDraft } from './use-draft.ts';

type Keeper = ReturnType<typeof useDraft>;

const problemText = ({ problem }: Keeper, { say }: Pick<Speech, 'say'>) =>
  problem === 'conflict'
    ? say('This draft changed in another window. Reopen it to continue; your edits here remain intact.')
    : problem && say('Draft not saved. Your edits are still here — please retry.');

/** Tells whether the draft is stored, with a button that stores it. */
export function DraftStatus({ keeper, disabled }: { keeper: Keeper; disabled: boolean }) {
  const { say } = useI18n();
  const { problem, isSaving, isUnsaved, isSaved, save } = keeper;
  const state = isSaving
    ? say('Saving draft…')
    : isUnsaved
      ? say('Unsaved changes')
      : isSaved
        ? say('Draft saved')
        : say('Draft');
  return (
    <>
      <span className={problem ? 'failure' : 'muted'} role={problem ? 'alert' : 'status'}>
        {problemText(keeper, { say }) || state}
      </span>
      <button
        type="button"
        className="ghost"
        aria-label={say('Save campaign draft')}
        disabled={disabled || isSaving}
        onClick={() => void save().catch(() => {})} // the status beside the button tells why saving failed
      >
        {say('Save')}
      </button>
    </>
  );
}

interface QuestionProps {
  isEditing: boolean;
  keeper: Keeper;
  isFlowEdited: boolean;
  onStay(): void;
  /** Closes the composer without saving. */
  onLeave(): void;
  onClose(): void;
}

/** The question when the composer is closed with unsaved changes. */
export function CloseQuestion({ isEditing, keeper, isFlowEdited, onStay, onLeave, onClose }: QuestionProps) {
  const { say } = useI18n();
  const { save, isSaving, problem } = keeper;
  const { isViewGone } = useOneAction();
  /** Closes the composer unless the owner has gone back to editing meanwhile. If saving fails, the dialog tells why. */
  const saveAndExit = () =>
    void save().then(
      () => isViewGone() || onClose(),
      () => {},
    );
  return (
    <Dialog
      title={say('There are unsaved changes. Leave setup?')}
      onClose={onStay}
      error={problemText(keeper, { say })}
      actions={
        <>
          <button type="button" data-autofocus onClick={onStay}>
            {say('Keep editing')}
          </button>
          {(isEditing || problem) && (
            <button type="button" className="danger" disabled={isSaving} onClick={onLeave}>
              {say('Leave without saving')}
            </button>
          )}
          {!isEditing && (
            <button type="button" className="primary" disabled={isSaving} onClick={saveAndExit}>
              {say('Save draft and exit')}
            </button>
          )}
        </>
      }
    >
      {isFlowEdited && (
        <p>
          {say('Your changes to the conversation flow aren’t saved. Save them in the flow editor first.')}
        </p>
      )}
    </Dialog>
  );
}
