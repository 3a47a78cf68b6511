import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { mdView } from '../../../shared/screen-markdown/md.ts';
import { h } from '../../host/index.ts';
import { button } from '../../kits/making/index.ts';
import type { Message } from '../conversation/messages.ts';
import { say } from '../parts.ts';
import { t } from '../words.ts';

/** A message with the key that identifies its row. */
export interface Said {
  id: string;
  message: Message;
}

/** The row is built once. Updates change only the message's text, and the note that tells whether it was sent. */
export function messageRow({ message: first }: Said, sendAgain: (message: Message) => void): LiveRow<Said> {
  const isOwn = first.role === 'user';
  let message = first;
  const own = h('p.ck-said.ck-lines', { dir: 'auto', 'data-row-name': '' });
  const answer = mdView();
  const state = h('span.ns-faint');
  const why = h('span.ck-error', { role: 'alert' });
  const again = button(t('request_retry'), () => sendAgain(message), { small: true });
  const foot = h('.ns-row.wr-message-foot', state, why, again);
  const row = h('li.wr-message', { class: isOwn && 'own', tabIndex: -1 }, isOwn ? own : answer.node, foot);

  function draw() {
    const isFailed = message.state === 'failed';
    if (isOwn) say(own, message.text);
    else answer.show(message.text);
    row.dataset.message = message.id;
    row.classList.toggle('failed', isFailed);
    say(state, message.state === 'sending' ? t('sending') : '');
    say(why, isFailed ? message.trouble || t(isOwn ? 'cr_wr_message_failed' : 'cr_wr_exec_failed') : '');
    again.hidden = !isFailed || !isOwn;
    foot.hidden = !isFailed && state.hidden;
  }
  draw();
  return {
    row,
    update({ message: next }) {
      if (next === message) return;
      message = next;
      draw();
    },
  };
}
