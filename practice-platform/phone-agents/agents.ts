// Voice agents and the templates they are created from: drafts, revisions, and publishing.
import { randomUUID } from 'node:crypto';
import type { Ground } from '../ground.ts';
import { asText, found, refuse, type Call, type Routes } from '../server/routes.ts';
import { BASE, expectVersion, type RouteHelpers } from './route-helpers.ts';
import { followThroughOf, settingsIn } from './follow-through.ts';
import { readyVoices } from './ready-agents.ts';
import { timeOf, type FlowDocument, type Profile, type Template } from './records.ts';
import { validate } from './validation.ts';

export function agentRoutes(ground: Ground, { read, write, ofProfile }: RouteHelpers): Routes {
  const { ownBusinesses } = ground.businesses;
  const followThrough = followThroughOf(ground);
  /** The id of the business that a request names. "default" means the owner's first business. */
  function businessOf(call: Call, id: unknown) {
    const own = ownBusinesses(call);
    return id === 'default' ? own[0]!.id : found(own, id).id;
  }

  return {
    [`GET ${BASE}/profiles`]: read(({ profiles }, call) => {
      const business = businessOf(call, call.query.get('business_id'));
      return { profiles: profiles.filter(({ business_id }) => business_id === business).map(recordOf) };
    }),
    [`POST ${BASE}/profiles`]: write(({ profiles, templates }, call) => {
      const template = found(templates, call.body.template_id);
      expectVersion(template.version, call.body.template_version);
      if (template.status === 'archived') throw refuse(409, 'template_archived');
      const profile: Profile = {
        ...{ id: `voice-${randomUUID()}`, business_id: businessOf(call, call.body.business_id) },
        ...{ version: 1, enabled: true, draft: structuredClone(template.document) },
        ...{ published_id: '', revisions: [] },
      };
      profiles.unshift(profile);
      return recordOf(profile);
    }),
    [`POST ${BASE}/validate`]: read((_, { body }) => validate(documentIn(body))),
    [`PUT ${BASE}/profiles/{profile}`]: write(
      ofProfile((profile, _, { body }) => {
        expectVersion(profile.version, body.version);
        const draft = validIn(body);
        return change(profile, { draft, enabled: body.enabled === true });
      }),
    ),
    [`POST ${BASE}/profiles/{profile}/publish`]: write(
      ofProfile((profile, _, { body }) => {
        expectVersion(profile.version, body.version);
        if (!profile.enabled) throw refuse(409, 'agent_paused');
        const revision = {
          id: `revision-${randomUUID().slice(0, 8)}`,
          created_at: timeOf(),
          document: validIn({ document: profile.draft }),
        };
        profile.revisions.unshift(revision);
        followThrough.publish(profile.id, settingsIn(revision.document).enabled);
        return change(profile, { published_id: revision.id });
      }),
    ),
    [`GET ${BASE}/profiles/{profile}/revisions`]: read(
      ofProfile(({ revisions }) => ({
        revisions: revisions.map(({ id, created_at }) => ({ id, created_at })),
      })),
    ),
    [`GET ${BASE}/profiles/{profile}/revisions/{revision}`]: read(
      ofProfile(({ revisions }, _, { ids }) => found(revisions, ids.revision)),
    ),
    [`POST ${BASE}/profiles/{profile}/revisions/{revision}/restore`]: write(
      ofProfile((profile, _, { ids, body }) => {
        expectVersion(profile.version, body.version);
        return change(profile, { draft: found(profile.revisions, ids.revision).document });
      }),
    ),
    [`GET ${BASE}/voice-catalog`]: read(() => ({ voices: readyVoices })),

    [`GET ${BASE}/templates`]: read(({ templates }, { query }) => {
      const status = query.get('archived') === 'true' ? 'archived' : 'active';
      const language = query.get('language') ?? 'en';
      return {
        templates: templates
          .filter(
            (one) => one.status === status && (one.source === 'saved' || one.document.language === language),
          )
          .map(rowOf),
      };
    }),
    [`POST ${BASE}/templates`]: write(({ templates }, { body }) => {
      const known = templates.find(({ request_id }) => request_id && request_id === body.request_id);
      if (known) return rowOf(known);
      const template: Template = {
        ...{ id: `template-${randomUUID()}`, version: 1, source: 'saved', status: 'active' },
        ...{ ...contentsIn(body), request_id: asText(body.request_id) },
      };
      templates.unshift(template);
      return rowOf(template);
    }),
    [`GET ${BASE}/templates/{template}`]: read(({ templates }, { ids }) => {
      const template = found(templates, ids.template);
      return { ...rowOf(template), document: template.document };
    }),
    [`PUT ${BASE}/templates/{template}`]: write(({ templates }, { ids, body }) => {
      const template = ownTemplate(templates, ids.template, body.version);
      return rowOf(Object.assign(template, contentsIn(body), { version: template.version + 1 }));
    }),
    [`PUT ${BASE}/templates/{template}/status`]: write(({ templates }, { ids, body }) => {
      const template = ownTemplate(templates, ids.template, body.version);
      const status = body.status === 'archived' ? 'archived' : 'active';
      return rowOf(Object.assign(template, { status, version: template.version + 1 }));
    }),
  };
}

const recordOf = ({ revisions: _, ...profile }: Profile) => ({ ...profile, name: profile.draft.name });

export function change(profile: Profile, changes: Partial<Profile>) {
  return recordOf(Object.assign(profile, changes, { version: profile.version + 1 }));
}

/**
 * The flow in a request: the document that defines how an agent leads its phone calls. Refuses one without the fields
 * that the validation reads.
 */
function documentIn(body: Record<string, unknown>): FlowDocument {
  const document = Object(body.document) as FlowDocument;
  if (![document.nodes, document.fields, document.topics].every(Array.isArray))
    throw refuse(422, 'invalid_flow');
  return document;
}

function validIn(body: Record<string, unknown>) {
  const document = documentIn(body);
  if (!validate(document).valid) throw refuse(422, 'invalid_flow');
  return document;
}

const rowOf = ({ document, request_id: _, ...template }: Template) => ({
  ...template,
  language: document.language,
  steps: document.nodes.length,
});

function ownTemplate(templates: Template[], id: unknown, version: unknown) {
  const template = found(templates, id);
  if (template.source !== 'saved') throw refuse(403, 'builtin_template');
  expectVersion(template.version, version);
  return template;
}

/**
 * The contents of a template. The `integrations` of the agent, which say what happens after its calls, aren't copied.
 */
function contentsIn(body: Record<string, unknown>) {
  const { integrations: _, ...document } = documentIn(body);
  const name = asText(body.name).trim();
  if (!name) throw refuse(422, 'name_required');
  return {
    name,
    description: asText(body.description),
    category: asText(body.category) || 'general',
    document,
  };
}
