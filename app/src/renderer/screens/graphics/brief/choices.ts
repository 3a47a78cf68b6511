// The choice of an image's placement (where it will be published, such as in Facebook ads) and mood, for the brief and
// for the bulk run.
import { button, field, fill, h, setText, textarea } from '../../kits/making/index.ts';
import type { Studio } from '../studio.ts';
import { TARGETS, targetOf, VIBES } from '../tables.ts';
import { t } from '../words.ts';

/** A group of buttons, one of which is pressed. `update` marks the current button. */
export function choiceGrid<Id extends string>(
  name: string,
  choices: readonly { id: Id; title: string; hint: string }[],
  current: () => string,
  pick: (id: Id) => unknown,
) {
  const buttons = choices.map(({ id, title, hint }) =>
    h(
      'button.gr-choice',
      { type: 'button', dataset: { choice: id }, onclick: () => void pick(id) },
      h('span', title),
      h('span.ns-faint', hint),
    ),
  );
  const node = h('.gr-choices', { role: 'group', ariaLabel: name }, buttons);
  return {
    node,
    buttons,
    update() {
      for (const one of buttons) one.ariaPressed = String(one.dataset.choice === current());
    },
  };
}

export function placementGrid(studio: Studio) {
  const hint = h('p.ns-faint');
  const grid = choiceGrid(
    t('w:creativeGen.field.placement'),
    TARGETS.map(({ id, ratio }) => ({ id, title: t(`w:creativeGen.target.${id}.label`), hint: ratio })),
    () => studio.work.form.target,
    (id) => {
      studio.work.form.target = id;
      studio.touch();
      studio.paint();
    },
  );
  function update() {
    grid.update();
    const text = t(`w:creativeGen.target.${targetOf(studio.work.form.target).id}.hint`);
    setText(hint, text);
  }
  return { node: h('.ns-stack', grid.node, hint), update };
}

/** How many moods are shown before "more". */
const FIRST_VIBES = 8;

export function vibePicker(studio: Studio) {
  let isUnfolded = false;
  const own = textarea({
    rows: 2,
    maxLength: 2000,
    placeholder: t('cr_gr_vibe_custom_ph'),
    oninput() {
      studio.work.form.customVibe = own.value;
      studio.touch();
    },
  });
  const ownField = field(t('cr_gr_vibe_custom'), own);
  const grid = choiceGrid(
    t('cr_gr_vibe_label'),
    VIBES.map(({ id }) => ({
      id,
      title: id === 'fomo' ? 'FOMO' : t(`w:creativeGen.vibe.${id}.label`),
      hint: t(`w:creativeGen.vibe.${id}.description`),
    })),
    () => studio.work.form.vibe,
    (id) => {
      if (studio.isBusy()) return;
      studio.work.form.vibe = id;
      studio.touch();
      studio.paint();
    },
  );
  const fold = button('', () => {
    isUnfolded = !isUnfolded;
    update();
  });

  function update() {
    const { vibe, customVibe } = studio.work.form;
    grid.update();
    for (const [at, one] of grid.buttons.entries())
      one.hidden = !isUnfolded && at >= FIRST_VIBES && ![vibe, 'other'].includes(one.dataset.choice ?? '');
    fill(fold, t(isUnfolded ? 'cr_gr_vibe_fewer' : 'cr_gr_vibe_more'));
    ownField.hidden = vibe !== 'other';
    if (own.value !== customVibe) own.value = customVibe;
  }
  return {
    node: h('.ns-stack', h('h4', t('cr_gr_vibe_label')), grid.node, h('.ns-row', fold), ownField),
    controls: grid.buttons,
    update,
  };
}
