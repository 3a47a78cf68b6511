// Shows a finished video enlarged, with buttons to save, publish, reuse or delete it.
import { endMedia } from '../../../shared/end-media.ts';
import type { OpenDialog } from '../../../controls/open-dialog.ts';
import { mayReplace, partOf } from '../../host/index.ts';
import { button, copyAndTell, h } from '../../kits/making/index.ts';
import type { Job } from '../records.ts';
import { factsLine, isOnlyInForm } from '../rules.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';
import { publishPane } from './publish-pane.ts';

/** `onReuse` shows the form, which gets the video's settings. */
export async function openPlayer(studio: Studio, job: Job, onReuse: () => void) {
  const { ctx, isAdmin } = studio;
  const life = partOf(ctx.host);
  const points =
    isAdmin &&
    job.usagePoints > 0 &&
    t('w:videoStudio.modal.points', { points: job.usagePoints.toLocaleString(ctx.lang) });

  async function remove() {
    const word = t('w:common.delete');
    if (!(await ctx.confirmDo(word, t('w:videoStudio.modal.confirmDelete'), word))) return;
    opened.close();
    await studio.deleteJob(job);
  }
  async function reuse() {
    const { texts, jobs } = studio.state;
    if (isOnlyInForm(texts, jobs) && !(await mayReplace(t('w:videoStudio.form.title')))) return;
    opened.close();
    void studio.reuse(job);
    onReuse();
  }

  const video = h('video', {
    src: ctx.shown(job.videoUrl),
    controls: true,
    muted: true,
    playsInline: true,
    preload: 'metadata',
  });
  const publishing = publishPane(studio, job, life.ctx, () => opened.kept);
  const opened: OpenDialog = ctx.host.dialog({
    title: h('span.ns-lines', { dir: 'auto' }, job.prompt),
    class: 'wide',
    body: h(
      '.ns-stack.vd-player',
      video,
      h('p.ns-faint', [factsLine(job, isAdmin), points].filter(Boolean).join(' ')),
      h(
        '.ns-row',
        button(t('download'), () => ctx.saveMade([{ address: job.videoUrl, name: `${job.id}.mp4` }]), {
          icon: 'file',
          kind: 'plain',
        }),
        button(t('share_copy'), () => copyAndTell(ctx.absolute(job.videoUrl)), {
          icon: 'link',
          kind: 'plain',
        }),
      ),
      publishing.node,
    ),
    keeps: publishing.keeps,
    actions: [
      button(t('w:common.delete'), remove, { kind: 'danger', icon: 'trash' }),
      button(t('close'), () => opened.close(), { kind: 'plain' }),
      button(t('w:videoStudio.modal.reuse'), reuse, { kind: 'plain', icon: 'refresh' }),
    ],
  });
  await opened.closed;
  endMedia(video);
  life.leave();
}
