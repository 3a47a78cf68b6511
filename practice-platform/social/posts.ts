// The calendar of the social hub: posts are planned, published when their time comes, or fail for some reason.
import { DAY_MS } from '../../app/src/shared/durations.ts';
import type { SocialAccount } from '../connections/social-accounts.ts';
import { asText, Refusal, timeAt, type Call, type Routes } from '../server/routes.ts';
import { takes } from './check.ts';
import { touch, type Hub, type Item, type Post } from './records.ts';
import { dayAfter, dayShownAt, whenShown } from './wall-clock.ts';

const PUBLISHING_MS = 1500;
const NUMBERS_MS = 1500;
const TICK_MS = 1000;

interface Surroundings {
  hubs: ReadonlyMap<string, Hub>;
  hubOf(call: Call): Hub;
  itemOf(hub: Hub, id?: string): Item;
  accountsOf(hub: Hub): SocialAccount[];
  later(ms: number, work: () => void): void;
  /** Called after a post was published, to add comments. */
  onPublished(hub: Hub, post: Post): void;
}

const utc = (time: string) => Date.parse(/Z|[+-]\d\d:\d\d$/.test(time) ? time : `${time}Z`);
export const listed = (value: string | null) => value?.split(',').filter(Boolean) ?? [];

const refused = (code: string, english: string, hebrew: string, status = 422) =>
  new Refusal(status, { code, message: `${english} / ${hebrew}` });

const isApproved = ({ kind, stage, approved_version_id }: Item) =>
  kind === 'text'
    ? ['approved', 'scheduled', 'published', 'measured'].includes(stage)
    : !!approved_version_id && stage !== 'archived';

export function openPosts({ hubs, hubOf, itemOf, accountsOf, later, onPublished }: Surroundings) {
  let ahead = 0;
  const now = () => Date.now() + ahead;
  const ticking = setInterval(publishDue, TICK_MS);
  ticking.unref();

  const itemOfPost = (hub: Hub, post: Post) => hub.items.find(({ id }) => id === post.item_id);
  const accountFor = (hub: Hub, { account_id, platform }: Post) => {
    const own = accountsOf(hub).filter((one) => one.platform === platform && one.status === 'active');
    return account_id ? own.find((one) => one.account_id === account_id) : own[0];
  };

  /** Publishes only posts that became due after automatic publishing was turned on. */
  function publishDue() {
    for (const hub of hubs.values()) {
      const { autopublish, since = 0 } = hub.settings;
      if (!autopublish) continue;
      for (const post of hub.posts) {
        const at = utc(post.scheduled_at);
        if (post.status === 'planned' && at <= now() && at >= since) publish(hub, post);
      }
    }
  }

  function publish(hub: Hub, post: Post) {
    const item = itemOfPost(hub, post);
    const fail = (error: string) => {
      Object.assign(post, { status: 'failed', error });
      post.attempts_log.push({ at: timeAt(now()), outcome: 'failed', error });
    };
    if (!accountFor(hub, post)) return fail(`no_account: ${post.platform}`);
    if (!item || !isApproved(item)) return fail('not_approved');
    Object.assign(post, { status: 'publishing', error: '' });
    later(PUBLISHING_MS, () => {
      const address = `https://${post.platform}.practice.example/p/${post.id}`;
      Object.assign(post, { status: 'published', published_at: timeAt(now()), post_url: address });
      post.attempts_log.push({ at: post.published_at, outcome: 'published', error: '' });
      item.stage = 'published';
      touch(item);
      later(NUMBERS_MS, () => {
        post.window = '1h';
        post.metrics = { views: 214, likes: 31, comments: 1 };
        onPublished(hub, post);
      });
    });
  }

  function record(hub: Hub, post: Post) {
    const item = itemOfPost(hub, post);
    const version = item?.versions.find(({ id }) => id === item.approved_version_id) ?? item?.versions.at(-1);
    return {
      ...post,
      business_id: item?.business_id ?? 'default',
      title: item?.title ?? '',
      poster_url: version?.poster_url || '',
      ready_to_publish: !!item && isApproved(item),
    };
  }

  function postOf(hub: Hub, id = '') {
    const post = hub.posts.find((one) => one.id === id);
    if (!post) throw new Refusal(404, 'Post not found');
    return post;
  }
  function openPost(hub: Hub, id = '') {
    const post = postOf(hub, id);
    if (!['planned', 'failed'].includes(post.status))
      throw refused('post_closed', 'This post has already gone out.', 'הפוסט הזה כבר פורסם.', 409);
    return post;
  }

  /** Refuses to plan a post whose time has passed, or whose account or format doesn't fit its network. */
  function checked(
    hub: Hub,
    item: Item,
    wanted: Pick<Post, 'platform' | 'account_id' | 'format' | 'scheduled_at'>,
  ) {
    const { platform, account_id, format, scheduled_at } = wanted;
    const at = utc(scheduled_at);
    if (!(at > now()))
      throw refused(
        'time_in_past',
        'That time has passed. Pick a later one.',
        'המועד הזה כבר עבר. יש לבחור מועד אחר.',
      );
    const isOther =
      account_id &&
      !accountsOf(hub).some((one) => one.account_id === account_id && one.platform === platform);
    if (isOther)
      throw refused(
        'wrong_account',
        'This account belongs to another network.',
        'החשבון הזה שייך לרשת אחרת.',
      );
    if (!takes(platform, format, item.kind))
      throw refused(
        'wrong_format',
        `“${item.title}” can’t go out as a ${format} on this network.`,
        `אי אפשר לפרסם את „${item.title}” בפורמט הזה ברשת הזאת.`,
      );
    return { platform, account_id, format, scheduled_at: timeAt(at) };
  }

  function plan(hub: Hub, item: Item, wanted: Parameters<typeof checked>[2]) {
    const post: Post = {
      id: `post-${hub.posts.length + 1}`,
      item_id: item.id,
      ...checked(hub, item, wanted),
      ...{
        status: 'planned',
        error: '',
        post_url: '',
        published_at: '',
        window: '',
        metrics: {},
        attempts_log: [],
      },
    };
    hub.posts.push(post);
    if (item.stage === 'approved') item.stage = 'scheduled';
    touch(item);
    return post;
  }

  const wantedIn = (body: Record<string, unknown>, usual?: Post) => ({
    platform: asText(body.platform ?? usual?.platform),
    account_id: asText(body.account_id ?? usual?.account_id),
    format: (asText(body.format ?? usual?.format) || 'post') as Post['format'],
    scheduled_at: asText(body.scheduled_at ?? usual?.scheduled_at),
  });

  const BASE = '/api/content';
  const routes: Routes = {
    [`GET ${BASE}/calendar`](call) {
      const hub = hubOf(call);
      const [start, end] = ['start', 'end'].map((name) => utc(call.query.get(name) ?? ''));
      const businesses = listed(call.query.get('business'));
      const slots = hub.posts
        .filter(({ scheduled_at }) => utc(scheduled_at) >= start! && utc(scheduled_at) < end!)
        .map((post) => record(hub, post))
        .filter(({ business_id }) => !businesses.length || businesses.includes(business_id));
      return { body: { slots } };
    },

    [`GET ${BASE}/recommendations`]({ query }) {
      const zone = query.get('tz') || 'UTC';
      const first = utc(query.get('start') ?? '');
      const days = Number(query.get('days'));
      if (!(days >= 1 && days <= 31)) throw new Refusal(422, 'Ask for 1 to 31 days');
      const slots = listed(query.get('platform')).flatMap((platform, row) =>
        Array.from({ length: days }, (_, at) => {
          const day = dayAfter(dayShownAt(first, zone), at);
          const isOwn = platform === 'instagram';
          if ((new Date(`${day}T12:00Z`).getUTCDay() + row) % 3) return [];
          return {
            platform,
            at_utc: timeAt(whenShown(day, isOwn ? '18:30' : '12:15', zone)),
            ...(isOwn
              ? { basis: 'own_results', posts: 6, window: 'evening' }
              : { basis: 'platform', posts: 0, window: 'midday' }),
          };
        }).flat(),
      );
      return { body: { slots: slots.filter(({ at_utc }) => utc(at_utc) > first) } };
    },

    [`POST ${BASE}/slots`](call) {
      const hub = hubOf(call);
      const item = itemOf(hub, asText(call.body.item_id));
      return { body: { slot: record(hub, plan(hub, item, wantedIn(call.body))) } };
    },
    [`GET ${BASE}/slots/{slot}`](call) {
      const hub = hubOf(call);
      const post = postOf(hub, call.ids.slot);
      const { id, title } = itemOf(hub, post.item_id);
      const { views = null, reach = null, likes = null, comments = null, shares = null } = post.metrics;
      return {
        body: {
          slot: record(hub, post),
          status: post.status,
          post_url: post.post_url,
          item: { id, title },
          metrics: { views: views ?? reach, likes, comments, shares },
          attempts: post.attempts_log,
          problems: [],
          comments: hub.comments.filter(({ slot_id }) => slot_id === post.id),
          can_retry: post.status === 'failed',
        },
      };
    },
    [`PATCH ${BASE}/slots/{slot}`](call) {
      const hub = hubOf(call);
      const post = openPost(hub, call.ids.slot);
      Object.assign(post, checked(hub, itemOf(hub, post.item_id), wantedIn(call.body, post)), {
        status: 'planned',
        error: '',
      });
      return { body: { slot: record(hub, post) } };
    },
    [`DELETE ${BASE}/slots/{slot}`](call) {
      const hub = hubOf(call);
      const post = openPost(hub, call.ids.slot);
      hub.posts = hub.posts.filter((one) => one !== post);
      const item = itemOfPost(hub, post);
      if (item?.stage === 'scheduled' && !hub.posts.some(({ item_id }) => item_id === item.id))
        item.stage = 'approved';
      return { body: { ok: true } };
    },
    [`POST ${BASE}/slots/{slot}/retry`](call) {
      const hub = hubOf(call);
      const post = postOf(hub, call.ids.slot);
      if (post.status !== 'failed')
        throw refused('not_failed', 'This post didn’t fail.', 'הפוסט הזה לא נכשל.', 409);
      post.attempts_log.push({ at: timeAt(now()), outcome: 'retry', error: '' });
      publish(hub, post);
      return { body: { ok: true } };
    },
    [`POST ${BASE}/slots/series`](call) {
      const hub = hubOf(call);
      const { item_ids, start_date, time, every_days, timezone } = call.body;
      const items = (Array.isArray(item_ids) ? item_ids : []).map((id) => itemOf(hub, asText(id)));
      if (!items.length || items.length > 200) throw new Refusal(422, 'Choose 1 to 200 items');
      const wanted = items.map((item, at) => {
        const day = dayAfter(asText(start_date), at * Number(every_days));
        const scheduled_at = timeAt(whenShown(day, asText(time), asText(timezone)));
        const format = (['post', 'reel', 'story'] as const).find((one) =>
          takes(asText(call.body.platform), one, item.kind),
        );
        return { ...wantedIn(call.body), format: format ?? 'post', scheduled_at };
      });
      // check all of them before planning any
      for (const [at, item] of items.entries()) checked(hub, item, wanted[at]!);
      for (const [at, item] of items.entries()) plan(hub, item, wanted[at]!);
      return { body: { count: items.length } };
    },
  };

  return {
    routes,
    now,
    plan,
    /** Moves the platform's clock, which decides when posts are published. */
    moveClock(ms: number) {
      ahead += ms;
      publishDue();
    },
    end: () => clearInterval(ticking),
  };
}

/** Six weeks of posts around today in every status, six of them on one day. */
export function addReadyPosts(hub: Hub) {
  const plannable = hub.items.filter(
    ({ stage }) => stage === 'scheduled' || stage === 'approved' || stage === 'review',
  );
  const noon = Math.floor(Date.now() / DAY_MS) * DAY_MS + DAY_MS / 2;
  const add = (item: Item, given: Partial<Post> & { platform: string }, days: number, hour: number) =>
    hub.posts.push({
      id: `post-${hub.posts.length + 1}`,
      item_id: item.id,
      account_id: '',
      format: takes(given.platform, 'post', item.kind) ? 'post' : 'reel',
      scheduled_at: timeAt(noon + days * DAY_MS + (hour - 12) * 3600_000),
      ...{
        status: 'planned',
        error: '',
        post_url: '',
        published_at: '',
        window: '',
        metrics: {},
        attempts_log: [],
      },
      ...given,
    });
  const networks = ['instagram', 'facebook', 'youtube', 'linkedin'];
  const fitting = (network: string) =>
    plannable.filter(({ kind }) => ['post', 'reel'].some((format) => takes(network, format, kind)));
  for (const [at, days] of [2, 3, 5, 6, 8, 9, 12, 13, 15, 17, 19, 20].entries()) {
    const platform = networks[at % networks.length]!;
    const all = fitting(platform);
    add(all[at % all.length]!, { platform }, days, 7 + ((at * 3) % 12));
  }
  for (const [at, platform] of [
    'instagram',
    'instagram',
    'facebook',
    'facebook',
    'youtube',
    'linkedin',
  ].entries()) {
    const all = fitting(platform);
    add(all[(at + 2) % all.length]!, { platform }, 4, 8 + at * 2);
  }
  const [one] = fitting('facebook');
  const failure = { status: 'failed', error: 'not_approved' } as const;
  add(
    one!,
    {
      platform: 'facebook',
      ...failure,
      attempts_log: [{ at: timeAt(noon - 2 * DAY_MS), outcome: 'failed', error: 'not_approved' }],
    },
    -2,
    9,
  );
  add(one!, { platform: 'instagram', status: 'cancelled' }, 1, 16);
}

/** Adds this many posts on eight networks, around today. */
export function addManyPosts(hub: Hub, count: number) {
  const networks = [
    'instagram',
    'tiktok',
    'youtube',
    'facebook',
    'linkedin',
    'twitter',
    'threads',
    'pinterest',
  ];
  const items = hub.items.filter(({ stage }) => stage === 'approved' || stage === 'scheduled');
  for (let at = 0; at < count; at++)
    hub.posts.push({
      id: `post-many-${at}`,
      item_id: items[at % items.length]!.id,
      platform: networks[at % networks.length]!,
      scheduled_at: timeAt(Date.now() + ((at * 7) % 60) * DAY_MS + (at % 11) * 3600_000),
      ...{ account_id: '', format: 'post', status: 'planned', error: '', post_url: '', published_at: '' },
      ...{ window: '', metrics: {}, attempts_log: [] },
    });
}
