// The minutes that visitors' calls spend: how many are left, what further ones cost, and how long the latest calls
// were. The owner pays for minutes in the browser.
import { fmtDate, h, partOf, paymentPage, repaint, waitingNote } from '../../host/index.ts';
import { button, note, type Child } from '../../kits/making/index.ts';
import type { Library } from '../library.ts';
import { openedOutside } from '../site.ts';
import { t, word } from '../words.ts';
import { formatCents, readMinutes, wholeMinutes, type Minutes } from './balance.ts';

const MOST_CALLS = 10;

const nameOf = (id: string) => word(`a:minutesCopy.names.${id}`) || id;
const dayOf = (time: string) => fmtDate(time, { day: 'numeric', month: 'long' });

/** Resolves when the dialog is closed. */
export async function minutesDialog({ ctx, routes }: Library): Promise<void> {
  const body = h('.ns-stack.av-minutes');
  let told: Minutes | undefined;
  let hasFailed = false;
  let hasOpened = false;
  const part = partOf(ctx.host);
  /**
   * Opens the payment pages. Each has a key: "topup", a package's id, or "portal" for the page where the owner manages
   * the subscription.
   */
  const payment = paymentPage(part.ctx, 'avatar minutes', {
    changed: () => paint(),
    opened: () => void (hasOpened = true),
    failed: () => void (hasFailed = true),
  });

  async function load() {
    try {
      told = readMinutes(await routes.minutes());
    } catch {
      hasFailed = true;
    }
    paint();
  }

  /** Opens the page whose address `ask` returns. A missing address, or one that didn't open, counts as a failure. */
  const leadTo = (what: string, ask: () => Promise<string>) => () => {
    hasFailed = hasOpened = false;
    return payment.open(what, ask, async (address) => {
      if (!(await openedOutside(ctx, address))) throw new Error('The page did not open');
    });
  };

  function left({ balance, packages }: Minutes): Child {
    const { publicSeconds, trialSeconds, package: current, renews } = balance;
    const [paid, trial] = [wholeMinutes(publicSeconds), wholeMinutes(trialSeconds)];
    const size = packages.find(({ id }) => id === current)?.minutes ?? '';
    return [
      h(
        '.av-left',
        h('span.ns-faint', t('a:minutesCopy.left')),
        h('strong', [paid]),
        h('span', t('a:minutesCopy.minutesUnit')),
      ),
      trial > 0 &&
        h('p.ns-faint', t(paid ? 'a:minutesCopy.trialLeft' : 'a:minutesCopy.trialOnly', { minutes: trial })),
      h(
        'p',
        current
          ? t('a:minutesCopy.package', { name: nameOf(current), minutes: size })
          : t('a:minutesCopy.noPackage'),
        !!current && !!renews && ` · ${t('a:minutesCopy.renews', { date: dayOf(renews) })}`,
      ),
    ];
  }

  function offers({ balance, packages, topup, currency, canBuy }: Minutes): Child {
    const current = balance.package;
    const card = ({ id, minutes, cents }: Minutes['packages'][number]) => {
      const isCurrent = id === current;
      const label = isCurrent ? 'current' : current ? 'switchTo' : 'choose';
      return h(
        'li.ns-card.ns-stack',
        { class: isCurrent && 'chosen' },
        h('h4', { 'data-row-name': '' }, nameOf(id)),
        h('p', t('a:minutesCopy.minutesMonth', { minutes })),
        h('strong', t('a:minutesCopy.perMonth', { price: formatCents(cents, currency) })),
        h(
          'p.ns-faint',
          t('a:minutesCopy.perMinute', { price: formatCents(Math.round(cents / (minutes || 1)), currency) }),
        ),
        button(
          t(payment.isOpening(id) ? 'a:minutesCopy.redirecting' : `a:minutesCopy.${label}`),
          leadTo(id, () => routes.checkout('package', id)),
          { kind: isCurrent ? 'plain' : 'primary', disabled: isCurrent || !canBuy },
        ),
      );
    };
    return [
      h('h3', t('a:minutesCopy.packagesTitle')),
      h('ul.ns-cards.av-packages', packages.map(card)),
      current && h('p.ns-faint', t('a:minutesCopy.switchHelp')),
      h(
        '.ns-row',
        h(
          '.ns-grow',
          h('h4', t('a:minutesCopy.topupTitle', { minutes: topup.minutes })),
          h('p.ns-faint', t('a:minutesCopy.topupHelp', { price: formatCents(topup.cents, currency) })),
        ),
        button(
          t(payment.isOpening('topup') ? 'a:minutesCopy.redirecting' : 'a:minutesCopy.buyTopup'),
          leadTo('topup', () => routes.checkout('topup')),
          { kind: 'plain', icon: 'plus', disabled: !canBuy },
        ),
      ),
      current &&
        h(
          '.ns-row',
          button(t('a:minutesCopy.manage'), leadTo('portal', routes.portal), { icon: 'external' }),
        ),
    ];
  }

  const usage = ({ usage: calls }: Minutes): Child => [
    h('h3', t('a:minutesCopy.usageTitle')),
    calls.length
      ? h(
          'ul.av-usage',
          calls.slice(0, MOST_CALLS).map(({ endedAt, seconds }) =>
            h(
              'li',
              h('span', dayOf(endedAt)),
              h(
                'span',
                t('a:minutesCopy.seconds', {
                  minutes: wholeMinutes(seconds),
                  seconds: String(Math.floor(seconds % 60)).padStart(2, '0'),
                }),
              ),
            ),
          ),
        )
      : h('p.ns-faint', t('a:minutesCopy.usageEmpty')),
  ];

  function content(): Child {
    if (!told) return !hasFailed && waitingNote(t('a:minutesCopy.loading'));
    if (!told.isManaged) return h('p', t('a:minutesCopy.ownAccount'));
    return [
      left(told),
      !told.hasPaidPlan &&
        h(
          '.ns-row',
          h('p.ns-grow', t('a:minutesCopy.needsPlan')),
          button(t('a:minutesCopy.seePlans'), () => ctx.openOutside('/pricing'), { icon: 'external' }),
        ),
      offers(told),
      h('h3', t('a:minutesCopy.rulesTitle')),
      h(
        'ul.av-rules',
        h('li', t('a:minutesCopy.ruleLength')),
        h('li', t('a:minutesCopy.ruleVisitor', { calls: told.callsADay })),
        h('li', t('a:minutesCopy.ruleEmpty')),
        h('li', t('a:minutesCopy.ruleNotice')),
      ),
      usage(told),
    ];
  }

  function paint() {
    if (!ctx.alive) return;
    repaint(body, () => [
      h('p.muted', t('a:minutesCopy.intro')),
      hasOpened && note(t('cr_av_minutes_browser'), 'ok'),
      hasFailed && note(t('a:minutesCopy.failed'), 'error'),
      content(),
    ]);
  }

  paint();
  void load();
  await ctx.dialog(t('a:minutesCopy.title'), body, [{ label: t('close'), value: null }]);
  part.leave();
}
