// The cards of the planned videos, to approve, reject or revise, then with their progress and the finished clip.
import { endMedia } from '../../../shared/end-media.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { button, h, livePart, note, setText, textarea } from '../../kits/making/index.ts';
import { isFinished, type Job } from '../records.ts';
import { t } from '../words.ts';
import type { Campaign } from './campaign.ts';
import type { Concept } from './records.ts';
import { copyOfWishes } from './routes.ts';

export function conceptCards(campaign: Campaign) {
  const { state, ctx } = campaign;

  async function askRevision(concept: Concept) {
    const title = t('w:videoStudio.campaign.revisePrompt');
    const box = textarea({ rows: 4, ariaLabel: title });
    const feedback = await ctx.dialog<string | null>(
      title,
      box,
      [
        { label: t('cancel'), value: null },
        { label: t('send'), value: () => box.value, kind: 'primary' },
      ],
      { ...copyOfWishes(ctx, state.work.id, concept.id), fields: { text: box } },
    );
    if (feedback !== null) await campaign.revise(concept, feedback);
  }

  function jobPart(job: Job, { image }: Concept) {
    if (isFinished(job))
      return h('video', {
        src: ctx.shown(job.videoUrl),
        controls: true,
        muted: true,
        loop: true,
        playsInline: true,
        preload: 'none',
        poster: ctx.shown(image),
      });
    if (job.status === 'failed') return note(job.error || t('w:videoStudio.campaign.err.failed'), 'error');
    const known = ['submitting', 'pending', 'processing'] as const;
    const state = known.find((one) => one === job.status) ?? 'checking';
    return h(
      '.vd-filming',
      { role: 'status' },
      h('span.spinner'),
      h(
        'span',
        t('w:videoStudio.campaign.generatingVideo'),
        state !== 'processing' && h('span.ns-faint', t(`w:videoStudio.campaign.job.${state}`)),
      ),
    );
  }

  function choices(concept: Concept) {
    const { status, isRevising } = concept;
    const choice = (own: string, word: string, icon: string, kind: 'primary' | 'danger') => {
      const isOn = status === own;
      const made = button(word, () => campaign.setStatus(concept, isOn ? 'pending' : own), {
        icon,
        small: true,
        kind: isOn ? kind : 'plain',
        disabled: isRevising,
      });
      made.ariaPressed = String(isOn);
      return made;
    };
    return [
      choice('approved', t('approve'), 'check', 'primary'),
      choice('rejected', t('reject'), 'close', 'danger'),
      button(t('w:videoStudio.campaign.revise'), () => askRevision(concept), {
        icon: 'edit',
        small: true,
        disabled: isRevising,
      }),
    ];
  }

  function card(first: Concept): LiveRow<Concept> {
    let concept = first;
    const job = () => state.work.jobs[concept.id];
    const title = h('h4', { dir: 'auto', 'data-row-name': '' });
    const story = h('p', { dir: 'auto' });
    const picture = livePart(
      'vd-concept-picture',
      () => [concept.image, concept.isDrawing, concept.isRevising],
      () => {
        const { image, isDrawing, isRevising } = concept;
        return [
          isDrawing
            ? h(
                'span.ns-faint',
                { role: 'status' },
                h('span.spinner'),
                t('w:videoStudio.campaign.generatingRef'),
              )
            : image
              ? h('img', { src: ctx.shown(image), alt: '', loading: 'lazy' })
              : h('span.ns-faint', t('w:videoStudio.campaign.noImage')),
          isRevising && h('span.ns-badge.accent', { role: 'status' }, t('w:videoStudio.campaign.revising')),
        ];
      },
    );
    // redrawn only when the clip itself has changed, so that polling doesn't restart a playing clip
    const video = livePart(
      '',
      () => job() && [job()!.status, job()!.videoUrl, job()!.error],
      () => job() && jobPart(job()!, concept),
    );
    const acts = livePart(
      'ns-row ss-acts',
      () => !job() && [concept.status, concept.isRevising],
      () => !job() && choices(concept),
    );
    const row = h('li.vd-concept', { tabIndex: -1 }, picture.node, title, story, video.node, acts.node);
    return {
      row,
      update(next) {
        concept = next;
        setText(title, next.title);
        setText(story, next.story);
        row.dataset.status = next.status;
        const made = job();
        picture.node.hidden = !!made && isFinished(made); // the clip begins with the same picture
        for (const part of [picture, video, acts]) part.update();
      },
    };
  }

  const list = h('ol.vd-concepts', { tabIndex: -1 });
  const rows = rowsById(list, card, list);
  const clips = () => [...list.querySelectorAll('video')];
  ctx.onLeave(() => clips().forEach(endMedia));
  return {
    node: list,
    update() {
      const before = clips();
      rows.show(state.work.concepts);
      rows.updateShown(state.work.concepts);
      for (const clip of before) if (!clip.isConnected) endMedia(clip);
    },
  };
}
