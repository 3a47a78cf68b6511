// A dialog whose content is the caller's: in the middle of the window, or as a sheet at its side.
import './open-dialog.css';
import { fill, h, type Child } from '../shared/h.ts';
import { sentFrom } from '../shared/under-way.ts';
import { t } from '../words/lookup.ts';
import { backButton } from './back-button.ts';
import { confirmDialog, makeDialog, showDialog } from './dialogs.ts';
import { whileHeld } from './held-form.ts';
import { iconButton } from './icon-button.ts';
import { keptLine } from './kept-line.ts';
import { copiesKeptIn, hasBegunIn, keepFields, type Kept, type KeptFields } from './kept-fields.ts';
import { tellUnfinished } from './unfinished.ts';

export interface DialogContent {
  title: Child;
  body: Child;
  /** The buttons at its foot, the confirming one last. */
  actions?: Child;
  /** Makes it a form: called by Enter in a field and by a button of the type "submit". It stays open until closed. */
  onSubmit?(): unknown;
  /** A class for the caller's own styles; "wide" gives it room for a table. */
  class?: string;
  /** The words of a way back above the heading, in the place of the cross. */
  back?: string;
  /** For a sheet: it covers only this box, such as a screen's, and the rest of the window stays in use. */
  over?: HTMLElement;
  /**
   * Asked before its cross, Escape or a press beside it closes it. Left out, the owner is asked once something that was
   * typed in it would go. While it is being sent, they are asked about that alone.
   */
  mayClose?(): boolean | Promise<boolean>;
  /** What is begun in it is there again when the owner comes back, until `close` or their own word ends it. */
  keeps?: Kept;
  /** Closes it. */
  signal?: AbortSignal;
}

export interface OpenDialog {
  node: HTMLDialogElement;
  heading: HTMLElement;
  close(): void;
  /** However it went: by `close`, its cross, Escape or the signal. */
  closed: Promise<void>;
  /** Of what it `keeps`. */
  readonly kept?: KeptFields;
  /** For a form that is drawn once its record was read. */
  keep(keeps: Kept): KeptFields;
}

/** The focus goes to what is marked `autofocus`, else to its first field or button. */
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
  const cross = iconButton('close', () => t('close'), leave);
  cross.classList.add('modal-close');

  const parts = [h('.ns-dialog-body', body), actions ? h('.modal-actions', actions) : null];
  function onsubmit(event: Event) {
    event.preventDefault();
    if (!onSubmit) return;
    const send = () => whileHeld(node, onSubmit);
    void (kept ? kept.send(send) : send());
  }
  node.append(
    onSubmit
      ? h('form.ns-dialog-content', { noValidate: true, onsubmit }, parts)
      : h('.ns-dialog-content', parts),
  );
  function keep(fields: Kept) {
    kept = keepFields(node, fields);
    const line = keptLine(kept, kept.fill);
    if (line) node.querySelector('.ns-dialog-body')!.prepend(line);
    return kept;
  }
  if (keeps) keep(keeps);
  if (back) node.prepend(backButton(back, leave));
  else node.append(cross);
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

/** Asks before Escape, a press beside it or what is returned closes a dialog with the owner's texts, or one that is being sent. */
export function guardLeave(node: HTMLDialogElement, mayClose?: DialogContent['mayClose']) {
  const closing = new AbortController();
  node.addEventListener('close', () => closing.abort());
  async function leave() {
    const answered = sentFrom(node);
    if (!answered) {
      if (!(await (mayClose ? mayClose() : mayDropTyped(node)))) return;
      // also where the record has become by itself what the owner wanted: the next change to it would bring that back
      for (const copy of copiesKeptIn(node)) copy.end();
      node.close();
    } else if (await mayLeaveSent(AbortSignal.any([answered, closing.signal]))) {
      const before = saidIn(node);
      node.close();
      answered.addEventListener('abort', () => {
        const why = saidIn(node); // where nobody reads it any more
        if (why && why !== before) tellUnfinished(node.querySelector('h2')!.textContent, why);
      });
    }
  }
  // "Cancel" can't take back what is being sent
  const cancels = '.modal-actions button:not([type=submit], .primary, .danger)';
  const hearCancel = (event: Event) => {
    if (!sentFrom(node) || !(event.target as Element).closest(cancels)) return;
    event.stopPropagation();
    void leave();
  };
  node.addEventListener('click', hearCancel, true);
  node.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.preventDefault(); // the browser would close it at once
    void leave();
  });
  // a press beside it
  node.addEventListener('cancel', (event) => {
    if (event.target !== node) return; // of a field for files
    event.preventDefault();
    void leave();
  });
  return leave;
}

/** A click beside it closes it too. */
export function openSideSheet(content: DialogContent): OpenDialog {
  const sheet = openDialog({ ...content, class: `side-sheet ${content.class ?? ''}` });
  sheet.node.setAttribute('closedby', content.over ? 'closerequest' : 'any');
  return sheet;
}

const saidIn = (dialog: HTMLElement) =>
  [...dialog.querySelectorAll('[role=alert]')].map(({ textContent }) => textContent.trim()).join(' ');

/**
 * Whether the owner leaves a form before its answer, which takes nothing back. The question goes once the answer is there:
 * they then see what came of it.
 */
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

/** These stand in no working copy. */
const SECRET = '[data-secret], [type=password]';
const holdsSecret = (dialog: HTMLElement) =>
  [...dialog.querySelectorAll<HTMLInputElement>(SECRET)].some(({ value }) => value);

/** True when nothing was begun there, or the owner lets go of it. */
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
  // the focus stays in the sheet, and a press that only ends here, as when text is selected, is no click beside it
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
