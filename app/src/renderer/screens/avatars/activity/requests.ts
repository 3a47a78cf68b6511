// What visitors asked of an avatar: forms, hand-offs to a person, work for agents, and summaries, the newest first.
import {
  asRecord,
  asText,
  fmtDate,
  h,
  listIn,
  readUpToDate,
  repaint,
  waitingNote,
} from '../../host/index.ts';
import { grownList } from '../../../shared/long-list.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { button, note } from '../../kits/making/index.ts';
import { latestRead } from '../latest-read.ts';
import type { Library } from '../library.ts';
import { merged } from '../pages.ts';
import { t, word } from '../words.ts';
import { shownData, valueText } from './values.ts';

interface Entry {
  id: string;
  kind: string;
  status: string;
  createdAt: string;
  data: unknown;
  fields: unknown;
  reply: unknown;
  /** The platform can't tell at the moment what became of the request. */
  isUnobserved: boolean;
  conversationId: string;
}

function readEntry(value: unknown): Entry {
  const { id, kind, status, created_at, data, fields, result, conversation_id } = asRecord(value);
  const { reply, observation } = asRecord(result);
  return {
    id: asText(id),
    kind: asText(kind),
    status: asText(status),
    createdAt: asText(created_at),
    data,
    fields,
    reply,
    isUnobserved: observation === 'temporarily_unavailable' || status === 'unavailable',
    conversationId: asText(conversation_id),
  };
}

export const timeOr = (time: string) => fmtDate(time) || t('a:interactionCopy.activityUnknownTime');

export function requestsPanel({ ctx, routes }: Library, avatarId: string): HTMLElement {
  if (!avatarId) return note(t('a:interactionCopy.activitySaveFirst'));
  const { state, run } = latestRead(ctx, paint);
  let entries: Entry[] = [];
  let cursor = '';
  const resolving = new Set<string>();
  const unresolved = new Set<string>();

  const load = (before = '') =>
    run(
      (isWanted) => readUpToDate(() => routes.activity(avatarId, before), isWanted),
      (answer) => {
        entries = merged(before ? entries : [], listIn(answer, 'items').map(readEntry));
        cursor = asText(asRecord(answer).next_cursor);
      },
    );

  async function resolve({ id }: Entry) {
    if (resolving.has(id)) return;
    resolving.add(id);
    unresolved.delete(id);
    paint();
    try {
      const item = readEntry(asRecord(await routes.resolveRequest(avatarId, id)).item);
      if (item.id !== id) throw new Error('another entry');
      entries = entries.map((entry) => (entry.id === id ? item : entry));
    } catch {
      unresolved.add(id);
    }
    resolving.delete(id);
    paint();
  }

  function row(entry: Entry) {
    const card = h('li.ns-card.ns-stack', { tabIndex: -1 });
    let drawn: unknown[] = [];
    function update(now: Entry) {
      const facts = [now, resolving.has(now.id), unresolved.has(now.id)];
      if (facts.every((fact, at) => fact === drawn[at])) return;
      drawn = facts;
      repaint(card, () => content(now));
    }
    update(entry);
    return { row: card, update };
  }
  function content(entry: Entry) {
    const { id, kind, status, createdAt, data, fields, reply, isUnobserved, conversationId } = entry;
    const unknown = t('a:interactionCopy.activityUnknownStatus');
    const isWaiting = kind === 'handoff' && status === 'needs_attention';
    const resolveWord = resolving.has(id) ? 'activityResolving' : 'activityResolve';
    return [
      h(
        '.ns-row',
        h(
          'strong',
          { 'data-row-name': '' },
          word(`a:interactionCopy.activityKinds.${kind}`) || t('a:interactionCopy.activity'),
        ),
        h(
          'span.ns-badge',
          { class: status === 'failed' ? 'bad' : isWaiting && 'warn' },
          isUnobserved ? unknown : word(`a:interactionCopy.activityStatuses.${status}`) || unknown,
        ),
        h('span.ns-faint', { 'data-row-name': '' }, timeOr(createdAt)),
      ),
      shownData(data, fields),
      !isUnobserved &&
        !!reply &&
        h('div', h('h4', t('a:interactionCopy.activityReply')), h('p', { dir: 'auto' }, valueText(reply))),
      isUnobserved && h('p.ns-faint', t('a:interactionCopy.activityUnavailable')),
      isWaiting && [
        h('p.ns-faint', t('a:interactionCopy.activityNeedsAttention')),
        h(
          '.ns-row',
          button(t(`a:interactionCopy.${resolveWord}`), () => resolve(entry), { kind: 'plain', small: true }),
        ),
        unresolved.has(id) && h('p.failure', { role: 'alert' }, t('a:interactionCopy.activityResolveError')),
      ],
      conversationId &&
        h(
          'details.av-fold',
          h('summary', t('details')),
          h('p.ns-faint', `${t('a:interactionCopy.activityConversation')}: `, h('bdi', conversationId)),
        ),
    ];
  }

  const list = h('ul.ns-stack');
  const before = h('.ns-stack');
  const after = h('.ns-stack');
  const panel = h(
    '.ns-stack',
    { tabIndex: -1 },
    h(
      '.ns-row',
      h('p.ns-faint.ns-grow', t('a:interactionCopy.activityIntro')),
      button(t('refresh'), () => load(), { icon: 'refresh', small: true }),
    ),
    before,
    list,
    after,
  );
  const shown = grownList(list, rowsById(list, row, panel).show);

  function paint() {
    if (!ctx.alive) return;
    repaint(before, () => [
      state.hasFailed && retryRow(t('a:interactionCopy.activityLoadError'), () => load()),
      state.isLoading && waitingNote(t('a:interactionCopy.activityLoading')),
      !state.isLoading && !state.hasFailed && !entries.length && note(t('a:interactionCopy.activityEmpty')),
    ]);
    shown.show(entries);
    repaint(after, () => [
      !!cursor &&
        h(
          '.ns-row',
          button(t('a:interactionCopy.activityMore'), () => load(cursor), {
            kind: 'plain',
            disabled: state.isLoading,
          }),
        ),
    ]);
  }
  void load();
  return panel;
}

export const retryRow = (text: string, retry: () => unknown) =>
  h(
    '.ns-row',
    h('p.failure', { role: 'alert' }, text),
    button(t('request_retry'), retry, { kind: 'plain', small: true }),
  );
