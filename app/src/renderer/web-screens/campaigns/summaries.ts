// A campaign in a few words, for the preview beside its fields and for the last look.
import { asList, asRecord, asText } from '../../screens/host/index.ts';
import { joined } from '../../words/figures.ts';
import { formatUtcStamp } from '../messages/send-times.ts';
import type { Speech } from '../runtime/index.ts';
import type { CampaignForm } from './campaign-form.ts';

type Says = Pick<Speech, 'say'>;

export function audienceSourceSummary(
  { audience_scope, list_ids }: CampaignForm,
  lists: { id: string; name: string }[],
  { say }: Says,
): string {
  if (audience_scope === 'all') return say('All contacts');
  const chosen = new Set(list_ids);
  return joined(...lists.filter(({ id }) => chosen.has(id)).map(({ name }) => name));
}

export function audienceFilterSummary({ filters }: CampaignForm, { say }: Says): string {
  const tags = (key: string, sentence: (tags: string) => string) => {
    const chosen = asList(filters[key]).map(asText);
    return chosen.length ? sentence(chosen.join(', ')) : '';
  };
  return joined(
    filters.engagement ? say('Includes a message activity condition') : '',
    asList(filters.field_numeric).length ? say('Includes numeric field conditions') : '',
    tags('tags_any', (all) => say('Any tag: {0}', [all])),
    tags('tags_all', (all) => say('All tags: {0}', [all])),
    tags('tags_none', (all) => say('Exclude tags: {0}', [all])),
    asText(filters.search),
    ...Object.entries(asRecord(filters.field_equals)).map(([field, value]) => `${field}: ${String(value)}`),
  );
}

export const zoneName = (zone: string) => zone.replaceAll('_', ' ');

/** When a campaign begins that has one time. */
export function startSummary(
  { send_strategy, send_window_start_at }: CampaignForm,
  { say, lang }: Pick<Speech, 'say' | 'lang'>,
): string {
  if (send_window_start_at) return formatUtcStamp(send_window_start_at, lang);
  return send_strategy === 'spread' ? say('Starts after final confirmation') : say('Date not set');
}
