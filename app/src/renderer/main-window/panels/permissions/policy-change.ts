// What the sections of the policy share: how a change is made, and whom an entry is for.
import { EVERY_AGENT, type PolicyView } from '../../../../shared/records/permission.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { sayWhy } from '../../../controls/one-write.ts';
import { el } from '../../../shared/element.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { agentName } from '../../ground/place/index.ts';
import { refreshPolicy, takePolicy } from '../../ground/policy/index.ts';

export interface PolicySection {
  section: HTMLElement;
  show(policy: Readonly<PolicyView>): void;
}

/**
 * Controls show only what is in force. A failure is told in the control's row after a fresh read, or in the foot of its
 * section when that read has taken the row away.
 */
export function changePolicy(control: HTMLElement, change: () => Promise<PolicyView>) {
  const section = control.closest<HTMLElement>('.panel-section');
  return whileBusy(control, async () => {
    for (const earlier of section?.querySelectorAll('.write-why') ?? []) earlier.remove();
    try {
      takePolicy(await change());
    } catch (failure) {
      await readAfterFailure();
      const place = control.isConnected ? control : section?.querySelector<HTMLElement>('.section-foot');
      if (place) sayWhy(place, () => friendlyError(failure, 'set_not_saved'));
    }
  });
}

/** Under a section's rows: where a failure is told that has no row. */
export function sectionFoot(...content: HTMLElement[]): HTMLElement {
  const foot = el('div', 'section-foot');
  foot.dataset.writeRow = '';
  foot.append(...content);
  return foot;
}

/** The failure of the change is the one that is told. */
export function readAfterFailure() {
  return refreshPolicy().catch((failure) => console.error('The permissions were not read', failure));
}

export function removeButton(remove: () => Promise<PolicyView>): HTMLButtonElement {
  const control = iconButton(
    'trash',
    () => t('remove'),
    () => changePolicy(control, remove),
    15,
  );
  return control;
}

export function whoMay(agentId: string): string {
  return !agentId || agentId === EVERY_AGENT ? t('perm_all_agents') : agentName(agentId) || agentId;
}
