// The channels on which the agent can be reached, such as email and WhatsApp.
import type { AgentIdentity } from '../../../../../shared/records/agent.ts';
import { iconEl } from '../../../../look/icons.ts';
import { button, el, type Words } from '../../../../shared/element.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { localize } from '../../../../words/bound-texts.ts';
import { t, type WordKey } from '../../../../words/lookup.ts';
import { section } from './section.ts';

type Channel = NonNullable<AgentIdentity['channels']>[number];

const copiedShownMs = 1500;
const channelNames = new Map<string, WordKey>([
  ['whatsapp', 'whatsapp_label'],
  ['telegram', 'telegram_label'],
]);

export function channelsSection({ email, channels }: AgentIdentity): HTMLElement | null {
  const rows = [
    ...(email?.address ? emailRows(email.address, email.aliases ?? []) : []),
    ...(channels ?? []).filter(({ key }) => key !== 'email').flatMap(channelRows),
  ];
  return rows.length ? section('channels_label', ...rows) : null;
}

function emailRows(address: string, aliases: string[]) {
  const copy = button(
    'ghost tiny-btn',
    () => t('copy'),
    async () => {
      if (!(await qv2.copyText(address))) return;
      localize(copy, () => t('copied'));
      setTimeout(() => localize(copy, () => t('copy')), copiedShownMs);
    },
  );
  const row = channelRow(iconEl('mail', 15), () => t('email'), address);
  row.append(copy);
  return aliases.length ? [row, note(() => `${t('aliases_label')}: ${aliases.join(', ')}`)] : [row];
}

function channelRows({ key, label, connected, detail, note: words }: Channel) {
  const nameKey = channelNames.get(key);
  const row = channelRow(
    el('span', connected ? 'dot on' : 'dot'),
    () => (nameKey ? t(nameKey) : label || key),
    () => (connected ? detail || t('connected_label') : t('not_connected')),
  );
  return words ? [row, note(words)] : [row];
}

function channelRow(sign: HTMLElement, name: Words, detail: Words) {
  const row = el('div', 'channel-row');
  row.append(sign, el('span', '', name), el('bdi', 'detail', detail));
  return row;
}

const note = (words: Words) => el('p', 'channel-note', words);
