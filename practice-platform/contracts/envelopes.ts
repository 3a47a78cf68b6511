// The routes for one contract, and for a workspace's list of contracts.
import { randomUUID } from 'node:crypto';
import { DAY_MS } from '../../app/src/shared/durations.ts';
import { zip } from '../documents/office-files.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { checkDraft, checkReady } from './checks.ts';
import type { Desk } from './desk.ts';
import { paragraphsOf } from './documents.ts';
import { setText } from './paper.ts';
import { blankLines, countPages, drawPage, textsOf } from './pdf.ts';
import { clone, signersOf, type Contract, type Spec } from './records.ts';

const BASE = '/api/contracts';

const csv = (rows: unknown[][]) =>
  `\ufeff${rows
    .map((row) =>
      row
        .map(
          (cell) =>
            `"${String(cell ?? '')
              .replace(/^(?=[=+@-])/, "'")
              .replaceAll('"', '""')}"`,
        )
        .join(','),
    )
    .join('\r\n')}`;

const file = (type: string, body: unknown) => ({ headers: { 'content-type': type }, body });

export function envelopeRoutes(desk: Desk): Routes {
  const { allowed, contractOf, shown, event, actorOf, files, pagesOf } = desk;
  const specOf = ({ body }: Call) => {
    if (!body.spec || typeof body.spec !== 'object') throw new Refusal(422, 'title_required');
    return body.spec as Spec;
  };

  /** All contracts that match the query, in the requested order. */
  function selected(call: Call): Contract[] {
    const { id } = allowed(call, 'view');
    const asked = (name: string) => call.query.get(name) ?? '';
    const today = asked('today') || new Date().toISOString().slice(0, 10);
    const needle = asked('query').toLowerCase();
    const within = (time: string, from: string, to: string) =>
      (!from || time.slice(0, 10) >= from) && (!to || (!!time && time.slice(0, 10) <= to));
    const needs: Record<string, (one: Contract) => boolean> = {
      follow_up: ({ management }) => !!management.follow_up && management.follow_up <= today,
      expiring: (one) => desk.isActive(one) && Date.parse(`${one.expires_at}Z`) - Date.now() < 7 * DAY_MS,
      delivery: ({ deliveries }) => deliveries.some(({ status }) => /failed|bounced|unknown/.test(status)),
    };
    const sorts: Record<string, (one: Contract) => string> = {
      updated: ({ updated_at }) => updated_at,
      expiry: ({ expires_at }) => expires_at || '9999',
      follow_up: ({ management }) => management.follow_up || '9999',
    };
    const sort = asked('sort');
    const key = sorts[sort] ?? (({ created_at }: Contract) => created_at);
    const found = desk.contracts.filter((one) => {
      const { spec } = one;
      const people = spec.recipients.flatMap(({ name, email }) => [name, email]);
      const names = Object.values(one.signatures).map(({ signer_name }) => signer_name);
      return (
        one.workspace_id === id &&
        one.archived === (asked('archived') === 'true') &&
        (!asked('status') || one.status === asked('status')) &&
        (!needle ||
          [spec.title, one.reference_code, ...people, ...names].join(' ').toLowerCase().includes(needle)) &&
        (!asked('folder') || one.folder.toLowerCase() === asked('folder').toLowerCase()) &&
        (!asked('tag') || one.tags.some((tag) => tag.toLowerCase() === asked('tag').toLowerCase())) &&
        (needs[asked('attention')]?.(one) ?? true) &&
        within(one.created_at, asked('created_from'), asked('created_to')) &&
        within(one.completed_at, asked('completed_from'), asked('completed_to'))
      );
    });
    const isRising = ['oldest', 'expiry', 'follow_up'].includes(sort);
    return found.sort((one, other) => (isRising ? 1 : -1) * key(one).localeCompare(key(other)));
  }

  function isRepeated(contract: Contract, { body }: Call) {
    return (
      !!body.request_key &&
      contract.request_key === body.request_key &&
      JSON.stringify(contract.spec) === JSON.stringify(body.spec)
    );
  }

  function checkRevision(contract: Contract, call: Call) {
    if (contract.status !== 'draft') throw new Refusal(409, 'draft_changed_reload');
    if (call.body.revision !== contract.revision) throw new Refusal(409, 'draft_changed_reload');
  }

  async function evidence(contract: Contract) {
    const parts = [...contract.spec.documents.flatMap((id) => files.get(id) ?? []), ...contract.made];
    const entries = await Promise.all(
      parts.map(async (one, at) => [`${at + 1} ${one.name}`, await one.bytes()] as const),
    );
    const events = JSON.stringify(contract.events, null, 2);
    return zip({ ...Object.fromEntries(entries), 'events.json': events }, 0);
  }

  const remindable = (contract: Contract) =>
    contract.spec.signing_options.email_invitation === false
      ? []
      : desk.nextToSign(contract).filter(({ email }) => email);

  function bulkItem(contract: Contract, action: string) {
    const { title } = contract.spec;
    if (action !== 'remind')
      return { title, eligible: contract.archived === (action === 'unarchive'), error: undefined };
    if (!desk.isActive(contract)) return { title, eligible: false, error: 'ceremony_not_active' };
    const people = remindable(contract).map(({ email }) => email);
    if (!people.length) return { title, eligible: false, error: 'no_email_reminder_recipient' };
    return { title, eligible: true, recipients: people, error: undefined };
  }

  return {
    [`GET ${BASE}/workspaces/{wid}/envelopes`]: (call) => {
      const from = Number(call.query.get('offset')) || 0;
      return {
        body: selected(call)
          .slice(from, from + 100)
          .map(shown),
      };
    },
    [`GET ${BASE}/workspaces/{wid}/stats`]: (call) => {
      const { id } = allowed(call, 'view');
      const counts: Record<string, number> = {};
      for (const one of desk.contracts)
        if (one.workspace_id === id && !one.archived) counts[one.status] = (counts[one.status] ?? 0) + 1;
      return { body: counts };
    },
    [`POST ${BASE}/workspaces/{wid}/envelopes`]: (call) => {
      const { id } = allowed(call, 'edit');
      const request_key = asText(call.body.request_key);
      const earlier = desk.contracts.find(
        (one) => request_key && one.workspace_id === id && one.request_key === request_key,
      );
      if (earlier) {
        if (earlier.status !== 'draft') throw new Refusal(409, 'draft_changed_reload');
        if (!isRepeated(earlier, call)) {
          checkDraft(specOf(call), pagesOf);
          earlier.spec = clone(specOf(call));
          earlier.revision++;
        }
        return { body: shown(earlier) };
      }
      const spec = specOf(call);
      checkDraft(spec, pagesOf);
      const source = call.body.source_template as Contract['source'];
      const made = desk.addContract(id, spec, { request_key, source });
      event(made, 'draft_saved', actorOf(call));
      return { body: shown(made) };
    },
    [`PUT ${BASE}/workspaces/{wid}/envelopes/{id}`]: (call) => {
      allowed(call, 'edit');
      const contract = contractOf(call, 'edit');
      if (contract.status === 'draft' && isRepeated(contract, call)) return { body: shown(contract) };
      // whoever saved last, recognised by the `request_key`, may save again although the call names an older revision:
      // the answer with the new revision may have been lost
      const isOwn = !!contract.request_key && contract.request_key === call.body.request_key;
      if (!isOwn || contract.status !== 'draft') checkRevision(contract, call);
      checkDraft(specOf(call), pagesOf);
      contract.spec = clone(specOf(call));
      contract.request_key = asText(call.body.request_key);
      contract.revision++;
      event(contract, 'draft_saved', actorOf(call));
      return { body: shown(contract) };
    },
    [`POST ${BASE}/workspaces/{wid}/validate`]: (call) => {
      allowed(call, 'view');
      checkReady(specOf(call), pagesOf);
      return { body: { ok: true } };
    },
    [`GET ${BASE}/workspaces/{wid}/export.csv`]: (call) => {
      const rows = selected(call).slice(0, 10_000);
      return file(
        'text/csv',
        csv([
          ['Reference', 'Title', 'Status', 'Signers', 'Created', 'Completed'],
          ...rows.map(({ reference_code, spec, status, created_at, completed_at }) => [
            reference_code,
            spec.title,
            status,
            signersOf(spec)
              .map(({ name, email }) => name || email)
              .join(', '),
            created_at,
            completed_at,
          ]),
        ]),
      );
    },
    [`GET ${BASE}/workspaces/{wid}/answers.csv`]: (call) => {
      const rows = selected(call);
      if (rows.length > 2000) throw new Refusal(422, 'export_too_large');
      const answers = rows.flatMap((one) =>
        Object.values(one.signatures).flatMap(({ signer_name, values }) =>
          one.spec.fields
            .filter(({ id }) => typeof values[id] === 'string' && values[id])
            .map(({ id, label }) => [one.reference_code, one.spec.title, signer_name, label, values[id]]),
        ),
      );
      return file('text/csv', csv([['Reference', 'Title', 'Signer', 'Field', 'Answer'], ...answers]));
    },
    [`POST ${BASE}/workspaces/{wid}/evidence.zip`]: async (call) => {
      allowed(call, 'view');
      const ids = call.body.envelope_ids as string[];
      const chosen = ids.map((id) => contractOf(call, 'view', id));
      if (!chosen.length || chosen.length > 20 || chosen.some(({ status }) => status !== 'completed'))
        throw new Refusal(422, 'invalid_evidence_selection');
      const parts = await Promise.all(
        chosen.map(async (one) => [`${one.reference_code}-evidence.zip`, await evidence(one)] as const),
      );
      return file('application/zip', zip(Object.fromEntries(parts), 0));
    },
    [`POST ${BASE}/workspaces/{wid}/bulk-actions`]: (call) => {
      const { ids, action, execute } = call.body as { ids: string[]; action: string; execute: boolean };
      if (!['remind', 'archive', 'unarchive'].includes(action)) throw new Refusal(422, 'invalid_bulk_action');
      allowed(call, action === 'remind' ? 'send' : 'edit');
      const items = ids.slice(0, 50).map((id) => {
        const contract = contractOf(call, 'view', id);
        const item = bulkItem(contract, action);
        if (!execute || !item.eligible) return item;
        if (action === 'remind') {
          event(contract, 'reminded', actorOf(call));
          desk.invite(contract, remindable(contract), 'reminds you to sign');
        } else archive(contract, action === 'archive', actorOf(call));
        return item;
      });
      return { body: { preview: !execute, items } };
    },

    [`GET ${BASE}/envelopes/{id}`]: (call) => ({ body: shown(contractOf(call)) }),
    [`POST ${BASE}/envelopes/{id}/send`]: (call) => {
      const contract = contractOf(call, 'send');
      checkRevision(contract, call);
      const { expires_days, reminder_days } = call.body;
      const links = desk.send(contract, actorOf(call), Number(expires_days), Number(reminder_days));
      return { body: { ...shown(contract), signing_links: call.body.include_signing_links ? links : {} } };
    },
    [`POST ${BASE}/envelopes/{id}/signing-link`]: (call) => {
      const contract = contractOf(call, 'send');
      const recipient = recipientOf(contract, call.body.recipient_id);
      if (!desk.isActive(contract)) throw new Refusal(409, 'ceremony_not_active');
      if (desk.hasSigned(contract, recipient)) throw new Refusal(409, 'recipient_already_signed');
      if (call.body.replace) delete contract.links[recipient.id];
      event(contract, call.body.replace ? 'signing_link_replaced' : 'signing_link_shared', actorOf(call));
      return { body: { url: desk.linkOf(contract, recipient) } };
    },
    [`POST ${BASE}/envelopes/{id}/remind`]: (call) => {
      const contract = contractOf(call, 'send');
      remind(contract, remindable(contract), actorOf(call));
      return { body: { ok: true } };
    },
    [`POST ${BASE}/envelopes/{id}/recipients/{recipient}/remind`]: (call) => {
      const contract = contractOf(call, 'send');
      const recipient = recipientOf(contract, call.ids.recipient);
      remind(
        contract,
        remindable(contract).filter((one) => one === recipient),
        actorOf(call),
      );
      return { body: { ok: true } };
    },
    [`GET ${BASE}/envelopes/{id}/change-requests`]: (call) => ({ body: contractOf(call).requests }),
    [`POST ${BASE}/envelopes/{id}/change-requests/{request}/resolve`]: (call) => {
      const contract = contractOf(call, 'send');
      const request = contract.requests.find(({ id }) => id === call.ids.request);
      if (!request) throw new Refusal(404, 'Request not found');
      if (request.status !== 'open') throw new Refusal(409, 'request_already_resolved');
      Object.assign(request, { status: 'resolved', response: asText(call.body.response).trim() });
      event(contract, 'change_request_resolved', actorOf(call));
      return { body: request };
    },
    [`GET ${BASE}/envelopes/{id}/evidence`]: async (call) => {
      const contract = contractOf(call);
      if (contract.status !== 'completed') throw new Refusal(409, 'not_completed');
      return file('application/zip', await evidence(contract));
    },
    [`POST ${BASE}/envelopes/{id}/copy`]: (call) => {
      const { spec } = contractOf(call, 'edit');
      const recipients = spec.recipients.map((one) => ({ ...one, name: '', email: '' }));
      return { body: { spec: { ...clone(spec), recipients, prefill: {} } } };
    },
    [`POST ${BASE}/envelopes/{id}/void`]: (call) => {
      const contract = contractOf(call, 'send');
      if (!desk.isActive(contract)) throw new Refusal(409, 'ceremony_not_active');
      Object.assign(contract, { status: 'voided', links: {} });
      event(contract, 'voided', actorOf(call), { reason: call.body.reason });
      return { body: { ok: true } };
    },
    [`POST ${BASE}/envelopes/{id}/archive`]: (call) => {
      archive(contractOf(call, 'edit'), !!call.body.archived, actorOf(call));
      return { body: { ok: true } };
    },
    [`POST ${BASE}/envelopes/{id}/deliveries/{delivery}/retry`]: (call) => {
      const contract = contractOf(call, 'send');
      const delivery = contract.deliveries.find(({ id }) => id === call.ids.delivery);
      if (!delivery || !/failed|bounced|unknown/.test(delivery.status))
        throw new Refusal(409, 'ceremony_not_active');
      delivery.status = 'superseded';
      const recipient = contract.spec.recipients.find(({ id }) => id === delivery.recipient_id);
      if (delivery.kind === 'invite' && recipient) desk.invite(contract, [recipient]);
      else desk.deliver(contract, delivery.kind, { email: delivery.destination }, contract.spec.title);
      return { body: { ok: true } };
    },

    [`GET ${BASE}/workspaces/{wid}/files`]: (call) => {
      const { id } = allowed(call, 'view');
      const own = [...files.values()].filter((one) => one.workspace_id === id && !one.kind);
      return { body: own.map(desk.listedFile) };
    },
    [`POST ${BASE}/workspaces/{wid}/files`]: async (call) => {
      const { id } = allowed(call, 'edit');
      const sent = call.body.file;
      if (!(sent instanceof File)) throw new Refusal(422, 'document_format_unsupported');
      return { body: await desk.upload(id, sent.name, Buffer.from(await sent.arrayBuffer())) };
    },
    [`POST ${BASE}/workspaces/{wid}/compose`]: async (call) => {
      const { id } = allowed(call, 'edit');
      const title = asText(call.body.title).trim();
      if (!title) throw new Refusal(422, 'title_required');
      const bytes = await setText([
        { text: title, size: 1.8, isBold: true },
        ...paragraphsOf(asText(call.body.text)),
      ]);
      const pages = await countPages(bytes);
      const name = `${title.replace(/[\\/:*?"<>|]/g, ' ')}.pdf`;
      const made = desk.addFile({ workspace_id: id, name, pages, bytes: async () => bytes });
      return { body: desk.listedFile(made) };
    },
    [`GET ${BASE}/files/{file}`]: async (call) => {
      const stored = fileOf(call);
      const page = call.query.get('page');
      if (page !== null) return file('image/png', await drawPage(await stored.bytes(), Number(page)));
      return file(stored.type, await stored.bytes());
    },
    [`POST ${BASE}/files/{file}/field-suggestions`]: async (call) => {
      const stored = fileOf(call);
      const page = Number(call.body.page);
      const bytes = await stored.bytes();
      const [blanks, texts] = [await blankLines(bytes, page), await textsOf(bytes)];
      const lines = (texts[page] ?? '').split(/\r?\n/).map((line) => line.trim());
      const labels = lines.filter((line) => /:$/.test(line)).map((line) => line.slice(0, -1));
      const fields = blanks.map((blank, at) => {
        const label = labels[at] ?? `${at + 1}`;
        return { ...blank, id: randomUUID(), type: typeNamed(label), label, detected: true, confidence: 0.9 };
      });
      return { body: { fields, suggested_title: page === 0 ? lines.find(Boolean)?.slice(0, 200) : '' } };
    },
  };

  function fileOf(call: Call) {
    const stored = files.get(call.ids.file ?? '');
    if (!stored) throw new Refusal(404, 'File not found');
    allowed(call, 'view', stored.workspace_id);
    return stored;
  }
  function remind(contract: Contract, people: Contract['spec']['recipients'], actor: string) {
    if (!desk.isActive(contract)) throw new Refusal(409, 'ceremony_not_active');
    if (!people.length) throw new Refusal(409, 'no_email_reminder_recipient');
    event(contract, 'reminded', actor);
    desk.invite(contract, people, 'reminds you to sign');
  }
  function archive(contract: Contract, archived: boolean, actor: string) {
    contract.archived = archived;
    event(contract, archived ? 'archived' : 'unarchived', actor);
  }
}

function recipientOf({ spec }: Contract, id: unknown) {
  const recipient = signersOf(spec).find((one) => one.id === id);
  if (!recipient) throw new Refusal(404, 'Recipient not found');
  return recipient;
}

function typeNamed(label: string): string {
  const kinds: [string, RegExp][] = [
    ['signature', /sign|חתימ/i],
    ['date', /\bdate|תאריך/i],
    ['email', /e-?mail|אימייל|דוא/i],
    ['phone', /phone|טלפון/i],
  ];
  return kinds.find(([, pattern]) => pattern.test(label))?.[0] ?? 'text';
}
