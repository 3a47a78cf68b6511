// The running build, painted at most once a frame.
import { mdView } from '../../shared/screen-markdown/md.ts';
import { h, setText } from '../host/index.ts';
import { button, type MakingContext } from '../kits/making/index.ts';
import type { BuildJob } from './build-job.ts';
import { t } from './words.ts';

const LISTED_FILES = 8;

export function liveCard(ctx: MakingContext, { stop, onPaint }: { stop(): unknown; onPaint(): void }) {
  const phase = h('span.ns-badge.accent', { role: 'status' });
  const count = h('span.ns-faint.ns-grow');
  const halt = button(t('w:studio.stop'), stop, { kind: 'danger', icon: 'stop', small: true });
  const answer = mdView();
  const files = h('bdi.ns-faint.studio-paths', { dir: 'ltr' });
  const node = h(
    'section.ns-card.ns-stack.studio-live',
    { hidden: true },
    h('.ns-row', h('span.spinner'), phase, count, halt),
    answer.node,
    files,
  );
  let job: BuildJob | undefined;
  let frame = 0;
  ctx.onLeave(() => cancelAnimationFrame(frame));

  function paint() {
    frame = 0;
    node.hidden = !job;
    if (!job) return;
    setText(phase, job.phase || t('w:studio.thinking'));
    setText(count, job.files.length ? `${job.files.length} ${t('w:studio.filesWritten')}` : '');
    setText(files, job.files.slice(-LISTED_FILES).join(' · '));
    answer.show(job.text, { growing: true });
    answer.node.hidden = !job.text;
    files.hidden = !job.files.length;
    // a build can't be stopped before the platform has given its id
    halt.disabled = !job.id;
    onPaint();
  }

  return {
    node,
    show(shown: BuildJob | undefined) {
      job = shown;
      paint();
    },
    /** Called for each event, many times a frame. */
    changed: () => void (frame ||= requestAnimationFrame(paint)),
  };
}
