import { outcomeBar } from '../../../controls/outcome-bar.ts';
import { h, loadedView, type ScreenContext } from '../../host/index.ts';
import type { ProfileRecord } from '../profile-record.ts';
import { t } from '../words.ts';
import { passwordPanel } from './password-panel.ts';
import { readSecurity, type AccountSecurity } from './routes.ts';
import { securityActions } from './security-actions.ts';
import { signInsPanel, trailPanel } from './sign-ins-panel.ts';
import { twoStepPanel } from './two-step-panel.ts';

export function securityTab(ctx: ScreenContext, record: ProfileRecord): HTMLElement {
  let security: AccountSecurity | undefined;

  function paint() {
    if (!security) return;
    for (const panel of [twoStep, signIns, trail]) panel.paint(security);
  }
  const actions = securityActions(ctx, {
    paint,
    reload: () => view.reload(),
    onRefused: () => twoStep.dropCode(),
  });
  const twoStep = twoStepPanel(ctx, actions);
  const signIns = signInsPanel(ctx, actions);
  const trail = trailPanel();
  const panels = h('.ns-stack', twoStep.node, signIns.node, trail.node);
  const view = loadedView(ctx, {
    key: 'security',
    load: () => readSecurity(ctx),
    paint(answer) {
      security = answer;
      paint();
      return panels;
    },
    failed: t('profile_security_failed'),
  });
  return h('.ns-stack', passwordPanel(ctx, record), outcomeBar(actions.line), view.node);
}
