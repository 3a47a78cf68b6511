// The owner's earlier conversations with the agent manager. Another agent's own work log is reached from its card.
import { failedNote } from '../../../controls/load-notes.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, fmtDate, h, type ScreenContext } from '../../host/index.ts';
import type { Calls, Manager, PastConversation } from '../routes.ts';
import { t } from '../words.ts';

const STATES: Record<string, 'stWorking' | 'stWaiting' | 'stDone' | 'stFailed'> = {
  working: 'stWorking',
  waiting: 'stWaiting',
  done: 'stDone',
  failed: 'stFailed',
};

interface Choice {
  current(): string;
  open(id: string): unknown;
}

export function pastConversations(
  ctx: ScreenContext,
  calls: Calls,
  found: Promise<Manager | undefined>,
  { current, open }: Choice,
) {
  let past: PastConversation[] | undefined;

  async function load() {
    const manager = await found;
    if (!manager) throw new Error('no manager');
    return (past = await calls.conversations(manager.id));
  }

  function show() {
    const list = h('div.core-past');
    const dialog = ctx.dialog({ title: t('conversations'), body: list, class: 'core-past-dialog' });

    function drawOne({ id, title, state, at }: PastConversation) {
      const word = STATES[state];
      const when = { day: 'numeric', month: 'numeric', hour: '2-digit', minute: '2-digit' } as const;
      const choose = () => {
        dialog.close();
        if (id !== current()) open(id);
      };
      return h(
        'button.ghost',
        { type: 'button', ariaCurrent: id === current() ? 'true' : undefined, onclick: choose },
        h('span', { dir: 'auto' }, title || t('new_chat')),
        word ? h('small', { class: state }, t(word)) : null,
        h('time', fmtDate(at, when)),
      );
    }
    const whenNew = whenDifferent();
    // an unchanged list stays as it is, with the focus in it
    const paint = (rows: PastConversation[]) =>
      whenNew(rows, () => fill(list, rows.length ? rows.map(drawOne) : h('p.muted', t('noChats'))));
    async function read() {
      if (past) paint(past);
      else
        fill(
          list,
          Array.from({ length: 6 }, () => h('div.core-awaited-row')),
        );
      try {
        paint(await load());
      } catch (failure) {
        if (!past) fill(list, failedNote(failure, read));
      }
    }
    void read();
  }

  return { readAhead: () => load().catch(() => {}), show };
}
