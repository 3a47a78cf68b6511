// Templates: revisions, drafts made from them in bulk, and the public link where strangers ask for a contract.
import { html, page } from '../server/page.ts';
import { asText, Refusal, type Routes } from '../server/routes.ts';
import { checkText } from './checks.ts';
import type { Desk } from './desk.ts';
import { clone, signersOf, type Recipient, type Spec, type Template, type Values } from './records.ts';

const BASE = '/api/contracts';

interface Entry {
  title: string;
  recipients: Recipient[];
  prefill: Values;
}

export function templateRoutes(desk: Desk, address: string): Routes {
  const { allowed, templateOf } = desk;
  const listed = ({ id, name, revision, archived, spec }: Template) => ({
    id,
    name,
    revision,
    archived,
    spec,
  });
  const intakeOf = ({ intake }: Template) => ({
    enabled: intake.enabled,
    public_title: intake.public_title,
    revision: intake.revision,
    url: `${address}/request/${intake.token}`,
  });

  function revise(template: Template, name: string, spec: Spec) {
    Object.assign(template, { revision: template.revision + 1, name, spec: clone(spec) });
    template.versions.unshift({ revision: template.revision, name, spec: clone(spec) });
  }

  function problemOf(template: Template, { recipients, prefill }: Entry): string | undefined {
    try {
      for (const { name, email } of recipients) {
        if (email && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email.trim())) return 'invalid_email';
        if (email && !name.trim()) return 'duplicate_or_unnamed_recipient';
      }
      for (const field of template.spec.fields) {
        const value = prefill[field.id];
        if (typeof value === 'string' && value) checkText(field, value.trim());
      }
      return undefined;
    } catch (failure) {
      if (failure instanceof Refusal) return String(failure.detail);
      throw failure;
    }
  }
  const entriesIn = (body: Record<string, unknown>) => {
    const entries = body.entries as Entry[];
    if (!entries?.length || entries.length > 200) throw new Refusal(422, 'bulk_size_invalid');
    return entries;
  };

  /**
   * Maps the key that a request contains to its answer. A repeated request gets the same answer and makes no more
   * drafts.
   */
  const bulkAnswers = new Map<string, object>();

  return {
    [`GET ${BASE}/workspaces/{wid}/templates`]: (call) => {
      const { id } = allowed(call, 'view');
      const archived = call.query.get('archived') === 'true';
      const own = desk.templates.filter((one) => one.workspace_id === id && one.archived === archived);
      return { body: own.map(listed) };
    },
    [`POST ${BASE}/workspaces/{wid}/templates`]: (call) => {
      const { id } = allowed(call, 'edit');
      return { body: listed(addTemplate(desk, id, asText(call.body.name).trim(), call.body.spec as Spec)) };
    },
    [`PUT ${BASE}/templates/{id}`]: (call) => {
      const template = templateOf(call, 'edit');
      const { revision, restore_revision, name, spec } = call.body;
      if (revision !== template.revision) throw new Refusal(409, 'draft_changed_reload');
      if (restore_revision) {
        const earlier = template.versions.find((one) => one.revision === restore_revision);
        if (!earlier) throw new Refusal(404, 'Revision not found');
        revise(template, earlier.name, earlier.spec);
      } else revise(template, asText(name), spec as Spec);
      return { body: listed(template) };
    },
    [`POST ${BASE}/templates/{id}/archive`]: (call) => {
      const template = templateOf(call, 'edit');
      template.archived = !!call.body.archived;
      return { body: listed(template) };
    },
    [`GET ${BASE}/templates/{id}/inventory`]: (call) => {
      const { id, revision, spec } = templateOf(call);
      const lists = spec.fields.flatMap(({ option_list_source }) => option_list_source ?? []);
      return {
        body: {
          revision,
          fields: spec.fields.length,
          roles: spec.recipients.map(({ slot_label, role }) => slot_label ?? role),
          documents: spec.documents.flatMap((one) => desk.files.get(one) ?? []).map(desk.listedFile),
          option_lists: lists,
          usage: desk.contracts
            .filter(({ source }) => source?.id === id)
            .slice(-100)
            .map((one) => ({ id: one.id, title: one.spec.title, source: one.source })),
        },
      };
    },
    [`GET ${BASE}/templates/{id}/versions`]: (call) => ({
      body: templateOf(call).versions.map(({ revision, name }) => ({ revision, name })),
    }),
    [`GET ${BASE}/templates/{id}/versions/{revision}`]: (call) => {
      const found = templateOf(call).versions.find(({ revision }) => String(revision) === call.ids.revision);
      if (!found) throw new Refusal(404, 'Revision not found');
      return { body: found };
    },
    [`GET ${BASE}/templates/{id}/intake`]: (call) => ({ body: intakeOf(templateOf(call, 'admin')) }),
    [`PUT ${BASE}/templates/{id}/intake`]: (call) => {
      const template = templateOf(call, 'admin');
      const { enabled, revision, template_revision, public_title } = call.body;
      const isOld = revision !== template.intake.revision || template_revision !== template.revision;
      if (isOld) throw new Refusal(409, 'draft_changed_reload');
      if (enabled && signersOf(template.spec).length !== 1)
        throw new Refusal(422, 'intake_single_signer_required');
      Object.assign(template.intake, {
        enabled: !!enabled,
        public_title: asText(public_title),
        revision: template.intake.revision + 1,
        spec: clone(template.spec),
        template_revision,
      });
      return { body: intakeOf(template) };
    },
    [`POST ${BASE}/templates/{id}/bulk-preview`]: (call) => {
      const template = templateOf(call, 'edit');
      const envelopes = entriesIn(call.body).map((entry, index) => ({
        index,
        title: entry.title || template.name,
        error: problemOf(template, entry),
      }));
      return { body: { envelopes, template_revision: template.revision } };
    },
    [`POST ${BASE}/templates/{id}/bulk`]: (call) => {
      const template = templateOf(call, 'edit');
      const key = `${template.id} ${asText(call.body.request_key)}`;
      const earlier = bulkAnswers.get(key);
      if (earlier) return { body: earlier };
      if (call.body.template_revision !== template.revision) throw new Refusal(409, 'draft_changed_reload');
      const envelopes = entriesIn(call.body).map((entry, index) => {
        const error = problemOf(template, entry);
        if (error) return { index, error };
        const { id } = desk.addContract(
          template.workspace_id,
          { ...template.spec, ...entry, title: entry.title || template.name },
          { source: { id: template.id, revision: template.revision } },
        );
        return { index, id };
      });
      const body = { envelopes };
      bulkAnswers.set(key, body);
      return { body };
    },

    'GET /request/{token}': ({ ids }) => {
      const template = published(ids.token);
      return page(
        template.intake.public_title || template.name,
        html`<form method="post">
          <input name="name" placeholder="Your name" required />
          <input name="email" type="email" placeholder="Your email" required />
          <button>Get the contract</button>
        </form>`,
      );
    },
    'POST /request/{token}': ({ ids, body }) => {
      const template = published(ids.token);
      const spec = clone(template.intake.spec ?? template.spec);
      const [signer] = signersOf(spec);
      const [name, email] = [asText(body.name).trim(), asText(body.email).trim()];
      if (!signer || !name || !email) throw new Refusal(422, 'signer_name_required');
      Object.assign(signer, { name, email });
      spec.signing_options = { authentication: 'email_otp', email_invitation: true };
      const source = { id: template.id, revision: template.intake.template_revision ?? 1 };
      const contract = desk.addContract(template.workspace_id, spec, { source });
      desk.send(contract, 'platform', 30, 3);
      return page(
        template.intake.public_title || template.name,
        html`<p id="sent">Your own contract is on its way to ${email}.</p>
          <p><a href="${desk.linkOf(contract, signer)}">Open it here</a></p>`,
      );
    },
  };

  function published(token = '') {
    const template = desk.templates.find(({ intake }) => intake.token === token);
    if (!template?.intake.enabled || template.archived) throw new Refusal(404, 'intake_unavailable');
    return template;
  }
}

export function addTemplate(
  desk: Desk,
  workspace_id: string,
  name: string,
  spec: Spec,
  id?: string,
): Template {
  if (!name) throw new Refusal(422, 'title_required');
  const template: Template = {
    id: id ?? `ctp_${desk.newToken().slice(0, 12)}`,
    workspace_id,
    name,
    revision: 1,
    archived: false,
    spec: clone(spec),
    versions: [{ revision: 1, name, spec: clone(spec) }],
    intake: { enabled: false, public_title: '', revision: 1, token: desk.newToken() },
  };
  desk.templates.push(template);
  return template;
}
