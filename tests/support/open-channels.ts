// Opens the channels for connections, media, screens and settings, without a browser and with a signed-in owner.
import { onTestFinished } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { openSessionSecret, saveSessionSecret } from '../../app/src/settings/session-secret.ts';
import { openSettings, saveConfig } from '../../app/src/settings/settings-record.ts';
import { makeShellInMemory } from '../../app/src/shell/in-memory.ts';
import { useShell } from '../../app/src/shell/index.ts';
import { registerConnectionChannels } from '../../app/src/channels/connections.ts';
import { registerMediaChannels } from '../../app/src/channels/media.ts';
import { registerScreenChannels } from '../../app/src/channels/screens.ts';
import { registerSettingsChannels } from '../../app/src/channels/settings.ts';

export async function openChannels() {
  const platform = await startPracticePlatform();
  onTestFinished(() => platform.stop());
  const shell = makeShellInMemory();
  useShell(shell);
  openSettings(shell.app.folder('profile'));
  openSessionSecret(shell.app.folder('profile'), shell.secrets);
  saveSessionSecret(platform.sessionToken('dana@practice.example'));
  saveConfig({ api_base: platform.address, owner_id: 'owner-dana' });
  shell.showBusiness('business-bakery');
  registerMediaChannels();
  registerScreenChannels();
  registerConnectionChannels();
  registerSettingsChannels();
  return { platform, shell, ask: shell.ask, openBusiness: shell.showBusiness };
}
