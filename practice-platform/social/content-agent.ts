// The content agent. Words in a message decide what it does, and the actions it reports are really carried out.
import { randomUUID } from 'node:crypto';
import { timeIn, timeNow } from '../server/routes.ts';
import { addStyle, learnFrom } from './brain.ts';
import {
  addVersion,
  currentVersion,
  newItem,
  newRule,
  touch,
  type Comment,
  type Hub,
  type Item,
  type Message,
} from './records.ts';
import type { MediaFacts } from './files.ts';

export interface Attached {
  name: string;
  media?: MediaFacts;
}

interface Work {
  hub: Hub;
  message: Message;
  /** The message's text after the word that chose the answer. */
  rest: string;
  /** The item that the message belongs to, else the latest one in review. */
  item: Item | undefined;
  attached: Attached[];
}

type Answer = { body: string; action: Record<string, unknown> };

const about = (item?: Item) => ({ item_id: item?.id, item_title: item?.title });
const failed = (type: string, error: string): Answer => ({
  body: 'That didn’t work.',
  action: { type, ok: false, error },
});

/** What the agent answers to a message with this word. The first entry that matches counts. */
const answers: [word: RegExp, answer: (work: Work) => Answer | undefined][] = [
  [/\bsilence\b/i, () => undefined],
  [/\brefuse\b/i, () => failed('set_stage', 'stage_locked')],
  [
    /\bapprove\b|לאשר/i,
    ({ item }) => {
      const version = item && currentVersion(item);
      if (!version) return failed('propose_approval', 'no_version');
      const proposal = { type: 'propose_approval', ok: true, state: 'open', version_number: version.number };
      return { body: 'It looks ready to me.', action: { ...proposal, ...about(item) } };
    },
  ],
  [
    /\bschedule\b|לתזמן/i,
    ({ item }) => {
      if (!item) return failed('propose_schedule', 'content_not_found');
      const platform = item.platforms[0] ?? 'instagram';
      const proposal = {
        type: 'propose_schedule',
        ok: true,
        state: 'open',
        platform,
        scheduled_at: timeIn(30),
      };
      return { body: 'Tomorrow works well for this one.', action: { ...proposal, ...about(item) } };
    },
  ],
  [
    /\brule\b:?|כלל:?/i,
    ({ hub, rest, message }) => {
      const known = hub.rules.find(({ body }) => body === rest);
      if (known) known.strength++;
      else hub.rules.push(newRule({ body: rest, origin: 'chat', business_id: message.business_id }));
      const effect = known ? 'confirmed' : 'created';
      return { body: 'I’ll keep to that.', action: { type: 'add_rule', ok: true, effect, body: rest } };
    },
  ],
  [
    /\bstyle\b:?|סגנון:?/i,
    ({ hub, rest, message }) => {
      const { name } = addStyle(hub, { name: rest, business_id: message.business_id });
      return { body: 'Here is the new style.', action: { type: 'create_style', ok: true, name } };
    },
  ],
  [
    /\bproduce\b|להפיק/i,
    ({ item }) => {
      if (!item) return failed('set_stage', 'content_not_found');
      item.stage = 'production';
      touch(item);
      return {
        body: 'It’s in production.',
        action: { type: 'set_stage', ok: true, stage: 'production', ...about(item) },
      };
    },
  ],
  [
    /\bnote\b:?|הערה:?/i,
    ({ hub, item, rest }) => {
      const version = item && currentVersion(item);
      if (!version) return failed('comment', 'no_version');
      const [, minutes, seconds] = /(\d+):(\d\d)/.exec(rest) ?? [];
      const t_seconds = seconds ? Number(minutes) * 60 + Number(seconds) : null;
      const comment = addComment(item, { version_id: version.id, body: rest, t_seconds });
      learnFrom(hub, item, comment);
      return {
        body: 'Noted.',
        action: { type: 'comment', ok: true, t_seconds, body: rest, ...about(item) },
      };
    },
  ],
];

export function answerOf(work: Omit<Work, 'rest'>): Answer | undefined {
  const { body } = work.message;
  for (const [word, answer] of answers) {
    const found = word.exec(body);
    if (found) return answer({ ...work, rest: body.slice(found.index + found[0].length).trim() });
  }
  return newIdea(work);
}

/** A message that none of the `answers` fits is a new idea. An attached picture or video becomes its first version. */
function newIdea({ hub, message, attached }: Omit<Work, 'rest'>): Answer {
  const title =
    message.body.replace(/^.*?(idea|רעיון):?\s*/i, '').trim() || (attached[0]?.name ?? 'New idea');
  const media = attached.find((file) => file.media)?.media;
  const kind = media?.media_type.startsWith('image/') ? 'image' : 'video';
  const item = newItem({
    title: title.slice(0, 200),
    kind,
    business_id: message.business_id,
    brief: message.body,
  });
  if (media) addVersion(item, media);
  item.stage = 'idea';
  hub.items.push(item);
  return { body: 'It’s in the bank.', action: { type: 'create_idea', ok: true, ...about(item) } };
}

export function addComment(item: Item, given: Pick<Comment, 'version_id' | 'body' | 't_seconds'>): Comment {
  const comment: Comment = {
    id: `comment-${randomUUID()}`,
    version_number: item.versions.find(({ id }) => id === given.version_id)?.number ?? 0,
    author: 'owner',
    reply: '',
    status: 'open',
    addressed_version_number: null,
    created_at: timeNow(),
    ...given,
  };
  item.comments.push(comment);
  if (item.stage === 'approved') Object.assign(item, { stage: 'review', approved_version_id: '' });
  touch(item);
  return comment;
}

export function newMessage(given: Partial<Message> & Pick<Message, 'role' | 'business_id'>): Message {
  const now = timeNow();
  return {
    id: `message-${randomUUID()}`,
    body: '',
    state: 'done',
    item_id: null,
    attachments: [],
    actions: [],
    created_at: now,
    updated_at: now,
    ...given,
  };
}
