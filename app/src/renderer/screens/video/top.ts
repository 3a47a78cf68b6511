// Above the studio: what went wrong, the balance with ways to add to it, and plans that bring more.
import { dollars, fixed } from '../../words/figures.ts';
import { badge, fmtDate } from '../host/index.ts';
import { button, errorNote, h, note, toldLine } from '../kits/making/index.ts';
import { livePart } from '../kits/making/live-part.ts';
import { money } from './rules.ts';
import type { Studio } from './studio.ts';
import { W } from './words.ts';

export function topOf(studio: Studio, isConfigured: boolean) {
  const { state, isAdmin, ctx } = studio;
  const error = toldLine(
    ctx,
    () => ({ text: state.error, isTrouble: true }),
    () => studio.say(''),
  );

  const credits = livePart(
    'vd-credits',
    () => [state.credits, state.checkout, String(state.creditsFailure ?? '')],
    () => {
      const { credits, checkout, creditsFailure } = state;
      if (!credits)
        return creditsFailure
          ? errorNote(creditsFailure, studio.loadCredits, W('videoStudio.err.credits'))
          : h('p.load-note', { role: 'status' }, h('span.spinner'), W('videoStudio.loading'));
      const { usd, bonusUsd, bonusEnds, packs } = credits;
      return [
        h(
          '.vd-balance',
          h('span.ns-faint', W('videoStudio.credits.label')),
          h('strong', money(usd)),
          bonusUsd > 0 &&
            h(
              'span.ns-faint',
              [
                W('videoStudio.credits.bonusLine', { bonus: fixed(bonusUsd, 2) }),
                bonusEnds &&
                  W('videoStudio.credits.bonusExpires', {
                    date: fmtDate(bonusEnds, { dateStyle: 'medium' }),
                  }),
              ]
                .filter(Boolean)
                .join(' · '),
            ),
          isAdmin && badge(W('videoStudio.credits.ownerMode'), 'accent'),
        ),
        h(
          '.vd-packs',
          packs.length > 0 && h('span.ns-faint', W('videoStudio.credits.add')),
          packs.map(({ cents, usd: price }) =>
            button(
              checkout === cents ? W('videoStudio.credits.opening') : dollars(price, 0),
              () => studio.buy(cents),
              { kind: 'plain', small: true, disabled: checkout > 0 && checkout !== cents },
            ),
          ),
        ),
        h('span.ns-faint.vd-credits-note', W('videoStudio.credits.note')),
      ];
    },
  );

  const offers = livePart(
    'vd-offers',
    () => state.credits?.offers,
    () => {
      const all = state.credits?.offers ?? [];
      return (
        all.length > 0 &&
        h(
          'details.vd-fold',
          h('summary', W('videoStudio.upgrade.heading')),
          h('p.ns-faint', W('videoStudio.upgrade.sub')),
          h(
            '.vd-offer-cards',
            all.map(({ label, price, bonus }) =>
              h(
                '.ns-card.ns-stack',
                h(
                  'div',
                  h('strong', label),
                  ` · ${W('videoStudio.upgrade.perMonth', { price: fixed(price, 0) })}`,
                ),
                h('strong', h('bdi', { dir: 'ltr' }, `+${dollars(bonus, 0)}`)),
                h('p.ns-faint', W('videoStudio.upgrade.offerBody')),
                button(W('videoStudio.upgrade.cta'), () => ctx.host.window.openScreen('upgrade'), {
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
  return [!isConfigured && note(W('videoStudio.noProvider'), 'warn'), error.node, credits.node, offers.node];
}
