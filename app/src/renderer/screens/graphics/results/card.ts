// The card of a concept: its image and versions, and buttons for all that can be made of it.
import {
  copyAndTell,
  field,
  fill,
  h,
  button,
  icon,
  picturesDialog,
  rest,
  select,
  setText,
  textarea,
} from '../../kits/making/index.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { serverDate } from '../../../shared/platform-time.ts';
import { duplicate } from '../concepts.ts';
import { generateOne, revise } from '../images.ts';
import { mayRemove } from '../may-remove.ts';
import { imagePrompt } from '../prompts.ts';
import { showVersion, type Result } from '../records.ts';
import { useAsReference } from '../reference.ts';
import type { Studio } from '../studio.ts';
import { COST, TARGETS } from '../tables.ts';
import { t } from '../words.ts';

/** A file name that every system accepts. */
const fileNameOf = (name = '') => `${name.replace(/[^\w-]+/g, '-').replace(/^-$/, '') || 'creative'}.png`;

export function conceptCard(
  studio: Studio,
  first: Result,
  positionOf: (id: string) => number,
): LiveRow<Result> {
  const { ctx, work } = studio;
  let concept = first;
  const change = (patch: Partial<Result>) => {
    Object.assign(concept, patch);
    studio.touch();
  };
  const act = (work: () => unknown) => () => (studio.isBusy() ? undefined : work());

  const picture = h('.gr-picture');
  const favorite = button('', () => {
    change({ favorite: !concept.favorite });
    studio.paint();
  });
  favorite.className = 'gr-heart';
  favorite.dataset.tip = favorite.ariaLabel = t('cr_gr_favorite');
  const name = h('h4', { dir: 'auto', 'data-row-name': '' });
  const error = h('p.failure', { role: 'alert', dir: 'auto' });

  const versions = select([], undefined, { ariaLabel: t('cr_gr_pick_version') });
  versions.onchange = () => {
    if (!showVersion(concept, Number(versions.value))) return;
    studio.touch();
    studio.paint();
  };
  const versionRow = h('label.ns-row.gr-version', h('span.ns-faint', t('cr_gr_version')), versions);

  const description = textarea({ oninput: () => change({ visualPrompt: description.value }) });
  const copyDescription = button(t('cr_gr_copy_desc'), () => copyAndTell(imagePrompt(concept, work.form)), {
    icon: 'copy',
    small: true,
  });
  const edit = h(
    'details.gr-fold',
    { open: !first.imageUrl },
    h('summary', t('cr_gr_desc_edit')),
    h('.ns-stack', field(t('cr_gr_desc_label'), description), h('.ns-row', copyDescription)),
  );

  const notes = textarea({
    rows: 2,
    placeholder: t('cr_gr_refine_ph'),
    oninput() {
      change({ revisionNotes: notes.value });
      updateApply();
    },
  });
  const apply = button([t('cr_gr_apply_edit'), price()], () => revise(studio, concept), { kind: 'plain' });
  const refine = h(
    'details.gr-fold',
    h('summary', t('cr_gr_refine')),
    h('.ns-stack', field(t('ck_what_should_change'), notes), h('.ns-row', apply)),
  );
  const updateApply = () => rest(studio.isBusy() || !notes.value.trim(), apply);

  const makeLabel = h('span');
  const make = button([makeLabel, price()], () => generateOne(studio, concept), { kind: 'plain' });
  const save = button(
    t('cr_gr_open_save'),
    () => ctx.saveMade([{ address: concept.imageUrl ?? '', name: fileNameOf(concept.angle) }]),
    { icon: 'file' },
  );

  const copy = button(
    t('ck_duplicate'),
    act(() => duplicate(studio, concept)),
    { icon: 'copy' },
  );
  const reference = button(
    t('cr_gr_use_reference'),
    act(() => {
      useAsReference(studio, concept.imageUrl ?? '', t('cr_gr_used_as_reference'));
      studio.openTab('images');
    }),
    { icon: 'image' },
  );
  const remove = button(
    t('remove'),
    act(async () => {
      if (concept.imageUrl && !(await mayRemove(studio.ctx, t('remove')))) return;
      work.blocks = work.blocks.filter(({ id }) => id !== concept.id);
      studio.touch();
      studio.paint();
    }),
    { icon: 'trash', kind: 'danger' },
  );
  const adapt = select([
    { value: '', label: t('cr_gr_pick_format') },
    ...TARGETS.map(({ id, ratio }) => ({
      value: id,
      label: `${t(`w:creativeGen.target.${id}.label`)} · ${ratio}`,
    })),
  ]);
  // the choice needs a button of its own: on a closed list, arrow keys change the value with each press
  const addAdapted = button(
    t('add'),
    act(() => duplicate(studio, concept, adapt.value)),
    { kind: 'plain' },
  );
  const updateAdapt = () => rest(studio.isBusy() || !adapt.value, addAdapted);
  adapt.onchange = updateAdapt;
  const adaptField = h(
    'div',
    h('.ns-row.gr-beside', field(t('cr_gr_adapt'), adapt), addAdapted),
    h('p.ns-faint', t('cr_gr_adapt_hint')),
  );
  const more = h(
    'details.gr-fold',
    h('summary', t('cr_gr_more')),
    h('.ns-stack', h('.ns-row', copy, reference, remove), adaptField),
  );

  const [pictureChanged, versionsChanged] = [whenDifferent(), whenDifferent()];
  const hadImage = whenDifferent();

  function update(next: Result) {
    concept = next;
    const { imageUrl = '', angle, versions: made = [], activeVersion } = concept;
    const isRunning = studio.images.isUnderWay(concept.id);
    const isBusy = studio.isBusy();
    const title = angle || `${t('cr_gr_concept')} ${positionOf(concept.id) + 1}`;
    setText(name, title);
    favorite.ariaPressed = String(!!concept.favorite);
    favorite.textContent = concept.favorite ? '♥' : '♡';
    error.hidden = !concept.error;
    if (error.textContent !== (concept.error ?? '')) error.textContent = concept.error ?? '';

    pictureChanged([imageUrl, isRunning], () => paintPicture(imageUrl, isRunning));
    versionRow.hidden = !made.length;
    versionsChanged([made.map(({ generatedAt }) => generatedAt), activeVersion], () => {
      const clock = new Intl.DateTimeFormat(ctx.lang, { hour: '2-digit', minute: '2-digit' });
      fill(
        versions,
        made.map(({ generatedAt }, at) => {
          const time = serverDate(generatedAt);
          return h('option', { value: at }, [
            at + 1,
            !Number.isNaN(time.getTime()) && generatedAt && ` · ${clock.format(time)}`,
          ]);
        }),
      );
      versions.value = String(activeVersion ?? made.length - 1);
    });
    if (description.value !== (concept.visualPrompt ?? '')) description.value = concept.visualPrompt ?? '';
    if (notes.value !== (concept.revisionNotes ?? '')) notes.value = concept.revisionNotes ?? '';
    hadImage(!!imageUrl, () => {
      for (const part of [refine, save, reference, adaptField]) part.hidden = !imageUrl;
      if (!edit.contains(document.activeElement)) edit.open = !imageUrl;
      makeLabel.textContent = t(imageUrl ? 'cr_gr_variation' : 'cr_gr_generate_one');
    });
    rest(isBusy, versions, description, notes, make, copy, reference, remove, adapt);
    updateApply();
    updateAdapt();
  }

  function paintPicture(imageUrl: string, isRunning: boolean) {
    const enlarge = () =>
      picturesDialog(ctx.host, { urls: [ctx.shown(imageUrl)], caption: () => name.textContent });
    fill(
      picture,
      imageUrl
        ? h(
            'button.gr-enlarge',
            { type: 'button', ariaLabel: t('cr_gr_enlarge'), onclick: enlarge },
            h('img', { src: ctx.shown(imageUrl), alt: '', loading: 'lazy' }),
          )
        : h('.gr-placeholder', !isRunning && icon('image', 20), !isRunning && t('cr_gr_concept_ready')),
      isRunning && h('.gr-running', { role: 'status' }, h('span.spinner'), t('cr_gr_creating_image')),
    );
  }

  const row = h(
    'article.gr-card',
    { tabIndex: -1 },
    h('.gr-frame', picture, favorite),
    h('.gr-card-body', name, error, versionRow, edit, refine, h('.ns-row', make, save), more),
  );
  update(first);
  return { row, update };
}

const price = () => h('span.gr-price', `· ${t('cr_gr_price', { cost: COST })}`);
