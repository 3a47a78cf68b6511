// The form for a video. Text boxes are never rebuilt; other parts are painted again only when their data has changed.
import { fixed } from '../../../words/figures.ts';
import { button, h, setText } from '../../kits/making/index.ts';
import { livePart } from '../../kits/making/live-part.ts';
import { modelOf, money, PROMPT_MAX, seconds } from '../rules.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';
import { avatarPickers } from './avatar.ts';
import { modelChoices } from './choices.ts';
import { longMode } from './long-mode.ts';
import { referenceStrip } from './references.ts';
import { countedBox } from './texts.ts';

export function videoForm(studio: Studio) {
  const { state, isAdmin } = studio;
  const isSummary = () => state.choices.isLong && state.choices.isManual;
  const label = livePart('', isSummary, () =>
    isSummary()
      ? [
          h(
            'h4',
            t('w:videoStudio.form.videoSummary'),
            ' ',
            h('span.ns-faint', t('w:videoStudio.form.galleryLabelOnly')),
          ),
          h('p.ns-faint', t('w:videoStudio.form.summaryNote')),
        ]
      : h('h4', t('w:videoStudio.form.prompt')),
  );
  const prompt = countedBox(
    {
      rows: 5,
      maxLength: PROMPT_MAX,
      placeholder: t('w:videoStudio.form.promptPlaceholder'),
      ariaLabel: t('w:videoStudio.form.prompt'),
    },
    (text) => {
      state.texts.prompt = text;
      studio.paint();
    },
  );
  const references = referenceStrip(studio);
  const [models, keys, ...settings] = modelChoices(studio);
  const avatar = avatarPickers(studio);
  const long = longMode(studio);

  const quote = livePart(
    'vd-quote',
    () => [state.quote, studio.missing(), modelOf(state.meta, state.choices).provider],
    () => {
      if (modelOf(state.meta, state.choices).provider === 'heygen')
        return h('p.ns-faint', t('w:videoStudio.quote.heygenBilled'));
      if (state.quote.state === 'unknown') return h('p.ns-faint', t('cr_vd_price_unknown'));
      if (state.quote.state === 'loading') return h('p.ns-faint', { role: 'status' }, t('ck_price_checking'));
      const known = studio.quoted();
      if (!known) return null;
      const { usd, duration, model, resolution, segments } = known;
      const missing = studio.missing();
      return [
        h(
          'p',
          t(isAdmin ? 'w:videoStudio.quote.providerEstimate' : 'w:videoStudio.quote.thisVideoCosts'),
          ' ',
          h('strong', money(usd)),
          isAdmin && ` ${t('w:videoStudio.quote.adminNotCharged')}`,
        ),
        h(
          'p.ns-faint',
          [
            seconds(duration),
            model,
            resolution,
            segments > 1 && t('w:videoStudio.quote.metaShots', { count: segments }),
          ]
            .filter(Boolean)
            .join(' · '),
        ),
        missing > 0 && h('p.ck-error', t('w:videoStudio.quote.addMore', { amount: fixed(missing / 100, 2) })),
      ];
    },
  );
  const generate = button('', studio.generate, { kind: 'primary' });

  function update() {
    for (const part of [label, references, models, keys, avatar, long, ...settings, quote]) part?.update();
    prompt.show(state.texts.prompt);
    const { isGenerating, choices } = state;
    const price = studio.quoted();
    const name = isGenerating
      ? t('w:videoStudio.generate.sending')
      : [
          choices.isLong
            ? t('w:videoStudio.generate.long', { duration: seconds(choices.longDuration) })
            : t('w:videoStudio.generate.short'),
          price && money(price.usd),
        ]
          .filter(Boolean)
          .join(' · ');
    setText(generate, name);
    generate.ariaBusy = isGenerating ? 'true' : null; // also if ordered before the screen was reopened
    generate.disabled = !isGenerating && !studio.canGenerate();
  }
  studio.onPaint(update);
  update();

  return {
    node: h(
      'section.ck-form.vd-form',
      {
        ...{ ariaLabel: t('w:videoStudio.form.title') },
        ...{ oninput: studio.keep, onchange: studio.keep },
      },
      h('h3', t('w:videoStudio.form.title')),
      h('.ns-stack', label.node, prompt.node),
      references.node,
      models?.node,
      keys?.node,
      avatar.node,
      long.node,
      settings.map(({ node }) => node),
      quote.node,
      h('.ns-stack', generate, h('p.ns-faint', t('w:videoStudio.generate.background'))),
    ),
    focus: () => prompt.box.focus(),
  };
}
