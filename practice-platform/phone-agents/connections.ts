// The routes for a phone agent's connections: its knowledge, what happens after a call, and the other systems that get
// its leads, the details that callers have confirmed.
import { audiencesOf } from '../outreach/audiences.ts';
import { openBrains } from '../brain/brains.ts';
import { readySources } from '../brain/records.ts';
import type { Ground } from '../ground.ts';
import { asText, found, refuse, type Routes } from '../server/routes.ts';
import { BASE, expectVersion, type RouteHelpers } from './route-helpers.ts';
import { followThroughOf, settingsIn } from './follow-through.ts';
import { leadWebhooksOf } from './lead-webhooks.ts';
import type { Lead } from './records.ts';

const MOST_KNOWLEDGE = 16_000;

export function connectionRoutes(ground: Ground, { read, write, ofProfile }: RouteHelpers): Routes {
  const audiences = audiencesOf(ground);
  const followThrough = followThroughOf(ground);
  const webhooks = leadWebhooksOf(ground);
  const { brainOf } = ground.shared(openBrains);
  const notebooksOf = (owner: string) => brainOf(`user_brain:${owner}`).notebooks;
  const agent = `${BASE}/profiles/{profile}`;

  return {
    [`GET ${agent}/connections/catalog`]: read(
      ofProfile(({ business_id }, { owner }) => {
        const { workflows, lists, data } = audiences.of(owner);
        const named = ({ id, name }: { id: string; name: string }) => ({ id, name });
        return {
          agents: ground.businesses.withId(business_id)?.agents.map(named) ?? [],
          workflows: workflows.filter(({ status }) => ['approved', 'active'].includes(status)).map(named),
          lists: lists.map(named),
          contact_fields: data.definitions
            .filter(({ scope }) => scope === 'contact')
            .map(({ key, label }) => ({ key, label })),
          notebooks: notebooksOf(owner).map(({ id, title }) => ({ id, title })),
        };
      }),
    ),
    [`GET ${agent}/connections`]: read(ofProfile(({ id }) => followThrough.activityOf(id))),
    [`POST ${agent}/connections/preview`]: read(
      ofProfile((_, { owner }, { body }) =>
        followThrough.preview(owner, settingsIn(Object(body.document)), Object(body.facts) as Lead['facts']),
      ),
    ),
    [`PUT ${agent}/connections/status`]: write(
      ofProfile(({ id }, _, { body }) => {
        expectVersion(followThrough.of(id).source?.revision ?? 0, body.version);
        followThrough.turn(id, body.status === 'paused' ? 'paused' : 'active');
        return {};
      }),
    ),
    [`POST ${agent}/connections/{event}/retry`]: write(
      ofProfile(({ id }, _, { ids }) => {
        followThrough.retry(found(followThrough.of(id).events, ids.event));
        return {};
      }),
    ),

    [`GET ${agent}/knowledge/{notebook}`]: read(
      ofProfile((_, { owner }, { ids }) => ({
        documents: readySources(found(notebooksOf(owner), ids.notebook))
          .filter(({ text }) => text.trim())
          .map(({ id, name }) => ({ id, name })),
      })),
    ),
    [`GET ${agent}/knowledge/{notebook}/{document}`]: read(
      ofProfile((_, { owner }, { ids }) => {
        const { text } = found(readySources(found(notebooksOf(owner), ids.notebook)), ids.document);
        return { text: text.slice(0, MOST_KNOWLEDGE), truncated: text.length > MOST_KNOWLEDGE };
      }),
    ),

    [`GET ${agent}/webhook`]: read(ofProfile(({ id }) => webhooks.stateOf(id))),
    [`PUT ${agent}/webhook`]: write(
      ofProfile(({ id, draft }, _, { body }) => {
        expectVersion(webhooks.stateOf(id).configuration.version, body.version);
        const fields = Array.isArray(body.fields) ? body.fields.map(String) : [];
        if (fields.some((key) => !draft.fields.some((field) => field.key === key)))
          throw refuse(422, 'invalid_fields');
        const signing_secret = webhooks.save(id, {
          ...{ url: asText(body.url).trim(), enabled: body.enabled === true, fields },
          rotate: body.rotate_secret === true,
        });
        return { signing_secret };
      }),
    ),
    [`POST ${agent}/webhook/{delivery}/retry`]: write(
      ofProfile(({ id }, _, { ids }) => {
        webhooks.retry(id, ids.delivery);
        return {};
      }),
    ),
  };
}
