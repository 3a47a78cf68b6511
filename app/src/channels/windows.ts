import { textOrJson } from '../foundation/outside-values.ts';
import { platformArguments } from '../platform/address.ts';
import { leaveVisit } from '../platform/caller.ts';
import { shell } from '../shell/index.ts';
import { hideLauncher, openMainFromLauncher, resizeLauncher } from '../windows/launcher.ts';
import { stepTextSize } from '../windows/text-size.ts';
import { focusPage } from '../windows/window-keys.ts';
import { answer } from './registry.ts';

export function registerWindowChannels() {
  answer('launcher:hide', () => {
    hideLauncher();
    return true;
  });
  answer('launcher:resize', (height) => {
    resizeLauncher(height);
    return true;
  });
  answer('launcher:open-main', (agentId) => {
    openMainFromLauncher(agentId);
    return true;
  });
  answer('app:zoom', stepTextSize);
  answer('window:leave-visit', (visit) => leaveVisit(textOrJson(visit)));
  answer('window:focus-page', focusPage);
  answer('app:autostart', async (value) => {
    const { startAtLogin } = shell.desktop;
    if (typeof value === 'boolean') await startAtLogin.set(value, ['--hidden', ...platformArguments()]);
    return startAtLogin.isOn();
  });
}
