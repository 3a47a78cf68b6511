// A watch is a trigger that regularly asks a connected service, such as Gmail, for news. Here are the content of its
// form, the presets that fill the form, and the trigger made from it.
import type { Trigger, Written } from '../../../../shared/records/panel.ts';

export const BLANK_WATCH = {
  name: '',
  provider: '',
  path: '',
  item_path: '',
  dedup_path: 'id',
  fire_when: 'new',
  time_field: '',
  lead_minutes: '10',
  instructions: '',
  interval_minutes: '5',
};

export type TypedWatch = typeof BLANK_WATCH;

/** Presets for a watch. Their words are `watch_<key>_name` and `watch_<key>_instructions` in the word table. */
export const WATCH_PRESETS = {
  gmail: { provider: 'gmail', path: 'users/me/messages?q=in:inbox is:unread', item_path: 'messages' },
  calendar: {
    provider: 'google_calendar',
    path: 'calendars/primary/events',
    item_path: 'items',
    fire_when: 'time_before',
    time_field: 'start.dateTime',
  },
  lead: { provider: 'pipedrive', path: 'leads', item_path: 'data' },
  ticket: {
    provider: 'zendesk',
    path: 'tickets.json?sort_by=created_at&sort_order=desc',
    item_path: 'tickets',
  },
} satisfies Record<string, Partial<TypedWatch>>;

const minutes = (typed: string, usual: number) => Math.max(1, Number(typed) || usual);

export function watchTrigger(typed: TypedWatch, usualInstructions: string): Written<Trigger> {
  const provider = typed.provider.trim().toLowerCase();
  const instructions = typed.instructions.trim() || usualInstructions;
  const interval_minutes = minutes(typed.interval_minutes, 5);
  const watch = {
    provider,
    path: typed.path.trim(),
    item_path: typed.item_path.trim(),
    dedup_path: typed.dedup_path.trim() || 'id',
    fire_when: typed.fire_when,
    interval_minutes,
    instructions,
    ...(typed.fire_when === 'time_before' && {
      time_field: typed.time_field.trim() || 'start.dateTime',
      lead_minutes: minutes(typed.lead_minutes, 10),
    }),
  };
  return {
    name: typed.name.trim() || `${provider} watch`,
    trigger_type: 'watch',
    status: 'active',
    instructions,
    schedule: { type: 'interval', interval_minutes },
    metadata: { watch },
  };
}
