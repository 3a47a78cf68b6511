// Settings that are stored on the platform.
import * as settings from '../screen-bridges/owner-settings.ts';
import { answer } from './registry.ts';

export function registerSettingsChannels() {
  answer('settings:profile', settings.readProfile);
  answer('settings:set-name', settings.setName);
  answer('settings:usage', settings.readUsage);
  answer('settings:notify', settings.readNotify);
  answer('settings:set-notify', settings.setNotify);
  answer('settings:set-desktop-notify', settings.setDesktopNotify);
  answer('settings:identity', settings.readIdentity);
  answer('settings:set-identity', settings.setIdentity);
  answer('settings:auto-approve', settings.readAutoApprove);
  answer('settings:add-auto-approve', settings.addAutoApprove);
  answer('settings:remove-auto-approve', settings.removeAutoApprove);
  answer('settings:exports', settings.readExports);
  answer('settings:start-export', settings.startExport);
}
