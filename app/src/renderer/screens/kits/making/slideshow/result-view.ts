// The slideshow that is shown: first its script, then its pictures, with all that changes them.
import { dollars } from '../../../../words/figures.ts';
import { fmtDate, h, openAddress, fill } from '../../../host/index.ts';
import { rowsById, type LiveRow } from '../../../../shared/rows-by-id.ts';
import { RTL_LANGS } from '../../../../../shared/languages.ts';
import { button, icon, input, textarea } from '../elements.ts';
import { livePart } from '../live-part.ts';
import { previewSlides, shareSlideshow } from './history-view.ts';
import type { Maker } from './maker.ts';
import { publishing } from './publishing.ts';
import type { Slide, Slideshow } from './records.ts';
import { linesOf, picturesOf, slideFile } from './rules.ts';
import { aspectOf, nameOf } from './vocabulary.ts';
import { failureWords, t } from './words.ts';

type Row = Slide & { id: string };

export function resultView(maker: Maker): HTMLElement {
  const { state, ctx, routes } = maker;
  /** What is being done: "save", "all", "render", or the index of a slide. One thing at a time. */
  let busy: string | number | undefined;
  let edited: number | undefined;
  /** Saves the text that is being edited, for what is made of it. */
  let saveEdited = async (_: Slideshow) => {};
  const notes = new Map<number, string>();

  /** The answer belongs to the slideshow that it was asked for, whichever is shown by then. */
  async function work(
    on: string | number,
    act: (show: Slideshow) => Promise<{ isSaved?: boolean } | void>,
    show = state.show,
  ) {
    if (!show || busy !== undefined) return;
    busy = on;
    maker.say('');
    try {
      const done = await act(show);
      if (done?.isSaved) void maker.loadHistory();
    } catch (failure) {
      state.error = failureWords(failure);
      if (!Object(failure).status) void maker.loadHistory(); // it may have been done all the same
    }
    busy = undefined;
    maker.paint();
  }

  const render = () =>
    work('render', async (show) => {
      await saveEdited(show);
      show.slides = await routes.render(show);
      show.isScript = false;
      return { isSaved: true };
    });
  const improve = (box: HTMLInputElement, slide?: Slide) =>
    work(slide?.index ?? 'all', async (show) => {
      await saveEdited(show);
      const { slides, caption } = await routes.improve(show, slide, box.value);
      show.slides = slides ?? show.slides;
      show.caption = caption || show.caption;
      box.value = '';
    });
  const replace = (show: Slideshow, changed: Slide) =>
    (show.slides = show.slides.map((one) => (one.index === changed.index ? changed : one)));

  async function insert(anchor: Slide, side: 'before' | 'after') {
    const { show: asked } = state;
    const note = textarea({ placeholder: t('cr_gr_ss_insert_ph'), ariaLabel: t('cr_gr_ss_insert_title') });
    const isWanted = await ctx.dialog(
      t('cr_gr_ss_insert_title'),
      [h('p.ns-faint', t('cr_gr_ss_insert_hint')), note],
      [
        { label: t('cr_gr_ss_cancel'), value: false },
        { label: t('cr_gr_ss_insert_confirm'), value: true, kind: 'primary' },
      ],
    );
    if (!isWanted) return;
    const add = async (show: Slideshow) => {
      const { slides, isSaved } = await routes.insert(show, state.brief, anchor, side, note.value);
      show.slides = slides ?? show.slides;
      notes.clear();
      return { isSaved };
    };
    await work(anchor.index, add, asked);
  }

  const head = livePart(
    'ns-stack',
    () => {
      const { show } = state;
      return show && [{ ...show, caption: '' }, busy === 'render', state.isSaving];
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
        button(t('cr_gr_ss_preview'), () => previewSlides(maker, slides, show.outputFormat), {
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
          button(t('cr_gr_ss_share'), () => shareSlideshow(maker, historyId), { icon: 'link', small: true }),
      ),
      isScript &&
        historyId &&
        h(
          '.ns-row.ss-script-bar',
          h('span.ns-grow', t('cr_gr_sx_script_only')),
          warning(t('cr_gr_sx_similar'), warnings),
          warning(t('cr_gr_sx_quality_notes'), unresolved),
          button(
            busy === 'render' ? t('cr_gr_sx_rendering') : t('cr_gr_sx_render', { count: slides.length }),
            render,
            { kind: 'primary', disabled: busy === 'render' },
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

  /** An instruction with its button, which is live once something is written. */
  function instruction(placeholder: string, name: string, slide?: () => Slide) {
    const box = input({ maxLength: 600, placeholder, ariaLabel: placeholder, oninput: update });
    const send = button(slide ? '✦' : name, () => improve(box, slide?.()), {
      kind: 'plain',
      small: !!slide,
      title: slide && name,
    });
    if (slide) send.ariaLabel = name;
    function update() {
      send.disabled = busy !== undefined || !box.value.trim();
    }
    update();
    return { node: h('.ss-instruction', box, send), update };
  }
  const all = instruction(t('cr_gr_sx_all_ph'), t('cr_gr_sx_improve'));

  function scriptCard(first: Row): LiveRow<Row> {
    let slide = first;
    const phone = h('.ss-phone');
    const text = textarea({ rows: 2, maxLength: 300, ariaLabel: t('cr_gr_sx_text') });
    const subtext = textarea({
      rows: 2,
      maxLength: 200,
      placeholder: t('cr_gr_sx_subtext'),
      ariaLabel: t('cr_gr_sx_subtext'),
    });
    async function write(show: Slideshow) {
      if (edited !== slide.index) return;
      show.slides = (await routes.writeSlide(show, slide, text.value, subtext.value)) ?? show.slides;
      edited = undefined;
    }
    const save = button(t('save'), () => work('save', write), { kind: 'primary', small: true });
    const openEditor = (index?: number) => () => {
      edited = index;
      saveEdited = write;
      [text.value, subtext.value] = [slide.text, slide.subtext];
      maker.paint();
      if (index) text.focus();
    };
    /** What is in the field of another slide is saved first. */
    async function edit() {
      if (edited !== undefined) await work('save', saveEdited);
      if (edited === undefined) openEditor(slide.index)();
    }
    const editor = h(
      '.ns-stack',
      text,
      subtext,
      h('.ns-row', save, button(t('cancel'), openEditor(), { small: true })),
    );
    const own = instruction(t('cr_gr_sx_slide_ph'), t('cr_gr_sx_improve_slide'), () => slide);
    const closed = h(
      '.ns-stack',
      h('.ns-row', button(t('cr_gr_sx_edit'), edit, { icon: 'edit', small: true })),
      own.node,
    );
    return {
      row: h('li.ss-slide', { tabIndex: -1 }, phone, editor, closed),
      update(next) {
        slide = next;
        const show = state.show!;
        phone.style.aspectRatio = aspectOf(show.outputFormat);
        phone.dir = RTL_LANGS.has(show.language) ? 'rtl' : 'ltr';
        fill(
          phone,
          h('span.ss-number', String(slide.index)),
          h(
            'div',
            linesOf(slide.text).map((line) => h('p', line)),
            slide.subtext && h('small', slide.subtext),
          ),
          h('small.ss-caption', show.caption.split('\n', 1)[0] || t('cr_gr_sx_after_approval')),
        );
        editor.hidden = edited !== slide.index;
        closed.hidden = !editor.hidden;
        save.disabled = busy !== undefined;
        own.update();
      },
    };
  }

  function slideCard(first: Row): LiveRow<Row> {
    let slide = first;
    const frame = h('.ss-frame');
    const role = h('span.ns-badge');
    const text = h('p', { dir: 'auto' });
    const subtext = h('p.ns-faint', { dir: 'auto' });
    const note = textarea({
      rows: 2,
      placeholder: t('cr_gr_ss_note_ph'),
      ariaLabel: t('cr_gr_ss_note_ph'),
      oninput() {
        notes.set(slide.index, note.value);
        updateActs();
      },
    });
    const rewrite = () =>
      work(slide.index, async (show) => {
        const { slide: changed, isSaved } = await routes.rewrite(show, state.brief, slide, note.value);
        replace(show, changed);
        notes.delete(slide.index);
        return { isSaved };
      });
    const redraw = () =>
      work(slide.index, async (show) => {
        const { slide: changed, isSaved } = await routes.redraw(show, state.brief, slide);
        replace(show, changed);
        return { isSaved };
      });
    const update = button(t('cr_gr_ss_update_slide'), rewrite, {
      icon: 'refresh',
      kind: 'plain',
      small: true,
    });
    const save = button(
      '',
      () => {
        const { slides } = state.show!;
        return ctx.saveMade([
          {
            address: slide.url,
            name: slideFile(
              slides.findIndex(({ index }) => index === slide.index) + 1,
              slides.length,
              slide.url,
            ),
          },
        ]);
      },
      { icon: 'file', small: true, title: t('w:studio.ui.download') },
    );
    const again = button(t('w:secretVault.rotateSave'), redraw, { icon: 'refresh', small: true });
    const before = button('', () => insert(slide, 'before'), {
      icon: 'plus',
      small: true,
      title: t('cr_gr_ss_add_before'),
    });
    const after = button('', () => insert(slide, 'after'), {
      icon: 'plus',
      small: true,
      title: t('cr_gr_ss_add_after'),
    });

    function updateActs() {
      const isBusy = busy !== undefined;
      update.disabled = isBusy || !note.value.trim();
      again.disabled = isBusy || !state.show?.historyId;
      before.disabled = isBusy || slide.index === state.show?.slides[0]?.index;
      after.disabled = isBusy;
    }
    let drawn = '';
    return {
      row: h(
        'li.ss-slide',
        { tabIndex: -1 },
        h('.ss-framed', before, frame, after),
        h('.ns-row', role),
        text,
        subtext,
        note,
        h('.ns-row', update, save, again),
      ),
      update(next) {
        slide = next;
        const show = state.show!;
        const facts = JSON.stringify([slide.url, slide.index, show.outputFormat, busy === slide.index]);
        if (facts !== drawn) {
          drawn = facts;
          frame.style.aspectRatio = aspectOf(show.outputFormat);
          fill(
            frame,
            slide.url
              ? h(
                  'button.ss-open',
                  {
                    type: 'button',
                    ariaLabel: t('cr_gr_ss_preview'),
                    onclick: () => previewSlides(maker, state.show!.slides, state.show!.outputFormat),
                  },
                  h('img', { src: ctx.shown(slide.url), alt: '', loading: 'lazy' }),
                )
              : h('span.ss-missing', icon('image', 18), t('cr_gr_ss_slide_failed')),
            h('span.ss-number', String(slide.index)),
            busy === slide.index && h('span.spinner'),
          );
        }
        role.textContent = nameOf('role', slide.role);
        text.textContent = slide.text;
        subtext.textContent = slide.subtext;
        subtext.hidden = !slide.subtext;
        if (note.value !== (notes.get(slide.index) ?? '')) note.value = notes.get(slide.index) ?? '';
        save.hidden = !slide.url;
        updateActs();
      },
    };
  }

  const scripts = h('ol.ss-slides');
  const slides = h('ol.ss-slides');
  const scriptRows = rowsById<Row>(scripts, scriptCard, scripts);
  const slideRows = rowsById<Row>(slides, slideCard, slides);
  const publish = publishing(maker);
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
  maker.onShow(() => {
    notes.clear();
    edited = undefined;
  });
  maker.onPaint(update);
  update();
  return node;
}
