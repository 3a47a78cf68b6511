// An avatar's conversations: the list with its filter, and one of them as what was said or what was done.
import { asList, asNumber, asRecord, asText, fmtDate, h, listIn, repaint } from '../../host/index.ts';
import { backButton } from '../../../controls/back-button.ts';
import { searchable } from '../../../words/searchable.ts';
import { button, download, field, input, note, select, type Child } from '../../kits/making/index.ts';
import { buttons, waiting } from '../editor/controls.ts';
import type { Library } from '../library.ts';
import { merged } from '../pages.ts';
import { t, word } from '../words.ts';
import { retryRow, timeOr } from './requests.ts';
import {
  passes,
  readConversation,
  transcriptText,
  turnsOf,
  type Conversation,
  type ConversationFilter,
} from './transcript.ts';

export type ConversationMode = 'transcript' | 'actions';

const clock = (time: string) => fmtDate(time, { hour: '2-digit', minute: '2-digit' });
const titleOf = ({ createdAt }: Conversation) =>
  `${t('a:interactionCopy.conversationTitle')} · ${timeOr(createdAt)}`;

export function conversationsPanel(
  { ctx, routes }: Library,
  avatarId: string,
  initialMode: ConversationMode = 'transcript',
): HTMLElement {
  if (!avatarId) return note(t('a:interactionCopy.conversationsSaveFirst'));
  const panel = h('.ns-stack', { tabIndex: -1 });
  const beginPage = ctx.newest();
  const beginDetail = ctx.newest();
  const filter: ConversationFilter = { status: 'all', from: '', to: '' };
  let mode = initialMode;
  let rows: Conversation[] = [];
  let page = 1;
  let nextPage = 0;
  let isLoading = false;
  let hasFailed = false;
  let opened: Conversation | undefined;
  /** As received: it is also what is saved. */
  let detail: unknown;
  let isOpening = false;
  let couldNotOpen = false;

  async function load(wanted = 1) {
    const isWanted = beginPage();
    [page, isLoading, hasFailed] = [wanted, true, false];
    paintList();
    try {
      const answer = await routes.conversations(avatarId, wanted);
      if (!isWanted()) return;
      const more = listIn(answer, 'conversations').map(readConversation);
      rows = merged(wanted === 1 ? [] : rows, more);
      const next = asNumber(asRecord(answer).next_page);
      nextPage = Number.isInteger(next) && next > wanted ? next : 0;
    } catch {
      if (!isWanted()) return;
      hasFailed = true;
    }
    isLoading = false;
    paintList();
  }

  async function open(row: Conversation) {
    const isWanted = beginDetail();
    [opened, detail, isOpening, couldNotOpen] = [row, undefined, true, false];
    paint();
    try {
      const answer = await routes.conversation(avatarId, row.id);
      if (!isWanted()) return;
      if (asText(asRecord(asRecord(answer).conversation).id) !== row.id) throw new Error('another one');
      detail = answer;
    } catch {
      if (!isWanted()) return;
      couldNotOpen = true;
    }
    isOpening = false;
    paint();
  }
  function back() {
    beginDetail();
    [opened, detail] = [undefined, undefined];
    paint();
  }

  // the list

  const listArea = h('.ns-stack');
  const row = (one: Conversation) =>
    h(
      'li.av-line',
      h('span.ns-grow', titleOf(one)),
      h(
        'span.ns-badge',
        { class: one.status === 'active' && 'ok' },
        word(`a:interactionCopy.conversationStatuses.${one.status}`) ||
          t('a:interactionCopy.conversationStatuses.unknown'),
      ),
      button(
        t(mode === 'actions' ? 'a:interactionCopy.actionLogOpen' : 'a:interactionCopy.transcriptOpen'),
        () => open(one),
        { kind: 'plain', small: true },
      ),
    );
  function paintList() {
    if (!ctx.alive) return;
    const shown = rows.filter((one) => passes(one, filter));
    const isEmpty = !isLoading && !hasFailed;
    repaint(listArea, () => [
      hasFailed && retryRow(t('a:interactionCopy.conversationsLoadError'), () => load(page)),
      isLoading && waiting(t('a:interactionCopy.conversationsLoading')),
      isEmpty &&
        !rows.length &&
        note(
          t(nextPage ? 'a:interactionCopy.conversationsPageEmpty' : 'a:interactionCopy.conversationsEmpty'),
        ),
      rows.length > 0 && !shown.length && note(t('a:operationsCopy.empty')),
      h('ul.av-lines', shown.map(row)),
      nextPage > 0 &&
        h(
          '.ns-row',
          button(t('a:interactionCopy.conversationsMore'), () => load(nextPage), {
            kind: 'plain',
            disabled: isLoading,
          }),
        ),
    ]);
  }
  function filterRow() {
    const day = (key: 'from' | 'to', label: string) => {
      const box = input({
        type: 'date',
        value: filter[key],
        min: key === 'to' ? filter.from : undefined,
        onchange() {
          filter[key] = box.value;
          if (key === 'from') until.min = box.value;
          paintList();
        },
      });
      return { box, node: field(label, box) };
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
      paintList();
    };
    const from = day('from', t('a:operationsCopy.from'));
    const to = day('to', t('a:operationsCopy.to'));
    const until = to.box;
    return h('.av-filters', field(t('a:operationsCopy.conversationStatus'), status), from.node, to.node);
  }

  // one conversation

  const said = h('.ns-stack');
  let query = '';
  function paintSaid() {
    const { transcript_status: status } = asRecord(detail);
    const wanted = searchable(query);
    const turns = turnsOf(detail).filter(({ content }) => searchable(content).includes(wanted));
    repaint(said, () => {
      if (mode !== 'transcript' || !detail) return null;
      if (status !== 'ready')
        return note(
          t(
            status === 'pending'
              ? 'a:interactionCopy.transcriptPending'
              : 'a:interactionCopy.transcriptUnavailable',
          ),
        );
      if (!turns.length) return note(t('a:interactionCopy.transcriptEmpty'));
      return h(
        'ol.av-turns',
        turns.map(({ speaker, isVisitor, at, content }) =>
          h(
            'li',
            { class: isVisitor && 'visitor' },
            h('.ns-row', h('strong', speaker), at && h('span.ns-faint', clock(at))),
            h('p.ck-lines', { dir: 'auto' }, content),
          ),
        ),
      );
    });
  }

  function done(): Child {
    const { actions_status, actions } = asRecord(detail);
    if (mode !== 'actions' || !detail) return null;
    if (actions_status !== 'complete') return note(t('a:interactionCopy.actionLogUnavailable'));
    const steps = asList(actions).map(asRecord);
    if (!steps.length) return note(t('a:interactionCopy.actionLogEmpty'));
    return h(
      'ol.av-lines',
      steps.map(({ kind, status, timestamp }) =>
        h(
          'li.av-line',
          h(
            'span.ns-grow',
            word(`a:interactionCopy.actionLogKinds.${asText(kind)}`) ||
              t('a:interactionCopy.actionLogKinds.tool'),
          ),
          h(
            'span.ns-badge',
            { class: status === 'failed' ? 'bad' : status === 'succeeded' && 'ok' },
            word(`a:interactionCopy.actionLogStatuses.${asText(status)}`) ||
              t('a:interactionCopy.actionLogStatuses.unknown'),
          ),
          !!timestamp && h('span.ns-faint', clock(asText(timestamp))),
        ),
      ),
    );
  }

  function save(ending: 'txt' | 'json') {
    const text = ending === 'txt' ? transcriptText(detail) : JSON.stringify(detail, null, 2);
    return download(new Blob([text]), `conversation-${opened?.id}.${ending}`);
  }

  function detailView(row: Conversation): Child {
    const search = input({
      type: 'search',
      value: query,
      placeholder: t('a:operationsCopy.transcriptSearch'),
      ariaLabel: t('a:operationsCopy.transcriptSearch'),
      oninput() {
        query = search.value;
        paintSaid();
      },
    });
    const isReady = asRecord(detail).transcript_status === 'ready';
    return [
      h(
        '.ns-row',
        backButton(t('a:interactionCopy.conversationsBack'), back),
        button(t('a:interactionCopy.activityRefresh'), () => open(row), { icon: 'refresh', small: true }),
      ),
      h('h3', titleOf(row)),
      buttons(
        t('a:interactionCopy.conversations'),
        [
          ['transcript', t('a:interactionCopy.actionLogTranscript')],
          ['actions', t('a:interactionCopy.actionLog')],
        ],
        mode,
        (next) => {
          mode = next;
          paint();
        },
      ),
      isOpening && waiting(t('a:interactionCopy.transcriptLoading')),
      couldNotOpen && retryRow(t('a:interactionCopy.transcriptLoadError'), () => open(row)),
      !!detail &&
        h(
          '.ns-row',
          mode === 'transcript' && h('.ns-grow', search),
          button(t('a:operationsCopy.download'), () => save('txt'), {
            kind: 'plain',
            icon: 'file',
            small: true,
            disabled: !isReady,
          }),
          button(t('a:operationsCopy.json'), () => save('json'), {
            kind: 'plain',
            icon: 'file',
            small: true,
          }),
        ),
      said,
      done(),
    ];
  }

  function paint() {
    if (!ctx.alive) return;
    const isLog = mode === 'actions';
    repaint(
      panel,
      () => [
        h(
          'p.ns-faint',
          t(isLog ? 'a:interactionCopy.actionLogIntro' : 'a:interactionCopy.conversationsIntro'),
        ),
        opened
          ? detailView(opened)
          : [
              h(
                '.ns-row',
                h('h3.ns-grow', t(isLog ? 'a:interactionCopy.actionLog' : 'a:interactionCopy.conversations')),
                button(t('a:interactionCopy.activityRefresh'), () => load(), {
                  icon: 'refresh',
                  small: true,
                }),
              ),
              filterRow(),
              h('p.ns-faint', t('a:operationsCopy.loadedOnly')),
              listArea,
            ],
      ],
      panel,
    );
    if (opened) paintSaid();
    else paintList();
  }
  paint();
  void load();
  return panel;
}
