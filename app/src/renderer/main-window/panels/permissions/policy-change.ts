// Parts shared by the sections of the permissions: how a change is made, and which agent an entry is for.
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
 * Changes the permissions. Controls show a change only once it is in force. After a failure the policy is read again,
 * and the failure shows in the control's row, or below the section if that row is gone.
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
      if (place) sayWhy(place, () => friendlyError(failure, 'set_not_saved'), failure);
    }
  });
}

/** The foot of a section. If a change fails and its row is gone by then, the foot shows the error. */
export function sectionFoot(...content: HTMLElement[]): HTMLElement {
  const foot = el('div', 'section-foot');
  foot.dataset.writeRow = '';
  foot.append(...content);
  return foot;
}

/** Reads the permissions after a failed change. A second failure is only logged: the owner sees the first. */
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
  return !agentId || agentId === EVERY_AGENT ? t('all_agents') : agentName(agentId) || agentId;
}
