// The choice of a model and of its settings: length, resolution and aspect ratio.
import { fixed } from '../../../words/figures.ts';
import { button, field, h, input, note } from '../../kits/making/index.ts';
import type { Child } from '../../host/index.ts';
import { livePart, type LivePart } from '../../kits/making/live-part.ts';
import type { Model } from '../records.ts';
import { lengthsOf, modelOf, money, withModel, type Choices } from '../rules.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';

export const chip = (label: Child, isOn: boolean, choose: () => unknown) =>
  h('button.vd-chip', { type: 'button', ariaPressed: String(isOn), onclick: () => void choose() }, label);

export const chips = (name: string, ...children: Child[]) =>
  h('.vd-chips', { role: 'group', ariaLabel: name }, children);

/** The models whose notes are translated. Other notes are shown only in English. */
const noted = [
  'seedance-2.5',
  'seedance-2',
  'seedance-2-fast',
  'seedance-2-mini',
  'fal-kling-16-std',
  'fal-kling-16-pro',
  'fal-wan-21',
  'heygen-avatar',
  'flux-3-video',
  'magi-2',
] as const;

export function modelChoices(studio: Studio): LivePart[] {
  const { state, isAdmin, ctx } = studio;
  const model = () => modelOf(state.meta, state.choices);
  /** Changes a choice, and asks for the new price. */
  function choose(change: Partial<Choices>) {
    Object.assign(state.choices, change);
    studio.askQuote();
    studio.paint();
  }

  function pick(one: Model) {
    if (!one.isSelectable) return;
    state.choices = withModel(state.choices, state.meta, one);
    if (one.provider === 'heygen') void studio.loadPeople();
    choose({});
  }

  function noteOf({ id, note: own }: Model) {
    const known = noted.find((one) => one === id);
    if (known) return t(`w:videoStudio.modelNote.${known}`);
    return ctx.lang === 'en' ? own : '';
  }

  function estimate({ id }: Model) {
    const price = Number(Object(state.meta.pricing[id])[state.choices.resolution]);
    if (!isAdmin || !price) return null;
    return h(
      'span.ns-faint',
      `~${money(price * state.choices.duration)} `,
      t('w:videoStudio.model.perSecond', { price: fixed(price, 2) }),
    );
  }

  const models = livePart(
    'ns-stack',
    () => [
      state.meta.models,
      state.choices.model,
      isAdmin && [state.choices.resolution, state.choices.duration],
    ],
    () => [
      h(
        'div',
        h('h4', t('w:videoStudio.model.label')),
        h('p.ns-faint', t('w:videoStudio.model.cheaperHint')),
      ),
      h(
        '.vd-models',
        { role: 'group', ariaLabel: t('w:videoStudio.model.label') },
        state.meta.models.map((one) =>
          h(
            'button.vd-model',
            {
              type: 'button',
              ariaPressed: String(one.id === model().id),
              disabled: !one.isSelectable,
              onclick: () => pick(one),
            },
            h('span', one.label, !one.isSelectable && [' ', h('span.ns-badge', t('cr_vd_coming_soon'))]),
            estimate(one),
            noteOf(one) && h('span.ns-faint', noteOf(one)),
          ),
        ),
      ),
    ],
  );

  const lacksKey = () => {
    const { provider } = model();
    if (provider === 'fal' && isAdmin && state.meta.lacksKey.fal) return 'fal';
    return provider === 'bfl' && state.meta.lacksKey.bfl ? 'bfl' : undefined;
  };
  const keys = livePart('', lacksKey, () => {
    const provider = lacksKey();
    if (!provider) return null;
    const box = input({ type: 'password', dir: 'ltr', autocomplete: 'off', placeholder: `${provider}-…` });
    async function save() {
      const key = box.value.trim();
      if (!key) return;
      studio.say('');
      try {
        await studio.routes.saveKey(provider!, key);
        box.value = '';
        await studio.loadModels();
      } catch (failure) {
        studio.sayFailed(failure, t('w:videoStudio.err.saveKeyFailed'));
      }
    }
    return h(
      '.ns-card.ns-stack',
      note(t(provider === 'fal' ? 'w:videoStudio.fal.needKey' : 'w:videoStudio.bfl.needKey'), 'warn'),
      field(t('ck_api_key'), box, t('w:videoStudio.key.storedNote')),
      h('.ns-row', button(t('w:videoStudio.key.save'), save, { kind: 'plain' })),
    );
  });

  const duration = livePart(
    'ns-stack',
    () => [state.choices.isLong, state.choices.duration, model()],
    () => {
      const { isLong, duration: current } = state.choices;
      const one = model();
      if (isLong) return null;
      if (one.provider === 'heygen') return h('p.ns-faint', t('w:videoStudio.heygen.durationNote'));
      const name = t('w:videoStudio.duration.label');
      const shown = h('span', `${current}s`);
      const heading = h('h4', name, ' ', shown);
      if (one.durations)
        return [
          heading,
          chips(
            name,
            one.durations.map((length) =>
              chip(`${length}s`, length === current, () => choose({ duration: length })),
            ),
          ),
        ];
      const { least, most } = lengthsOf(state.meta, one);
      const slider: HTMLInputElement = h('input', {
        type: 'range',
        min: least,
        max: most,
        step: 1,
        value: Math.min(most, Math.max(least, current)),
        ariaLabel: name,
        oninput: () => void (shown.textContent = `${slider.value}s`),
        onchange: () => choose({ duration: Number(slider.value) }),
      });
      return [heading, slider];
    },
  );

  const resolution = livePart(
    'ns-stack',
    () => [state.choices.resolution, state.meta.resolutions, model()],
    () => {
      const name = t('w:videoStudio.resolution.label');
      const { provider, resolutions } = model();
      return [
        h('h4', name),
        provider === 'fal'
          ? h('p.ns-faint', t('w:videoStudio.resolution.native'))
          : chips(
              name,
              state.meta.resolutions
                .filter((one) => !resolutions || resolutions.includes(one))
                .map((one) => chip(one, one === state.choices.resolution, () => choose({ resolution: one }))),
            ),
      ];
    },
  );

  const aspect = livePart(
    'ns-stack',
    () => [state.choices.aspect, state.meta.aspects],
    () => [
      h('h4', t('w:videoStudio.aspect.label')),
      chips(
        t('w:videoStudio.aspect.label'),
        state.meta.aspects.map((one) =>
          chip(one === 'auto' ? t('w:videoStudio.aspect.auto') : one, one === state.choices.aspect, () => {
            state.choices.aspect = one;
            studio.paint();
          }),
        ),
      ),
    ],
  );
  return [models, keys, duration, resolution, aspect];
}
