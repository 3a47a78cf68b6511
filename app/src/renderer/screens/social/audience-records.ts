// Reads the platform's records of comments, private messages and automatic replies. Their shape depends on the network.
import { serverMs } from '../../shared/platform-time.ts';
import { asList, asNumber, asRecord, asText, listIn, texts } from '../host/index.ts';
import { personName, type Person } from './rules/post-text.ts';

const firstText = (...values: unknown[]) => values.map(asText).find(Boolean) ?? '';

const readPerson = (value: unknown): Person => {
  if (typeof value === 'string') return value;
  return texts(value, 'name', 'display_name', 'username');
};

export type AudienceComment = ReturnType<typeof readAudienceComment>;
function readAudienceComment(entry: unknown) {
  const comment = asRecord(entry);
  return {
    ...texts(comment, 'id', 'platform', 'text'),
    slot: asText(comment.slot_id),
    item: asText(comment.item_id),
    name: personName(readPerson(comment.author)) || asText(comment.author_username),
    created: serverMs(asText(comment.created_at)),
    isHidden: comment.hidden === true,
    isReplied: comment.replied_by_us === true,
    mayReplyPrivately: comment.can_private_reply === true,
    replies: asList(comment.replies).map((reply) => {
      const { author, text } = asRecord(reply);
      return { name: personName(readPerson(author)), text: asText(text) };
    }),
    postTitle: asText(comment.post_title),
    postPicture: asText(comment.post_thumbnail),
  };
}
export const readComments = (answer: unknown) => listIn(answer, 'comments').map(readAudienceComment);

export type Conversation = ReturnType<typeof readConversation>;
function readConversation(entry: unknown) {
  const talk = asRecord(entry);
  const { avatar_url } = asRecord(talk.participant);
  return {
    id: asText(talk.id),
    account: firstText(talk.account_id, talk.accountId),
    platform: asText(talk.platform),
    name:
      personName(readPerson(talk.participant)) || firstText(talk.participant_name, talk.name, talk.username),
    last: firstText(asRecord(talk.last_message).text, talk.last_message, talk.snippet),
    at: serverMs(firstText(talk.updated_at, talk.last_message_at)),
    picture: firstText(avatar_url, talk.avatar_url),
  };
}
export const readConversations = (answer: unknown) => ({
  isAvailable: asRecord(answer).available !== false,
  conversations: listIn(answer, 'conversations').map(readConversation),
});

export type Message = ReturnType<typeof readMessage>;
function readMessage(entry: unknown) {
  const message = asRecord(entry);
  const told = message.from_me ?? message.is_outgoing;
  return {
    text: firstText(message.text, message.message),
    at: serverMs(firstText(message.created_at, message.sent_at)),
    isOwn: told === undefined ? ['outgoing', 'out'].includes(asText(message.direction)) : told === true,
  };
}
export const readMessages = (answer: unknown) => listIn(answer, 'messages').map(readMessage);

export type AutoReply = ReturnType<typeof readAutoReply>;
function readAutoReply(entry: unknown) {
  const rule = asRecord(entry);
  return {
    id: asText(rule.id),
    isKeywords: rule.match === 'keywords',
    keywords: asList(rule.keywords).map(asText).filter(Boolean),
    /** The content (item) under whose posts the rule answers comments. Empty if the rule holds for every post. */
    item: asText(rule.item_id),
    /** The network on which the rule holds. Empty if the rule holds for every network. */
    platform: asText(rule.platform),
    action: asText(rule.action),
    reply: asText(rule.reply_text),
    message: asText(rule.dm_text),
    isActive: rule.active !== false,
    sent: asNumber(rule.replies_sent),
  };
}
export const readAutoReplies = (answer: unknown) => listIn(answer, 'rules').map(readAutoReply);

/** Whoever writes the keyword in a comment on this content (item) gets the guide as a private message. */
export type Guide = ReturnType<typeof readGuide>;
function readGuide(entry: unknown) {
  const guide = asRecord(entry);
  const counts = asRecord(guide.counts);
  const count = (...names: string[]) => names.reduce((sum, name) => sum + asNumber(counts[name]), 0);
  return {
    item: asText(guide.item_id),
    title: asText(guide.title),
    keyword: asText(guide.keyword),
    hasGuide: guide.has_guide !== false,
    address: asText(guide.guide_url),
    name: asText(guide.guide_title),
    isActive: guide.active === true,
    isWatching: guide.watching === true,
    sent: count('sent'),
    waiting: count('queued', 'sending'),
    problems: count('failed', 'unknown'),
  };
}

export type Delivery = ReturnType<typeof readDelivery>;
function readDelivery(entry: unknown) {
  const delivery = asRecord(entry);
  const username = asText(delivery.commenter_username);
  return {
    item: asText(delivery.item_id),
    ...texts(delivery, 'keyword', 'status', 'reason'),
    commented: firstText(delivery.commented_at, delivery.created_at),
    sent: asText(delivery.sent_at),
    who: username ? `@${username.replace(/^@/, '')}` : String(delivery.commenter_id ?? ''),
    text: asText(delivery.comment_text),
  };
}
export const readGuides = (answer: unknown) => ({
  guides: listIn(answer, 'ctas').map(readGuide),
  deliveries: asList(asRecord(answer).deliveries).map(readDelivery),
});

/** Which events the owner hears of by WhatsApp. */
export type Updates = ReturnType<typeof readUpdates>;
export function readUpdates(answer: unknown) {
  const { whatsapp, phone_verified, phone_masked, otp_available } = asRecord(answer);
  const { published, failed } = asRecord(whatsapp);
  return {
    published: published === true,
    failed: failed === true,
    isVerified: phone_verified === true,
    phone: asText(phone_masked),
    canVerify: otp_available !== false,
  };
}
