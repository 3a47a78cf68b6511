// All videos of the owner. The state of videos that are being made is kept up to date. A clip is loaded only when the
// owner points at it or focuses it.
import { fixed } from '../../../words/figures.ts';
import { emptyNote, waitingNote } from '../../host/index.ts';
import { button, errorNote, fill, h, icon } from '../../kits/making/index.ts';
import { endMedia } from '../../../shared/end-media.ts';
import { grownList } from '../../../shared/long-list.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { livePart } from '../../kits/making/live-part.ts';
import { isFinished, type Job } from '../records.ts';
import { factsLine, since } from '../rules.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';

export function gallery(studio: Studio, play: (job: Job) => unknown): HTMLElement {
  const { state, isAdmin, ctx } = studio;
  const head = livePart(
    'ns-row',
    () => [state.jobs?.length, state.totalUsd],
    () => [
      h(
        '.ns-grow',
        h('h3', t('w:videoStudio.gallery.title')),
        state.jobs &&
          h(
            'p.ns-faint',
            [
              t('w:videoStudio.gallery.count', { count: state.jobs.length }),
              state.totalUsd > 0 && t('w:videoStudio.gallery.spent', { amount: fixed(state.totalUsd, 2) }),
            ]
              .filter(Boolean)
              .join(' · '),
          ),
      ),
      button(t('refresh'), studio.loadJobs, { icon: 'refresh', small: true }),
    ],
  );
  const instead = livePart(
    '',
    () => [!!state.jobs, state.jobs?.length === 0, !state.jobs && String(state.jobsFailure ?? '')],
    () => {
      if (state.jobs?.length) return null;
      if (state.jobs)
        return emptyNote(
          t('w:videoStudio.gallery.emptyLine1'),
          h(
            'p',
            t('w:videoStudio.gallery.emptyLine2Prefix'),
            ' ',
            h('strong', t('w:videoStudio.generate.short')),
            '.',
          ),
        );
      return state.jobsFailure
        ? errorNote(state.jobsFailure, studio.loadJobs, t('w:videoStudio.err.jobs'))
        : waitingNote(t('w:videoStudio.loading'));
    },
  );

  function card(first: Job): LiveRow<Job> {
    let job = first;
    const media = h('.vd-media');
    const title = h('strong.ns-lines', { dir: 'auto' });
    const facts = h('span.ns-faint', { dir: 'ltr' });
    const row = h(
      'button.vd-card',
      { type: 'button', onclick: () => isFinished(job) && play(job) },
      media,
      h('span.vd-card-text', title, facts),
    );
    const changed = whenDifferent();
    const time = h('span');

    function clip() {
      const src = ctx.shown(job.videoUrl);
      const video = h('video', {
        src,
        preload: 'none',
        muted: true,
        loop: true,
        playsInline: true,
        tabIndex: -1,
      });
      const start = () => void video.play().catch(() => {});
      row.onpointerenter = row.onfocus = start;
      row.onpointerleave = row.onblur = () => {
        endMedia(video);
        video.src = src;
      };
      return [video, h('span.vd-play', icon('play', 16))];
    }

    function paint() {
      title.textContent = job.prompt;
      row.dataset.tip = job.prompt;
      facts.textContent = factsLine(job, isAdmin);
      row.classList.toggle('done', isFinished(job));
      const { progress, error, status } = job;
      if (isFinished(job)) return fill(media, clip());
      if (status === 'failed')
        return fill(
          media,
          icon('warning', 18),
          h('span.ck-error', { dir: 'auto' }, error.slice(0, 140) || t('w:videoStudio.err.generationFailed')),
        );
      return fill(
        media,
        h('span.spinner'),
        h(
          'span',
          progress ? t('w:videoStudio.gallery.stitching', progress) : t('w:videoStudio.gallery.rendering'),
          ' ',
          time,
        ),
        progress && h('span.ns-faint', t('w:videoStudio.long.label')),
      );
    }
    function update(next: Job) {
      job = next;
      changed(next, paint);
      if (time.isConnected) time.textContent = since(next.createdAt);
    }
    update(first);
    return { row, update };
  }

  const list = h('.vd-cards', { tabIndex: -1 });
  const cards = grownList(list, rowsById(list, card, list).show);
  ctx.onLeave(() => list.querySelectorAll('video').forEach(endMedia));
  function update() {
    head.update();
    instead.update();
    cards.show(state.jobs ?? []);
  }
  studio.onPaint(update);
  update();
  return h(
    'section.vd-gallery',
    { ariaLabel: t('w:videoStudio.gallery.title') },
    head.node,
    instead.node,
    list,
  );
}
