import { oneWrite } from '../../../../controls/one-write.ts';
import { button } from '../../../../shared/element.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { isolate } from '../../../../words/isolate.ts';
import { t } from '../../../../words/lookup.ts';
import { device, deviceLine, onDeviceChanged, reauthorizeDevice } from '../../../ground/device/index.ts';
import { renameOwner, signOut } from '../../../ground/sign-in/index.ts';
import { state } from '../../../ground/window-state.ts';
import { reading } from '../read-state.ts';
import { row, type Row } from '../row.ts';

export function accountRows(): Row[] {
  const profile = reading(() => qv2.settingsProfile());
  // the email is known from the sign-in, even if the platform can't be reached
  const email = reading(async () => state.user?.email ?? '');
  profile.onChange(() => {
    const told = profile.value()?.email;
    if (told) email.take(told);
  });

  return [
    row({
      label: 'set_name',
      about: 'set_name_desc',
      reads: profile,
      field: {
        id: 'settings-name',
        maxLength: 120,
        required: true,
        text: ({ name }) => name,
        async write(text) {
          const { name } = await qv2.settingsSetName(text);
          profile.merge({ name });
          renameOwner(name);
        },
      },
    }),
    row({ label: 'email', reads: email, says: { id: 'settings-email', text: isolate } }),
    row({
      label: 'set_security',
      about: 'set_security_desc',
      leads: { id: 'settings-security', to: 'btn-page-profile' },
    }),
    deviceRow(),
    row({
      label: 'set_signout',
      about: 'set_signout_desc',
      action: { id: 'btn-disconnect', label: 'disconnect', danger: true, run: signOut },
    }),
  ];
}

function deviceRow() {
  return row({
    label: 'device_label',
    fill({ description, slot }) {
      Object.assign(description, { id: 'settings-device', hidden: false }).append(deviceLine());
      const again = button(
        'primary',
        () => t('device_reauthorize'),
        () => oneWrite(again, reauthorizeDevice),
      );
      again.id = 'btn-reauthorize';
      slot.append(again);
      const paint = () => void (again.hidden = !device().revoked);
      paint();
      onDeviceChanged(paint);
    },
  });
}
