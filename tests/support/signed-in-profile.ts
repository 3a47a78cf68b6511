// A new profile with a signed-in owner, for tests in whose process the app's modules run.
import { openSessionSecret, saveSessionSecret } from '../../app/src/settings/session-secret.ts';
import { openSettings, saveConfig } from '../../app/src/settings/settings-record.ts';
import { useShell, type Shell } from '../../app/src/shell/index.ts';
import { practiceAccounts, type PracticePlatform } from '../../practice-platform/index.ts';

/**
 * Makes the app's modules use `shell` for windows and everything else on the desktop, and signs in the first owner of
 * the platform. Returns the profile's folder.
 */
export function openSignedIn(shell: Shell, platform: PracticePlatform): string {
  const profile = shell.app.folder('profile');
  const { id, email } = practiceAccounts[0]!;
  useShell(shell);
  openSettings(profile);
  openSessionSecret(profile, shell.secrets);
  saveConfig({ api_base: platform.address, owner_id: id });
  saveSessionSecret(platform.sessionToken(email));
  return profile;
}
