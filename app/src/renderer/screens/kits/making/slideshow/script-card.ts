// A slide whose picture isn't made yet. The owner changes its text by hand or with an instruction to the platform.
import { writingDirection } from '../../../../../shared/languages.ts';
import type { LiveRow } from '../../../../shared/rows-by-id.ts';
import { fill, h } from '../../../host/index.ts';
import { button, input, textarea } from '../elements.ts';
import { rest } from '../generation.ts';
import type { Editing } from './editing.ts';
import type { Maker } from './maker.ts';
import type { Slide } from './records.ts';
import { linesOf } from './rules.ts';
import { aspectOf } from './vocabulary.ts';
import { t } from './words.ts';

type Row = Slide & { id: string };

/** A box and a button to tell the platform how to change the texts of `slide`, or of all slides if it is missing. */
export function instruction(edits: Editing, placeholder: string, name: string, slide?: () => Slide) {
  const box = input({
    ...{ maxLength: 600, placeholder, ariaLabel: placeholder },
    oninput() {
      edits.ask(box.value, slide?.());
      update();
    },
  });
  async function improve() {
    const asked = box.value;
    const isDone = await edits.improve(asked, slide?.());
    if (isDone && edits.asked(slide?.()) === asked) edits.ask('', slide?.()); // otherwise a new instruction was typed
    update();
  }
  const send = button(slide ? '✦' : name, improve, { kind: 'plain', small: !!slide, title: slide && name });
  if (slide) send.ariaLabel = name;
  function update() {
    const written = edits.asked(slide?.());
    if (box.value !== written) box.value = written;
    send.disabled = edits.state.busy !== undefined || !box.value.trim();
  }
  update();
  return { node: h('.ss-instruction', box, send), update };
}

export function scriptCard(maker: Maker, edits: Editing, first: Row): LiveRow<Row> {
  let slide = first;
  const phone = h('.ss-phone');
  const text: HTMLTextAreaElement = textarea({
    rows: 2,
    maxLength: 300,
    ariaLabel: t('cr_gr_sx_text'),
    oninput: write,
  });
  const subtext: HTMLTextAreaElement = textarea({
    rows: 2,
    maxLength: 200,
    placeholder: t('cr_gr_sx_subtext'),
    ariaLabel: t('cr_gr_sx_subtext'),
    oninput: write,
  });
  function write() {
    edits.write(text.value, subtext.value);
  }
  const save = button(t('save'), edits.save, { kind: 'primary', small: true });
  const cancel = button(t('cancel'), edits.closeText, { small: true });
  const editor = h('.ns-stack', text, subtext, h('.ns-row', save, cancel));
  const own = instruction(edits, t('ck_what_should_change'), t('cr_gr_sx_improve_slide'), () => slide);
  async function edit() {
    await edits.openText(slide);
    if (!editor.hidden) text.focus();
  }
  const change = button(t('edit'), edit, { icon: 'edit', small: true });
  const closed = h('.ns-stack', h('.ns-row', change), own.node);

  return {
    row: h('li.ss-slide', { tabIndex: -1 }, phone, editor, closed),
    update(next) {
      slide = next;
      const { outputFormat, language, caption } = maker.state.show!;
      phone.style.aspectRatio = aspectOf(outputFormat);
      phone.dir = writingDirection(language);
      fill(
        phone,
        h('span.ss-number', { 'data-row-name': '' }, String(slide.index)),
        h(
          'div',
          linesOf(slide.text).map((line) => h('p', line)),
          slide.subtext && h('small', slide.subtext),
        ),
        h('small.ss-caption', caption.split('\n', 1)[0] || t('cr_gr_sx_after_approval')),
      );
      const { open, busy } = edits.state;
      const isOpen = open?.slide.index === slide.index;
      if (isOpen && text.value !== open.text) text.value = open.text;
      if (isOpen && subtext.value !== open.subtext) subtext.value = open.subtext;
      editor.hidden = !isOpen;
      closed.hidden = isOpen;
      // locked while pictures or texts are made from these texts, since the result would lack any later change
      rest(busy !== undefined, text, subtext);
      save.disabled = change.disabled = busy !== undefined;
      own.update();
    },
  };
}
