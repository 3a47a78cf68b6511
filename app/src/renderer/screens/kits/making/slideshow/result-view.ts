// The shown slideshow: first its texts alone, later its pictures, with the controls that change them.
import { dollars } from '../../../../words/figures.ts';
import { fmtDate, h, openAddress } from '../../../host/index.ts';
import { rowsById } from '../../../../shared/rows-by-id.ts';
import { button } from '../elements.ts';
import { livePart } from '../live-part.ts';
import { editing } from './editing.ts';
import { previewSlides, shareSlideshow } from './history-view.ts';
import type { Maker } from './maker.ts';
import { publishingView } from './publishing-view.ts';
import type { Slide, Slideshow } from './records.ts';
import { picturesOf } from './rules.ts';
import { instruction, scriptCard } from './script-card.ts';
import { slideCard } from './slide-card.ts';
import { t } from './words.ts';

type Row = Slide & { id: string };

export function resultView(maker: Maker): HTMLElement {
  const { state } = maker;
  const edits = editing(maker);

  const head = livePart(
    'ns-stack',
    () => {
      const { show } = state;
      return show && [{ ...show, caption: '' }, edits.state.busy === 'render', state.isSaving];
    },
    () => state.show && headOf(state.show),
  );

  function headOf(show: Slideshow) {
    const {
      slides,
      historyId,
      isRated,
      isScript,
      warnings,
      unresolved,
      concept,
      sources,
      researchedAt,
      cost,
    } = show;
    const rate = button(t('cr_gr_ss_gal_worked'), () => maker.rate(historyId, !isRated), {
      kind: 'plain',
      small: true,
    });
    rate.ariaPressed = String(isRated);
    const warning = (text: string, why: string[]) =>
      why.length > 0 && h('span.ns-badge.warn', { title: () => why.join(' · ') }, text);
    return [
      h(
        '.ns-row',
        h(
          '.ns-grow',
          h(
            'h3',
            `${isScript ? 0 : picturesOf(slides).length}/${slides.length} ${t('cr_gr_ss_slides_ready')}`,
          ),
          h(
            'p.ns-faint',
            [show.languageName, t('cr_gr_ss_credits', { count: show.credits })].filter(Boolean).join(' · '),
          ),
          show.hasCharacter && h('span.ns-badge', t('cr_gr_sx_character_locked')),
        ),
        historyId && rate,
        button(t('cr_gr_preview'), () => previewSlides(maker, slides, show.outputFormat), {
          icon: 'play',
          small: true,
          disabled: !picturesOf(slides).length,
        }),
        button(t('cr_gr_ss_download_all'), () => maker.savePictures(slides), {
          icon: 'file',
          small: true,
          disabled: state.isSaving || !picturesOf(slides).length,
        }),
        historyId &&
          button(t('share_copy'), () => shareSlideshow(maker, historyId), { icon: 'link', small: true }),
      ),
      isScript &&
        historyId &&
        h(
          '.ns-row.ss-script-bar',
          h('span.ns-grow', t('cr_gr_sx_script_only')),
          warning(t('cr_gr_sx_similar'), warnings),
          warning(t('cr_gr_sx_quality_notes'), unresolved),
          button(
            edits.state.busy === 'render'
              ? t('ck_creating_images')
              : t('cr_gr_sx_render', { count: slides.length }),
            edits.render,
            { kind: 'primary', disabled: edits.state.busy === 'render' },
          ),
        ),
      concept && h('p', { dir: 'auto' }, h('strong', t('cr_gr_ss_angle')), ' ', concept),
      sources.length > 0 &&
        h(
          '.ns-card.ns-stack',
          h('h4', t('cr_gr_ss_sources_label')),
          researchedAt && h('p.ns-faint', `${t('cr_gr_ss_researched_at_label')}: ${fmtDate(researchedAt)}`),
          h(
            '.ns-row',
            sources.map(({ title, url, snippet }) =>
              button(title || url, () => openAddress(url), {
                icon: 'external',
                small: true,
                title: snippet || title,
              }),
            ),
          ),
        ),
      cost &&
        h(
          'p.ns-faint',
          { dir: 'ltr' },
          `${t('cr_gr_ss_cost_label')} ${dollars(cost.total, 4)} (${t('cr_gr_ss_cost_images')} ${dollars(cost.images, 4)} · ${cost.count}×${dollars(cost.each, 3)} + ${t('cr_gr_ss_cost_script')} ${dollars(cost.script, 4)})`,
        ),
    ];
  }

  const all = instruction(edits, t('cr_gr_sx_all_ph'), t('cr_gr_sx_improve'));
  const scripts = h('ol.ss-slides');
  const slides = h('ol.ss-slides');
  const scriptRows = rowsById<Row>(scripts, (slide) => scriptCard(maker, edits, slide), scripts);
  const slideRows = rowsById<Row>(slides, (slide) => slideCard(maker, edits, slide), slides);
  const publish = publishingView(maker);
  const node = h(
    'section.ss-result',
    head.node,
    publish.node,
    all.node,
    scripts,
    slides,
    h('p.ns-faint', t('cr_gr_ss_tip')),
  );

  function update() {
    const { show } = state;
    node.hidden = !show;
    head.update();
    publish.update();
    if (!show) return;
    const rows = show.slides.map((slide) => ({ ...slide, id: String(slide.index) }));
    all.node.hidden = !show.isScript;
    all.update();
    for (const [list, isShown] of [
      [scriptRows, show.isScript],
      [slideRows, !show.isScript],
    ] as const) {
      list.show(isShown ? rows : []);
      list.updateShown(isShown ? rows : []);
    }
  }
  maker.onPaint(update);
  update();
  return node;
}
