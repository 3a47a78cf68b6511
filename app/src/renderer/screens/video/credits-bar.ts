// Above the studio: failures, the balance with packs to buy, and plans that include more credit.
import { dollars, fixed } from '../../words/figures.ts';
import { badge, fmtDay } from '../host/index.ts';
import { button, errorNote, h, note, outcomeLine } from '../kits/making/index.ts';
import { livePart } from '../kits/making/live-part.ts';
import { money } from './rules.ts';
import type { Studio } from './studio.ts';
import { t } from './words.ts';

/** An invisible placeholder as high as the balance, so that the form below it doesn't move when the balance arrives. */
const creditsToCome = () => [
  h(
    '.vd-balance',
    h('span.ns-faint', t('w:videoStudio.credits.label')),
    h('strong', { role: 'status', ariaLabel: t('w:videoStudio.loading') }, h('span.spinner')),
  ),
  h(
    '.vd-packs.vd-to-come',
    { inert: true },
    button(dollars(10, 0), () => {}, { kind: 'plain', small: true }),
  ),
  h('span.ns-faint.vd-credits-note', t('w:videoStudio.credits.note')),
];

export function creditsBar(studio: Studio, isConfigured: boolean) {
  const { state, isAdmin, ctx } = studio;
  const error = outcomeLine(
    ctx,
    () => ({ text: state.error, isTrouble: true }),
    () => studio.say(''),
  );

  const credits = livePart(
    'vd-credits',
    () => [
      state.credits,
      state.credits?.packs.find(({ cents }) => studio.isPaying(cents)),
      String(state.creditsFailure ?? ''),
    ],
    () => {
      const { credits, creditsFailure } = state;
      if (!credits)
        return creditsFailure
          ? errorNote(creditsFailure, studio.loadCredits, t('w:videoStudio.err.credits'))
          : creditsToCome();
      const { usd, bonusUsd, bonusEnds, packs } = credits;
      return [
        h(
          '.vd-balance',
          h('span.ns-faint', t('w:videoStudio.credits.label')),
          h('strong', money(usd)),
          bonusUsd > 0 &&
            h(
              'span.ns-faint',
              [
                t('w:videoStudio.credits.bonusLine', { bonus: fixed(bonusUsd, 2) }),
                bonusEnds &&
                  t('w:videoStudio.credits.bonusExpires', {
                    date: fmtDay(bonusEnds),
                  }),
              ]
                .filter(Boolean)
                .join(' · '),
            ),
          isAdmin && badge(t('w:videoStudio.credits.ownerMode'), 'accent'),
        ),
        h(
          '.vd-packs',
          packs.length > 0 && h('span.ns-faint', t('w:videoStudio.credits.add')),
          packs.map(({ cents, usd: price }) =>
            button(
              studio.isPaying(cents) ? t('w:videoStudio.credits.opening') : dollars(price, 0),
              () => studio.buy(cents),
              { kind: 'plain', small: true, disabled: studio.isPaying() && !studio.isPaying(cents) },
            ),
          ),
        ),
        h('span.ns-faint.vd-credits-note', t('w:videoStudio.credits.note')),
      ];
    },
  );

  const isWaiting = () => !state.credits && !state.creditsFailure;
  const offers = livePart(
    'vd-offers',
    () => [state.credits?.offers, isWaiting()],
    () => {
      if (isWaiting())
        return h(
          'details.vd-fold.vd-to-come',
          { inert: true },
          h('summary', t('w:videoStudio.upgrade.heading')),
        );
      const all = state.credits?.offers ?? [];
      return (
        all.length > 0 &&
        h(
          'details.vd-fold',
          h('summary', t('w:videoStudio.upgrade.heading')),
          h('p.ns-faint', t('w:videoStudio.upgrade.sub')),
          h(
            '.vd-offer-cards',
            all.map(({ label, price, bonus }) =>
              h(
                '.ns-card.ns-stack',
                h(
                  'div',
                  h('strong', label),
                  ` · ${t('w:videoStudio.upgrade.perMonth', { price: fixed(price, 0) })}`,
                ),
                h('strong', h('bdi', { dir: 'ltr' }, `+${dollars(bonus, 0)}`)),
                h('p.ns-faint', t('w:videoStudio.upgrade.offerBody')),
                button(t('w:videoStudio.upgrade.cta'), () => ctx.host.window.openScreen('upgrade'), {
                  kind: 'plain',
                  small: true,
                }),
              ),
            ),
          ),
        )
      );
    },
  );

  studio.onPaint(() => [error, credits, offers].forEach((part) => part.update()));
  return [
    !isConfigured && note(t('w:videoStudio.noProvider'), 'warn'),
    error.node,
    credits.node,
    offers.node,
  ];
}
