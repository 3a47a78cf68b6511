// Contracts: preparing, sending and signing them in the browser, and the signed PDF files.
import { answerOf, type Answer } from '../../app/src/shared/contract-fields.ts';
import { DAY_MS } from '../../app/src/shared/durations.ts';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, Refusal, timeAt, type Routes } from '../server/routes.ts';
import { openDesk } from './desk.ts';
import { envelopeRoutes } from './envelopes.ts';
import { libraryRoutes } from './libraries.ts';
import { managementRoutes } from './management.ts';
import { outsideRoutes } from './outside.ts';
import { addReadyData, samplePapers } from './ready-data.ts';
import { signersOf } from './records.ts';
import { signingRoutes } from './signing.ts';
import { templateRoutes } from './templates.ts';

const BASE = '/api/contracts';

export function open(ground: Ground) {
  const { accounts, businesses, server } = ground;
  const desk = openDesk(ground);
  const { main, specFor, person } = addReadyData(desk, 'owner-dana', 'business-bakery');
  const outside = outsideRoutes(desk);

  const mail = (title: string, message: string) =>
    `<!doctype html><meta charset="utf-8"><body dir="auto" style="font:15px sans-serif">
    <h2>${escaped(title)}</h2><p>${escaped(message)}</p><p><a href="${server.address}/sign">Review and sign</a></p>`;

  const routes: Routes = {
    [`GET ${BASE}/capabilities`]: (call) => {
      accounts.accountOf(call);
      return { body: { enabled: desk.isOn() } };
    },
    [`GET ${BASE}/workspaces`]: (call) => ({
      body: desk.workspacesOf(call).map((one) => desk.listedWorkspace(call, one)),
    }),
    [`POST ${BASE}/workspaces`]: (call) => {
      const { id } = accounts.accountOf(call);
      const business = businesses.openBusiness(call);
      if (call.body.business_id !== business.id) throw new Refusal(403, 'permission_denied');
      const made = desk.addWorkspace(id, business.id, asText(call.body.name).trim());
      return { body: desk.listedWorkspace(call, made) };
    },
    [`GET ${BASE}/businesses`]: (call) => {
      const { id, name } = businesses.openBusiness(call);
      return { body: [{ id, name }] };
    },
    [`GET ${BASE}/workspaces/{wid}/delivery-defaults`]: (call) => {
      const { defaults, defaults_revision } = desk.allowed(call, 'view');
      return { body: { defaults: defaults ?? null, revision: defaults_revision } };
    },
    [`PUT ${BASE}/workspaces/{wid}/delivery-defaults`]: (call) => {
      const workspace = desk.allowed(call, 'admin');
      if (call.body.revision !== workspace.defaults_revision)
        throw new Refusal(409, 'document_changed_reload');
      workspace.defaults = Object(call.body.defaults) as object;
      workspace.defaults_revision++;
      return { body: { defaults: workspace.defaults, revision: workspace.defaults_revision } };
    },
    [`POST ${BASE}/workspaces/{wid}/mail-preview`]: (call) => {
      const { name } = desk.allowed(call, 'view');
      const [title, message] = [asText(call.body.title), asText(call.body.message)];
      return { body: { subject: `${name}: ${title}`, html: mail(title, message) } };
    },
    [`GET ${BASE}/workspaces/{wid}/copy-whatsapp-options`]: (call) => {
      desk.allowed(call, 'view');
      const sender = call.query.get('phone_number_id');
      return {
        body: {
          senders: [
            { phone_number_id: 'wa-shop', display_phone: '+972 3-555-0142', can_send: true },
            { phone_number_id: 'wa-old', display_phone: '+972 3-555-0100', can_send: false },
          ],
          templates: sender === 'wa-shop' ? [{ name: 'signed_copy', language: 'en' }] : [],
        },
      };
    },
    ...envelopeRoutes(desk),
    ...managementRoutes(desk),
    ...libraryRoutes(desk),
    ...templateRoutes(desk, server.address),
    ...signingRoutes(desk),
    ...outside.routes,

    'GET /practice/papers/{name}': async ({ ids }) => {
      const make = samplePapers[ids.name ?? ''];
      if (!make) throw new Refusal(404, 'No such paper');
      return { headers: { 'content-type': 'application/pdf' }, body: await make() };
    },
    'POST /control/contracts': onPress(({ act, value = '' }) => {
      const acts: Record<string, () => unknown> = {
        module: () => desk.switchOn(value === 'on'),
        role: () => controls.giveRole(value),
        sign: controls.signNow,
        time: () => desk.passDays(Number(value)),
        mails: () => desk.mailsComeTo(value),
        elsewhere: controls.saveElsewhere,
        many: () => controls.addMany(),
      };
      acts[act ?? '']?.();
    }),
  };

  const controls = {
    mailsComeTo: desk.mailsComeTo,
    papers: samplePapers,
    mails: () => desk.outbox.mails,
    contracts: () => desk.contracts,
    /** The current content of a file. */
    fileOf: (id: string) => desk.files.get(id)?.bytes(),
    linkOf: (id: string, at = 0) => {
      const contract = desk.contracts.find((one) => one.id === id)!;
      return desk.linkOf(contract, signersOf(contract.spec)[at]!);
    },
    /** The second practice owner joins the first workspace with this role; "remove" makes them leave it. */
    giveRole(role: string) {
      const email = 'tom@practice.example';
      main.members = main.members.filter((one) => one.email !== email);
      if (role !== 'remove') main.members.push({ email, role });
    },
    /** The next signer of the newest open contract signs. */
    signNow() {
      const contract = desk.contracts.findLast(desk.isActive);
      const [signer] = contract ? desk.nextToSign(contract) : [];
      if (!contract || !signer) return;
      const name = signer.name || 'Yael Mor';
      const samples: Record<Answer, unknown> = {
        text: name,
        choice: name,
        number: name,
        file: name,
        tick: true,
        signature: { method: 'typed', name },
        date: new Date().toISOString().slice(0, 10),
      };
      const answers = desk
        .fieldsOf(contract, signer)
        .map(({ id, type }) => [id, samples[answerOf(type) ?? 'text']]);
      desk.sign(contract, signer, name, Object.fromEntries(answers));
    },
    /** Somebody else saves the newest draft in another window. */
    saveElsewhere() {
      const draft = desk.contracts.findLast(({ status }) => status === 'draft');
      if (!draft) return;
      draft.revision++;
      draft.request_key = 'elsewhere';
    },
    /** Adds a draft of 40 pages with 200 fields. */
    addLong() {
      const name = 'forty-pages.pdf';
      const file = desk.addFile({ workspace_id: main.id, name, pages: 40, bytes: samplePapers[name]! });
      const signer = person('Long reader', 'reader@example.com');
      const spec = specFor('The long agreement', [signer]);
      const fields = Array.from({ length: 200 }, (_, at) => ({
        ...spec.fields[0]!,
        id: `long-${at}`,
        label: `Field ${at + 1}`,
        document_id: file.id,
        page: Math.floor(at / 5),
        y: 0.1 + (at % 5) * 0.15,
      }));
      desk.addContract(main.id, { ...spec, documents: [file.id], fields });
    },
    addMany() {
      const states = ['sent', 'draft', 'completed'];
      for (let at = 0; at < 250; at++) {
        const status = states[at % 3]!;
        const signer = person(`Customer ${at + 1}`, `customer${at + 1}@example.com`);
        const created_at = timeAt(Date.now() - (at + 1) * 3600_000);
        desk.addContract(main.id, specFor(`Standing order ${at + 1}`, [signer]), {
          status,
          created_at,
          updated_at: created_at,
          expires_at: status === 'sent' ? timeAt(Date.now() + 20 * DAY_MS) : '',
          completed_at: status === 'completed' ? created_at : '',
          signatures:
            status === 'completed'
              ? { [signer.id]: { signer_name: signer.name, at: created_at, values: {} } }
              : {},
        });
      }
    },
  };

  const choice = (act: string, words: Record<string, string>) => html`
    <form method="post" action="/control/contracts">
      <input type="hidden" name="act" value="${act}" />
      ${Object.entries(words).map(
        ([value, word]) => html`<button name="value" value="${value}">${word}</button>`,
      )}
    </form>
  `;
  const section = () => html`
    <h2>Contracts</h2>
    ${choice('sign', { now: 'The next signer signs' })}
    ${choice('time', { 3: 'Three days pass', 31: 'A month passes' })}
    ${choice('mails', { failed: 'The next mail fails', bounced: 'It bounces', unknown: 'Its outcome is unknown' })}
    ${choice('role', { viewer: 'Tom is a viewer', editor: 'an editor', sender: 'a sender', remove: 'no member' })}
    ${choice('elsewhere', { save: 'The newest draft is saved elsewhere' })}
    ${choice('many', { 250: 'Add 250 contracts' })}
    ${choice('module', { on: 'The module is on', off: 'off' })}
    <p>
      Papers to try:
      ${Object.keys(samplePapers).map((name) => html`<a href="/practice/papers/${name}" download>${name}</a> `)}
    </p>
  `;
  function end() {
    desk.end();
    outside.end();
  }
  return { routes, controls, section, end } satisfies Area;
}

const escaped = (text: string) => text.replace(/[&<>"]/g, (letter) => `&#${letter.charCodeAt(0)};`);
