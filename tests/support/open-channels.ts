// Opens the channels for connections, media, screens and settings, without a browser and with a signed-in owner.
import { onTestFinished } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { makeShellInMemory } from '../../app/src/shell/in-memory.ts';
import { registerConnectionChannels } from '../../app/src/channels/connections.ts';
import { registerMediaChannels } from '../../app/src/channels/media.ts';
import { registerScreenChannels } from '../../app/src/channels/screens.ts';
import { registerSettingsChannels } from '../../app/src/channels/settings.ts';
import { openSignedIn } from './signed-in-profile.ts';

export async function openChannels() {
  const platform = await startPracticePlatform();
  onTestFinished(() => platform.stop());
  const shell = makeShellInMemory();
  openSignedIn(shell, platform);
  shell.showBusiness('business-bakery');
  registerMediaChannels();
  registerScreenChannels();
  registerConnectionChannels();
  registerSettingsChannels();
  return { platform, shell, ask: shell.ask, openBusiness: shell.showBusiness };
}
