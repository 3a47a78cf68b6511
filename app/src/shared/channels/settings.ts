// The messages of the settings window.
import type {
  AutoApproveKey,
  AutoApproveRule,
  CompanyIdentity,
  DataExport,
  NotifyChoices,
  NotifyPrefs,
  SettingsProfile,
  UsageSummary,
} from '../records/owner-settings.ts';
import { asks } from './row.ts';

export const requests = {
  settingsProfile: asks<[], SettingsProfile>().on('settings:profile'),
  settingsSetName: asks<[name: string], { name: string }>().on('settings:set-name'),
  settingsUsage: asks<[wanted?: { agentCredits?: boolean }], UsageSummary>().inBusiness('settings:usage'),
  settingsNotify: asks<[], NotifyPrefs>().inBusiness('settings:notify'),
  settingsSetNotify: asks<[next: Partial<NotifyChoices>], NotifyChoices>().inBusiness('settings:set-notify'),
  settingsSetDesktopNotify: asks<[on: boolean], boolean>().on('settings:set-desktop-notify'),
  settingsIdentity: asks<[], CompanyIdentity>().inBusiness('settings:identity'),
  settingsSetIdentity: asks<[companyName: string], CompanyIdentity>().inBusiness('settings:set-identity'),
  settingsAutoApprove: asks<[], AutoApproveRule[]>().inBusiness('settings:auto-approve'),
  settingsRemoveAutoApprove: asks<[rule: AutoApproveKey], boolean>().inBusiness(
    'settings:remove-auto-approve',
  ),
  settingsAddAutoApprove: asks<[rule: AutoApproveKey], boolean>().inBusiness('settings:add-auto-approve'),
  settingsExports: asks<[], DataExport[]>().on('settings:exports'),
  settingsStartExport: asks<[], { status: string }>().on('settings:start-export'),
};
