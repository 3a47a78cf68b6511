// One conversation of an avatar: what was said, with a search, or what the avatar did. It can be saved as a file.
import { asRecord, fmtDate, h, repaint, waitingNote } from '../../host/index.ts';
import { backButton } from '../../../controls/back-button.ts';
import { searchable } from '../../../words/searchable.ts';
import { button, download, note, type Child } from '../../kits/making/index.ts';
import { buttons } from '../editor/controls.ts';
import { latestRead } from '../latest-read.ts';
import type { Library } from '../library.ts';
import { t, word } from '../words.ts';
import { titleOf } from './conversation-list.ts';
import { retryRow } from './requests.ts';
import {
  isOf,
  stepsOf,
  transcriptText,
  turnsOf,
  type Conversation,
  type ConversationMode,
} from './transcript.ts';

const clock = (time: string) => fmtDate(time, { hour: '2-digit', minute: '2-digit' });

interface Around {
  mode(): ConversationMode;
  choose(mode: ConversationMode): void;
  back(): void;
  /** All conversations share this field, so that a search stays when the owner opens another conversation. */
  search: HTMLInputElement;
}

export function oneConversation(
  { ctx, routes }: Library,
  avatarId: string,
  row: Conversation,
  { mode, choose, back, search }: Around,
) {
  const { state, run } = latestRead(ctx, paint);
  /** The platform's whole answer, since that is what the owner can save as a file. */
  let detail: unknown;

  function load() {
    detail = undefined;
    return run(
      () => routes.conversation(avatarId, row.id),
      (answer) => {
        if (!isOf(answer, row)) throw new Error('another one');
        detail = answer;
      },
    );
  }

  const content = h('.ns-stack');
  const node = h('.ns-stack');
  search.oninput = () => repaint(content, said);

  function paint() {
    if (!ctx.alive) return;
    repaint(node, () => [
      h(
        '.ns-row',
        backButton(t('a:interactionCopy.conversationsBack'), back),
        button(t('refresh'), load, { icon: 'refresh', small: true }),
      ),
      h('h3', titleOf(row)),
      buttons(
        t('a:interactionCopy.conversations'),
        [
          ['transcript', t('a:interactionCopy.actionLogTranscript')],
          ['actions', t('a:interactionCopy.actionLog')],
        ],
        mode(),
        choose,
      ),
      state.isLoading && waitingNote(t('a:interactionCopy.transcriptLoading')),
      state.hasFailed && retryRow(t('a:interactionCopy.transcriptLoadError'), load),
      !!detail &&
        h(
          '.ns-row',
          mode() === 'transcript' && h('.ns-grow', search),
          saveButton('txt', asRecord(detail).transcript_status === 'ready'),
          saveButton('json', true),
        ),
      content,
    ]);
    repaint(content, () => (detail ? (mode() === 'actions' ? done() : said()) : null));
  }

  const saveButton = (ending: 'txt' | 'json', isReady: boolean) =>
    button(
      t(ending === 'txt' ? 'a:operationsCopy.download' : 'a:operationsCopy.json'),
      () => {
        const text = ending === 'txt' ? transcriptText(detail) : JSON.stringify(detail, null, 2);
        return download(new Blob([text]), `conversation-${row.id}.${ending}`);
      },
      { kind: 'plain', icon: 'file', small: true, disabled: !isReady },
    );

  function said(): Child {
    const { transcript_status: status } = asRecord(detail);
    if (status === 'pending') return note(t('a:interactionCopy.transcriptPending'));
    if (status !== 'ready') return note(t('a:interactionCopy.transcriptUnavailable'));
    const wanted = searchable(search.value);
    const turns = turnsOf(detail).filter((turn) => searchable(turn.content).includes(wanted));
    if (!turns.length) return note(t('a:interactionCopy.transcriptEmpty'));
    return h(
      'ol.av-turns',
      turns.map(({ speaker, isVisitor, at, content: words }) =>
        h(
          'li',
          { class: isVisitor && 'visitor' },
          h('.ns-row', h('strong', speaker), at && h('span.ns-faint', clock(at))),
          h('p.ck-lines', { dir: 'auto' }, words),
        ),
      ),
    );
  }

  function done(): Child {
    const steps = stepsOf(detail);
    if (!steps) return note(t('a:interactionCopy.actionLogUnavailable'));
    if (!steps.length) return note(t('a:interactionCopy.actionLogEmpty'));
    return h(
      'ol.av-lines',
      steps.map(({ kind, status, timestamp }) =>
        h(
          'li.av-line',
          h(
            'span.ns-grow',
            word(`a:interactionCopy.actionLogKinds.${kind}`) || t('a:interactionCopy.actionLogKinds.tool'),
          ),
          h(
            'span.ns-badge',
            { class: status === 'failed' ? 'bad' : status === 'succeeded' && 'ok' },
            word(`a:interactionCopy.actionLogStatuses.${status}`) ||
              t('a:interactionCopy.actionLogStatuses.unknown'),
          ),
          !!timestamp && h('span.ns-faint', clock(timestamp)),
        ),
      ),
    );
  }

  void load();
  return { node, paint };
}
