// The settings window.
import { asks } from './row.ts';

interface AutoApproveRule {
  tool: string;
  scope: 'all' | 'agent';
  agentId?: string;
}

export const requests = {
  settingsProfile: asks().on('settings:profile'),
  settingsSetName: asks<[name: string], { name: string }>().on('settings:set-name'),
  settingsUsage: asks().on('settings:usage'),
  settingsNotify: asks().on('settings:notify'),
  settingsSetNotify: asks<
    [next: { channels?: string[]; email?: string }],
    { channels: string[]; email: string }
  >().on('settings:set-notify'),
  settingsSetDesktopNotify: asks<[on: boolean], boolean>().on('settings:set-desktop-notify'),
  settingsIdentity: asks().on('settings:identity'),
  settingsSetIdentity: asks<[companyName: string]>().on('settings:set-identity'),
  settingsAutoApprove: asks<[], unknown[]>().on('settings:auto-approve'),
  settingsRemoveAutoApprove: asks<[rule: AutoApproveRule], boolean>().on('settings:remove-auto-approve'),
  settingsAddAutoApprove: asks<[rule: AutoApproveRule], boolean>().on('settings:add-auto-approve'),
  settingsExports: asks<[], unknown[]>().on('settings:exports'),
  settingsStartExport: asks<[], { status: string }>().on('settings:start-export'),
};
