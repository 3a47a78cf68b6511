// The note shown while the permissions file is damaged: why agents are refused, with "try again" and "start over".
import { MARK, messageOf } from '../../../../shared/error-mark.ts';
import { POLICY_BROKEN } from '../../../../shared/records/permission.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { sayWhy } from '../../../controls/one-write.ts';
import { button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { takePolicy } from '../../ground/policy/index.ts';

export const saysBroken = (failure: unknown) => MARK.exec(messageOf(failure))?.[2] === POLICY_BROKEN;

export function brokenNote(reopen: () => unknown): HTMLElement {
  const why = el('p', 'broken-why', () => t('perm_broken'));
  why.role = 'alert';
  const startOver = busyButton('primary', () => t('perm_start_over'), beginAnew);
  const ways = el('div', 'broken-ways');
  ways.append(
    button('ghost', () => t('request_retry'), reopen),
    startOver,
  );
  const note = el('div', 'fail-note broken-policy');
  note.dataset.writeRow = '';
  note.append(
    why,
    el('p', '', () => t('perm_broken_hint')),
    ways,
  );

  async function beginAnew() {
    try {
      takePolicy(await qv2.permissionsBeginAnew());
      if (note.isConnected) reopen();
    } catch (failure) {
      sayWhy(startOver, () => friendlyError(failure, 'set_not_saved'), failure);
    }
  }
  return note;
}
