// The list of an avatar's conversations, page by page, with its filter.
import { h, repaint, waitingNote } from '../../host/index.ts';
import { button, field, input, note, select } from '../../kits/making/index.ts';
import type { Library } from '../library.ts';
import { latestRead } from '../latest-read.ts';
import { merged } from '../pages.ts';
import { t, word } from '../words.ts';
import { retryRow, timeOr } from './requests.ts';
import {
  passes,
  readPage,
  type Conversation,
  type ConversationFilter,
  type ConversationMode,
} from './transcript.ts';

export const titleOf = ({ createdAt }: Conversation) =>
  `${t('a:interactionCopy.conversationTitle')} · ${timeOr(createdAt)}`;

interface Around {
  mode(): ConversationMode;
  open(row: Conversation): void;
}

export function conversationList({ ctx, routes }: Library, avatarId: string, { mode, open }: Around) {
  const { state, run } = latestRead(ctx, paint);
  const filter: ConversationFilter = { status: 'all', from: '', to: '' };
  let rows: Conversation[] = [];
  let page = 1;
  let nextPage = 0;

  function load(wanted = 1) {
    page = wanted;
    return run(
      async () => readPage(await routes.conversations(avatarId, wanted), wanted),
      (read) => {
        rows = merged(wanted === 1 ? [] : rows, read.rows);
        nextPage = read.nextPage;
      },
    );
  }

  const heading = h('h3.ns-grow');
  const list = h('.ns-stack');
  const node = h(
    '.ns-stack',
    h(
      '.ns-row',
      heading,
      button(t('refresh'), () => load(), { icon: 'refresh', small: true }),
    ),
    filterRow(),
    h('p.ns-faint', t('a:operationsCopy.loadedOnly')),
    list,
  );

  function filterRow() {
    const day = (key: 'from' | 'to') => {
      const box = input({
        type: 'date',
        onchange() {
          filter[key] = box.value;
          if (key === 'from') to.min = box.value;
          paint();
        },
      });
      return box;
    };
    const status = select(
      (['all', 'active', 'ended', 'unknown'] as const).map((value) => ({
        value,
        label: t(`a:operationsCopy.${value}`),
      })),
      filter.status,
    );
    status.onchange = () => {
      filter.status = status.value;
      paint();
    };
    const [from, to] = [day('from'), day('to')];
    return h(
      '.av-filters',
      { dataset: { passing: '' } },
      field(t('status'), status),
      field(t('a:operationsCopy.from'), from),
      field(t('a:operationsCopy.to'), to),
    );
  }

  const drawRow = (one: Conversation) =>
    h(
      'li.av-line',
      h('span.ns-grow', { 'data-row-name': '' }, titleOf(one)),
      h(
        'span.ns-badge',
        { class: one.status === 'active' && 'ok' },
        word(`a:interactionCopy.conversationStatuses.${one.status}`) ||
          t('a:interactionCopy.conversationStatuses.unknown'),
      ),
      button(
        t(mode() === 'actions' ? 'a:interactionCopy.actionLogOpen' : 'a:interactionCopy.transcriptOpen'),
        () => open(one),
        { kind: 'plain', small: true },
      ),
    );

  function paint() {
    if (!ctx.alive) return;
    heading.textContent = t(
      mode() === 'actions' ? 'a:interactionCopy.actionLog' : 'a:interactionCopy.conversations',
    );
    const shown = rows.filter((one) => passes(one, filter));
    const isEmpty = !state.isLoading && !state.hasFailed && !rows.length;
    repaint(list, () => [
      state.hasFailed && retryRow(t('a:interactionCopy.conversationsLoadError'), () => load(page)),
      state.isLoading && waitingNote(t('a:interactionCopy.conversationsLoading')),
      isEmpty &&
        note(
          t(nextPage ? 'a:interactionCopy.conversationsPageEmpty' : 'a:interactionCopy.conversationsEmpty'),
        ),
      rows.length > 0 && !shown.length && note(t('a:operationsCopy.empty')),
      h('ul.av-lines', shown.map(drawRow)),
      nextPage > 0 &&
        h(
          '.ns-row',
          button(t('a:interactionCopy.conversationsMore'), () => load(nextPage), {
            kind: 'plain',
            disabled: state.isLoading,
          }),
        ),
    ]);
  }

  void load();
  return { node, paint };
}
