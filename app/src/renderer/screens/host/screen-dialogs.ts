// A screen's questions and dialogs, which close when the screen is left. A question then counts as answered with no.
import { askLine, type LineQuestion } from '../../controls/ask-line.ts';
import { confirmDialog } from '../../controls/dialogs.ts';
import { openDialog, openSideSheet, type DialogContent } from '../../controls/open-dialog.ts';
import { nodesOf, type Child } from '../../shared/h.ts';
import { t } from '../../words/lookup.ts';

interface ConfirmOptions {
  /** Without a title, the first sentence of the text is the heading. */
  title?: string;
  ok?: string;
  cancel?: string;
  danger?: boolean;
  /** An element with its own language and theme, in which the dialog opens. */
  within?: HTMLElement;
}

export function screenDialogs(signal: AbortSignal) {
  function confirm(text: Child, { title, ok = t('ok'), ...options }: ConfirmOptions = {}) {
    const message =
      typeof text !== 'string'
        ? { title: title ?? ok, content: nodesOf(text) }
        : title
          ? { title, body: text }
          : questionAndRest(text);
    return confirmDialog({ ...message, ...options, confirm: ok, signal });
  }

  return {
    confirm,
    ask: (question: LineQuestion) => askLine({ ...question, signal }),
    dialog: (content: DialogContent) => openDialog({ ...content, signal }),
    sheet: (content: DialogContent) => openSideSheet({ ...content, signal }),
  };
}

/** Splits "Revoke this key? This cannot be undone." into a heading and the text under it. */
function questionAndRest(text: string) {
  const [, title = text, body] = /^(.+[?؟？])\s*(.*)$/s.exec(text) ?? [];
  return { title, body };
}
