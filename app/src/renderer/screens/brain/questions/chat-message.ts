// A question or an answer. Markers such as "S1" in an answer open the passage that it is based on.
import { busyButton } from '../../../controls/busy-button.ts';
import { openMenu } from '../../../controls/floating-menu.ts';
import { button } from '../../../shared/element.ts';
import { md } from '../../../shared/screen-markdown/md.ts';
import { copyText } from '../../../shared/copy-text.ts';
import { fill, h, waitingNote } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { OpenNotebook } from '../notebook/open-notebook.ts';
import { t } from '../words.ts';
import type { ChatMessage } from './conversation.ts';

export function chatMessage({ ctx, routes, attempt }: Brain, book: OpenNotebook, said: ChatMessage) {
  const node = h('.brain-said', { class: said.isQuestion && 'asked' });
  let drawn = '';

  function openPassage(label: string, anchor: HTMLElement) {
    const reference = said.references.find((one) => one.label === label);
    openMenu(
      anchor,
      [
        { heading: reference?.filename || label },
        reference?.preview ? { hint: reference.preview } : false,
        reference?.source
          ? { label: t('open_source'), icon: 'file', run: () => book.showSource(reference.source) }
          : false,
      ],
      { label: reference?.filename || label },
    );
  }

  const saveAsNote = () =>
    attempt(async () => {
      await routes.addNote(book.id, said.text, book.data.notes);
      ctx.toast(t('saved_to_notes'), 'ok');
      await book.reload();
    });

  async function copy() {
    const isCopied = await copyText(said.text);
    ctx.toast(t(isCopied ? 'copied' : 'copy_failed'), isCopied ? 'ok' : 'error');
  }

  function answer() {
    if (said.state === 'pending') return waitingNote(said.text || t('thinking'));
    if (said.state === 'failed') return h('p.write-why', { role: 'alert' }, said.text);
    const named = said.references.filter(({ label }) => label);
    return [
      said.text ? md(said.text, { onRef: openPassage }) : h('p.muted', t('answer_empty')),
      named.length > 0 &&
        h(
          '.ns-row.brain-references',
          named.map(({ label, filename, preview }) => {
            const way = button('tiny-btn', undefined, () => openPassage(label, way));
            way.append(h('bdi', `${label} ${filename}`.trim()));
            if (preview) way.dataset.tip = preview;
            return way;
          }),
        ),
      said.text &&
        h(
          '.ns-row',
          busyButton('ghost tiny-btn', t('save_to_notes'), saveAsNote),
          button('ghost tiny-btn', t('copy'), copy),
        ),
    ];
  }

  function update() {
    const now = `${said.state} ${said.text}`;
    if (now === drawn) return;
    drawn = now;
    fill(node, said.isQuestion ? h('p', { dir: 'auto' }, said.text) : answer());
  }

  update();
  return { node, update };
}
