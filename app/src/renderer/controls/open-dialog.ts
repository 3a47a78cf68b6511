// A dialog whose content is the caller's: in the middle of the window, or as a sheet at its side.
import './open-dialog.css';
import type { Words } from '../shared/element.ts';
import { h, type Child } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import { makeDialog, showDialog } from './dialogs.ts';
import { iconButton } from './icon-button.ts';

export interface DialogContent {
  title: Words;
  body: Child;
  /** The buttons at its foot, the confirming one last. */
  actions?: Child;
  /** Makes it a form: called by Enter in a field and by a button of the type "submit". It stays open until closed. */
  onSubmit?(): unknown;
  /** A class for the caller's own styles; "wide" gives it room for a table. */
  class?: string;
  /** Closes it. */
  signal?: AbortSignal;
}

export interface OpenDialog {
  node: HTMLDialogElement;
  close(): void;
  /** However it went: by `close`, its cross, Escape or the signal. */
  closed: Promise<void>;
}

/** The focus goes to what is marked `autofocus`, else to its first field or button. */
export function openDialog({ title, body, actions, onSubmit, signal, ...look }: DialogContent): OpenDialog {
  const node = makeDialog({ title }, `ns-dialog ${look.class ?? ''}`);
  const close = () => node.close();
  const cross = iconButton('close', () => t('close'), close);
  cross.classList.add('modal-close');

  const parts = [h('.ns-dialog-body', body), actions ? h('.modal-actions', actions) : null];
  function onsubmit(event: Event) {
    event.preventDefault();
    onSubmit?.();
  }
  node.append(onSubmit ? h('form', { noValidate: true, onsubmit }, parts) : h('div', parts), cross);
  return { node, close, closed: showDialog(node, signal) };
}

/** A click beside it closes it too. */
export function openSideSheet(content: DialogContent): OpenDialog {
  const sheet = openDialog({ ...content, class: `side-sheet ${content.class ?? ''}` });
  sheet.node.setAttribute('closedby', 'any');
  return sheet;
}
