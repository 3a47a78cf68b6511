// The content brain: the owner's rules and video styles, and what it learns from review comments.
import { randomUUID } from 'node:crypto';
import { asText, refuse, timeNow, type Call } from '../server/routes.ts';
import { newRule, touch, type Comment, type Hub, type Item, type Rule } from './records.ts';

export function ruleOf(hub: Hub, id = ''): Rule {
  const rule = hub.rules.find((one) => one.id === id);
  if (!rule) throw refuse(404, 'rule_not_found', 'Rule not found');
  return rule;
}

const bare = ({ evidence: _, ...rule }: Rule) => rule;

const stylesOf = (hub: Hub, businesses: string[]) =>
  hub.styles
    .filter(({ business_id }) => !businesses.length || businesses.includes(business_id))
    .map((style) => ({
      ...style,
      item_count: hub.items.filter(({ style_id }) => style_id === style.id).length,
    }));

export const brainOf = (hub: Hub, businesses: string[], pending: number) => ({
  rules: hub.rules
    .filter(({ business_id }) => !businesses.length || !business_id || businesses.includes(business_id))
    .map(bare),
  styles: stylesOf(hub, businesses),
  learning_pending: pending,
});

/** The rules that apply to an item, a piece of content, and what was learned from it. */
export function brainOfItem({ rules }: Hub, item: Item) {
  const holds = (rule: Rule) =>
    rule.status === 'active' &&
    (!rule.business_id || rule.business_id === item.business_id) &&
    (!rule.platform || item.platforms.includes(rule.platform)) &&
    (!rule.style_id || rule.style_id === item.style_id);
  const learned = rules.flatMap(({ body, evidence }) =>
    evidence
      .filter(({ item_id }) => item_id === item.id)
      .map(({ effect, t_seconds }) => ({ effect, t_seconds, body })),
  );
  return { rules: rules.filter(holds).map(bare), learned };
}

export function learnFrom(hub: Hub, item: Item, { body, t_seconds, version_number }: Comment) {
  const evidence = {
    source_type: 'comment',
    created_at: timeNow(),
    item_id: item.id,
    item_title: item.title,
    version_number,
    t_seconds,
    excerpt: body,
  };
  const known = hub.rules.find((rule) => rule.body === body && rule.status !== 'retired');
  if (known) {
    Object.assign(known, { status: 'active', strength: known.strength + 1 });
    known.evidence.unshift({ effect: 'confirmed', ...evidence });
    touch(known);
    return;
  }
  const { business_id } = item;
  hub.rules.push(
    newRule({
      ...{ body, business_id, status: 'proposed', origin: 'comment', topic: 'visuals' },
      evidence: [{ effect: 'created', ...evidence }],
    }),
  );
}

export function addRule(hub: Hub, { body }: Call) {
  const given = {
    body: asText(body.body).trim(),
    business_id: asText(body.business_id),
    platform: asText(body.platform),
    style_id: asText(body.style_id),
    topic: asText(body.topic) || 'other',
    polarity: body.polarity === 'avoid' ? ('avoid' as const) : ('do' as const),
  };
  if (!given.body) throw refuse(422, 'missing_field', 'A rule needs a text');
  const style = hub.styles.find(({ id }) => id === given.style_id);
  if (given.style_id && style?.business_id !== given.business_id)
    throw refuse(422, 'style_mismatch', 'The style belongs to another business');
  const rule = newRule(given);
  hub.rules.push(rule);
  return rule;
}

export function changeRule(hub: Hub, { ids, body }: Call) {
  const rule = ruleOf(hub, ids.rule);
  const note = (effect: string) =>
    rule.evidence.unshift({ effect, source_type: 'owner', created_at: timeNow() });
  if (typeof body.body === 'string') {
    rule.body = body.body;
    note('refined');
  }
  if (body.status === 'active' || body.status === 'retired') {
    note(body.status === 'retired' ? 'retired' : rule.status === 'retired' ? 'restored' : 'confirmed');
    rule.status = body.status;
  }
  touch(rule);
  return bare(rule);
}

export function addStyle(hub: Hub, { name, description, business_id }: Record<string, unknown>) {
  const style = {
    id: `style-${randomUUID()}`,
    name: asText(name).trim(),
    description: asText(description),
    business_id: asText(business_id) || 'default',
  };
  if (!style.name) throw refuse(422, 'missing_field', 'A style needs a name');
  if (hub.styles.some((one) => one.business_id === style.business_id && one.name === style.name))
    throw refuse(409, 'style_exists', 'A style with that name exists');
  hub.styles.push(style);
  return style;
}

export function changeStyle(hub: Hub, { ids, body }: Call) {
  const style = hub.styles.find(({ id }) => id === ids.style);
  if (!style) throw refuse(404, 'style_not_found', 'Style not found');
  if (typeof body.name === 'string') style.name = body.name;
  if (typeof body.description === 'string') style.description = body.description;
  return style;
}

export { stylesOf };
