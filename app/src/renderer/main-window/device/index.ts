// This computer as a device of the account. Once the platform has forgotten it, only the owner makes it one again.
import { qv2 } from '../../shared/qv2.ts';
import { t } from '../../words/lookup.ts';
import { hideNotice, showNotice } from '../layout/index.ts';
import { whenSignedIn } from '../sign-in/index.ts';

export function startDevice() {
  qv2.onDeviceRevoked(() => paintDeviceState({ revoked: true }));
  whenSignedIn(refreshAppInfo, { wait: false });
}

async function refreshAppInfo() {
  paintDeviceState({ revoked: (await qv2.appInfo()).device_revoked });
}

function paintDeviceState({ revoked }: { revoked: boolean }) {
  if (!revoked) return hideNotice('device');
  showNotice('device', {
    title: () => t('device_revoked_title'),
    body: () => t('device_revoked_body'),
    tone: 'info',
    compact: true,
    actionLabel: () => t('device_reauthorize'),
    action: reauthorizeDevice,
  });
}

async function reauthorizeDevice() {
  const answer = await qv2.reauthorizeDevice();
  if (!answer.ok) throw new Error(answer.reason);
  paintDeviceState({ revoked: false });
}
