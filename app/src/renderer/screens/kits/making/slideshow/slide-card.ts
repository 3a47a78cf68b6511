// A slide with its picture. Text and picture can be made again, and new slides can be added on either side.
import { route } from '../../../../../shared/platform-path.ts';
import { openCopy } from '../../../../controls/working-copy.ts';
import type { LiveRow } from '../../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../../shared/when-different.ts';
import { fill, h } from '../../../host/index.ts';
import { button, icon, textarea } from '../elements.ts';
import type { Editing } from './editing.ts';
import { previewSlides } from './history-view.ts';
import type { Maker } from './maker.ts';
import type { Slide } from './records.ts';
import { slideFile } from './rules.ts';
import { aspectOf, nameOf } from './vocabulary.ts';
import { t } from './words.ts';

type Row = Slide & { id: string };

export function slideCard(maker: Maker, edits: Editing, first: Row): LiveRow<Row> {
  const { ctx, state } = maker;
  let slide = first;
  const frame = h('.ss-frame');
  const role = h('span.ns-badge');
  const text = h('p', { dir: 'auto', 'data-row-name': '' });
  const subtext = h('p.ns-faint', { dir: 'auto' });
  const note: HTMLTextAreaElement = textarea({
    rows: 2,
    placeholder: t('cr_gr_ss_note_ph'),
    ariaLabel: t('cr_gr_ss_note_ph'),
    oninput() {
      edits.wish(slide, note.value);
      updateActs();
    },
  });

  const rewrite = button(t('cr_gr_ss_update_slide'), () => edits.rewrite(slide), {
    icon: 'refresh',
    kind: 'plain',
    small: true,
  });
  const redraw = button(t('w:secretVault.rotateSave'), () => edits.redraw(slide), {
    icon: 'refresh',
    small: true,
  });
  const save = button('', savePicture, { icon: 'file', small: true, title: t('download') });
  const before = button('', () => insert('before'), {
    icon: 'plus',
    small: true,
    title: t('cr_gr_ss_add_before'),
  });
  const after = button('', () => insert('after'), {
    icon: 'plus',
    small: true,
    title: t('cr_gr_ss_add_after'),
  });

  function savePicture() {
    const { slides } = state.show!;
    const place = slides.findIndex(({ index }) => index === slide.index) + 1;
    return ctx.saveMade([{ address: slide.url, name: slideFile(place, slides.length, slide.url) }]);
  }
  async function insert(side: 'before' | 'after') {
    const { show, brief } = state;
    const id = `${show!.historyId}/${slide.index} ${side}`;
    const place = {
      ...ctx.host.copyOf('slides', id, route`/api/creative-generator/slideshow-history/${show!.historyId}`),
      isRecord: false,
    };
    const wish = textarea({ placeholder: t('cr_gr_ss_insert_ph'), ariaLabel: t('cr_gr_ss_insert_title') });
    const isWanted = await ctx.dialog(
      t('cr_gr_ss_insert_title'),
      [h('p.ns-faint', t('cr_gr_ss_insert_hint')), wish],
      [
        { label: t('cancel'), value: false },
        { label: t('add'), value: true, kind: 'primary' },
      ],
      { ...place, fields: { text: wish } },
    );
    if (!isWanted || (await edits.insert({ show, brief }, slide, side, wish.value))) return;
    openCopy(place, { text: '' }).change({ text: wish.value });
  }

  function updateActs() {
    const isBusy = edits.state.busy !== undefined;
    rewrite.disabled = isBusy || !note.value.trim();
    redraw.disabled = isBusy || !state.show?.historyId;
    before.disabled = isBusy || slide.index === state.show?.slides[0]?.index;
    after.disabled = isBusy;
  }
  const preview = () => previewSlides(maker, state.show!.slides, state.show!.outputFormat);
  const whenOther = whenDifferent();

  return {
    row: h(
      'li.ss-slide',
      { tabIndex: -1 },
      h('.ss-framed', before, frame, after),
      h('.ns-row', role),
      text,
      subtext,
      note,
      h('.ns-row', rewrite, save, redraw),
    ),
    update(next) {
      slide = next;
      const { outputFormat } = state.show!;
      const isWorking = edits.state.busy === slide.index;
      whenOther([slide.url, slide.index, outputFormat, isWorking], () => {
        frame.style.aspectRatio = aspectOf(outputFormat);
        fill(
          frame,
          slide.url
            ? h(
                'button.ss-open',
                { type: 'button', ariaLabel: t('cr_gr_preview'), onclick: preview },
                h('img', { src: ctx.shown(slide.url), alt: '', loading: 'lazy' }),
              )
            : h('span.ss-missing', icon('image', 18), t('cr_gr_ss_slide_failed')),
          h('span.ss-number', String(slide.index)),
          isWorking && h('span.spinner'),
        );
      });
      role.textContent = nameOf('role', slide.role);
      text.textContent = slide.text;
      subtext.textContent = slide.subtext;
      subtext.hidden = !slide.subtext;
      const written = edits.state.notes.get(slide.index) ?? '';
      if (note.value !== written) note.value = written;
      save.hidden = !slide.url;
      updateActs();
    },
  };
}
