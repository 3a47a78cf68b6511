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
import { begin, sentFrom } from '../../shared/under-way.ts';
import { mayDropTyped, mayLeaveSent } from '../../controls/open-dialog.ts';
import { useI18n } from '../runtime/index.ts';
import { useStage } from '../runtime/screen.ts';
import { WideBox } from './box-width.ts';
import { HeldFields } from './held-fields.tsx';
import { Icon } from './icon.tsx';
import { KeptLine } from './kept-line.tsx';
import type { CopyState } from './working-copy.ts';

interface DialogProps {
  title: ReactNode;
  /** Escape, the cross and a click beside it ask for it. Whoever draws the dialog then no longer does. */
  onClose(): void;
  /** `onClose` asks by itself about what was typed or is being sent. Else the owner is asked here. */
  asksItself?: boolean;
  /** What is begun in it: the owner may give it up, or leave it for later with the whole screen. */
  copy?: CopyState;
  /** Something is on its way: a form takes no changes meanwhile, and the owner is asked before they leave it. */
  busy?: boolean;
  /** A sheet at the end of the window, as high as that. */
  side?: boolean;
  /** "wide" gives it room for a table. */
  className?: string;
  /** "Close" where nothing else is given. */
  closeLabel?: string;
  /** One sentence above the content. */
  error?: string;
  /** The buttons at its foot: "Cancel" first, the main one last. */
  actions?: ReactNode;
  /** Makes it a form: called by Enter in a field and by a button of the type "submit". The browser checks nothing. */
  onSubmit?(): unknown;
  children?: ReactNode;
}

const FIELD = ':is(input:not([type=file]), select, textarea):enabled';

/**
 * A modal dialog, for as long as it is drawn. The focus goes to what is marked `data-autofocus`, else to a form's
 * first field, and back when it closes.
 * It is put away while the owner is elsewhere, and comes back with the screen.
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
  useLayoutEffect(() => (busy && node ? begin(node, { isSent: true }) : undefined), [busy, node]);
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
    /** The browser insists on a second Escape. */
    const reopen = () => {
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
    event.stopPropagation(); // it may be drawn within another form
    if (busy) return;
    // a date or a time that is typed half-way reads as none
    const fields = [...event.currentTarget.elements] as Partial<HTMLInputElement>[];
    const halfTyped = fields.find(({ validity }) => validity?.badInput);
    setHalfTyped(!!halfTyped);
    if (halfTyped) halfTyped.focus?.();
    else onSubmit?.();
  }
  function cancel(event: SyntheticEvent) {
    if (event.target !== event.currentTarget) return; // of a field for files
    event.preventDefault();
    void leave();
  }

  const failure = isHalfTyped ? say('Enter a complete date or time.') : error;
  const body = (
    <div className="ns-dialog-body">
      {failure && (
        <p className="failure web-told" role="alert">
          {failure}
        </p>
      )}
      {copy && <KeptLine copy={copy} />}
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
            <HeldFields while={busy}>{body}</HeldFields>
            {foot}
          </form>
        ) : (
          <div className="ns-dialog-content">
            {body}
            {foot}
          </div>
        )}
      </WideBox>
      <button
        type="button"
        className="ghost tiny-btn modal-close"
        aria-label={closeLabel ?? say('Close')}
        data-tip={closeLabel ?? say('Close')}
        onClick={leave}
      >
        <Icon name="close" size={14} />
      </button>
    </dialog>,
    portal,
  );
}
