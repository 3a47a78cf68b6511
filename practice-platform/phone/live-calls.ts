// A business's phone calls for those who watch them: active ones first, then the latest.
import type { Ground } from '../ground.ts';
import { Refusal, type Call, type Routes } from '../server/routes.ts';
import { callsOf, type PhoneCall } from '../phone-agents/calls.ts';
import type { Run, Turn } from '../phone-agents/records.ts';
import { openVoiceStore } from '../phone-agents/store.ts';

const SHOWN = 100;

type WatchedCall = Omit<PhoneCall, 'owner' | 'seconds' | 'cost_cents'>;

export function liveCallRoutes(ground: Ground): Routes {
  const calls = callsOf(ground);
  const { workOf } = ground.shared(openVoiceStore);

  function ownOf(call: Call): WatchedCall[] {
    const owner = ground.accounts.accountOf(call).id;
    const asked = call.query.get('business_id');
    const business = asked === 'default' ? ground.businesses.ownBusinesses(call)[0]?.id : asked;
    const now: WatchedCall[] = calls.all(owner);
    const runs = new Set(now.map(({ run }) => run));
    const earlier = workOf(owner).runs.filter((run) => run.mode === 'phone' && !runs.has(run));
    return [...now, ...earlier.map(earlierCall)]
      .filter(({ run }) => run.business_id === business)
      .sort((one, other) => Number(other.active) - Number(one.active));
  }

  return {
    'GET /api/voice-flows/live-calls': (call) => {
      const own = ownOf(call);
      const rows = own.slice(0, SHOWN).map((one) => ({
        ...{ call_id: one.id, profile_name: one.run.document.name },
        ...factsOf(one),
      }));
      return { body: { calls: rows, has_more: own.length > SHOWN } };
    },
    'GET /api/voice-flows/live-calls/{id}': (call) => {
      const one = ownOf(call).find(({ id }) => id === call.ids.id);
      if (!one) throw new Refusal(404, { code: 'not_found' });
      const { document, state, events } = one.run;
      const body = {
        ...{ version: events.length, document, state, turns: events.map(turnOf) },
        ...{ call: factsOf(one), transport: one.transport },
      };
      return { body };
    },
  };
}

/**
 * Makes the record of a call from its conversation, for the calls that exist when the practice platform starts: only
 * their conversations are stored.
 */
const earlierCall = (run: Run): WatchedCall => ({
  ...{
    id: run.id,
    run,
    direction: 'inbound',
    from_number: run.state.facts.phone ?? '+12125550100',
    to_number: '',
  },
  ...{ test: false, active: false, status: 'completed', status_pending: false, transport: [] },
});

const factsOf = ({
  active,
  status,
  status_pending,
  test,
  direction,
  from_number,
  to_number,
}: WatchedCall) => ({
  ...{ active, status, status_pending, test, direction, from_number, to_number },
});

/**
 * If a turn of the call saved a lead (details that the caller has confirmed), shows it as if the agent had called the
 * service `save_lead`.
 */
function turnOf({ version, created_at, input, result }: Turn) {
  const { receipt, state } = result;
  if (!receipt || result.service) return { version, created_at, input, ...result };
  const records = [{ kind: 'lead', ...state.facts }];
  return {
    ...{ version, created_at, input, ...result },
    service_input: { action: 'save_lead', arguments: state.facts },
    service: {
      status: 'completed',
      receipt: { receipt_id: receipt.id, simulated: receipt.simulated, records },
    },
  };
}
