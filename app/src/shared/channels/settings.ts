// The settings window.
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
  settingsUsage: asks<[wanted?: { agentCredits?: boolean }], UsageSummary>().on('settings:usage'),
  settingsNotify: asks<[], NotifyPrefs>().on('settings:notify'),
  settingsSetNotify: asks<[next: Partial<NotifyChoices>], NotifyChoices>().on('settings:set-notify'),
  settingsSetDesktopNotify: asks<[on: boolean], boolean>().on('settings:set-desktop-notify'),
  settingsIdentity: asks<[], CompanyIdentity>().on('settings:identity'),
  settingsSetIdentity: asks<[companyName: string], CompanyIdentity>().on('settings:set-identity'),
  settingsAutoApprove: asks<[], AutoApproveRule[]>().on('settings:auto-approve'),
  settingsRemoveAutoApprove: asks<[rule: AutoApproveKey], boolean>().on('settings:remove-auto-approve'),
  settingsAddAutoApprove: asks<[rule: AutoApproveKey], boolean>().on('settings:add-auto-approve'),
  settingsExports: asks<[], DataExport[]>().on('settings:exports'),
  settingsStartExport: asks<[], { status: string }>().on('settings:start-export'),
};
