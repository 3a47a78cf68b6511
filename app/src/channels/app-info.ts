/** Facts about the app and this computer, the clipboard, and links. */
import { hostname } from 'node:os';
import { hasTeamCanvas } from '../pages/live-team.ts';
import {
  appDomain,
  avatarConsole,
  avatarScript,
  checkoutHost,
  defaultPlatform,
} from '../platform/address.ts';
import { diagnostics } from '../session/diagnostics.ts';
import { buildView } from '../settings/build-identity.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { AnswerOf } from '../shared/channels.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { AppInfo } from '../shared/records/basics.ts';
import { isWebAddress } from '../shared/web-address.ts';
import { shell } from '../shell/index.ts';
import { answer } from './registry.ts';

export function registerAppInfoChannels() {
  answer('app:info', appInfo);
  answer('app:diagnostics', diagnostics);
  answer('clipboard:copy', async (text = '') => {
    await shell.desktop.clipboard.writeText(text);
    return true;
  });
  answer('shell:open', openLink);
}

async function openLink(url: string): Promise<AnswerOf<'shell:open'>> {
  if (!isWebAddress(url)) return { ok: false, error: 'only http(s) links open outside the app' };
  try {
    await shell.desktop.openAddress(url);
    return { ok: true };
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}

function appInfo(): AppInfo {
  const {
    device_id = '',
    device_name = '',
    device_revoked,
    server_protocol_version = 0,
    second_site_domain = '',
    shared_brain_identities = [],
  } = loadConfig();
  return {
    ...buildView(),
    device_id,
    device_name: device_name.split(' · ')[0] || hostname(),
    device_revoked: Boolean(device_revoked),
    server_protocol_version,
    platform_origin: new URL(defaultPlatform()).origin,
    app_domain: appDomain(),
    avatar_script: avatarScript(),
    avatar_console: avatarConsole(),
    checkout_host: checkoutHost(),
    second_site_domain,
    shared_brain_identities,
    has_team_canvas: hasTeamCanvas(),
  };
}
