// One entry of the chat: what was said, and what the agent recorded or proposes.
import { busyButton } from '../../../controls/busy-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { badge, h, repaint, type Child } from '../../host/index.ts';
import type { Hub } from '../hub.ts';
import { ownTime, postTime } from '../post-time.ts';
import type { ChatAction, ChatMessage } from '../records.ts';
import { named, t } from '../words.ts';
import { isProposal, isWaiting, proposalText, receiptText, systemText } from './messages.ts';

interface MessageWays {
  openItem(id: string): unknown;
  answer(message: ChatMessage, at: number, accept: boolean): Promise<unknown>;
}

export function messageRow(hub: Hub, first: ChatMessage, ways: MessageWays): LiveRow<ChatMessage> {
  const row = h('li.hub-message', { class: first.role });
  const when = whenDifferent();
  const draw = (message: ChatMessage) =>
    message.role === 'system' ? fact(message, ways) : spoken(hub, message, ways);
  return {
    row,
    update: (message) => when([message, hub.zone()], () => repaint(row, () => draw(message))),
  };
}

const toItem = (item: string, { openItem }: MessageWays) =>
  item && button('ghost tiny-btn', t('openContent'), () => openItem(item));

function fact(message: ChatMessage, ways: MessageWays): Child {
  return [
    iconEl('video', 14),
    ' ',
    systemText(message),
    ' · ',
    h('bdi', { 'data-row-name': '' }, ownTime(message.created)),
    ' ',
    toItem(message.item, ways),
  ];
}

function spoken(hub: Hub, message: ChatMessage, ways: MessageWays): Child {
  const { role, created, body, attachments, actions, state } = message;
  return [
    h(
      '.hub-message-head',
      role === 'assistant' && iconEl('sparkle', 14),
      h('b', named('chat.roles', role)),
      h('span.ns-faint', ownTime(created)),
    ),
    body && h('p.hub-said', { dir: 'auto', 'data-row-name': '' }, body),
    attachments.length > 0 &&
      h(
        'ul.hub-files',
        attachments.map((name) => h('li', iconEl('file', 14), h('bdi', name))),
      ),
    actions.map((action, at) =>
      isProposal(action) ? proposal(hub, message, at, action, ways) : receipt(action, ways),
    ),
    isWaiting(message) && h('p.muted', { role: 'status' }, t('chat.thinking')),
    role === 'owner' && state === 'failed' && h('p.failure', { role: 'alert' }, t('chat.failed')),
  ];
}

function receipt(action: ChatAction, ways: MessageWays): Child {
  const text = receiptText(action);
  if (!text) return null;
  if (!action.isOk) return h('.hub-receipt.failed', iconEl('close', 14), h('span', text));
  return h(
    '.hub-receipt',
    iconEl('check', 14),
    h('.hub-lines', h('span', text), action.body && h('blockquote', { dir: 'auto' }, action.body)),
    toItem(action.item, ways),
  );
}

function proposal(hub: Hub, message: ChatMessage, at: number, action: ChatAction, { answer }: MessageWays) {
  const { isOk, state } = action;
  const text = proposalText(action, (time) => postTime(time, hub.zone()));
  const decide = (look: string, words: string, accept: boolean) =>
    busyButton(look, words, () => answer(message, at, accept));
  return h(
    '.hub-proposal',
    h('span', text),
    isOk &&
      (state === 'open'
        ? h('.ns-row', decide('primary', t('approve'), true), decide('', t('chat.proposals.no'), false))
        : badge(named('chat.proposals', state), state === 'accepted' ? 'ok' : '')),
  );
}
