// The contracts of all workspaces, and what happens to them: sending, opening, signing, completing and voiding.
import { createHmac, randomBytes, randomUUID } from 'node:crypto';
import { DAY_MS } from '../../app/src/shared/durations.ts';
import type { Ground } from '../ground.ts';
import { openOutbox } from '../outbox/outbox.ts';
import { Refusal, timeAt, timeNow, type Call } from '../server/routes.ts';
import { openTimers } from '../server/timers.ts';
import { checkReady } from './checks.ts';
import { asPdf, recordOfSigning, signedFile } from './documents.ts';
import {
  clone,
  signersOf,
  type Contract,
  type Delivery,
  type Recipient,
  type Spec,
  type StoredFile,
  type Template,
  type Values,
  type Workspace,
} from './records.ts';

/** Milliseconds until a queued mail is sent, and until the signed files of a completed contract are ready. */
const MAIL_MS = 900;
const FINISH_MS = 1800;

type Right = 'view' | 'edit' | 'send' | 'admin';
const rights: Record<string, Right[]> = {
  owner: ['view', 'edit', 'send', 'admin'],
  admin: ['view', 'edit', 'send', 'admin'],
  editor: ['view', 'edit'],
  sender: ['view', 'send'],
  viewer: ['view'],
};
/** Maps the state of a webhook's delivery to the name that the record of a contract has for it. */
const hookStates: Record<string, string> = {
  pending: 'pending',
  sending: 'processing',
  failed: 'processing',
  delivered: 'delivered',
};
export const roles = ['viewer', 'editor', 'sender', 'admin'];

export type Desk = ReturnType<typeof openDesk>;

/** The person behind an event, as the routes return it: team members appear only as an id. */
const outward = (actor: string) =>
  actor.startsWith('owner-') ? '5f0c6a1e-0000-4000-8000-000000000000' : actor;

const newToken = () => randomBytes(24).toString('base64url');

export function openDesk({ accounts, businesses, server, shared }: Ground) {
  const outbox = shared(openOutbox);
  const workspaces: Workspace[] = [];
  const contracts: Contract[] = [];
  const templates: Template[] = [];
  const files = new Map<string, StoredFile>();
  const { later, stop } = openTimers();
  /** The delivery status that the next mails get. A test can change it. */
  let outcome = 'delivered';
  let isOn = true;
  let count = 1040;

  // ---- permissions

  const roleIn = (workspace: Workspace, { id, email }: { id: string; email: string }) =>
    workspace.owner === id ? 'owner' : workspace.members.find((one) => one.email === email)?.role;

  /** The workspace. Refuses a caller who doesn't have this right in it. */
  function allowed(call: Call, right: Right, id: string | undefined = call.ids.wid): Workspace {
    const account = accounts.accountOf(call);
    if (!isOn) throw new Refusal(403, 'contracts_disabled');
    const workspace = workspaces.find((one) => one.id === id);
    const role = workspace && roleIn(workspace, account);
    if (!workspace || !role) throw new Refusal(404, 'Workspace not found');
    if (!rights[role]?.includes(right)) throw new Refusal(403, 'permission_denied');
    return workspace;
  }

  function contractOf(call: Call, right: Right = 'view', id = call.ids.id): Contract {
    const contract = contracts.find((one) => one.id === id);
    if (!contract) throw new Refusal(404, 'Contract not found');
    allowed(call, right, contract.workspace_id);
    return contract;
  }

  function templateOf(call: Call, right: Right = 'view', id = call.ids.id): Template {
    const template = templates.find((one) => one.id === id);
    if (!template) throw new Refusal(404, 'Template not found');
    allowed(call, right, template.workspace_id);
    return template;
  }

  /** Workspaces of the open business, and those that others have shared. */
  function workspacesOf(call: Call) {
    const account = accounts.accountOf(call);
    const { id } = businesses.openBusiness(call);
    return workspaces.filter((one) =>
      one.owner === account.id ? one.business_id === id : !!roleIn(one, account),
    );
  }

  const listedWorkspace = (call: Call, workspace: Workspace) => ({
    id: workspace.id,
    name: workspace.name,
    access_role: roleIn(workspace, accounts.accountOf(call)),
    settings: {
      ...(workspace.defaults && { delivery_defaults: workspace.defaults }),
      delivery_defaults_revision: workspace.defaults_revision,
    },
  });

  function addWorkspace(owner: string, business_id: string, name: string, more: Partial<Workspace> = {}) {
    const workspace: Workspace = {
      id: `ctw_${randomUUID().slice(0, 12)}`,
      name,
      business_id,
      owner,
      members: [],
      defaults_revision: 1,
      webhook: { url: '', enabled: false, include_values: false, secret: '' },
      keys: [],
      assets: [],
      clauses: [],
      optionLists: [],
      ...more,
    };
    workspaces.push(workspace);
    return workspace;
  }

  // ---- files

  function addFile(file: Omit<StoredFile, 'id' | 'type'> & { id?: string; type?: string }): StoredFile {
    const made = { type: 'application/pdf', ...file, id: file.id ?? `cdf_${randomUUID().slice(0, 16)}` };
    let bytes: Promise<Uint8Array> | undefined;
    const stored = { ...made, bytes: () => (bytes ??= made.bytes()) };
    files.set(stored.id, stored);
    return stored;
  }

  async function upload(workspace_id: string, name: string, content: Buffer) {
    const { bytes, pages } = await asPdf(name, content);
    return listedFile(addFile({ workspace_id, name: name.slice(0, 200), pages, bytes: async () => bytes }));
  }

  const listedFile = ({ id, name, pages, kind }: StoredFile) => ({ id, name, pages, ...(kind && { kind }) });
  const pagesOf = (id: string) => files.get(id)?.pages ?? 0;

  // ---- contracts

  function event(contract: Contract, kind: string, actor = 'platform', detail: Record<string, unknown> = {}) {
    contract.events.push({ kind, at: timeNow(), actor, detail });
    contract.updated_at = timeNow();
  }

  function addContract(workspace_id: string, spec: Spec, more: Partial<Contract> = {}): Contract {
    const contract: Contract = {
      id: `cev_${randomUUID().slice(0, 16)}`,
      workspace_id,
      status: 'draft',
      revision: 1,
      spec: clone(spec),
      created_at: timeNow(),
      updated_at: timeNow(),
      completed_at: '',
      expires_at: '',
      opened_at: null,
      archived: false,
      folder: '',
      tags: [],
      management: { assignee_id: '', follow_up: '', notes: '' },
      management_revision: 1,
      reminder_days: 0,
      reference_code: `QV-${String(++count).padStart(6, '0')}`,
      signatures: {},
      openedBy: {},
      events: [],
      deliveries: [],
      made: [],
      requests: [],
      tracking_revision: 1,
      password: '',
      links: {},
      locked: [],
      ...more,
    };
    contracts.push(contract);
    return contract;
  }

  const isActive = ({ status }: Contract) => status === 'sent' || status === 'in_progress';
  const hasSigned = (contract: Contract, { id }: Recipient) => id in contract.signatures;

  /** Who has to sign next: the signers of the lowest order who haven't signed. */
  function nextToSign(contract: Contract): Recipient[] {
    const open = signersOf(contract.spec).filter((one) => !hasSigned(contract, one));
    const first = Math.min(...open.map(({ order }) => order || 1));
    return open.filter(({ order }) => (order || 1) === first);
  }

  function stateOf(contract: Contract, recipient: Recipient): string {
    if (hasSigned(contract, recipient)) return 'signed';
    if (recipient.role === 'cc') return 'copy';
    if (!isActive(contract)) return 'closed';
    if (!nextToSign(contract).includes(recipient)) return 'waiting_order';
    return contract.openedBy[recipient.id] ? 'opened' : 'waiting';
  }

  function shown(contract: Contract) {
    const { made, links, password, requests, tracking, openedBy, request_key, locked, ...rest } = contract;
    const documents = contract.spec.documents.flatMap((id) => files.get(id) ?? []);
    return {
      ...rest,
      follow_up: contract.management.follow_up,
      contact: { email: contract.spec.recipients[0]?.email ?? '', phone: '' },
      recipient_progress: contract.spec.recipients.map((recipient) => ({
        recipient_id: recipient.id,
        state: stateOf(contract, recipient),
        opened_at: openedBy[recipient.id] ?? null,
      })),
      events: contract.events.map((one) => ({ event: { ...one, actor: outward(one.actor) } })),
      deliveries: contract.deliveries.map(({ sent, ...one }) =>
        sent ? { ...one, status: hookStates[sent.status] ?? 'failed', error_code: sent.last_error } : one,
      ),
      documents: Object.fromEntries(documents.map((file) => [file.id, listedFile(file)])),
      artifacts: { files: made.map(listedFile) },
      chain_valid: true,
    };
  }

  const linkOf = (contract: Contract, { id }: Recipient) =>
    `${server.address}/sign#token=${(contract.links[id] ??= newToken())}`;

  function deliver(contract: Contract, kind: string, recipient: Partial<Recipient>, text: string) {
    const delivery: Delivery = {
      id: randomUUID(),
      kind,
      channel: 'email',
      destination: recipient.email ?? '',
      recipient_id: recipient.id ?? '',
      status: 'pending',
      error_code: '',
      updated_at: timeNow(),
    };
    contract.deliveries.push(delivery);
    leave(contract, delivery, text);
    return delivery;
  }

  function leave(contract: Contract, delivery: Delivery, text: string) {
    const comesTo = outcome;
    outcome = 'delivered';
    later(MAIL_MS, () => {
      if (delivery.status !== 'pending') return;
      if (comesTo === 'delivered') outbox.send(delivery.destination, text);
      const error_code = comesTo === 'delivered' ? '' : 'mailbox_unavailable';
      Object.assign(delivery, { status: comesTo, error_code, updated_at: timeNow() });
      const about = { delivery_id: delivery.id, kind: delivery.kind };
      event(contract, `delivery_${comesTo}`, 'platform', about);
    });
  }

  function invite(contract: Contract, wanted = nextToSign(contract), word = 'invites you to sign') {
    const { title, message } = contract.spec;
    const from = workspaces.find(({ id }) => id === contract.workspace_id)?.name ?? '';
    for (const recipient of wanted.filter(({ email }) => email))
      deliver(
        contract,
        'invite',
        recipient,
        `${from} ${word}: ${title}\n${message}\n${linkOf(contract, recipient)}`,
      );
  }

  function send(contract: Contract, actor: string, expires_days: number, reminder_days: number) {
    if (!(expires_days >= 1 && expires_days <= 365)) throw new Refusal(422, 'invalid_date');
    if (!(reminder_days >= 0 && reminder_days <= 30)) throw new Refusal(422, 'invalid_reminder_interval');
    checkReady(contract.spec, pagesOf);
    Object.assign(contract, {
      status: 'sent',
      revision: contract.revision + 1,
      expires_at: timeAt(Date.now() + expires_days * DAY_MS),
      reminder_days,
    });
    event(contract, 'sent', actor);
    if (contract.spec.signing_options.email_invitation !== false) invite(contract);
    return Object.fromEntries(signersOf(contract.spec).map((one) => [one.id, linkOf(contract, one)]));
  }

  function sign(contract: Contract, recipient: Recipient, signer_name: string, values: Values) {
    contract.signatures[recipient.id] = { signer_name, at: timeNow(), values };
    event(contract, recipient.role === 'approver' ? 'approved' : 'signed', recipient.id);
    if (signersOf(contract.spec).every((one) => hasSigned(contract, one))) return finish(contract);
    contract.status = 'in_progress';
    const { email_invitation } = contract.spec.signing_options;
    const isNewTurn = nextToSign(contract).every(({ order }) => (order || 1) > (recipient.order || 1));
    if (email_invitation !== false && isNewTurn) invite(contract);
  }

  function finish(contract: Contract) {
    contract.status = 'finalizing';
    later(FINISH_MS, async () => {
      await makeCopies(contract);
      contract.status = 'completed';
      contract.completed_at = timeNow();
      event(contract, 'completed');
      const { copy_emails, signer_email_copy } = contract.spec.delivery_settings;
      const people = contract.spec.recipients.filter(
        ({ role, email }) => email && (role === 'cc' || signer_email_copy !== false),
      );
      for (const one of [...people, ...copy_emails.map((email) => ({ email }))])
        deliver(contract, 'complete', one, `Signed by everyone: ${contract.spec.title}`);
      completed.forEach((hear) => hear(contract));
    });
  }
  const completed: ((contract: Contract) => void)[] = [];

  /**
   * Adds to a contract its signed documents, the record of signing and the signature file. They are made only when
   * somebody asks for them.
   */
  async function makeCopies(contract: Contract) {
    const { workspace_id, spec } = contract;
    const frozen = clone({ ...contract, made: [] });
    const signed = spec.documents.flatMap((id) => {
      const original = files.get(id);
      if (!original) return [];
      return addFile({
        workspace_id,
        name: original.name.replace(/(\.\w+)?$/, ' (signed).pdf'),
        pages: original.pages,
        kind: 'signed',
        bytes: async () => signedFile(frozen, id, await original.bytes()),
      });
    });
    const bytesOfSigned = () => Promise.all(signed.map((file) => file.bytes()));
    const record = addFile({
      workspace_id,
      name: 'Record of signing.pdf',
      pages: 1,
      kind: 'audit',
      bytes: async () => recordOfSigning(frozen, await bytesOfSigned()),
    });
    const proof = addFile({
      workspace_id,
      name: 'Signature.json',
      pages: 0,
      kind: 'signature',
      type: 'application/json',
      bytes: async () => {
        const parts = (await bytesOfSigned()).map((bytes) =>
          createHmac('sha256', 'practice signing certificate').update(bytes).digest('hex'),
        );
        return Buffer.from(JSON.stringify({ contract: contract.id, signatures: parts }, null, 2));
      },
    });
    contract.made = [...signed, record, proof];
  }

  /** Moves everything this many days into the past, and ends what has expired by then. */
  function passDays(days: number) {
    const earlier = (time: string | null) => time && timeAt(Date.parse(`${time}Z`) - days * DAY_MS);
    for (const contract of contracts) {
      for (const key of ['created_at', 'updated_at', 'completed_at', 'expires_at', 'opened_at'] as const)
        Object.assign(contract, { [key]: earlier(contract[key]) });
      for (const one of contract.events) one.at = earlier(one.at)!;
      for (const one of Object.values(contract.signatures)) one.at = earlier(one.at)!;
      for (const [id, at] of Object.entries(contract.openedBy)) contract.openedBy[id] = earlier(at)!;
      if (!isActive(contract)) continue;
      if (Date.parse(`${contract.expires_at}Z`) < Date.now()) {
        contract.status = 'expired';
        event(contract, 'expired');
      } else if (contract.reminder_days && contract.reminder_days <= days) {
        event(contract, 'reminded');
        invite(contract, nextToSign(contract), 'reminds you to sign');
      }
    }
  }

  return {
    outbox,
    workspaces,
    contracts,
    templates,
    files,
    allowed,
    contractOf,
    templateOf,
    workspacesOf,
    listedWorkspace,
    addWorkspace,
    addFile,
    upload,
    listedFile,
    pagesOf,
    event,
    addContract,
    isActive,
    hasSigned,
    nextToSign,
    stateOf,
    shown,
    linkOf,
    deliver,
    invite,
    send,
    sign,
    makeCopies,
    /** Calls `hear` for each contract that everyone has signed. */
    onCompleted: (hear: (contract: Contract) => void) => void completed.push(hear),
    passDays,
    newToken,
    actorOf: (call: Call) => accounts.accountOf(call).id,
    isOn: () => isOn,
    switchOn: (on: boolean) => void (isOn = on),
    mailsComeTo: (next: string) => void (outcome = next),
    /** The contract's fields that this recipient has to fill in. */
    fieldsOf: ({ spec }: Contract, { id }: Recipient) => spec.fields.filter((one) => one.recipient_id === id),
    end: stop,
  };
}
