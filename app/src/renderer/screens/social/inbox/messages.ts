// The private conversations of the connected accounts. Each conversation keeps its own unsent text.
import { failureLine } from '../../../controls/fields.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { backButton } from '../../../controls/back-button.ts';
import { copiesIn } from '../../../controls/working-copy.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { iconEl } from '../../../look/icons.ts';
import { onEnter } from '../../../shared/keys.ts';
import { longList } from '../../../shared/long-list.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { emptyNote, fill, h, loadedView, type ScreenContext } from '../../host/index.ts';
import { accountPicture, failureText, networkTile } from '../../kits/social/index.ts';
import type { Conversation, Message } from '../audience-records.ts';
import type { Hub, HubView } from '../hub.ts';
import { postTime } from '../post-time.ts';
import { t } from '../words.ts';

const MESSAGE_MAX = 2000;

/** A conversation with all that its row shows. */
type Talk = Conversation & { isOpen: boolean; zone: string };

export function messagesTab(ctx: ScreenContext, hub: Hub): HubView {
  let open: Conversation | undefined;
  let messages: Message[] | undefined;
  const begin = ctx.newest();
  const drafts = copiesIn<{ text: string }>(
    (id) => ctx.copyOf('message', id),
    ctx.onLeave,
    (id) => {
      if (id === open?.id) showDraft();
    },
  );
  const sending = new Set<string>();

  const list = h('ul.hub-talks', { ariaLabel: t('inbox.pick') });
  const thread = h('.hub-thread');
  const panes = h('.hub-panes', list, thread);
  const trouble = failureLine();

  const box = h('textarea', {
    ...{ dir: 'auto', rows: 2, maxLength: MESSAGE_MAX },
    ...{ placeholder: t('inbox.messagePlaceholder'), ariaLabel: t('inbox.messagePlaceholder') },
    oninput() {
      if (open && box.value.trim()) drafts.set(open.id, { text: box.value });
      else if (open) drafts.delete(open.id);
      paintComposer();
    },
    onkeydown: onEnter(() => send()),
  });
  const sendButton = h(
    'button.primary',
    { type: 'button', ariaLabel: t('send'), dataset: { tip: t('send') }, onclick: () => send() },
    iconEl('send', 16),
  );
  const composer = h('.hub-composer', box, sendButton);
  const said = h('.hub-bubbles', { tabIndex: 0, role: 'log', ariaLabel: t('inbox.tabs.messages') });

  function showDraft() {
    box.value = (open && drafts.get(open.id)?.text) ?? '';
    paintComposer();
  }
  function paintComposer() {
    sendButton.disabled = !open || sending.has(open.id) || !box.value.trim();
  }

  async function send() {
    const to = open;
    const text = box.value.trim();
    if (!to || !text || sending.has(to.id)) return;
    sending.add(to.id);
    trouble.textContent = '';
    await whileBusy(sendButton, async () => {
      let failure: unknown;
      const isSent = await drafts.send(to.id, async () => {
        paintComposer();
        try {
          await hub.calls.writeTo(to, text, messages);
          return true;
        } catch (refused) {
          failure = refused;
          return false;
        }
      });
      sending.delete(to.id);
      const isOpen = open?.id === to.id;
      // what was typed meanwhile is the next message, and stays
      if (isOpen && (!isSent || box.value.trim() === text)) showDraft();
      if (isSent) return isOpen && read();
      const why = failureText(failure, t('genericError'));
      if (isOpen) trouble.textContent = why;
      else ctx.toastFailure(failure, `${to.name}: ${why}`);
    });
    paintComposer();
  }

  async function read() {
    const isWanted = begin();
    const of = open!;
    try {
      const answer = await hub.calls.conversation(of);
      if (!isWanted()) return;
      messages = answer;
    } catch (failure) {
      if (!isWanted()) return;
      messages ??= [];
      sayFailed(trouble, failure, failureText(failure, t('genericError')));
    }
    paintMessages();
  }

  function choose(conversation: Conversation | undefined) {
    if (conversation && conversation.id === open?.id) return;
    const left = open;
    open = conversation;
    messages = undefined;
    trouble.textContent = '';
    showDraft();
    paintThread();
    view.repaint();
    if (open) {
      void read();
      box.focus();
    } else list.querySelector<HTMLElement>(`button[data-id="${CSS.escape(left?.id ?? '')}"]`)?.focus();
  }

  function paintThread() {
    panes.classList.toggle('open', !!open);
    if (!open) return void fill(thread, h('p.empty', t('inbox.pick')));
    const { name, platform } = open;
    fill(
      thread,
      h(
        '.hub-thread-head',
        backButton(t('inbox.back'), () => choose(undefined)),
        networkTile(platform, { size: 20 }),
        h('b', h('bdi', name)),
      ),
      said,
      trouble,
      composer,
    );
    paintMessages();
  }

  function paintMessages() {
    if (!messages) return void fill(said, loadingNote());
    if (!messages.length) return void fill(said, h('p.ns-faint', t('inbox.noMessages')));
    fill(
      said,
      messages.map(({ text, at, isOwn }) =>
        h(
          '.hub-bubble',
          { class: isOwn && 'own' },
          h('p', { dir: 'auto' }, text),
          h('span.ns-faint', postTime(at, hub.zone())),
        ),
      ),
    );
    said.scrollTop = said.scrollHeight;
  }

  const talks = longList<Talk>(list, ({ isOpen, zone, ...one }) => {
    const { id, name, platform, picture, last, at } = one;
    const account = { display_name: name, platform, avatar_url: picture };
    return h(
      'li',
      h(
        'button.list-row',
        {
          ...{ type: 'button', class: isOpen && 'active', dataset: { id } },
          ariaCurrent: isOpen ? 'true' : null,
          onclick: () => choose(one),
        },
        accountPicture(account, { size: 36 }),
        h('span.meta', h('bdi.name', name), h('span.sub', { dir: 'auto' }, last)),
        h('span.ns-faint', postTime(at, zone)),
      ),
    );
  });

  const view = loadedView(ctx, {
    load: hub.calls.conversations,
    paint({ isAvailable, conversations }) {
      if (!isAvailable) return h('p.empty', t('inbox.unavailable'));
      if (!conversations.length) return emptyNote(t('inbox.noConversations'));
      const zone = hub.zone();
      talks.show(conversations.map((one) => ({ ...one, isOpen: one.id === open?.id, zone })));
      return panes;
    },
  });
  paintThread();
  paintComposer();
  const whenOtherZone = whenDifferent(hub.zone());
  return {
    node: view.node,
    update: () =>
      whenOtherZone(hub.zone(), () => {
        view.repaint();
        if (open) paintMessages();
      }),
    refresh: () => Promise.all([view.reload(), open && read()]),
  };
}
