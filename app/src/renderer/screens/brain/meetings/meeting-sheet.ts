// A meeting's summary and transcript.
import { md } from '../../../shared/screen-markdown/md.ts';
import { formatNumber } from '../../../words/figures.ts';
import { h, loadedView } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { Meeting, MeetingSummary } from '../routes/index.ts';
import { t } from '../words.ts';

export function openMeeting({ ctx, box, routes }: Brain, meeting: Meeting) {
  const view = loadedView(ctx, {
    load: () => routes.readTranscript(meeting.id),
    failed: t('transcript_failed'),
    paint: ({ summary = meeting.summary, lines }) =>
      h(
        '.ns-stack',
        summary && summaryParts(summary),
        h(
          'section',
          h('h3', t('transcript')),
          lines.length
            ? lines.map((line) => h('p', { dir: 'auto' }, line))
            : h('p.empty', t('no_transcript')),
        ),
      ),
  });
  ctx.sheet({
    over: box,
    class: 'wide',
    title: t('meeting_details'),
    body: [h('p.muted', { dir: 'auto' }, meeting.title), view.node],
  });
}

const summaryParts = (summary: MeetingSummary) => [
  summary.text && h('.ns-card', md(summary.text)),
  (['action_items', 'decisions', 'participants'] as const).map(
    (part) =>
      summary[part].length > 0 &&
      h(
        'section',
        h('h3', t(part)),
        h(
          'ul.brain-bullets',
          { dir: 'auto' }, // puts the bullets on the side where the text begins
          summary[part].map((item) => h('li', item)),
        ),
      ),
  ),
  summary.total_words > 0 && h('p.ns-faint', t('n_words', { n: formatNumber(summary.total_words) })),
];
