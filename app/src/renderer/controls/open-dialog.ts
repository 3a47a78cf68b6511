// A dialog with the caller's content, in the middle of the window or as a sheet at its side.
import './open-dialog.css';
import { fill, h, type Child } from '../shared/h.ts';
import { sentFrom } from '../shared/under-way.ts';
import { t } from '../words/lookup.ts';
import { backButton } from './back-button.ts';
import { closeCross, confirmDialog, makeDialog, showDialog } from './dialogs.ts';
import { whileLocked } from './locked-form.ts';
import { earlierChangesNote } from './earlier-changes-note.ts';
import { copiesKeptIn, hasBegunIn, keepFields, type Kept, type KeptFields } from './kept-fields.ts';
import { failureIn } from './failure-lines.ts';
import { reportLateFailure } from './late-failures.ts';

export interface DialogContent {
  title: Child;
  body: Child;
  /** The buttons at the foot, the main one last. */
  actions?: Child;
  /** Makes the dialog a form, sent by Enter and a button of type "submit". It stays open until the caller closes it. */
  onSubmit?(): unknown;
  /** A class for the caller's own styles; "wide" makes the dialog wide enough for a table. */
  class?: string;
  /** The text of a back button above the heading, which replaces the close button. */
  back?: string;
  /** The box that a sheet covers, such as a screen. The rest of the window stays usable. */
  over?: HTMLElement;
  /**
   * Called before the close button, Escape or a click outside closes the dialog. By default it asks the owner before
   * typed text is lost. Not called while the form is being sent: the owner then gets another question.
   */
  mayClose?(): boolean | Promise<boolean>;
  /** Brings unfinished input back at the next opening, unless the caller ran `close()` or the owner discarded it. */
  keeps?: Kept;
  /** Closes the dialog when the signal fires. */
  signal?: AbortSignal;
}

export interface OpenDialog {
  node: HTMLDialogElement;
  heading: HTMLElement;
  close(): void;
  /** Resolves when the dialog is closed in any way. */
  closed: Promise<void>;
  /** The working copy of the dialog's fields, if the option `keeps` or a call of `keep` has started one. */
  readonly kept?: KeptFields;
  /** Starts the working copy later, for a form that is drawn after its record was read. */
  keep(keeps: Kept): KeptFields;
}

/** Opens a dialog. The focus goes to the element marked `autofocus`, else to the first field or button. */
export function openDialog({
  title,
  body,
  actions,
  onSubmit,
  signal,
  back,
  over,
  mayClose,
  keeps,
  ...look
}: DialogContent): OpenDialog {
  const node = makeDialog({ title: '' }, `ns-dialog ${look.class ?? ''}`);
  const heading = fill(node.firstElementChild as HTMLElement, title);
  let kept: KeptFields | undefined;
  function close() {
    kept?.end();
    node.close();
  }
  const leave = guardLeave(node, mayClose);

  const parts = [h('.ns-dialog-body', body), actions ? h('.modal-actions', actions) : null];
  function onsubmit(event: Event) {
    event.preventDefault();
    if (!onSubmit) return;
    const send = () => whileLocked(node, onSubmit);
    void (kept ? kept.send(send) : send());
  }
  node.append(
    onSubmit
      ? h('form.ns-dialog-content', { noValidate: true, onsubmit }, parts)
      : h('.ns-dialog-content', parts),
  );
  function keep(fields: Kept) {
    kept = keepFields(node, fields);
    const line = earlierChangesNote(kept, kept.fill);
    if (line) node.querySelector('.ns-dialog-body')!.prepend(line);
    return kept;
  }
  if (keeps) keep(keeps);
  if (back) node.prepend(backButton(back, leave));
  else node.append(closeCross(leave));
  return {
    node,
    heading,
    close,
    get kept() {
      return kept;
    },
    keep,
    closed: showDialog(node, signal, over && (() => showOver(over, node, leave))),
  };
}

/** Asks before an unsaved dialog, or one being sent, is closed by Escape, a click outside or the returned function. */
export function guardLeave(node: HTMLDialogElement, mayClose?: DialogContent['mayClose']) {
  const closing = new AbortController();
  node.addEventListener('close', () => closing.abort());
  async function leave() {
    const answered = sentFrom(node);
    if (!answered) {
      if (!(await (mayClose ? mayClose() : mayDropTyped(node)))) return;
      // Ends the forms' working copies, even those without unsaved changes: once somebody else changed the record, the
      // old values in them would count as unsaved changes.
      for (const copy of copiesKeptIn(node)) copy.end();
      node.close();
    } else if (await mayLeaveSent(AbortSignal.any([answered, closing.signal]))) {
      const before = saidIn(node);
      node.close();
      answered.addEventListener('abort', () => {
        const why = saidIn(node); // the closed dialog can't show this error any more
        if (why && why !== before)
          reportLateFailure(node.querySelector('h2')!.textContent, why, failureIn(node) ?? node);
      });
    }
  }
  // while sending, "Cancel" can't stop the request, so the owner is asked first
  const cancels = '.modal-actions button:not([type=submit], .primary, .danger)';
  const hearCancel = (event: Event) => {
    if (!sentFrom(node) || !(event.target as Element).closest(cancels)) return;
    event.stopPropagation();
    void leave();
  };
  node.addEventListener('click', hearCancel, true);
  node.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    // the browser must not close the dialog at once
    event.preventDefault();
    void leave();
  });
  // the browser sends "cancel" for a click outside the dialog
  node.addEventListener('cancel', (event) => {
    if (event.target !== node) return; // a file field's "cancel" event bubbles up here
    event.preventDefault();
    void leave();
  });
  return leave;
}

/** A dialog at the side of the window. A click outside closes it too; with `over`, only a click on the covered box. */
export function openSideSheet(content: DialogContent): OpenDialog {
  const sheet = openDialog({ ...content, class: `side-sheet ${content.class ?? ''}` });
  sheet.node.setAttribute('closedby', content.over ? 'closerequest' : 'any');
  return sheet;
}

const saidIn = (dialog: HTMLElement) =>
  [...dialog.querySelectorAll('[role=alert]')].map(({ textContent }) => textContent.trim()).join(' ');

/** Asks whether to leave a form that is being sent. The sending goes on; the platform's answer closes the question. */
export const mayLeaveSent = (answered: AbortSignal, within?: HTMLElement): Promise<boolean> =>
  confirmDialog({
    title: () => t('coming_title'),
    body: () => t('sent_body'),
    cancel: () => t('coming_stay'),
    confirm: () => t('coming_leave'),
    danger: true,
    within,
    signal: answered,
  });

/** Secret fields, which are never kept in a working copy. */
const SECRET = '[data-secret], [type=password]';
const holdsSecret = (dialog: HTMLElement) =>
  [...dialog.querySelectorAll<HTMLInputElement>(SECRET)].some(({ value }) => value);

/** Asks before input is lost. True if the dialog holds no unsaved input, or if the owner agrees to discard it. */
export async function mayDropTyped(
  dialog: HTMLElement,
  { within, holdsMore = false }: { within?: HTMLElement; holdsMore?: boolean } = {},
): Promise<boolean> {
  return (
    !(holdsMore || hasBegunIn(dialog) || holdsSecret(dialog)) ||
    confirmDialog({
      title: () => t('typed_title'),
      cancel: () => t('unsaved_stay'),
      confirm: () => t('typed_discard'),
      danger: true,
      within,
    })
  );
}

function showOver(box: HTMLElement, dialog: HTMLDialogElement, leave: () => unknown) {
  const covered = [...box.children] as HTMLElement[];
  const opener = document.activeElement as HTMLElement | null;
  const cover = box.appendChild(h('.sheet-cover', dialog));
  // keeps the focus in the sheet. `mousedown`, not `click`: selecting text may end outside the sheet
  cover.onmousedown = (event) => {
    if (event.target !== cover) return;
    event.preventDefault();
    void leave();
  };
  function setCovered(isCovered: boolean) {
    box.classList.toggle('sheet-covered', isCovered);
    for (const part of covered) part.inert = isCovered;
  }
  dialog.show();
  setCovered(true);
  dialog.addEventListener('beforetoggle', () => setCovered(false));
  dialog.addEventListener('close', () => {
    cover.remove();
    if (document.activeElement === document.body) opener?.focus({ preventScroll: true });
  });
}
