// The images of all bulk runs, the newest run first. A new image redraws only its own card.
import { emptyNote } from '../../host/index.ts';
import { button, fill, h, icon, picturesDialog } from '../../kits/making/index.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import type { Result } from '../records.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';
import { mayRemove } from '../may-remove.ts';
import { retryItem } from './run.ts';

const statusWords = {
  waiting: 'cr_gr_st_queued',
  running: 'cr_gr_st_running',
  done: 'cr_gr_st_done',
  failed: 'cr_gr_st_failed',
  stopped: 'cr_gr_st_stopped',
} as const;

/** `isHistory` adds the images from earlier visits to the screen, and hides the section if there are no images. */
export function bulkGallery(studio: Studio, isHistory: boolean): HTMLElement {
  const { ctx, work, status } = studio;
  const shown = () => work.batch.items.filter(({ id }) => isHistory || !status.earlier.has(id));

  function card(first: Result): LiveRow<Result> {
    let item = first;
    const body = h('.gr-bulk-body');
    const row = h('article.gr-card', { tabIndex: -1 }, body);
    const changed = whenDifferent();
    const enlarge = () =>
      picturesDialog(ctx.host, { urls: [ctx.shown(item.imageUrl ?? '')], caption: () => item.angle });

    function paint() {
      const { imageUrl, angle, prompt, index, error, status: now = 'waiting' } = item;
      fill(
        body,
        h(
          '.gr-picture',
          imageUrl
            ? h(
                'button.gr-enlarge',
                { type: 'button', ariaLabel: t('cr_gr_enlarge'), onclick: enlarge },
                h('img', { src: ctx.shown(imageUrl), alt: '', loading: 'lazy' }),
              )
            : h(
                '.gr-placeholder',
                now === 'running' ? h('span.spinner') : icon('image', 20),
                t(statusWords[now]),
              ),
        ),
        h(
          '.gr-card-body',
          h('h4', { dir: 'auto', 'data-row-name': '' }, `${index ?? ''}. ${angle ?? ''}`),
          h('p.ns-faint.gr-bulk-prompt.ns-lines', { dir: 'auto', title: () => prompt ?? '' }, prompt),
          error && h('p.failure', { role: 'alert', dir: 'auto' }, error),
          imageUrl &&
            button(
              t('cr_gr_open_save'),
              () => ctx.saveMade([{ address: imageUrl, name: `${index ?? 1}.png` }]),
              { icon: 'file', small: true },
            ),
          (now === 'failed' || now === 'stopped') &&
            button(t('request_retry'), () => retryItem(studio, item), { kind: 'plain', small: true }),
        ),
      );
    }
    function update(next: Result) {
      item = next;
      changed([next.imageUrl, next.status, next.error], paint);
    }
    update(first);
    return { row, update };
  }

  const heading = h('h3');
  const facts = h('p.ns-faint');
  const clear = button(t('cr_gr_bulk_clear'), async () => {
    const gone = new Set(shown());
    const hasImages = [...gone].some(({ imageUrl }) => imageUrl);
    if (hasImages && !(await mayRemove(ctx, t('cr_gr_bulk_clear')))) return;
    work.batch.items = work.batch.items.filter((item) => !gone.has(item));
    studio.touch();
    studio.paint();
  });
  const list = h('.gr-cards', { tabIndex: -1 });
  const cards = rowsById(list, card, list);
  const empty = emptyNote(t('cr_gr_bulk_empty'), t('cr_gr_bulk_empty_hint'));
  const full = h('.ns-stack', h('.ns-row', h('.ns-grow', heading, facts), clear), list);
  const node = h('section.gr-results', { ariaLabel: t('cr_gr_tab_bulk') }, empty, full);

  function update() {
    if (node.isConnected && node.parentElement?.closest('[hidden]')) return;
    const items = shown();
    node.hidden = isHistory && !items.length;
    empty.hidden = items.length > 0;
    full.hidden = !items.length;
    const done = items.filter(({ imageUrl }) => imageUrl).length;
    const failed = items.filter((item) => item.status === 'failed').length;
    const { bulk } = status;
    heading.textContent = t('cr_gr_bulk_done_of', { done, total: items.length });
    facts.textContent = [
      bulk && !bulk.isPlanning
        ? t('cr_gr_bulk_run_in_progress', { time: bulk.label })
        : t('cr_gr_bulk_gallery_keeps'),
      failed > 0 && t('cr_gr_bulk_summary_failed', { count: failed }),
    ]
      .filter(Boolean)
      .join(' · ');
    clear.disabled = !!bulk;
    cards.show(items);
  }
  studio.onPaint(update);
  update();
  return node;
}
