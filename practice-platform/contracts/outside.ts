// The team, and access for other systems: API keys, the routes they call, and a webhook.
import { createHmac, randomBytes, randomUUID } from 'node:crypto';
import { practiceAccounts } from '../accounts/accounts.ts';
import { openDeliveries } from '../server/deliveries.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { checkText } from './checks.ts';
import { roles, type Desk } from './desk.ts';
import { clone, signersOf, type Contract, type Values, type Workspace } from './records.ts';

const BASE = '/api/contracts';

export function outsideRoutes(desk: Desk) {
  const { allowed } = desk;
  const hooks = openDeliveries();

  const answersOf = ({ spec, signatures }: Contract) =>
    spec.fields.flatMap(({ id, label, recipient_id }) => {
      const value = signatures[recipient_id]?.values[id];
      return typeof value === 'string' || typeof value === 'boolean' ? [{ id, label, value }] : [];
    });
  const outward = (contract: Contract) => ({
    id: contract.id,
    reference: contract.reference_code,
    status: contract.status,
    external_ref: contract.externalRef ?? '',
    title: contract.spec.title,
    completed_at: contract.completed_at,
  });

  desk.onCompleted((contract) => {
    const workspace = desk.workspaces.find(({ id }) => id === contract.workspace_id);
    if (!workspace?.webhook.enabled) return;
    const { webhook } = workspace;
    const body = JSON.stringify({
      id: contract.id,
      type: 'contract.completed',
      version: 1,
      data: { ...outward(contract), ...(webhook.include_values && { answers: answersOf(contract) }) },
    });
    const receiver = {
      target_url: webhook.url,
      secret: webhook.secret,
      headersFor(sent: string) {
        const time = String(Math.floor(Date.now() / 1000));
        const signature = createHmac('sha256', webhook.secret).update(`${time}.${sent}`).digest('hex');
        return {
          'x-contract-event': contract.id,
          'x-contract-timestamp': time,
          'x-contract-signature': `v1=${signature}`,
        };
      },
    };
    contract.deliveries.push({
      id: randomUUID(),
      kind: 'webhook',
      channel: 'webhook',
      destination: webhook.url,
      recipient_id: '',
      status: 'processing',
      error_code: '',
      updated_at: contract.completed_at,
      sent: hooks.deliver(receiver, 'contract.completed', {}, undefined, body),
    });
  });

  function byKey({ headers }: Call) {
    const given = headers.authorization?.replace(/^Bearer /, '') ?? '';
    for (const workspace of desk.workspaces) {
      const key = workspace.keys.find((one) => one.key === given && !one.revoked_at);
      const account = practiceAccounts.find(({ id }) => id === key?.account);
      const isMember =
        account &&
        (workspace.owner === account.id || workspace.members.some(({ email }) => email === account.email));
      if (isMember) return workspace;
    }
    throw new Refusal(401, 'invalid_key');
  }
  const ofKey = (call: Call) => {
    const workspace = byKey(call);
    const contract = desk.contracts.find(
      ({ id, workspace_id }) => id === call.ids.id && workspace_id === workspace.id,
    );
    if (!contract) throw new Refusal(404, 'not_found');
    return contract;
  };
  /**
   * Maps the key that a caller sends with a request to the contract that it made, so that a repeated request creates
   * nothing new.
   */
  const repeated = new Map<string, Contract>();

  const listedKey = ({ id, name, key, revoked_at }: Workspace['keys'][number]) => ({
    id,
    name,
    last4: key.slice(-4),
    revoked_at: revoked_at || null,
  });

  const routes: Routes = {
    [`GET ${BASE}/workspaces/{wid}/members`]: (call) => {
      const { owner, members } = allowed(call, 'admin');
      const { email = '' } = practiceAccounts.find(({ id }) => id === owner) ?? {};
      return { body: [{ email, role: 'owner' }, ...members] };
    },
    [`POST ${BASE}/workspaces/{wid}/members`]: (call) => {
      const workspace = allowed(call, 'admin');
      const [email, role] = [asText(call.body.email).trim().toLowerCase(), asText(call.body.role)];
      const account = practiceAccounts.find((one) => one.email === email);
      if (!account || account.id === workspace.owner) throw new Refusal(422, 'invalid_email');
      workspace.members = workspace.members.filter((one) => one.email !== email);
      if (roles.includes(role)) workspace.members.push({ email, role });
      else if (role !== 'remove') throw new Refusal(422, 'permission_denied');
      return { body: { ok: true } };
    },

    [`GET ${BASE}/workspaces/{wid}/api-keys`]: (call) => ({
      body: allowed(call, 'admin').keys.map(listedKey),
    }),
    [`POST ${BASE}/workspaces/{wid}/api-keys`]: (call) => {
      const key = {
        id: randomUUID(),
        name: asText(call.body.name),
        key: `qvc_${randomBytes(24).toString('hex')}`,
        account: desk.actorOf(call),
        revoked_at: '',
      };
      allowed(call, 'admin').keys.push(key);
      return { body: { ...listedKey(key), key: key.key } };
    },
    [`DELETE ${BASE}/workspaces/{wid}/api-keys/{key}`]: (call) => {
      const key = allowed(call, 'admin').keys.find(({ id }) => id === call.ids.key);
      if (!key) throw new Refusal(404, 'Key not found');
      key.revoked_at = new Date().toISOString();
      return { body: { ok: true } };
    },
    [`GET ${BASE}/workspaces/{wid}/webhook`]: (call) => {
      const { secret, ...settings } = allowed(call, 'admin').webhook;
      return { body: { ...settings, has_secret: !!secret } };
    },
    [`PUT ${BASE}/workspaces/{wid}/webhook`]: (call) => {
      const { webhook } = allowed(call, 'admin');
      const url = asText(call.body.url).trim();
      const { enabled, include_values, rotate_secret } = call.body;
      const isOwn = /^http:\/\/(127\.0\.0\.1|localhost)(:\d+)?\//.test(url);
      if (enabled && !isOwn && !(URL.canParse(url) && url.startsWith('https://')))
        throw new Refusal(422, 'webhook_url_unsafe');
      const isNew = !!rotate_secret || (!!enabled && !webhook.secret);
      if (isNew) webhook.secret = `cws_${randomBytes(24).toString('hex')}`;
      Object.assign(webhook, { url, enabled: !!enabled, include_values: !!include_values });
      return { body: { url, enabled, include_values, ...(isNew && { secret: webhook.secret }) } };
    },

    [`GET ${BASE}/v1/templates`]: (call) => {
      const { id } = byKey(call);
      const own = desk.templates.filter((one) => one.workspace_id === id && !one.archived);
      const templates = own.map(({ id, name, spec }) => ({
        id,
        name,
        fields: spec.fields.map((field) => ({
          id: field.id,
          label: field.label,
          type: field.type,
          required: field.required,
        })),
      }));
      return { body: { templates } };
    },
    [`POST ${BASE}/v1/templates/{id}/envelopes`]: (call) => {
      const workspace = byKey(call);
      const template = desk.templates.find(
        ({ id, workspace_id }) => id === call.ids.id && workspace_id === workspace.id,
      );
      if (!template) throw new Refusal(404, 'not_found');
      const { values, locked, recipient, external_ref, send_email, expires_days } = call.body;
      const key = `${workspace.id} ${call.headers['idempotency-key'] ?? randomUUID()}`;
      const spec = clone(template.spec);
      const [signer, ...others] = signersOf(spec);
      if (!signer || others.length) throw new Refusal(400, 'intake_single_signer_required');
      const fieldOf = (name: string) => {
        const field = spec.fields.find(({ id, label }) => id === name || label === name);
        if (!field) throw new Refusal(400, `unknown_field:${name}`);
        return field;
      };
      const prefill: Values = {};
      for (const [name, value] of Object.entries(Object(values) as Values)) {
        const field = fieldOf(name);
        if (typeof value === 'string') checkText(field, value);
        prefill[field.id] = value;
      }
      const person = Object(recipient) as { name?: string; email?: string };
      Object.assign(signer, { name: person.name ?? '', email: person.email ?? '' });
      spec.signing_options = { authentication: 'link', email_invitation: !!send_email };
      const earlier = repeated.get(key);
      const contract =
        earlier ??
        desk.addContract(
          workspace.id,
          { ...spec, prefill },
          {
            source: { id: template.id, revision: template.revision },
            externalRef: asText(external_ref),
            locked: ((locked as string[]) ?? []).map((name) => fieldOf(name).id),
          },
        );
      repeated.set(key, contract);
      if (!earlier) desk.send(contract, 'platform', Number(expires_days) || 30, 0);
      const first = signersOf(contract.spec)[0]!;
      return { status: 201, body: { ...outward(contract), signing_url: desk.linkOf(contract, first) } };
    },
    [`GET ${BASE}/v1/envelopes`]: (call) => {
      const { id } = byKey(call);
      const [status, since] = [call.query.get('status'), call.query.get('since') ?? ''];
      const envelopes = desk.contracts
        .filter((one) => one.workspace_id === id && (!status || one.status === status))
        .filter(({ updated_at }) => updated_at >= since.replace(/Z$/, ''));
      return { body: { envelopes: envelopes.map(outward) } };
    },
    [`GET ${BASE}/v1/envelopes/{id}`]: (call) => {
      const contract = ofKey(call);
      const documents = contract.made.map(desk.listedFile);
      return { body: { ...outward(contract), answers: answersOf(contract), documents } };
    },
    [`GET ${BASE}/v1/envelopes/{id}/documents/{document}`]: async (call) => {
      const file = ofKey(call).made.find(({ id }) => id === call.ids.document);
      if (!file) throw new Refusal(404, 'not_found');
      return { headers: { 'content-type': file.type }, body: await file.bytes() };
    },
  };
  return { routes, end: hooks.end };
}
