// Above the tabs: free images left, what things cost, and the one line that tells how the last step went.
import { openAddress } from '../host/index.ts';
import { button, clamp, fill, h, languageOf } from '../kits/making/index.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import type { Studio } from './studio.ts';
import { COST, DEFAULT_BLOCKS, MAX_BLOCKS, targetOf } from './tables.ts';
import { T, W } from './words.ts';

export function topOf({ ctx, work, status, onPaint }: Studio): HTMLElement {
  const usage = h('.ns-row.gr-usage');
  const facts = h('ul.gr-facts', { ariaLabel: W('creativeGen.creditStrip.ariaLabel') });
  const alert = h('.ns-row.gr-alert');
  const [usageChanged, factsChanged, alertChanged] = [whenDifferent(), whenDifferent(), whenDifferent()];
  const upgrade = () =>
    ctx.host.window.hasScreen('upgrade') &&
    button(W('creativeGen.action.upgrade'), () => ctx.host.window.openScreen('upgrade'), { small: true });

  function update() {
    const { form } = work;
    usageChanged(status.usage, () => {
      usage.hidden = !status.usage;
      fill(usage, status.usage && [h('span', W('creativeGen.usageBar.remaining', status.usage)), upgrade()]);
    });

    const target = targetOf(form.target);
    const told = [
      `${W(`creativeGen.target.${target.id}.label`)} / ${target.ratio}`,
      W('creativeGen.creditStrip.landing', { cost: COST }),
      W('creativeGen.creditStrip.prompts', { cost: COST }),
      W('creativeGen.creditStrip.image', { cost: COST }),
      languageOf(form.language).shown,
      W('creativeGen.creditStrip.images', { count: clamp(form.count, 1, MAX_BLOCKS, DEFAULT_BLOCKS) }),
      status.credits !== undefined && W('creativeGen.notice.creditsRemaining', { count: status.credits }),
    ].filter((fact) => fact !== false);
    factsChanged(told, () =>
      fill(
        facts,
        told.map((fact) => h('li', fact)),
      ),
    );

    const { notice, error, creditIssue } = status;
    alertChanged([notice, error, creditIssue], () => {
      alert.hidden = !(notice || error);
      fill(
        alert,
        h('p', { role: error ? 'alert' : 'status', class: error ? 'ck-error' : '' }, error || notice),
        creditIssue === 'credits' &&
          button(W('creativeGen.action.freeCredits'), () => openAddress('/free-credits'), {
            small: true,
            icon: 'external',
          }),
        creditIssue && upgrade(),
      );
    });
  }
  onPaint(update);
  update();
  return h(
    '.gr-top',
    usage,
    h('.gr-head', h('h2', T('cr_gr_title')), h('p.muted', T('cr_gr_subtitle')), facts),
    alert,
  );
}
