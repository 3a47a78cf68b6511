// Test calls to the owner's phone, and the phone numbers on which customers reach an agent.
import type { Ground } from '../ground.ts';
import { openPhone, rateOf } from '../phone/store.ts';
import { asText, refuse, type Routes } from '../server/routes.ts';
import { callsOf, MOST_MINUTES } from './calls.ts';
import { BASE, expectVersion, type RouteHelpers } from './route-helpers.ts';
import type { VoiceWork } from './records.ts';

const ENGINES = ['native', 'realtime'];

export function phoneRoutes(ground: Ground, helpers: RouteHelpers): Routes {
  const { read, write, ofProfile, state } = helpers;
  const phone = ground.shared(openPhone);
  const calls = callsOf(ground);
  const agent = `${BASE}/profiles/{profile}`;
  const numbersOf = ({ owner }: VoiceWork) =>
    phone.numbersOf(owner).flatMap(({ status, phone_number }) => (status === 'active' ? [phone_number] : []));
  const ownerPhone = ({ owner }: VoiceWork) =>
    state.hasPhone && owner === 'owner-dana' ? '+972525550134' : '';

  return {
    [`GET ${BASE}/phone-options`]: read((work) => ({
      enabled: phone.isOpen(),
      owner_phone: ownerPhone(work),
      numbers: numbersOf(work),
      conversation_engine: ENGINES[0],
      conversation_engines: ENGINES,
      charge_exempt: false,
      price_cents_per_minute: rateOf(ownerPhone(work)).rate_cents_per_minute,
      billing_increment_seconds: 60,
      max_call_minutes: MOST_MINUTES,
    })),
    [`POST ${agent}/call-me`]: write(
      ofProfile((profile, work, { body }) => {
        expectVersion(profile.version, body.version);
        const to = ownerPhone(work);
        const from = asText(body.caller_number);
        if (!to) throw refuse(409, 'no_verified_phone');
        if (!numbersOf(work).includes(from)) throw refuse(409, 'number_unavailable');
        const { call } = calls.begin({
          ...{ owner: work.owner, profile, direction: 'outbound', from, to, test: true },
          caller: { name: 'Dana Levi' },
        });
        return { call_id: call.id };
      }),
    ),

    [`GET ${agent}/lines`]: read(
      ofProfile(({ id }, work) => ({
        lines: [...work.lines]
          .filter(([, profile]) => profile === id)
          .map(([phone_number]) => ({
            phone_number,
            status: numbersOf(work).includes(phone_number) ? 'active' : 'unavailable',
          })),
      })),
    ),
    [`POST ${agent}/lines`]: write(
      ofProfile((profile, work, { body }) => {
        const number = asText(body.number);
        if (!profile.enabled) throw refuse(409, 'agent_paused');
        if (!profile.published_id) throw refuse(409, 'not_published');
        if (!numbersOf(work).includes(number)) throw refuse(409, 'number_unavailable');
        if ((work.lines.get(number) ?? profile.id) !== profile.id) throw refuse(409, 'line_taken');
        work.lines.set(number, profile.id);
        return {};
      }),
    ),
  };
}
