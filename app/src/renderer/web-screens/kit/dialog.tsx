import '../../controls/open-dialog.css';
import {
  useEffectEvent,
  useId,
  useLayoutEffect,
  useState,
  type FormEvent,
  type ReactNode,
  type SyntheticEvent,
} from 'react';
import { createPortal } from 'react-dom';
import { focusControl } from '../../controls/dialogs.ts';
import { markUnderWay, sentFrom } from '../../shared/under-way.ts';
import { mayDropTyped, mayLeaveSent } from '../../controls/open-dialog.ts';
import { useI18n } from '../runtime/index.ts';
import { useStage } from '../runtime/screen.ts';
import { WideBox } from './box-width.ts';
import { LockedFields } from './locked-fields.tsx';
import { EarlierChangesNote } from './earlier-changes-note.tsx';
import { Outcome } from './notes.tsx';
import type { CopyState } from './working-copy.ts';
import { IconButton } from './icon-button.tsx';

interface DialogProps {
  title: ReactNode;
  /** Called on Escape, the close button and a click outside. The parent then stops drawing the dialog. */
  onClose(): void;
  /** Whether `onClose` itself asks about unsaved work and pending answers. If not, the dialog asks. */
  asksItself?: boolean;
  /** The unsaved changes in this dialog. Closing it asks the owner and discards them; leaving the screen keeps them. */
  copy?: CopyState;
  /** Whether an answer is awaited: the form is then locked, and closing asks first. */
  busy?: boolean;
  /** Draws the dialog as a sheet of full height at the end side of the window. */
  side?: boolean;
  /** "wide" makes room for a table. */
  className?: string;
  /** The name of the close button; "Close" by default. */
  closeLabel?: string;
  /** An error, as one sentence above the content. */
  error?: string;
  /** The buttons at the foot of the dialog: "Cancel" first, the main button last. */
  actions?: ReactNode;
  /** Makes the dialog a form, sent by Enter and a button of type "submit", without the browser's own checks. */
  onSubmit?(): unknown;
  children?: ReactNode;
}

const FIELD = ':is(input:not([type=file]), select, textarea):enabled';

/**
 * A modal dialog, open as long as it is drawn. The focus goes to the element marked `data-autofocus`, else to a form's
 * first field, and returns when the dialog closes. While the owner is on another screen, the dialog is hidden.
 */
export function Dialog({
  title,
  onClose,
  asksItself = false,
  copy,
  busy = false,
  side,
  className = '',
  closeLabel,
  error,
  actions,
  onSubmit,
  children,
}: DialogProps) {
  const { portal } = useStage();
  const { say } = useI18n();
  const [node, setNode] = useState<HTMLDialogElement | null>(null);
  const [isHalfTyped, setHalfTyped] = useState(false);
  const titleId = useId();
  async function leave() {
    const answered = node && sentFrom(node);
    const mayLeave =
      asksItself ||
      !node ||
      (answered
        ? mayLeaveSent(answered, portal)
        : mayDropTyped(node, { within: portal, holdsMore: copy?.isBegun() }));
    if (!(await mayLeave)) return;
    if (!answered) copy?.end();
    onClose();
  }
  useLayoutEffect(() => (busy && node ? markUnderWay(node, { isSent: true }) : undefined), [busy, node]);
  const ask = useEffectEvent(leave);

  useLayoutEffect(() => {
    if (!node) return undefined;
    function show(dialog: HTMLDialogElement) {
      dialog.showModal();
      focusControl(dialog);
      (
        dialog.querySelector<HTMLElement>('[data-autofocus]') ??
        dialog.querySelector<HTMLElement>(`form ${FIELD}`)
      )?.focus();
    }
    node.setAttribute('closedby', 'any');
    show(node);
    /**
     * At a second Escape, the browser closes a dialog even if `cancel` was prevented. So this opens it again, and asks
     * before input is lost.
     */
    const reopen = () => {
      if (node.open) return; // the event is of an earlier closing: the owner has left the screen and come back at once
      show(node);
      void ask();
    };
    node.addEventListener('close', reopen);
    return () => {
      node.removeEventListener('close', reopen);
      node.close();
    };
  }, [node]);

  function submit(event: FormEvent<HTMLFormElement>) {
    event.preventDefault();
    event.stopPropagation(); // the dialog may be drawn inside another form
    if (busy) return;
    // the browser reports a half-typed date or time as empty
    const fields = [...event.currentTarget.elements] as Partial<HTMLInputElement>[];
    const halfTyped = fields.find(({ validity }) => validity?.badInput);
    setHalfTyped(!!halfTyped);
    if (halfTyped) halfTyped.focus?.();
    else onSubmit?.();
  }
  function cancel(event: SyntheticEvent) {
    if (event.target !== event.currentTarget) return; // the event comes from a file field inside the dialog
    event.preventDefault();
    void leave();
  }

  const failure = isHalfTyped ? say('Enter a complete date or time.') : error;
  const body = (
    <div className="ns-dialog-body">
      <Outcome error={failure} />
      {copy && <EarlierChangesNote copy={copy} />}
      {children}
    </div>
  );
  const foot = actions && <div className="modal-actions">{actions}</div>;
  return createPortal(
    <dialog
      ref={setNode}
      className={`command-dialog ns-dialog web-dialog ${side ? 'side-sheet' : ''} ${className}`}
      aria-labelledby={titleId}
      onCancel={cancel}
    >
      <h2 id={titleId}>{title}</h2>
      <WideBox value={node}>
        {onSubmit ? (
          <form className="ns-dialog-content" noValidate onSubmit={submit}>
            <LockedFields while={busy}>{body}</LockedFields>
            {foot}
          </form>
        ) : (
          <div className="ns-dialog-content">
            {body}
            {foot}
          </div>
        )}
      </WideBox>
      <IconButton
        small
        icon="close"
        label={closeLabel ?? say('Close')}
        className="ghost tiny-btn modal-close"
        onClick={leave}
      />
    </dialog>,
    portal,
  );
}
