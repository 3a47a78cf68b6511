// Messages that the social hub sends to the owner by WhatsApp, once the number is verified.
import { randomInt } from 'node:crypto';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Hub } from './records.ts';

const BASE = '/api/content/notifications';

export function openUpdates(hubOf: (call: Call) => Hub) {
  const verified = new WeakMap<Hub, string>();
  let sent: { phone: string; code: string } | undefined;

  function record(hub: Hub) {
    const phone = verified.get(hub);
    return {
      whatsapp: hub.updates,
      phone_verified: !!phone,
      phone_masked: phone ? `${phone.slice(0, 4)}•••${phone.slice(-3)}` : '',
      otp_available: true,
    };
  }

  const routes: Routes = {
    [`GET ${BASE}`]: (call) => ({ body: record(hubOf(call)) }),
    [`PATCH ${BASE}`](call) {
      const hub = hubOf(call);
      const isOn = Object.values(call.body).includes(true);
      if (isOn && !verified.has(hub))
        throw new Refusal(409, { code: 'phone_not_verified', message: 'Verify your number first.' });
      Object.assign(hub.updates, call.body);
      return { body: record(hub) };
    },
    [`POST ${BASE}/phone/start`](call) {
      const phone = asText(call.body.phone).replace(/[\s-]/g, '');
      if (!/^\+?\d{8,15}$/.test(phone))
        throw new Refusal(422, 'This isn’t a phone number. / זה לא מספר טלפון.');
      sent = { phone: asText(call.body.phone), code: String(randomInt(100_000, 1_000_000)) };
      return { body: { ok: true } };
    },
    [`POST ${BASE}/phone/confirm`](call) {
      const { phone, code } = call.body;
      if (!sent || sent.phone !== phone || sent.code !== code)
        throw new Refusal(422, { code: 'wrong_code', message: 'This code isn’t right. / הקוד הזה לא נכון.' });
      verified.set(hubOf(call), sent.phone);
      sent = undefined;
      return { body: { ok: true } };
    },
  };

  return { routes, code: () => sent?.code ?? '' };
}
