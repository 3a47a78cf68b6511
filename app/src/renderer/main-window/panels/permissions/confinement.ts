// The switch that limits agents to their work folders.
import { confines, type PolicyView } from '../../../../shared/records/permission.ts';
import { onOff } from '../../../controls/on-off.ts';
import { settingRow } from '../../../controls/setting-row.ts';
import { el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { t } from '../../../words/lookup.ts';
import { takePolicy } from '../../ground/policy/index.ts';
import { readAfterFailure } from './policy-change.ts';

export function confineSwitch() {
  const { row, text, slot } = settingRow(
    () => t('perm_confine_label'),
    () => t('perm_confine_hint'),
  );
  const notYet = text.appendChild(el('p', 'set-status warn', () => t('perm_confine_not_yet')));
  notYet.hidden = true;
  const control = onOff({ name: 'perm_confine_label', write });
  control.box.id = 'perm-confine';
  slot.append(control.toggle);

  function show({ confine, folders }: Readonly<PolicyView>) {
    control.show(confine);
    notYet.hidden = !confine || folders.some(confines);
  }
  return { row, show };
}

async function write(isOn: boolean) {
  try {
    const policy = await qv2.permissionsSetConfine(isOn);
    takePolicy(policy);
    return policy.confine;
  } catch (failure) {
    await readAfterFailure();
    throw failure;
  }
}
