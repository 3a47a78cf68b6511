// Every place that the "···" menu can name, in its order; the palette finds them too. A row shows once its destination is offered.
import { t, type WordKey } from '../../../words/lookup.ts';
import { searchable } from '../../../words/searchable.ts';
import type { DestinationId } from '../../ground/layout/index.ts';

export interface DestinationRow {
  id: DestinationId;
  icon: string;
  label: WordKey;
  description: WordKey;
  /** Folded away under "Advanced". */
  advanced: boolean;
}

export interface DestinationGroup {
  heading: WordKey;
  rows: DestinationRow[];
}

function row(id: DestinationId, icon: string, label: WordKey, description: WordKey): DestinationRow {
  return { id, icon, label, description, advanced: false };
}

const advanced: typeof row = (...given) => ({ ...row(...given), advanced: true });

export const DESTINATIONS: DestinationGroup[] = [
  {
    heading: 'nav_group_work',
    rows: [
      row('btn-inbox', 'bell', 'waiting_title', 'nav_desc_waiting'),
      row('btn-tasks', 'clock', 'background_tasks', 'nav_desc_tasks'),
      row('btn-time-clock', 'clock', 'time_clock_title', 'nav_desc_time_clock'),
      row('btn-outreach', 'send', 'outreach_title', 'nav_desc_outreach'),
      row('btn-phone', 'phone', 'phone_agents_title', 'nav_desc_phone'),
      row('btn-workroom', 'layers', 'workroom_title', 'nav_desc_workroom'),
      row('btn-triggers', 'bolt', 'triggers_title', 'nav_desc_triggers'),
      row('btn-flows', 'steps', 'flows_title', 'nav_desc_flows'),
      row('btn-skills', 'sparkle', 'skills_title', 'nav_desc_skills'),
      row('btn-goals', 'target', 'goals_title', 'nav_desc_goals'),
      advanced('btn-page-webhooks', 'bolt', 'page_webhooks', 'page_webhooks_desc'),
      advanced('btn-page-voice-talk', 'mic', 'page_voice_talk', 'page_voice_talk_desc'),
    ],
  },
  {
    heading: 'nav_group_create',
    rows: [
      row('btn-social', 'globe', 'social_title', 'nav_desc_social'),
      row('btn-brain', 'sparkle', 'brain_title', 'nav_desc_brain'),
      row('btn-graphics', 'image', 'graphics_title', 'nav_desc_graphics'),
      row('btn-design', 'palette', 'design_title', 'nav_desc_design'),
      row('btn-video', 'camera', 'video_title', 'nav_desc_video'),
      row('btn-avatars', 'person', 'avatars_title', 'nav_desc_avatars'),
      row('btn-voice-studio', 'mic', 'voice_studio_title', 'nav_desc_voice_studio'),
      row('btn-contracts', 'file', 'contracts_title', 'nav_desc_contracts'),
      advanced('btn-studio-embed', 'grid', 'studio_title', 'nav_desc_studio'),
      row('btn-page-ideas', 'sparkle', 'page_ideas', 'page_ideas_desc'),
      row('btn-page-gallery', 'image', 'page_gallery', 'page_gallery_desc'),
      advanced('btn-page-app-hub', 'layers', 'page_app_hub', 'page_app_hub_desc'),
    ],
  },
  {
    heading: 'nav_group_insight',
    rows: [
      row('btn-all-businesses', 'layers', 'biz_title', 'biz_intro'),
      row('btn-business-overview', 'hierarchy', 'overview_title', 'overview_intro'),
      advanced('btn-truth', 'shield', 'truth_title', 'nav_desc_truth'),
      advanced('btn-activity', 'clock', 'local_activity_title', 'nav_desc_local_activity'),
      row('btn-credits', 'chart', 'credits_title', 'nav_desc_credits'),
      advanced('btn-budgets', 'gauge', 'budgets_title', 'nav_desc_budgets'),
      advanced('btn-screens', 'display', 'screens_title', 'nav_desc_screens'),
      advanced('btn-mailbox', 'mail', 'mailbox_title', 'nav_desc_mailbox'),
      advanced('btn-switching', 'layers', 'sw_title', 'sw_intro'),
      row('btn-apps', 'grid', 'apps_title', 'nav_desc_apps'),
      advanced('btn-page-systems', 'display', 'page_systems', 'page_systems_desc'),
    ],
  },
  {
    heading: 'nav_group_setup',
    rows: [
      row('btn-hierarchy', 'hierarchy', 'hierarchy_title', 'nav_desc_hierarchy'),
      advanced('btn-agent-archive', 'clock', 'archived_agents', 'archive_hint'),
      row('btn-connections', 'plug', 'plugins_title', 'nav_desc_connections'),
      advanced('btn-page-channels', 'globe', 'page_channels', 'page_channels_desc'),
      advanced('btn-vault', 'lock', 'vault_title', 'nav_desc_vault'),
      advanced('btn-permissions', 'shield', 'permissions_title', 'nav_desc_permissions'),
      advanced('btn-page-agent-perms', 'shield', 'page_agent_perms', 'page_agent_perms_desc'),
      advanced('btn-page-api-keys', 'lock', 'page_api_keys', 'page_api_keys_desc'),
      advanced('btn-page-mcp', 'plug', 'page_mcp', 'page_mcp_desc'),
      advanced('btn-page-workspace', 'gear', 'page_workspace', 'page_workspace_desc'),
      row('btn-page-profile', 'person', 'page_profile', 'page_profile_desc'),
      row('btn-settings', 'gear', 'settings', 'set_nav_desc'),
    ],
  },
  {
    heading: 'nav_group_help',
    rows: [
      row('btn-page-help', 'bell', 'page_help', 'page_help_desc'),
      row('btn-page-feature-request', 'sparkle', 'page_feature_request', 'page_feature_request_desc'),
    ],
  },
];

/** The usable rows that hold the search text in their name or description. A group without any is left out. */
export function findRows(searchText: string, isUsable: (id: DestinationId) => boolean) {
  const query = searchable(searchText).trim();
  const isFound = ({ id, label, description }: DestinationRow) =>
    isUsable(id) && [label, description].some((key) => searchable(t(key)).includes(query));
  const found = DESTINATIONS.map(({ heading, rows }) => ({ heading, rows: rows.filter(isFound) }));
  return {
    groups: found
      .map(({ heading, rows }) => ({ heading, rows: rows.filter(({ advanced }) => !advanced) }))
      .filter(({ rows }) => rows.length),
    advanced: found.flatMap(({ rows }) => rows.filter(({ advanced }) => advanced)),
  };
}
