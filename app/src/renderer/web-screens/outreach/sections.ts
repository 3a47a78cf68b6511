// The sections of the audience. To add one, add a row.
import { deferredFeature } from '../kit/index.ts';
import type { SectionProps } from './audience.ts';
import type { TextKey } from './words.ts';

/** The sections, in the order of their tabs. */
export const AUDIENCE_SECTIONS = {
  lists: deferredFeature<SectionProps>(() => import('./contacts/list-directory.tsx')),
  contacts: deferredFeature<SectionProps>(() => import('./contacts/contact-directory.tsx')),
  workflows: deferredFeature<SectionProps>(
    () => import('./workflows/workflows.tsx'),
    () => import('../messages/words/he.json'),
  ),
  campaigns: deferredFeature<SectionProps>(
    () => import('./sends/campaigns.tsx'),
    () => import('../messages/words/he.json'),
  ),
  scheduled: deferredFeature<SectionProps>(
    () => import('./sends/scheduled-sends.tsx'),
    () => import('../messages/words/he.json'),
  ),
  conversations: deferredFeature<SectionProps>(() => import('./conversations/conversations.tsx')),
  templates: deferredFeature<SectionProps>(
    () => import('./templates/templates.tsx'),
    () => import('../messages/words/he.json'),
  ),
  analytics: deferredFeature<SectionProps>(() => import('./analytics/analytics.tsx')),
  permissions: deferredFeature<SectionProps>(() => import('./permissions/permissions.tsx')),
  settings: deferredFeature<SectionProps>(() => import('./settings/settings-tabs.tsx')),
};

export type AudienceSection = keyof typeof AUDIENCE_SECTIONS;

export const sectionIds = Object.keys(AUDIENCE_SECTIONS) as AudienceSection[];
export const labelOf = (section: AudienceSection): TextKey => `tabs.${section}`;

/** Other names that links use for the sections. */
const aliases: Record<string, string> = {
  'mailing-lists': 'lists',
  mailing_lists: 'lists',
  broadcasts: 'campaigns',
  history: 'campaigns',
  messages: 'conversations',
  inbox: 'conversations',
  chats: 'conversations',
};

/** Finds the section for a word in the address. Any unknown word leads to the section with the contact lists. */
export function normalizeAudienceSection(word = ''): AudienceSection {
  const given = word.trim().toLowerCase();
  return sectionIds.find((id) => id === (aliases[given] ?? given)) ?? 'lists';
}

export const audienceSectionPath = (section: string, query = '') =>
  `/audiences/${normalizeAudienceSection(section)}${query && `?${query.replace(/^\?/, '')}`}`;
