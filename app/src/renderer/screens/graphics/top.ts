// Above the tabs: the free images that are left, prices, and the line that tells how the last step went.
import { formatNumber } from '../../words/figures.ts';
import { openAddress } from '../host/index.ts';
import { button, clampCount, fill, h, languageOf, outcomeLine } from '../kits/making/index.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import type { Studio } from './studio.ts';
import { COST, DEFAULT_BLOCKS, MAX_BLOCKS, targetOf } from './tables.ts';
import { t } from './words.ts';

export function topOf({ ctx, work, status, onPaint, say }: Studio) {
  const usage = h('.ns-row.gr-usage');
  const facts = h('ul.gr-facts', { ariaLabel: t('w:creativeGen.creditStrip.ariaLabel') });
  const [usageChanged, factsChanged] = [whenDifferent(), whenDifferent()];
  const upgrade = () =>
    button(t('w:creativeGen.action.upgrade'), () => ctx.host.window.openScreen('upgrade'), { small: true });

  const outcome = outcomeLine(
    ctx,
    () => ({
      text: status.error || status.notice,
      isTrouble: !!status.error,
      reason: status.creditIssue,
    }),
    () => say(''),
    () => [
      status.creditIssue === 'credits' &&
        button(t('w:creativeGen.action.freeCredits'), () => openAddress('/free-credits'), {
          small: true,
          icon: 'external',
        }),
      status.creditIssue && upgrade(),
    ],
  );

  function update() {
    const { form } = work;
    usageChanged(status.usage, () => {
      usage.hidden = !status.usage;
      fill(
        usage,
        status.usage && [h('span', t('w:creativeGen.usageBar.remaining', status.usage)), upgrade()],
      );
    });

    const target = targetOf(form.target);
    const told = [
      `${t(`w:creativeGen.target.${target.id}.label`)} / ${target.ratio}`,
      t('w:creativeGen.creditStrip.landingAutofill', { cost: COST }),
      t('w:creativeGen.creditStrip.promptSet', { cost: COST }),
      t('w:creativeGen.creditStrip.eachImage', { cost: COST }),
      languageOf(form.language).label,
      t('w:creativeGen.creditStrip.imageCount', {
        count: clampCount(form.count, MAX_BLOCKS, DEFAULT_BLOCKS),
      }),
      status.credits !== undefined &&
        t('w:creativeGen.creditStrip.creditsRemaining', { count: formatNumber(status.credits) }),
    ].filter((fact) => fact !== false);
    factsChanged(told, () =>
      fill(
        facts,
        told.map((fact) => h('li', fact)),
      ),
    );

    outcome.update();
  }
  onPaint(update);
  update();
  return [
    h('.gr-top', usage, h('.gr-head', h('h2', t('cr_gr_title')), h('p.muted', t('cr_gr_subtitle')), facts)),
    outcome.node,
  ];
}
