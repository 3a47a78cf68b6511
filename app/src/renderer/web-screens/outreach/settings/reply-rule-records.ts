// Reply rules: what happens when a customer writes certain words.
import { asList, asRecord, asText, texts } from '../../../screens/host/index.ts';

/** The record also holds the platform's other fields of the rule, which are sent back with a save. */
export interface ReplyRule {
  id?: string;
  name: string;
  keywords: string[];
  match_mode: 'exact' | 'contains';
  phone_number_id: string;
  /** Empty until the owner chooses, so that nothing happens to customers by mistake. */
  action: '' | 'unsubscribe' | 'add_to_list' | 'workflow';
  target_id: string;
  enabled: boolean;
}

export const EMPTY_REPLY_RULE: ReplyRule = {
  name: '',
  keywords: [],
  match_mode: 'exact',
  action: '',
  target_id: '',
  phone_number_id: '',
  enabled: true,
};

export type ReplyRuleEvent = ReturnType<typeof readReplyRules>['events'][number];

export const readReplyRules = (answer: unknown) => ({
  rules: asList(asRecord(answer).rules).map((value): ReplyRule => {
    const rule = { ...EMPTY_REPLY_RULE, ...asRecord(value) };
    return { ...rule, keywords: asList(rule.keywords).map(asText) };
  }),
  events: asList(asRecord(answer).events).map((value, at) => ({
    id: String(at),
    ...texts(value, 'created_at', 'event_type'),
    detail: texts(asRecord(value).detail, 'name', 'rule', 'phone', 'actor', 'text'),
  })),
});

/** Splits a list of keywords at line breaks, commas and semicolons. */
export const keywordsIn = (text: string) =>
  text
    .split(/[,;\n\r]+/)
    .map((word) => word.trim())
    .filter(Boolean);
