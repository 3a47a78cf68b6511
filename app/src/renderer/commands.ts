/**
 * The app's commands: everything that the owner can open or start, one row each. A row's key, such as "btn-tasks", is
 * also the id of the command's button, if the page has one. A command isn't listed before a feature has offered it with
 * `destinations.offer`.
 */
import type { WindowKey } from '../shared/shortcut-keys.ts';
import type { WordKey } from './words/lookup.ts';

interface Command {
  label: WordKey;
  icon?: string;
  /** The command's place in the palette before anything is typed, and more words by which a search finds it. */
  palette?: [place: number, aliases: string];
  /** The command's shortcut. Add a new shortcut to `windowKeys` in `shared/shortcut-keys.ts` first. */
  keys?: WindowKey;
  /** A second shortcut for the same command. */
  also?: WindowKey;
  /** The shortcuts also work on the sign-in view and over a dialog. */
  everywhere?: true;
}

interface MenuRow extends Command {
  icon: string;
  /** The description in the row's tooltip. */
  about: WordKey;
  /** Listed below the menu's heading "Advanced", which is folded at first. */
  advanced: boolean;
}
type More = Pick<Command, 'palette' | 'keys'>;

function row(icon: string, label: WordKey, about: WordKey, more?: More): MenuRow {
  return { icon, label, about, advanced: false, ...more };
}
const advanced: typeof row = (...given) => ({ ...row(...given), advanced: true });

/** The rows of the "···" menu, in order. The palette lists these rows too. */
const menu = {
  nav_group_work: {
    'btn-waiting': row('bell', 'waiting_title', 'nav_desc_waiting', { palette: [8, 'approvals'] }),
    'btn-tasks': row('clock', 'background_tasks', 'nav_desc_tasks'),
    'btn-time-clock': row('clock', 'time_clock_title', 'nav_desc_time_clock'),
    'btn-outreach': row('send', 'outreach_title', 'nav_desc_outreach'),
    'btn-phone': row('phone', 'phone_agents_title', 'nav_desc_phone'),
    'btn-workroom': row('layers', 'workroom_title', 'nav_desc_workroom'),
    'btn-triggers': row('bolt', 'triggers_title', 'nav_desc_triggers'),
    'btn-flows': row('steps', 'flows_title', 'nav_desc_flows'),
    'btn-skills': row('sparkle', 'skills_title', 'nav_desc_skills'),
    'btn-goals': row('target', 'goals_title', 'nav_desc_goals'),
    'btn-page-webhooks': advanced('bolt', 'page_webhooks', 'page_webhooks_desc'),
    'btn-page-voice-talk': advanced('mic', 'page_voice_talk', 'page_voice_talk_desc'),
  },
  nav_group_create: {
    'btn-social': row('globe', 'social_title', 'nav_desc_social'),
    'btn-brain': row('sparkle', 'brain_title', 'nav_desc_brain'),
    'btn-graphics': row('image', 'graphics_title', 'nav_desc_graphics'),
    'btn-design': row('palette', 'design_title', 'nav_desc_design'),
    'btn-video': row('camera', 'video_title', 'nav_desc_video'),
    'btn-avatars': row('person', 'avatars_title', 'nav_desc_avatars'),
    'btn-voice-studio': row('mic', 'voice_studio_title', 'nav_desc_voice_studio'),
    'btn-contracts': row('file', 'contracts_title', 'nav_desc_contracts'),
    'btn-studio-embed': advanced('grid', 'studio_title', 'nav_desc_studio'),
    'btn-page-ideas': row('sparkle', 'page_ideas', 'page_ideas_desc'),
    'btn-page-gallery': row('image', 'page_gallery', 'page_gallery_desc'),
    'btn-page-app-hub': advanced('layers', 'page_app_hub', 'page_app_hub_desc'),
  },
  nav_group_insight: {
    'btn-all-businesses': row('layers', 'biz_title', 'biz_intro'),
    'btn-business-overview': row('hierarchy', 'overview_title', 'overview_intro'),
    'btn-truth': advanced('shield', 'truth_title', 'nav_desc_truth'),
    'btn-activity': advanced('clock', 'local_activity_title', 'nav_desc_local_activity'),
    'btn-credits': row('chart', 'credits_title', 'nav_desc_credits'),
    'btn-budgets': advanced('gauge', 'budgets_title', 'nav_desc_budgets'),
    'btn-screens': advanced('display', 'screens_title', 'nav_desc_screens'),
    'btn-mailbox': advanced('mail', 'mailbox_title', 'nav_desc_mailbox'),
    'btn-switching': advanced('layers', 'sw_title', 'sw_intro', { palette: [3, 'switching scan'] }),
    'btn-apps': row('grid', 'apps_title', 'nav_desc_apps'),
    'btn-page-systems': advanced('display', 'page_systems', 'page_systems_desc'),
  },
  nav_group_setup: {
    'btn-hierarchy': row('hierarchy', 'hierarchy_title', 'nav_desc_hierarchy'),
    'btn-agent-archive': advanced('clock', 'archived_agents', 'archive_hint'),
    'btn-connections': row('plug', 'plugins_title', 'nav_desc_connections', {
      palette: [7, 'plugins mcp connections'],
    }),
    'btn-page-channels': advanced('globe', 'page_channels', 'page_channels_desc'),
    'btn-vault': advanced('lock', 'vault_title', 'nav_desc_vault'),
    'btn-permissions': advanced('shield', 'permissions_title', 'nav_desc_permissions'),
    'btn-page-agent-perms': advanced('shield', 'page_agent_perms', 'page_agent_perms_desc'),
    'btn-page-api-keys': advanced('lock', 'page_api_keys', 'page_api_keys_desc'),
    'btn-page-mcp': advanced('plug', 'page_mcp', 'page_mcp_desc'),
    'btn-page-workspace': advanced('gear', 'page_workspace', 'page_workspace_desc'),
    'btn-page-profile': row('person', 'page_profile', 'page_profile_desc'),
    'btn-settings': row('gear', 'settings', 'set_nav_desc', {
      palette: [11, 'settings preferences account notifications language'],
      keys: 'MOD+,',
    }),
  },
  nav_group_help: {
    'btn-page-help': row('bell', 'page_help', 'page_help_desc'),
    'btn-page-feature-request': row('sparkle', 'page_feature_request', 'page_feature_request_desc'),
  },
} satisfies Partial<Record<WordKey, object>>;

const others = {
  'btn-core': { label: 'core_title', icon: 'target' },
  'btn-team-live': { label: 'team_live_title', icon: 'team', keys: 'MOD+Shift+T' },
  'btn-keys': { label: 'perm_keys_title' },
  'btn-plan': { label: 'plan_manage' },
  'btn-plan-upgrade': { label: 'upgrade' },
  'btn-open-updates': { label: 'updates_title' },
  'btn-diagnostics': { label: 'diagnostics', icon: 'gauge', palette: [9, 'diagnostics'] },
  'btn-agents-home': { label: 'agents', keys: 'MOD+1' },
  'btn-apps-home': { label: 'apps_title', icon: 'grid', palette: [4, 'apps studio'], keys: 'MOD+2' },
  'btn-search-agents': { label: 'agents', icon: 'team', palette: [2, 'agents teams'] },
  'btn-commands': { label: 'commands_title', keys: 'MOD+K', also: 'MOD+Shift+K' },
  'btn-shortcuts': {
    label: 'kb_help',
    icon: 'list',
    palette: [1, 'shortcuts keyboard'],
    keys: 'MOD+/',
    also: 'F1',
    everywhere: true,
  },
  'btn-split': { label: 'split_kb', keys: 'MOD+\\' },
  'btn-build-system': { label: 'build_system', icon: 'layers', palette: [5, 'build studio'] },
  'btn-create-image': { label: 'create_image', icon: 'image', palette: [6, 'image'] },
  'btn-attach': { label: 'attach', icon: 'file' },
  'btn-region': { label: 'region_title', icon: 'camera' },
  'btn-new-agent': { label: 'create_agent_title' },
  'btn-search-conversations': { label: 'nav_kb_search_all', keys: 'MOD+Shift+F' },
  'btn-conversation-archive': {
    label: 'arch_title',
    icon: 'clock',
    palette: [10, 'archive archived restore conversations'],
  },
  'btn-new-chat': { label: 'new_chat', icon: 'plus', palette: [0, 'new conversation chat'], keys: 'MOD+N' },
  'btn-conversations': { label: 'conversations' },
  'btn-agent-card': { label: 'agent_card' },
} satisfies Record<string, Command>;

const commands = {
  ...menu.nav_group_work,
  ...menu.nav_group_create,
  ...menu.nav_group_insight,
  ...menu.nav_group_setup,
  ...menu.nav_group_help,
  ...others,
};

export type DestinationId = keyof typeof commands;
export const destinationIds = Object.keys(commands) as DestinationId[];

export const commandOf = (id: DestinationId): Command & { icon: string } => ({
  icon: 'display',
  ...commands[id],
});

export const menuGroups = Object.entries(menu).map(([heading, rows]) => ({
  heading: heading as WordKey,
  rows: Object.entries<MenuRow>(rows).map(([id, row]) => ({ id: id as DestinationId, ...row })),
}));
export type DestinationRow = (typeof menuGroups)[number]['rows'][number];
