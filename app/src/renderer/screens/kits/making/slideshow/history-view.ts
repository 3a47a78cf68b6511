// Earlier slideshows, which can be rated, shared, viewed, downloaded, opened again and deleted.
import { fmtDate, h, fill } from '../../../host/index.ts';
import { rowsById, type LiveRow } from '../../../../shared/rows-by-id.ts';
import { button, errorNote, icon } from '../elements.ts';
import { copyAndTell } from '../files.ts';
import { picturesDialog } from '../picture-dialog.ts';
import type { Maker } from './maker.ts';
import type { HistoryItem, Slide } from './records.ts';
import { picturesOf } from './rules.ts';
import { aspectOf, nameOf } from './vocabulary.ts';
import { t } from './words.ts';

export function previewSlides({ ctx }: Maker, slides: Slide[], format: string) {
  const urls = picturesOf(slides).map(({ url }) => ctx.shown(url));
  return urls.length ? picturesDialog(ctx.host, { urls, aspect: aspectOf(format) }) : undefined;
}

export const shareSlideshow = ({ ctx }: Maker, id: string) =>
  copyAndTell(ctx.absolute(`/creative-generator?slideshow=${encodeURIComponent(id)}`));

/** `onLoad` scrolls to the loaded slideshow. */
export function historyView(maker: Maker, onLoad: () => void): HTMLElement {
  const { state, ctx } = maker;

  async function remove(item: HistoryItem) {
    const word = t('w:common.delete');
    if (await ctx.confirmDo(word, item.goal, word)) await maker.remove(item);
  }
  async function load(item: HistoryItem) {
    if (!(await maker.load(item, false))) return;
    node.open = false;
    onLoad();
  }

  function row(first: HistoryItem): LiveRow<HistoryItem> {
    let item = first;
    const { saved, thumb, goal, createdAt, slides } = first;
    const style = String(saved.content_style ?? '');
    const facts = [
      fmtDate(createdAt),
      style && nameOf('cs', style),
      String(saved.language_label ?? ''),
      saved.had_image && t('cr_gr_ss_hist_had_image'),
    ];
    const rate = button('👍', () => maker.rate(item.id, !item.isRated), {
      small: true,
      title: t('cr_gr_ss_gal_worked'),
    });
    rate.ariaLabel = t('cr_gr_ss_gal_worked');
    const save = button('', () => maker.savePictures(item.slides), {
      icon: 'file',
      small: true,
      title: t('download'),
    });
    const run = button(t('cr_gr_ss_hist_load_run'), () => maker.load(item, true), {
      icon: 'refresh',
      small: true,
    });
    return {
      row: h(
        'li.ss-item',
        { tabIndex: -1 },
        thumb ? h('img.ss-thumb', { src: ctx.shown(thumb), alt: '', loading: 'lazy' }) : h('span.ss-thumb'),
        h(
          '.ns-grow',
          h('strong', { dir: 'auto', 'data-row-name': '' }, goal || '–'),
          h('p.ns-faint', facts.filter(Boolean).join(' · ')),
        ),
        h(
          '.ns-row.ss-acts',
          rate,
          button('', () => shareSlideshow(maker, item.id), {
            icon: 'link',
            small: true,
            title: t('share_copy'),
          }),
          slides.length > 0 && [
            button('', () => previewSlides(maker, item.slides, String(saved.output_format ?? '')), {
              icon: 'play',
              small: true,
              title: t('cr_gr_ss_gal_view'),
            }),
            save,
          ],
          run,
          button(t('cr_gr_ss_hist_load'), () => load(item), { kind: 'plain', small: true }),
          button('', () => remove(item), { icon: 'trash', small: true, title: t('w:common.delete') }),
        ),
      ),
      update(next) {
        item = next;
        rate.ariaPressed = String(next.isRated);
        save.disabled = state.isSaving;
        run.disabled = state.isGenerating;
      },
    };
  }

  const title = h('span');
  const list = h('ol.ss-items');
  const rows = rowsById(list, row, list);
  const more = button('', () => maker.loadHistory(state.next), { kind: 'plain' });
  const trouble = h('div');
  const node = h('details.ss-history', h('summary', icon('clock', 14), title), list, more);

  function update() {
    const { history, hasMore, next, isLoadingMore, historyFailure } = state;
    node.hidden = !history.length;
    title.textContent = `${t('cr_gr_ss_hist_title')} (${history.length})`;
    rows.show(history);
    rows.updateShown(history);
    more.hidden = !hasMore;
    more.disabled = isLoadingMore || !next;
    fill(more, isLoadingMore ? t('loading_short') : t('cr_gr_ss_hist_load_more'));
    if (!!historyFailure !== trouble.hasChildNodes())
      fill(
        trouble,
        !!historyFailure && errorNote(historyFailure, () => maker.loadHistory(), t('cr_gr_ss_hist_failed')),
      );
  }
  maker.onPaint(update);
  update();
  return h('div', trouble, node);
}
