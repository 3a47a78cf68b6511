// The practice bakery's hub: content for the bakery and a café, in every stage and of every kind, and published posts.
import { timeIn } from '../server/routes.ts';
import { addReadyAudience } from './audience.ts';
import { LONG_CLIP } from './pictures.ts';
import { addManyPosts, addReadyPosts } from './posts.ts';
import {
  addVersion,
  emptyHub,
  newItem,
  newRule,
  type Comment,
  type Hub,
  type Item,
  type Message,
  type Post,
} from './records.ts';

const FILES = '/api/content/files';
export const readyVideo = (seed: number) => ({
  media_type: 'video/mp4',
  media_url: `${FILES}/clip-${seed}.mp4`,
  poster_url: `${FILES}/bread-${seed}.png`,
  duration_s: 20,
  width: 360,
  height: 480,
});
const readyPicture = (seed: number) => ({
  media_type: 'image/png',
  media_url: `${FILES}/bread-${seed}.png`,
  poster_url: `${FILES}/bread-${seed}.png`,
  width: 360,
  height: 480,
});

const note = (
  item: Item,
  version: number,
  t_seconds: number | null,
  body: string,
  more: Partial<Comment> = {},
) =>
  item.comments.push({
    id: `comment-${item.id}-${item.comments.length}`,
    version_id: item.versions[version - 1]?.id ?? '',
    version_number: version,
    t_seconds,
    body,
    author: 'owner',
    reply: '',
    status: 'open',
    addressed_version_number: null,
    created_at: timeIn(-30),
    ...more,
  });

const CAFE = 'business-cafe';

export function readyHub(): Hub {
  const hub = emptyHub();
  hub.businesses.push({ id: CAFE, name: 'The Corner Café' });
  let age = 0;
  const add = (id: string, given: Partial<Item> & { title: string }) => {
    const at = timeIn(-20 * ++age);
    const item = newItem({ id: `item-${id}`, created_at: at, updated_at: at, ...given });
    hub.items.push(item);
    return item;
  };
  const idea = (id: string, title: string, rating: number, given: Partial<Item> = {}) =>
    add(id, { title, rating, platforms: ['instagram', 'tiktok'], ...given });

  const croissant = add('croissant', {
    title: 'How our croissants get their layers',
    stage: 'review',
    platforms: ['instagram', 'tiktok', 'youtube'],
    brief: 'Twenty seconds, no talking. Start with the butter, end with the crack of the crust.',
    messages: ['27 layers', 'Real butter, nothing else', 'Out of the oven at 7'],
    tags: ['croissant', 'behind the scenes'],
    style_id: 'style-calm',
  });
  addVersion(croissant, {
    ...readyVideo(1),
    source: 'mcp',
    created_at: timeIn(-70),
    filename: 'croissant-v1.mp4',
  });
  addVersion(croissant, {
    ...readyVideo(2),
    source: 'mcp',
    created_at: timeIn(-46),
    note: 'Captions moved up, music quieter',
  });
  addVersion(croissant, { ...readyVideo(3), source: 'mcp', created_at: timeIn(-22), note: 'New ending' });
  note(croissant, 1, 4.2, 'The caption covers the dough.', {
    status: 'resolved',
    addressed_version_number: 2,
    reply: 'Moved to the upper third.',
  });
  note(croissant, 1, null, 'The music is too loud.', { status: 'resolved', addressed_version_number: 2 });
  note(croissant, 2, 17.5, 'End on the crust, not on the logo.', {
    status: 'addressed',
    addressed_version_number: 3,
    reply: 'The logo is gone. The last second is the crust.',
  });
  note(croissant, 3, 8, 'Hold this shot for one more second.');
  croissant.stage = 'review';
  croissant.copy.push({
    platform: 'default',
    hook: '27 layers. One morning.',
    caption:
      'It takes us three days to make a croissant that is gone in three minutes, and we would not change a thing about it.\n\nFresh from 7 a.m.',
    cta: 'Save one for Friday',
    hashtags: ['croissant', 'bakery', 'butter'],
    link: 'https://olivestreet.example/order',
    updated_at: timeIn(-40),
  });

  const oven = add('oven', {
    title: 'Meet the new oven',
    stage: 'review',
    platforms: ['instagram', 'facebook'],
  });
  addVersion(oven, { ...readyVideo(4), created_at: timeIn(-9), filename: 'oven.mp4' });
  const hebrew = add('challah', {
    title: 'החלה של יום שישי, מהקמח ועד השולחן',
    stage: 'review',
    platforms: ['instagram', 'facebook'],
    brief: 'סרטון קצר וחם. לסיים בשולחן ערוך.',
    messages: ['לישה ביד', 'שש צמות'],
  });
  addVersion(hebrew, { ...readyVideo(5), source: 'mcp', created_at: timeIn(-30) });
  note(hebrew, 1, 6, 'כאן כדאי לקרב את המצלמה.');
  note(hebrew, 1, 12, 'הכתובית ארוכה מדי.');

  const box = add('breakfast', {
    title: 'What’s in the breakfast box',
    kind: 'carousel',
    stage: 'review',
    platforms: ['instagram', 'linkedin'],
    business_id: CAFE,
  });
  for (const seed of [1, 2, 3, 4]) addVersion(box, { ...readyPicture(seed), created_at: timeIn(-18) });
  box.slides = box.versions.map(({ id }) => id);
  const hiring = add('hiring', {
    title: 'We’re looking for a night baker',
    kind: 'text',
    stage: 'review',
    platforms: ['linkedin', 'facebook'],
  });
  hiring.copy.push({
    platform: 'default',
    hook: 'Do you like the city at 3 a.m.?',
    caption: 'We’re looking for a baker for the night shift. Warm room, good coffee, first loaf is yours.',
    cta: 'Write to us',
    hashtags: ['jobs'],
    link: '',
    updated_at: timeIn(-50),
  });

  add('latte', {
    title: 'Latte art in ten seconds',
    stage: 'production',
    platforms: ['tiktok'],
    business_id: CAFE,
  });
  const flour = add('flour', {
    title: 'Where our flour comes from',
    stage: 'production',
    platforms: ['youtube'],
  });
  addVersion(flour, { ...readyVideo(6), source: 'mcp', created_at: timeIn(-60) });
  flour.stage = 'production';
  note(flour, 1, 3, 'Show the mill first.');

  const approved = (
    id: string,
    title: string,
    seed: number,
    stage: Item['stage'],
    given: Partial<Item> = {},
  ) => {
    const item = add(id, { title, platforms: ['instagram'], ...given });
    const look = given.kind === 'image' ? readyPicture(seed) : readyVideo(seed);
    item.approved_version_id = addVersion(item, { ...look, created_at: timeIn(-90 - seed) }).id;
    item.stage = stage;
    return item;
  };
  approved('window', 'The window on Saturday morning', 3, 'approved', { kind: 'image' });
  const tart = approved('tart', 'Lemon tart, start to finish', 5, 'approved', {
    platforms: ['instagram', 'youtube'],
  });
  Object.assign(tart.versions[0]!, { media_url: `${FILES}/clip-5-long.mp4`, duration_s: LONG_CLIP });
  const planned = approved('sourdough', 'Feeding a 12-year-old sourdough', 2, 'scheduled');
  const lost = approved('mug', 'Bring your own mug', 4, 'scheduled', { business_id: CAFE, kind: 'image' });
  const post = (item: Item, given: Partial<Post>) =>
    hub.posts.push({
      id: `post-${hub.posts.length + 1}`,
      item_id: item.id,
      platform: 'instagram',
      format: 'post',
      scheduled_at: timeIn(26),
      status: 'planned',
      error: '',
      account_id: '',
      post_url: '',
      published_at: '',
      attempts_log: [],
      window: '',
      metrics: {},
      ...given,
    });
  post(planned, { format: 'reel' });
  post(planned, { platform: 'tiktok', scheduled_at: timeIn(50) });
  post(lost, {
    platform: 'threads',
    scheduled_at: timeIn(-5),
    status: 'failed',
    error: 'no_account: threads',
    attempts_log: [{ at: timeIn(-5), outcome: 'failed', error: 'no_account: threads' }],
  });

  const out: [title: string, platform: string, days: number, views: number, seconds: number][] = [
    ['The first loaf of the day', 'instagram', 3, 18400, 20],
    ['Why we score the dough', 'instagram', 8, 9600, 20],
    ['A day in 15 seconds', 'instagram', 13, 7200, 14],
    ['Rye or wheat?', 'instagram', 19, 6900, 40],
    ['Cinnamon buns, close up', 'instagram', 24, 12100, 12],
    ['Our oldest customer', 'instagram', 38, 2100, 70],
    ['Cleaning the oven', 'instagram', 52, 1900, 65],
    ['Butter, butter, butter', 'tiktok', 5, 40200, 12],
    ['The sound of crust', 'tiktok', 16, 21900, 11],
    ['Baker’s hands', 'tiktok', 33, 8800, 25],
    ['A quiet Sunday', 'tiktok', 75, 3100, 45],
    ['Five kinds of olives', 'facebook', 21, 800, 20],
    ['The summer menu', 'facebook', 64, 950, 20],
    ['Opening the second shop', 'linkedin', 110, 4300, 30],
    ['How we hire', 'linkedin', 140, 2900, 30],
  ];
  for (const [at, [title, platform, days, views, seconds]] of out.entries()) {
    const item = approved(`out-${at + 1}`, title, 1 + (at % 6), at % 4 ? 'published' : 'measured', {
      platforms: [platform],
    });
    item.versions[0]!.duration_s = seconds;
    post(item, {
      platform,
      format: platform === 'instagram' ? 'reel' : 'post',
      scheduled_at: timeIn(-24 * days + (at % 3) * 5),
      published_at: timeIn(-24 * days + (at % 3) * 5),
      status: 'published',
      post_url: `https://${platform}.practice.example/p/${at + 1}`,
      window: days > 7 ? '7d' : '24h',
      metrics:
        platform === 'facebook'
          ? { reach: views, likes: Math.round(views / 20), comments: 4 }
          : {
              views,
              likes: Math.round(views / 14),
              comments: Math.round(views / 210),
              saves: Math.round(views / 60),
              shares: Math.round(views / 95),
            },
    });
  }

  idea('idea-steam', 'What steam does to bread', 5, { brief: 'One loaf with steam, one without. Cut both.' });
  idea('idea-quiz', 'Guess the bread from its crumb', 4);
  idea('idea-mother', 'The recipe my mother never wrote down', 3);
  idea('idea-beans', 'Where our beans are roasted', 2, { business_id: CAFE, platforms: ['instagram'] });
  idea('idea-queue', 'The Friday queue, sped up', 0);
  add('old', { title: 'Winter opening hours', stage: 'archived', kind: 'image', platforms: ['facebook'] });

  addReadyPosts(hub);
  addReadyAudience(hub);

  // sets the order of the items on the app's board, which the steps above have changed
  for (const [at, item] of hub.items.entries()) item.updated_at = timeIn(-1 - 7 * at);

  hub.styles = [
    {
      id: 'style-calm',
      name: 'Calm kitchen',
      description: 'Slow shots, natural sound, no talking.',
      business_id: 'default',
    },
    { id: 'style-fast', name: 'Ten seconds', description: '', business_id: CAFE },
  ];
  const fromCroissant = {
    source_type: 'comment',
    created_at: timeIn(-60),
    item_id: croissant.id,
    item_title: croissant.title,
    version_number: 1,
    t_seconds: 4.2,
    excerpt: 'The caption covers the dough.',
  };
  hub.rules = [
    newRule({
      id: 'rule-captions',
      body: 'Captions stand in the upper third, never over the food',
      topic: 'captions',
      origin: 'comment',
      strength: 3,
      evidence: [
        { effect: 'confirmed', source_type: 'chat', created_at: timeIn(-20) },
        { effect: 'created', ...fromCroissant },
      ],
    }),
    newRule({
      body: 'Stock music with vocals',
      polarity: 'avoid',
      topic: 'music',
      origin: 'seed',
      strength: 5,
    }),
    newRule({
      body: 'End on the product, not on the logo',
      topic: 'ending',
      origin: 'verdict',
      business_id: 'default',
    }),
    newRule({
      body: 'Open with the sound of the crust',
      topic: 'story',
      business_id: 'default',
      platform: 'tiktok',
      origin: 'chat',
      contradictions: 1,
    }),
    newRule({
      body: 'No cuts shorter than two seconds',
      topic: 'pacing',
      business_id: 'default',
      style_id: 'style-calm',
    }),
    newRule({
      id: 'rule-hold',
      body: 'Hold the close-up for at least two seconds',
      topic: 'pacing',
      status: 'proposed',
      origin: 'comment',
      business_id: 'default',
      evidence: [
        {
          effect: 'created',
          ...fromCroissant,
          version_number: 3,
          t_seconds: 8,
          excerpt: 'Hold this shot for one more second.',
        },
      ],
    }),
    newRule({
      body: 'Prices in the picture',
      polarity: 'avoid',
      topic: 'visuals',
      status: 'retired',
      business_id: CAFE,
    }),
  ];

  const say = (hours: number, given: Partial<Message>) =>
    hub.messages.push({
      id: `message-${hub.messages.length + 1}`,
      business_id: 'default',
      role: 'owner',
      body: '',
      state: 'done',
      item_id: null,
      attachments: [],
      actions: [],
      created_at: timeIn(hours),
      updated_at: timeIn(hours),
      ...given,
    });
  const ofCroissant = { item_id: croissant.id, item_title: croissant.title };
  say(-23, { body: 'On the croissant video, hold the shot at 0:08 a little longer.', item_id: croissant.id });
  say(-22.99, {
    role: 'assistant',
    body: 'Noted, at that second.',
    item_id: croissant.id,
    actions: [
      {
        type: 'comment',
        ok: true,
        t_seconds: 8,
        body: 'Hold this shot for one more second.',
        ...ofCroissant,
      },
    ],
  });
  say(-22, {
    role: 'system',
    kind: 'version_ready',
    facts: { title: croissant.title, number: 3, source: 'mcp' },
    item_id: croissant.id,
  });
  return hub;
}

/** A hub with this many items, for measuring long lists. */
export function largeHub(count: number): Hub {
  const hub = readyHub();
  const stages = ['idea', 'production', 'review', 'approved', 'scheduled', 'published'] as const;
  for (let at = hub.items.length; at < count; at++) {
    const stage = stages[at % stages.length]!;
    const item = newItem({
      id: `item-many-${at}`,
      title: `Episode ${at}`,
      platforms: ['instagram', 'tiktok'],
    });
    if (stage !== 'idea') addVersion(item, readyVideo(1 + (at % 6)));
    hub.items.push(Object.assign(item, { stage, rating: stage === 'idea' ? at % 6 : 0 }));
  }
  addManyPosts(hub, 600);
  return hub;
}
