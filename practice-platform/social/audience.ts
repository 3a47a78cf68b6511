// People who write to the business on social networks, the owner's answers, and automatic ones.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, timeIn, timeNow, type Call, type Routes } from '../server/routes.ts';
import type { AudienceComment, AutoReply, Hub, Post } from './records.ts';

const BASE = '/api/content';
/** Networks that allow private replies to a comment. */
const PRIVATE_REPLIES = ['instagram', 'facebook'];

const firstName = (name: string) => name.replace(/^@/, '').split(' ')[0]!;
const nameOf = ({ author, author_username }: AudienceComment) =>
  typeof author === 'string'
    ? author
    : asText(Object(author).name ?? Object(author).username) || asText(author_username);

export function openAudience(hubOf: (call: Call) => Hub) {
  /**
   * Prevents answering anybody twice: the people who got an automatic reply or a guide, which is a link for those who
   * comment its keyword, and the comments that were already checked for such a keyword.
   */
  const answered = new WeakMap<Hub, Set<string>>();

  function once(hub: Hub, key: string) {
    const known = answered.get(hub) ?? new Set();
    answered.set(hub, known);
    return !known.has(key) && !!known.add(key);
  }

  function matches({ match, keywords }: Pick<AutoReply, 'match' | 'keywords'>, text: string) {
    const said = text.toLowerCase();
    return match === 'any' || keywords.some((word) => said.includes(word.toLowerCase()));
  }

  const sayPrivately = (hub: Hub, comment: AudienceComment, text: string) => {
    const name = nameOf(comment);
    const known = hub.conversations.find(({ participant_name }) => participant_name === name);
    const conversation = known ?? {
      id: `talk-${randomUUID()}`,
      account_id: '',
      platform: comment.platform,
      participant_name: name,
      messages: [],
    };
    conversation.messages.push({ text, created_at: timeNow(), from_me: true });
    if (!known) hub.conversations.unshift(conversation);
  };

  function addComment(hub: Hub, post: Post, text: string, author: string) {
    const comment: AudienceComment = {
      id: `audience-${randomUUID()}`,
      slot_id: post.id,
      item_id: post.item_id,
      platform: post.platform,
      author: { name: author },
      text,
      created_at: timeNow(),
      can_private_reply: PRIVATE_REPLIES.includes(post.platform),
      replies: [],
    };
    hub.comments.unshift(comment);
    for (const rule of hub.autoReplies) {
      const isMeant =
        rule.active &&
        matches(rule, text) &&
        (!rule.item_id || rule.item_id === post.item_id) &&
        (!rule.platform || rule.platform === post.platform);
      if (!isMeant || !once(hub, `${rule.id} ${author}`)) continue;
      const filled = (words: string) => words.replaceAll('{name}', firstName(author));
      if (rule.action !== 'dm') {
        comment.replied_by_us = true;
        comment.replies = [{ author: 'Olive Street Bakery', text: filled(rule.reply_text) }];
      }
      if (rule.action !== 'reply') sayPrivately(hub, comment, filled(rule.dm_text));
      rule.replies_sent++;
    }
    return comment;
  }

  /** Sends the link of each guide to the people who have commented its keyword and haven't got the link yet. */
  function deliverGuides(hub: Hub) {
    for (const guide of hub.guides)
      for (const comment of hub.comments) {
        const { item_id, keyword } = guide;
        if (comment.item_id !== item_id || !comment.text.toLowerCase().includes(keyword.toLowerCase()))
          continue;
        const name = nameOf(comment);
        if (!once(hub, `guide ${comment.id}`)) continue;
        const fact = {
          item_id,
          keyword,
          commented_at: comment.created_at,
          commenter_username: name,
          comment_text: comment.text,
        };
        const reason = !guide.active
          ? 'cta_turned_off'
          : !PRIVATE_REPLIES.includes(comment.platform)
            ? 'no_private_reply_on_platform'
            : once(hub, `guide ${item_id} ${name}`)
              ? undefined
              : 'already_sent_to_this_person';
        hub.deliveries.unshift(
          reason ? { ...fact, status: 'skipped', reason } : { ...fact, status: 'sent', sent_at: timeNow() },
        );
        if (!reason) sayPrivately(hub, comment, `${guide.guide_title}: ${guide.guide_url}`);
      }
  }

  function guides(hub: Hub) {
    const ctas = hub.guides.map((guide) => {
      const item = hub.items.find(({ id }) => id === guide.item_id);
      const own = hub.deliveries.filter(({ item_id }) => item_id === guide.item_id);
      const counts: Record<string, number> = {};
      for (const { status } of own) counts[status] = (counts[status] ?? 0) + 1;
      const watching = hub.posts.some(
        ({ item_id, status }) => item_id === guide.item_id && status === 'published',
      );
      return { ...guide, title: item?.title ?? '', has_guide: !!guide.guide_url, watching, counts };
    });
    return { body: { ctas, deliveries: hub.deliveries } };
  }

  function commentOf(hub: Hub, id: unknown) {
    const comment = hub.comments.find((one) => one.id === id);
    if (!comment) throw new Refusal(404, 'This comment is gone. / התגובה הזאת כבר לא קיימת.');
    return comment;
  }
  function talkOf(hub: Hub, id: unknown) {
    const talk = hub.conversations.find((one) => one.id === id);
    if (!talk) throw new Refusal(404, 'Conversation not found');
    return talk;
  }
  function ruleOf(hub: Hub, id: unknown) {
    const rule = hub.autoReplies.find((one) => one.id === id);
    if (!rule) throw new Refusal(404, 'Rule not found');
    return rule;
  }
  const fine = { body: { ok: true } };

  const routes: Routes = {
    [`GET ${BASE}/inbox/comments`](call) {
      const platform = call.query.get('platform');
      const comments = hubOf(call).comments.filter((one) => !platform || one.platform === platform);
      return { body: { comments } };
    },
    [`POST ${BASE}/inbox/comments/reply`](call) {
      const hub = hubOf(call);
      const comment = commentOf(hub, call.body.comment_id);
      const text = asText(call.body.message);
      if (call.body.private) sayPrivately(hub, comment, text);
      else {
        comment.replies = [
          ...((comment.replies as unknown[]) ?? []),
          { author: 'Olive Street Bakery', text },
        ];
        comment.replied_by_us = true;
      }
      return fine;
    },
    [`POST ${BASE}/inbox/comments/hide`](call) {
      commentOf(hubOf(call), call.body.comment_id).hidden = true;
      return fine;
    },
    [`GET ${BASE}/inbox/conversations`]: (call) => ({
      body: {
        available: true,
        conversations: hubOf(call).conversations.map(({ messages, ...talk }) => {
          const last = messages.at(-1) ?? {};
          return {
            last_message: last.text ?? last.message,
            updated_at: last.created_at ?? last.sent_at,
            ...talk,
          };
        }),
      },
    }),
    [`GET ${BASE}/inbox/conversations/{talk}/messages`]: (call) => ({
      body: { messages: talkOf(hubOf(call), call.ids.talk).messages },
    }),
    [`POST ${BASE}/inbox/conversations/{talk}/messages`](call) {
      const talk = talkOf(hubOf(call), call.ids.talk);
      talk.messages.push({ text: asText(call.body.message), created_at: timeNow(), from_me: true });
      return fine;
    },

    [`GET ${BASE}/autoreplies`]: (call) => ({ body: { rules: hubOf(call).autoReplies } }),
    [`POST ${BASE}/autoreplies`](call) {
      const rule = { ...(call.body as unknown as AutoReply), id: `reply-${randomUUID()}`, replies_sent: 0 };
      hubOf(call).autoReplies.push(rule);
      return { body: { rule } };
    },
    [`PATCH ${BASE}/autoreplies/{rule}`]: (call) => ({
      body: { rule: Object.assign(ruleOf(hubOf(call), call.ids.rule), call.body) },
    }),
    [`DELETE ${BASE}/autoreplies/{rule}`](call) {
      const hub = hubOf(call);
      const rule = ruleOf(hub, call.ids.rule);
      hub.autoReplies = hub.autoReplies.filter((one) => one !== rule);
      return fine;
    },

    [`GET ${BASE}/cta`]: (call) => guides(hubOf(call)),
    [`POST ${BASE}/cta/check`](call) {
      const hub = hubOf(call);
      deliverGuides(hub);
      return guides(hub);
    },
  };

  return { routes, addComment };
}

/** Comments and conversations in both languages, in every form that networks use. */
export function addReadyAudience(hub: Hub) {
  const out = hub.posts.filter(({ status }) => status === 'published');
  const [loaf, dough, short] = [
    'The first loaf of the day',
    'Why we score the dough',
    'Butter, butter, butter',
  ].map((title) =>
    out.find(({ item_id }) => hub.items.find(({ id }) => id === item_id)?.title === title)!,
  ) as [Post, Post, Post];
  const under = (
    { id, item_id, platform }: Post,
    hours: number,
    text: string,
    more: Record<string, unknown>,
  ) =>
    hub.comments.push({
      id: `audience-${hub.comments.length + 1}`,
      ...{ slot_id: id, item_id, platform, text, created_at: timeIn(hours) },
      can_private_reply: PRIVATE_REPLIES.includes(platform),
      ...more,
    });
  const us = 'Olive Street Bakery';
  under(loaf, -2, 'What time does the rye come out?', {
    author: { name: 'Tamar Golan', username: 'tamar.g' },
  });
  under(loaf, -3, 'איזה יופי! אפשר להזמין חלה ליום שישי?', { author: 'שירה כהן' });
  under(loaf, -5, 'Best smell on the whole street', {
    author: { username: '@leo_runs' },
    replied_by_us: true,
    replies: [
      { author: us, text: 'Come by, the door is always open!' },
      { author: { name: 'Leo' }, text: 'On my way' },
      { author: 'Mika', text: 'Save me a seat' },
      { author: us, text: 'Done' },
    ],
  });
  under(dough, -26, 'GUIDE please', { author_username: 'baker.in.training' });
  under(dough, -30, 'Buy followers here http://spam.example', { author: 'promo4you', hidden: true });
  under(short, -49, 'How much butter is that?!', { author: { display_name: 'Noam Barak' } });

  hub.conversations = [
    {
      id: 'talk-dana',
      account_id: 'social-instagram',
      platform: 'instagram',
      participant: { name: 'Maya Rosen', username: 'maya.rosen' },
      messages: [
        { text: 'Hi! Do you make a gluten-free challah?', created_at: timeIn(-3), from_me: false },
        { text: 'On Fridays, if you order by Wednesday.', created_at: timeIn(-2.8), from_me: true },
        { text: 'Great, one for this Friday please', created_at: timeIn(-2.5), from_me: false },
      ],
    },
    {
      id: 'talk-yael',
      accountId: 'social-cafe',
      platform: 'facebook',
      participant_name: 'יעל אברהם',
      messages: [
        { message: 'יש לכם מקום לשמונה אנשים בשבת?', sent_at: timeIn(-20), direction: 'incoming' },
        { message: 'בטח, מתי תרצו להגיע?', sent_at: timeIn(-19.5), direction: 'outgoing' },
      ],
    },
    {
      id: 'talk-empty',
      platform: 'instagram',
      name: 'olive.fan',
      snippet: '',
      updated_at: timeIn(-90),
      messages: [],
    },
  ];

  hub.autoReplies = [
    {
      id: 'reply-hours',
      ...{ match: 'keywords', keywords: ['open', 'hours'], item_id: '', platform: '', action: 'reply' },
      reply_text: 'Hi {name}, we’re open from 7 to 19, Friday until 15.',
      ...{ dm_text: '', active: true, replies_sent: 12 },
    },
    {
      id: 'reply-thanks',
      ...{ match: 'any', keywords: [], item_id: loaf.item_id, platform: 'instagram', action: 'both' },
      reply_text: 'Thank you, {name}!',
      dm_text: 'A coffee is on us when you show this message.',
      ...{ active: false, replies_sent: 3 },
    },
  ];

  hub.guides = [
    {
      item_id: dough.item_id,
      ...{
        keyword: 'guide',
        guide_url: 'https://olivestreet.example/scoring',
        guide_title: 'How to score bread',
      },
      active: true,
    },
    { item_id: short.item_id, keyword: 'butter', guide_url: '', guide_title: '', active: false },
  ];
  const statuses: [status: string, reason?: string][] = [
    ['sent'],
    ['queued', 'waiting_for_rate_limit'],
    ['sending'],
    ['unknown', 'interrupted while sending'],
    ['failed', 'older_than_7_days'],
    ['skipped', 'already_sent_to_this_person'],
  ];
  hub.deliveries = statuses.map(([status, reason], at) => ({
    ...{
      item_id: dough.item_id,
      keyword: 'guide',
      status,
      reason,
      comment_text: at % 2 ? 'Guide!' : 'המדריך בבקשה, guide',
    },
    commented_at: timeIn(-50 - at * 7),
    ...(status === 'sent' && { sent_at: timeIn(-49.9) }),
    ...(at === 3
      ? { commenter_id: '178414' }
      : { commenter_username: ['gal.bakes', 'ron_k', 'dafna', '', 'omer.l', 'gal.bakes'][at]! }),
  }));
}
