// Results of published posts, compared with the median of their network, and what the best posts have in common.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { partsInZone, zoneOrUtc } from '../../app/src/shared/zoned-time.ts';
import type { Hub, Item, Post } from './records.ts';

const ENOUGH_FOR_MEDIAN = 3;
const ENOUGH_FOR_INSIGHT = 5;

interface Result {
  post: Post;
  item: Item;
  /** The post's views, else its reach or impressions. Undefined until it has any of these. */
  score: number | undefined;
}

interface Filter {
  businesses: string[];
  platform: string;
}

function resultsOf({ posts, items }: Hub, { businesses, platform }: Filter): Result[] {
  return posts.flatMap((post) => {
    const item = items.find(({ id }) => id === post.item_id);
    if (!item || post.status !== 'published') return [];
    if (businesses.length && !businesses.includes(item.business_id)) return [];
    if (platform && post.platform !== platform) return [];
    const { views, reach, impressions } = post.metrics;
    return [{ post, item, score: views ?? reach ?? impressions }];
  });
}

function median(values: number[]): number {
  const sorted = values.toSorted((one, other) => one - other);
  const middle = sorted.length / 2;
  return ((sorted[Math.floor(middle)] ?? 0) + (sorted[Math.ceil(middle) - 1] ?? 0)) / 2;
}

function grouped(results: Result[], keyOf: (result: Result) => string) {
  const groups = new Map<string, Result[]>();
  for (const result of results) groups.set(keyOf(result), [...(groups.get(keyOf(result)) ?? []), result]);
  return groups;
}

const groupOf = ({ item, post }: Result) => `${item.business_id}|${post.platform}`;
const scoresOf = (results: Result[]) => results.flatMap(({ score }) => score ?? []);

export function libraryOf(hub: Hub, filter: Filter, days: number, words: string) {
  const all = resultsOf(hub, { businesses: [], platform: '' });
  const since = days ? Date.now() - days * DAY_MS : 0;
  return resultsOf(hub, filter)
    .filter(({ post, item }) => {
      if (Date.parse(`${post.scheduled_at}Z`) < since) return false;
      return item.title.toLowerCase().includes(words.toLowerCase());
    })
    .sort((one, other) => other.post.scheduled_at.localeCompare(one.post.scheduled_at))
    .map((result) => {
      const { post, item, score } = result;
      const scores = scoresOf(all.filter((one) => groupOf(one) === groupOf(result)));
      const usual = median(scores);
      const isComparable = score !== undefined && scores.length >= ENOUGH_FOR_MEDIAN;
      const factor = isComparable ? Math.round((score / usual) * 10) / 10 : null;
      return {
        id: post.id,
        item_id: item.id,
        title: item.title,
        business_id: item.business_id,
        platform: post.platform,
        poster_url: item.versions.at(-1)?.poster_url || item.versions.at(-1)?.media_url || '',
        published_at: post.scheduled_at,
        post_url: post.post_url,
        window: post.window,
        metrics: post.metrics,
        verdict: verdictOf(score, factor),
        vs_median: factor,
      };
    });
}

function verdictOf(score: number | undefined, factor: number | null) {
  if (score === undefined) return 'no_data';
  if (factor === null) return 'too_few';
  return factor >= 1.3 ? 'worked' : factor <= 0.7 ? 'did_not' : 'average';
}

export function insightsOf(hub: Hub, filter: Filter, zone: string) {
  const groups = grouped(
    resultsOf(hub, filter).filter(({ score }) => score !== undefined),
    groupOf,
  );
  return [...groups.values()].map((results) => {
    const { item, post } = results[0]!;
    const head = { business_id: item.business_id, platform: post.platform, posts: results.length };
    if (results.length < ENOUGH_FOR_INSIGHT) return { ...head, missing: true, top: [], bottom: [] };
    const ranked = results.toSorted((one, other) => other.score! - one.score!);
    const entry = ({ item: { id, title }, score }: Result) => ({ item_id: id, title, score });
    const [best_window, worst_window] = extremes(results, 'window', (one) => windowOf(one, zone));
    const [best_length, worst_length] = extremes(results, 'length', lengthOf);
    return {
      ...head,
      ...{ best_window, worst_window, best_length, worst_length },
      top: ranked.slice(0, 3).map(entry),
      bottom: ranked.slice(-2).reverse().map(entry),
    };
  });
}

function extremes(results: Result[], name: string, keyOf: (result: Result) => string) {
  const ranked = [...grouped(results, keyOf)]
    .map(([key, own]) => ({ [name]: key, posts: own.length, median_score: median(scoresOf(own)) }))
    .sort((one, other) => Number(other.median_score) - Number(one.median_score));
  return [ranked[0], ranked.length > 1 ? ranked.at(-1) : undefined];
}

function windowOf({ post }: Result, zone: string) {
  const { h } = partsInZone(Date.parse(`${post.scheduled_at}Z`), zoneOrUtc(zone));
  if (h < 5 || h >= 22) return 'night';
  return h < 11 ? 'morning' : h < 14 ? 'midday' : h < 18 ? 'afternoon' : 'evening';
}

function lengthOf({ item }: Result) {
  const seconds = item.versions.at(-1)?.duration_s ?? 0;
  if (seconds < 15) return 'under_15s';
  return seconds < 30 ? '15_30s' : seconds < 60 ? '30_60s' : 'over_60s';
}
