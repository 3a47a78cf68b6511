// Moves a planned post, or content that isn't planned yet (an item), to a cell, by the same rules for mouse and keys.
import { hhmm, partsInZone } from '../../../../shared/zoned-time.ts';
import { networkLabel } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { dayText, postTime } from '../post-time.ts';
import type { Slot, Suggestion } from '../post-records.ts';
import type { Item } from '../records.ts';
import { dayKey } from '../../../../shared/zoned-time.ts';
import { named, t } from '../words.ts';
import { ahead, hasHour, timeOn } from './times.ts';
import type { ShownDay } from './window.ts';

export interface Target {
  /** The network of the cell's row. In the month view, which has no such rows, the filter's network, if any. */
  platform: string;
  day: ShownDay;
  /** The hour of the cell; only in the day view. */
  hour?: number;
}

/** What the owner is moving: the post itself, since the calendar may show other days by the time it is dropped. */
export type Carried = { slot: Slot; item?: undefined } | { item: Item; slot?: undefined };

export const titleOf = ({ slot, item }: Carried) => (slot ?? item).title;

export const cellKey = (platform: string, day: string, hour?: number) => `${platform}|${day}|${hour ?? ''}`;

export function hintOf({ isOwn, posts, window }: Suggestion) {
  const w = named('insights.windows', window);
  return isOwn ? t('gantt.recommendedOwn', { n: posts, w }) : t('gantt.recommendedGeneral');
}

/** The time of a new post in a cell: the suggested one, else the cell's hour, or 10:00 for a whole day. */
export function newTime(
  { platform, day, hour }: Target,
  suggestions: readonly Suggestion[],
  zone: string,
): { at: number; hint: string } {
  const suggestion =
    platform &&
    suggestions.find((one) => {
      const clock = partsInZone(one.at, zone);
      return (
        one.platform === platform && dayKey(clock) === day.key && (hour === undefined || clock.h === hour)
      );
    });
  if (suggestion) return { at: ahead(suggestion.at), hint: hintOf(suggestion) };
  return { at: timeOn(day, hour ?? 10, 0, zone), hint: '' };
}

/** When a post dropped on `target` is published. Undefined in its own cell, or in an hour that a clock change skips. */
export function timeHere(
  { slot }: Carried,
  target: Target,
  suggestions: readonly Suggestion[],
  zone: string,
): number | undefined {
  const { platform, day, hour } = target;
  if (hour !== undefined && !hasHour(day, hour, zone)) return undefined;
  if (!slot) return newTime(target, suggestions, zone).at;
  const own = partsInZone(slot.at, zone);
  const isAtHome =
    dayKey(own) === day.key &&
    (hour === undefined || own.h === hour) &&
    (!platform || platform === slot.platform);
  return isAtHome ? undefined : timeOn(day, hour ?? own.h, own.mi, zone);
}

/** Whether the post got the chosen time. False if that time has passed or is skipped by a clock change. */
export function isAsWanted({ at: from }: Slot, { day, hour }: Target, at: number, zone: string) {
  const [own, given] = [partsInZone(from, zone), partsInZone(at, zone)];
  return dayKey(given) === day.key && given.h === (hour ?? own.h) && given.mi === own.mi;
}

/** The time of day, together with the day if `at` isn't on the target's day. */
export function timeLabel(at: number, { day }: Target, zone: string) {
  const clock = partsInZone(at, zone);
  return dayKey(clock) === day.key ? hhmm(clock) : `${dayText(clock)}, ${hhmm(clock)}`;
}

/** A sentence for screen readers: to which day, time and network the carried post would move. */
export function describe(carried: Carried, target: Target, at: number | undefined, hub: Hub) {
  const { day, hour } = target;
  const zone = hub.zone();
  if (hour !== undefined && !hasHour(day, hour, zone)) return t('gantt.noTarget');
  const platform = target.platform || carried.slot?.platform || carried.item?.platforms[0] || '';
  const when = postTime(at ?? carried.slot?.at ?? 0, zone);
  return platform ? t('gantt.target', { p: networkLabel(platform), t: when }) : when;
}
