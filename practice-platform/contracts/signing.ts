// The routes of the signer's page, opened by a link. It may ask for a code or a password first.
import { randomInt, randomUUID } from 'node:crypto';
import { asText, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { checkedAnswers } from './checks.ts';
import type { Desk } from './desk.ts';
import { drawPage } from './pdf.ts';
import { signersOf, type Contract, type Recipient } from './records.ts';
import { signerPage } from './signer-page.ts';

const BASE = '/api/contracts-public';

interface Session {
  token: string;
  contract: Contract;
  recipient: Recipient;
  code?: string;
  hasCode: boolean;
  hasPassword: boolean;
}

export function signingRoutes(desk: Desk): Routes {
  const sessions = new Map<string, Session>();

  function begin(token: string): [string, Session] {
    for (const contract of desk.contracts) {
      const [id] = Object.entries(contract.links).find(([, link]) => link === token) ?? [];
      const recipient = signersOf(contract.spec).find((one) => one.id === id);
      if (!recipient) continue;
      const { authentication } = contract.spec.signing_options;
      const session = {
        token,
        contract,
        recipient,
        hasCode: authentication === 'link',
        hasPassword: !contract.password,
      };
      const key = randomUUID();
      sessions.set(key, session);
      return [key, session];
    }
    throw new Refusal(410, 'signing_link_expired');
  }

  /** The session that the call names. When a link is replaced, the sessions that the old link opened end. */
  function sessionOf({ ids }: Call): Session {
    const session = sessions.get(ids.session ?? '');
    if (!session || session.contract.links[session.recipient.id] !== session.token)
      throw new Refusal(410, 'signing_link_expired');
    return session;
  }

  function readySession(call: Call): Session {
    const session = sessionOf(call);
    if (!session.hasCode || !session.hasPassword) throw new Refusal(403, 'permission_denied');
    if (!desk.isActive(session.contract)) throw new Refusal(409, 'ceremony_not_active');
    return session;
  }

  function stateOf(session: string, { contract, recipient, hasCode, hasPassword }: Session) {
    const { spec } = contract;
    const about = { session, title: spec.title, language: spec.language, name: recipient.name };
    const isDone = desk.hasSigned(contract, recipient);
    if (isDone || !desk.isActive(contract)) return { ...about, step: isDone ? 'signed' : 'closed' };
    if (!hasPassword) return { ...about, step: 'password' };
    if (!hasCode) return { ...about, step: 'code' };
    if (!desk.nextToSign(contract).includes(recipient)) return { ...about, step: 'waiting' };
    contract.openedBy[recipient.id] ??= timeNow();
    if (!contract.opened_at) {
      contract.opened_at = timeNow();
      desk.event(contract, 'signing_link_opened', recipient.id);
    }
    return {
      ...about,
      step: 'ready',
      role: recipient.role,
      message: spec.message,
      documents: spec.documents.flatMap((id) => {
        const file = desk.files.get(id);
        return file ? desk.listedFile(file) : [];
      }),
      fields: desk.fieldsOf(contract, recipient),
      annotations: spec.annotations ?? [],
      values: spec.prefill ?? {},
      locked: contract.locked,
      requests: contract.requests.filter(({ recipient_id }) => recipient_id === recipient.id),
    };
  }
  const answer = (call: Call) => ({ body: stateOf(call.ids.session ?? '', sessionOf(call)) });

  return {
    'GET /sign': () => signerPage(),
    [`POST ${BASE}/open`]: ({ body }) => {
      const [key, session] = begin(asText(body.token));
      return { body: stateOf(key, session) };
    },
    [`GET ${BASE}/{session}`]: answer,
    [`POST ${BASE}/{session}/password`]: (call) => {
      const session = sessionOf(call);
      if (call.body.password !== session.contract.password) throw new Refusal(403, 'wrong_password');
      session.hasPassword = true;
      return answer(call);
    },
    [`POST ${BASE}/{session}/send-code`]: (call) => {
      const session = sessionOf(call);
      session.code = String(randomInt(100_000, 1_000_000));
      const text = `Your code: ${session.code}`;
      desk.deliver(session.contract, 'otp', session.recipient, text);
      desk.event(session.contract, 'code_requested', session.recipient.id);
      return { body: { ok: true } };
    },
    [`POST ${BASE}/{session}/code`]: (call) => {
      const session = sessionOf(call);
      const isRight = !!session.code && call.body.code === session.code;
      const kind = isRight ? 'mailbox_verified' : 'verification_failed';
      desk.event(session.contract, kind, session.recipient.id);
      if (!isRight) throw new Refusal(403, 'verification_failed');
      session.hasCode = true;
      return answer(call);
    },
    [`GET ${BASE}/{session}/files/{file}/{page}`]: async (call) => {
      const { contract } = readySession(call);
      const file =
        contract.spec.documents.includes(call.ids.file ?? '') && desk.files.get(call.ids.file ?? '');
      if (!file) throw new Refusal(404, 'File not found');
      const body = await drawPage(await file.bytes(), Number(call.ids.page));
      return { headers: { 'content-type': 'image/png' }, body };
    },
    [`POST ${BASE}/{session}/sign`]: (call) => {
      const { contract, recipient } = readySession(call);
      if (desk.hasSigned(contract, recipient)) throw new Refusal(409, 'recipient_already_signed');
      if (!desk.nextToSign(contract).includes(recipient)) throw new Refusal(409, 'ceremony_not_active');
      const name = asText(call.body.name).trim();
      if (!name) throw new Refusal(422, 'signer_name_required');
      const given = Object(call.body.values) as Record<string, unknown>;
      for (const id of contract.locked) given[id] = contract.spec.prefill?.[id];
      desk.sign(contract, recipient, name, checkedAnswers(desk.fieldsOf(contract, recipient), given));
      return answer(call);
    },
    [`POST ${BASE}/{session}/decline`]: (call) => {
      const { contract, recipient } = readySession(call);
      contract.status = 'declined';
      desk.event(contract, 'declined', recipient.id, { reason: call.body.reason });
      return answer(call);
    },
    [`POST ${BASE}/{session}/request`]: (call) => {
      const { contract, recipient } = readySession(call);
      const message = asText(call.body.message).trim();
      if (!message) throw new Refusal(422, 'required_field');
      if (contract.requests.some((one) => one.recipient_id === recipient.id && one.status === 'open'))
        throw new Refusal(409, 'request_already_open');
      contract.requests.push({
        id: randomUUID(),
        recipient_id: recipient.id,
        message,
        status: 'open',
        response: '',
      });
      desk.event(contract, 'change_requested', recipient.id);
      return answer(call);
    },
  };
}
