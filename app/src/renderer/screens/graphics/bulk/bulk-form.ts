// The form for many images at once. It shares its language, placement and mood with the studio's main form.
import {
  button,
  clampCount,
  field,
  fill,
  h,
  input,
  languageSelect,
  livePart,
  rest,
  setText,
  textarea,
} from '../../kits/making/index.ts';
import { placementGrid, vibePicker } from '../brief/choices.ts';
import type { Studio } from '../studio.ts';
import { COST, DEFAULT_BATCH, MAX_BATCH } from '../tables.ts';
import { t } from '../words.ts';
import { addReferences, MAX_REFERENCES, startRun } from './run.ts';

export function bulkForm(studio: Studio): HTMLElement {
  const { work, status } = studio;
  const placement = placementGrid(studio);
  const vibe = vibePicker(studio);
  const letters = h('span.ns-faint');
  const brief = textarea({
    rows: 10,
    placeholder: t('cr_gr_bulk_ph'),
    oninput() {
      work.batch.brief = brief.value;
      countLetters();
      studio.touch();
    },
  });
  const countLetters = () =>
    void (letters.textContent = t('cr_gr_bulk_chars', { count: brief.value.trim().length }));
  const count = input({
    type: 'number',
    min: 1,
    max: MAX_BATCH,
    // runs at each keystroke, so that the button names the right number before it can be pressed
    oninput() {
      work.batch.count = clampCount(count.value, MAX_BATCH, DEFAULT_BATCH);
      studio.touch();
      update();
    },
    onchange() {
      count.value = String(work.batch.count);
    },
  });
  const language = languageSelect(work.form.language, (code) => {
    work.form.language = code;
    studio.touch();
    studio.paint();
  });

  const references = livePart(
    'ns-stack',
    () => work.batch.references.map(({ id, dataUrl }) => [id, !!dataUrl]),
    () => {
      const all = work.batch.references;
      const remove = (id: string) => () => {
        work.batch.references = all.filter((one) => one.id !== id);
        studio.touch();
        studio.paint();
      };
      return [
        h('h4', `${t('cr_gr_bulk_refs')} (${all.length}/${MAX_REFERENCES})`),
        all.length
          ? h(
              '.ck-tiles',
              all.map(({ id, name, dataUrl }) =>
                h(
                  '.ck-tile',
                  dataUrl ? h('img', { src: dataUrl, alt: name }) : h('span', { dir: 'auto' }, name),
                  button('', remove(id), { icon: 'close', small: true, title: t('w:common.remove') }),
                ),
              ),
            )
          : h(
              'p.ns-faint',
              t('cr_gr_bulk_refs_empty', { count: MAX_REFERENCES }),
              ' ',
              t('cr_gr_bulk_refs_hint'),
            ),
      ];
    },
  );
  const add = button(t('cr_gr_bulk_add_refs'), () => addReferences(studio), { kind: 'plain', icon: 'image' });
  const start = button('', () => startRun(studio), { kind: 'primary' });
  const stop = button('', () => {
    if (status.bulk) status.bulk.isStopping = true;
    studio.say(t('cr_gr_bulk_stopping_note'));
  });

  function update() {
    const { bulk, usage } = status;
    const isBusy = studio.isBusy();
    for (const part of [placement, vibe, references]) part.update();
    if (brief.value !== work.batch.brief) brief.value = work.batch.brief;
    countLetters();
    if (count !== document.activeElement) count.value = String(work.batch.count);
    language.value = work.form.language;
    rest(isBusy || work.batch.references.length >= MAX_REFERENCES, add);
    rest(isBusy, ...vibe.controls);
    const label = bulk?.isPlanning
      ? t('cr_gr_bulk_planning')
      : bulk
        ? t('cr_gr_bulk_progress', { done: bulk.done, total: bulk.total })
        : t('cr_gr_bulk_generate', { count: work.batch.count });
    setText(start, label);
    rest(isBusy || usage?.remaining === 0, start);
    stop.hidden = !bulk || bulk.isPlanning;
    stop.disabled = !!bulk?.isStopping;
    fill(stop, t(bulk?.isStopping ? 'cr_gr_stopping' : 'stop'));
  }
  studio.onPaint(update);
  update();

  return h(
    'section.ck-form',
    { ariaLabel: t('cr_gr_bulk_title') },
    h('div', h('h3', t('cr_gr_bulk_title')), h('p.muted', t('cr_gr_bulk_intro'))),
    h('.ns-stack', field(t('cr_gr_bulk_ideas'), brief), letters),
    h(
      '.gr-pair',
      field(
        t('cr_gr_bulk_count'),
        count,
        t('cr_gr_bulk_count_hint', { max: MAX_BATCH, plan: COST, image: COST }),
      ),
      field(t('w:creativeGen.field.imageLanguage'), language),
    ),
    h('.ns-stack', h('h4', t('w:creativeGen.field.placement')), placement.node),
    references.node,
    h('.ns-row', add),
    vibe.node,
    h('.gr-acts', start, stop),
  );
}
