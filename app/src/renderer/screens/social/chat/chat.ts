// The chat with the content agent, about one business or about one item.
import { route } from '../../../../shared/platform-path.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { copiesIn } from '../../../controls/working-copy.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { iconEl } from '../../../look/icons.ts';
import { grownList, lastRows } from '../../../shared/long-list.ts';
import { onEnter } from '../../../shared/keys.ts';
import { stayAtEnd } from '../../../shared/stay-at-end.ts';
import { errorText, failNote, fill, h, takeFilesIn, type ScreenContext } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { actionFailure } from '../brain/action-failure.ts';
import type { ChatMessage } from '../records.ts';
import { t } from '../words.ts';
import { ACCEPT, attachments } from './attachments.ts';
import { messageRow } from './message-row.ts';
import { countRecorded, latestUpdate, mergeMessages, pollDelay, systemText } from './messages.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';

interface ChatOptions {
  business: string;
  /** If set, only the messages about this item are shown. */
  item?: string;
  openItem(id: string): unknown;
  /**
   * Called when the agent has changed something in the social hub, such as an item or a rule, or when the owner has
   * answered one of the agent's proposals.
   */
  changed(): unknown;
}

export function contentChat(ctx: ScreenContext, hub: Hub, options: ChatOptions) {
  const { item = '', openItem, changed } = options;
  let business = options.business;
  let messages: ChatMessage[] = [];
  /** All messages up to this time have been received. */
  let after = '';
  /** How many of the agent's answers have changed something in the hub. Undefined until the history is loaded. */
  let recorded: number | undefined;
  let stopPoll = () => {};
  /** Whether `trouble` says that a poll has failed. The next successful poll clears that message. */
  let isUnread = false;
  const begin = ctx.newest();
  let isCurrent = begin();

  const state = h('div', loadingNote());
  const list = h('ol.hub-messages');
  const scroller = h(
    '.hub-conversation',
    { tabIndex: 0, role: 'log', ariaLabel: t('chat.title') },
    state,
    list,
  );
  const end = stayAtEnd(scroller, list);
  const trouble = h('p.failure', { role: 'alert' });
  function say(words: string, failure?: unknown) {
    isUnread = false;
    sayFailed(trouble, failure, words);
  }
  const files = attachments(ctx, hub, say, paintSend);
  // each item's chat keeps its own unsent text; the general chat keeps a single one, whichever business is chosen
  const of = item || 'hub';
  const drafts = copiesIn<{ text: string }>(
    (id) => ctx.copyOf('chat', id, item ? route`/api/content/items/${item}` : undefined),
    ctx.onLeave,
    (_, { text }) => {
      box.value = text;
      paintSend();
    },
  );
  /** The text that is being sent, which stays in the box until the platform has taken it. */
  let sending = '';
  function keep() {
    const text = box.value.startsWith(sending) ? box.value.slice(sending.length) : box.value;
    if (text.trim()) drafts.set(of, { text });
    else drafts.delete(of);
  }

  const box = h('textarea', {
    rows: item ? 2 : 3,
    dir: 'auto',
    maxLength: 4000,
    placeholder: t('chat.placeholder'),
    ariaLabel: t('chat.placeholder'),
    value: drafts.get(of)?.text ?? '',
    oninput() {
      keep();
      paintSend();
    },
    onkeydown: onEnter(() => send.click()),
  });
  const send = h(
    'button.primary',
    { type: 'button', ariaLabel: t('send'), onclick: () => void whileBusy(send, submit) },
    iconEl('send', 16),
  );
  const attach = iconButton('clip', () => t('attach'), choose, 16);
  const node = h(
    '.hub-chat',
    { class: item && 'compact' },
    scroller,
    files.node,
    h('.hub-composer', attach, box, send),
    trouble,
    h('.hub-drop', { ariaHidden: 'true' }, t('attach.drop')),
  );
  takeFilesIn(node, files.add);

  const rows = liveRows<ChatMessage>(
    list,
    (message) => messageRow(hub, message, { openItem, answer }),
    scroller,
  );
  const shownRows = grownList(list, rows.show, lastRows(30));

  async function choose() {
    files.add(await ctx.chooseFiles({ accept: ACCEPT, multiple: true }));
  }
  function paintSend() {
    const isEmpty = !box.value.trim() && !files.ready().length;
    send.disabled = isEmpty || files.isUploading();
  }

  /** Shows the conversation about another business. The owner's unsent text stays in the box. */
  function start(next: string) {
    business = next;
    messages = [];
    after = '';
    recorded = undefined;
    isCurrent = begin();
    shownRows.show([], { anew: true });
    fill(state, loadingNote());
    end.pinToEnd(true);
    void load();
  }

  async function load() {
    const isWanted = isCurrent;
    stopPoll();
    try {
      const received = await hub.calls.messages(business, item, after);
      if (!isWanted()) return;
      if (isUnread) say('');
      // not the latest of `messages`, which may be one just sent: answers from before it may not have been received yet
      const latest = latestUpdate(received);
      if (latest > after) after = latest;
      if (recorded === undefined) recorded = countRecorded(received);
      show(mergeMessages(messages, received));
    } catch (failure) {
      if (!isWanted()) return;
      const why = errorText(failure, t('loadError'));
      if (recorded === undefined) fill(state, failNote(why, load));
      else if (isUnread || !trouble.firstChild) {
        say(why, failure); // not if `trouble` already says that the owner's message wasn't sent
        isUnread = true;
      }
      arm();
    }
  }

  function arm() {
    stopPoll();
    stopPoll = ctx.later(pollDelay(messages), () => (document.hidden ? arm() : load()));
  }

  function show(next: ChatMessage[]) {
    messages = next;
    const shown = messages.filter((message) => message.role !== 'system' || systemText(message));
    shownRows.show(shown);
    fill(state, !shown.length && h('p.empty', t('chat.intro')));
    const count = countRecorded(messages);
    if (recorded !== undefined && count > recorded) void changed();
    recorded = recorded === undefined ? undefined : count;
    arm();
  }

  const submit = () => drafts.send(of, sendMessage);
  /** Returns false if sending has failed after the screen was left. The text is then kept for the next visit. */
  async function sendMessage() {
    const body = (sending = box.value);
    const isWanted = isCurrent;
    say('');
    try {
      const sent = { business, item, body: body.trim(), files: files.ready() };
      const since = after; // polling changes `after` meanwhile
      const news = () => hub.calls.messages(sent.business, item, since);
      const message = await hub.calls.say(sent, messages, news);
      // what was typed meanwhile is the next message
      sending = '';
      if (box.value.startsWith(body)) box.value = box.value.slice(body.length).trimStart();
      if (ctx.signal.aborted) return true;
      keep();
      files.sent(sent.files);
      if (isWanted()) {
        show(mergeMessages(messages, [message]));
        end.pinToEnd(true);
      }
    } catch (failure) {
      sending = '';
      say(failureText(failure, t('genericError')), failure);
      if (ctx.signal.aborted) return false;
      keep();
    }
    paintSend();
    return true;
  }

  async function answer({ id }: ChatMessage, at: number, accept: boolean) {
    const isWanted = isCurrent;
    say('');
    try {
      const message = await hub.calls.answerProposal(id, at, accept);
      if (isWanted()) show(mergeMessages(messages, [message]));
      void changed();
    } catch (failure) {
      say(actionFailure(failure), failure);
    }
  }

  paintSend();
  void load();
  return {
    node,
    start,
    business: () => business,
    /** Reads all messages again, since earlier ones may have changed. */
    refresh() {
      after = '';
      return load();
    },
    /** Redraws the times after a change of the time zone. */
    update: () => rows.updateShown(messages),
  };
}
