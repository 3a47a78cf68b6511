// The state of the guides: people who write an item's keyword in a comment get the item's guide as a private message.
import { whileBusy } from '../../../../controls/busy-button.ts';
import { failureLine } from '../../../../controls/fields.ts';
import { sayFailed } from '../../../../controls/failure-lines.ts';
import { iconEl } from '../../../../look/icons.ts';
import { appendRows, firstRows } from '../../../../shared/long-list.ts';
import {
  badge,
  fmtDate,
  h,
  loadedView,
  openAddress,
  type Child,
  type ScreenContext,
} from '../../../host/index.ts';
import { failureText } from '../../../kits/social/index.ts';
import type { Delivery, Guide } from '../../audience-records.ts';
import type { Hub, HubView } from '../../hub.ts';
import { itemLink } from '../../item-link.ts';
import { named, t, type HubWord } from '../../words.ts';

const READ_MS = 60_000;
const TIME = {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
} as const;

const tones: Record<string, 'ok' | 'bad'> = { sent: 'ok', failed: 'bad', unknown: 'bad' };

export function guidesView(ctx: ScreenContext, hub: Hub, { isEmbedded = false } = {}): HubView {
  const refused = failureLine();
  const checkIcon = iconEl('refresh', 16);
  const checkWord = h('span', t('request_check_now'));
  const check: HTMLButtonElement = h(
    'button',
    { type: 'button', onclick: () => whileBusy(check, checkNow) },
    checkIcon,
    checkWord,
  );

  async function checkNow() {
    refused.textContent = '';
    checkWord.textContent = t('checking');
    check.disabled = true;
    try {
      view.repaint(await hub.calls.checkGuides());
    } catch (failure) {
      sayFailed(refused, failure, failureText(failure, t('genericError')));
    }
    check.disabled = false;
    checkWord.textContent = t('request_check_now');
  }

  const timeOf = (at: string) => (at ? fmtDate(at, { ...TIME, timeZone: hub.zone() }) : '');

  const drawn = { guides: firstRows(), deliveries: firstRows() };
  const table = (className: string, names: readonly string[], body: HTMLElement) =>
    h(
      `table.hub-table.${className}`,
      h(
        'thead',
        h(
          'tr',
          names.map((name) => h('th', t(`dm.cols.${name}` as HubWord))),
        ),
      ),
      body,
    );
  const cell = (name: string, ...content: Child[]) =>
    h('td.hub-number', { dataset: { heading: t(`dm.cols.${name}` as HubWord) } }, content);

  function guideRow({
    item,
    title,
    keyword,
    hasGuide,
    address,
    name,
    isActive,
    isWatching,
    sent,
    waiting,
    problems,
  }: Guide) {
    const state = !isActive ? 'off' : isWatching ? 'watching' : 'notLive';
    const guide = hasGuide
      ? h(
          'button.hub-link',
          { type: 'button', onclick: () => openAddress(address) },
          h('bdi', name || address),
          ' ',
          iconEl('external', 13),
        )
      : h('span.failure', t('dm.noGuide'));
    return h(
      'tr',
      h('td', itemLink(hub, item, title)),
      cell('keyword', h('b', { dir: 'ltr' }, keyword)),
      cell('guide', guide),
      cell('state', badge(t(`dm.${state}`), state === 'watching' ? 'ok' : '')),
      cell('sent', [sent]),
      cell('waiting', [waiting]),
      cell('problems', [problems]),
    );
  }

  function deliveryRow(
    { item, keyword, commented, sent, who, text, status, reason }: Delivery,
    guides: Guide[],
  ) {
    const title = guides.find((guide) => guide.item === item)?.title || keyword;
    return h(
      'tr',
      cell(
        'when',
        h('span', { 'data-row-name': '' }, timeOf(commented)),
        sent && h('.ns-faint', t('dm.sentAt', { t: timeOf(sent) })),
      ),
      cell('who', h('span', { dir: 'ltr', 'data-row-name': '' }, who)),
      h('td', h('span', { dir: 'auto' }, text)),
      cell('content', itemLink(hub, item, title)),
      cell(
        'status',
        badge(named('dm.status', status), tones[status] ?? ''),
        reason && h('.ns-faint', named('dm.reasons', reason)),
      ),
    );
  }

  const view = loadedView(ctx, {
    load: hub.calls.guides,
    paint: ({ guides, deliveries }) =>
      h(
        '.ns-stack',
        guides.length
          ? table(
              'hub-rules',
              ['content', 'keyword', 'guide', 'state', 'sent', 'waiting', 'problems'],
              appendRows(h('tbody'), guides, guideRow, drawn.guides),
            )
          : h('p.ns-faint', t('dm.noCtas')),
        h('h2', t('dm.log')),
        deliveries.length
          ? table(
              'hub-deliveries',
              ['when', 'who', 'comment', 'content', 'status'],
              appendRows(h('tbody'), deliveries, (one) => deliveryRow(one, guides), drawn.deliveries),
            )
          : h('p.ns-faint', t('dm.noDeliveries')),
      ),
  });
  ctx.every(READ_MS, view.reload);

  return {
    node: h(
      '.ns-stack',
      h('.hub-guides-head', !isEmbedded && h('h2', t('dm.title')), check),
      h('p', t('dm.intro')),
      refused,
      view.node,
      h('p.ns-faint', t('dm.note')),
    ),
    refresh: view.reload,
  };
}
