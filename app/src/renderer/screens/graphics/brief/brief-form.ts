// The form for what the images should say, and to whom. Built once and then only updated.
import {
  button,
  clampCount,
  field,
  fill,
  h,
  input,
  languageSelect,
  rest,
  textarea,
} from '../../kits/making/index.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { addOwnConcept, generateBlocks } from '../concepts.ts';
import { attachReference, removeReference } from '../reference.ts';
import type { Studio } from '../studio.ts';
import { DEFAULT_BLOCKS, MAX_BLOCKS, REFERENCE_TYPES, referenceTypeOf } from '../tables.ts';
import { t } from '../words.ts';
import { choiceGrid, placementGrid, vibePicker } from './choices.ts';
import { landingSection } from './landing.ts';

export function briefForm(studio: Studio): HTMLElement {
  const { work, status, ctx } = studio;
  const landing = landingSection(studio);
  const placement = placementGrid(studio);
  const vibe = vibePicker(studio);

  const goal = textarea({
    rows: 5,
    class: 'gr-goal',
    placeholder: t('cr_gr_goal_ph'),
    oninput() {
      const wasBlank = !work.form.goal.trim();
      work.form.goal = goal.value;
      studio.touch();
      if (wasBlank !== !goal.value.trim()) studio.paint();
    },
  });
  const language = languageSelect(work.form.language, (code) => {
    work.form.language = code;
    studio.touch();
    studio.paint();
  });
  const count = input({
    type: 'number',
    min: 1,
    max: MAX_BLOCKS,
    onchange() {
      work.form.count = clampCount(count.value, MAX_BLOCKS, DEFAULT_BLOCKS);
      count.value = String(work.form.count);
      studio.touch();
      studio.paint();
    },
  });
  const type = choiceGrid(
    t('w:creativeGen.field.referenceType'),
    REFERENCE_TYPES.map(({ id }) => ({
      id,
      title: t(`w:creativeGen.referenceType.${id}.label`),
      hint: t(`w:creativeGen.referenceType.${id}.description`),
    })),
    () => work.form.referenceType,
    (id) => {
      if (studio.isBusy()) return;
      work.form.referenceType = id;
      studio.touch();
      studio.paint();
    },
  );

  const reference = h('.gr-reference');
  const referenceChanged = whenDifferent();
  const attach = button('', () => attachReference(studio), { kind: 'plain', icon: 'image' });
  const attachLabel = attach.appendChild(h('span'));

  const addOwn = button(t('cr_gr_add_direct'), () => addOwnConcept(studio), { icon: 'plus' });
  const review = button('', () => generateBlocks(studio, false), { kind: 'plain' });
  const now = button('', () => generateBlocks(studio, true), { kind: 'primary' });
  const [reviewChanged, nowChanged] = [whenDifferent(), whenDifferent()];

  function update() {
    const isBusy = studio.isBusy();
    const { form } = work;
    for (const view of [landing, placement, vibe, type]) view.update();
    if (goal.value !== form.goal) goal.value = form.goal;
    if (language.value !== form.language) language.value = form.language;
    if (count !== document.activeElement) count.value = String(form.count);
    rest(isBusy, goal, language, count, ...type.buttons, ...vibe.controls, attach, review, now);
    rest(isBusy || !form.goal.trim(), addOwn);
    paintReference();

    const { concepts, queue } = status;
    const isReviewing = concepts && !concepts.thenImages;
    reviewChanged(isReviewing ? { ...concepts } : null, () =>
      fill(
        review,
        isReviewing
          ? [
              t('w:creativeGen.action.generatingPrompts'),
              ` ${concepts.done}/${concepts.count}`,
              concepts.elapsed > 0 && ` · ${Math.floor(concepts.elapsed)}s`,
            ]
          : t('w:creativeGen.action.createPrompts'),
      ),
    );
    const isMaking = !!concepts?.thenImages || !!queue;
    nowChanged(isMaking, () =>
      fill(now, isMaking ? t('ck_creating_images') : t('w:creativeGen.action.generateImagesNow')),
    );
  }

  function paintReference() {
    const { url, assetId, name, dataUrl } = work.reference;
    const type = referenceTypeOf(work.form.referenceType).id;
    const isUpload = !!assetId;
    referenceChanged([url, assetId, dataUrl.length, type], () => {
      attachLabel.textContent = t(
        isUpload || url ? 'w:creativeGen.action.replaceImage' : 'w:creativeGen.action.uploadImage',
      );
      fill(
        reference,
        isUpload || url
          ? [
              h('img', { src: dataUrl || ctx.shown(url), alt: '' }),
              h(
                '.ns-grow',
                h(
                  'strong',
                  { dir: 'auto' },
                  name ||
                    t(url ? 'w:creativeGen.reference.websiteImage' : 'w:creativeGen.field.referenceImage'),
                ),
                h(
                  'p.ns-faint',
                  t(isUpload ? 'w:creativeGen.reference.attached' : 'w:creativeGen.reference.fromLanding'),
                ),
              ),
              button('', () => studio.isBusy() || removeReference(studio), {
                icon: 'close',
                title: t('w:creativeGen.action.removeImage'),
                small: true,
              }),
            ]
          : h(
              'div',
              h(
                'strong',
                t('w:creativeGen.upload.title', {
                  type: t(`w:creativeGen.referenceType.${type}.labelLower`),
                }),
              ),
              h('p.ns-faint', t('w:creativeGen.upload.subtitle')),
            ),
      );
    });
  }

  studio.onPaint(update);
  update();
  return h(
    'section.ck-form',
    { ariaLabel: t('w:creativeGen.brief.title') },
    h('div', h('h3', t('w:creativeGen.brief.title')), h('p.muted', t('w:creativeGen.brief.subtitle'))),
    landing.node,
    field(t('w:creativeGen.field.campaignGoal'), goal),
    h(
      '.gr-pair',
      field(t('w:creativeGen.field.imageLanguage'), language, t('w:creativeGen.note.imageLanguage')),
      field(t('w:creativeGen.field.numberOfImages'), count, t('w:creativeGen.note.numberOfImages')),
    ),
    h('.ns-stack', h('h4', t('w:creativeGen.field.placement')), placement.node),
    h('.ns-stack', h('h4', t('w:creativeGen.field.referenceType')), type.node),
    vibe.node,
    h('.ns-stack', h('h4', t('w:creativeGen.field.referenceImage')), reference, h('.ns-row', attach)),
    h('.gr-acts', addOwn, review, now),
  );
}
