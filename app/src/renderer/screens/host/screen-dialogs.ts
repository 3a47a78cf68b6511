// A screen's questions and dialogs. They all close when it leaves, and a question then answers no.
import { askLine, type LineQuestion } from '../../controls/ask-line.ts';
import { confirmDialog } from '../../controls/dialogs.ts';
import { openDialog, openSideSheet, type DialogContent } from '../../controls/open-dialog.ts';
import { nodesOf, type Child } from '../../shared/h.ts';
import { t } from '../../words/lookup.ts';

interface ConfirmOptions {
  /** The heading over the text or the nodes. Without it a text's first sentence is the heading. */
  title?: string;
  ok?: string;
  cancel?: string;
  danger?: boolean;
  /** A part with a language and a theme of its own. */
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

/** "Revoke this key? This cannot be undone." is a heading and a line under it. */
function questionAndRest(text: string) {
  const [, title = text, body] = /^(.+[?؟？])\s*(.*)$/s.exec(text) ?? [];
  return { title, body };
}
