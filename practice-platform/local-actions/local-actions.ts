// The computers signed in to an account, and the actions for them. Computers get the list of waiting actions; one of
// them claims an action, carries it out and reports the result.
import { randomUUID } from 'node:crypto';
import type { Accounts } from '../accounts/accounts.ts';
import type { Outcome } from '../agents/script.ts';
import { makeBell } from '../server/bell.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';

interface Device {
  id: string;
  owner: string;
  supportedKinds: unknown[];
}

interface LocalAction {
  id: string;
  kind: string;
  payload: Record<string, unknown>;
  /** If empty, the next computer that asks gets the action. */
  device_id: string;
  agent_id: string;
  agent_name: string;
  run_id: string;
  conversation_id: string;
  /** Seconds since 1970. */
  expires_at: number;
}

interface Entry {
  action: LocalAction;
  claimToken?: string;
  /** Whether the action stays in the list of waiting ones while a computer works on it. The real platform may do so. */
  isListedUntilSettled: boolean;
  isSettled: boolean;
  /** The computer's report, even if it came too late. */
  report?: Outcome;
  settle(outcome: Outcome): void;
}

export type LocalActions = ReturnType<typeof openLocalActions>;

/** An action without a report expires after this time. */
const secondsToLive = 600;
/** For this long after the deadline, a computer may still report that the action has expired. */
const secondsOfGrace = 30;

/** Registered computers by id. */
export type Devices = Map<string, Device>;

/** A reset doesn't break off these requests: the app would wait for seconds or minutes before it asks again. */
export const routesOfStanding = ['GET /api/desktop/actions/pending', 'POST /api/desktop/devices/{rest*}'];

/** `now` is the clock for deadlines. */
export function openLocalActions({ accountOf }: Accounts, devices: Devices, now: () => number) {
  const forgotten = new Set<string>();
  const entries = new Map<string, Entry>();
  const bell = makeBell();

  /** A device from before a restart of the platform is accepted again, or a running app would count as revoked. */
  function deviceOf(call: Call, id: string) {
    const owner = accountOf(call).id;
    const device = devices.get(id) ?? { id, owner, supportedKinds: [] };
    if (!id || forgotten.has(id) || device.owner !== owner) throw new Refusal(404, 'Device not found');
    devices.set(id, device);
    return device;
  }

  function announced(call: Call, id: string) {
    const device = deviceOf(call, id);
    if (Array.isArray(call.body.supported_kinds)) device.supportedKinds = call.body.supported_kinds;
    return { body: { device: { id }, server_protocol_version: 2 } };
  }

  function forget(id: string) {
    devices.delete(id);
    forgotten.add(id);
    bell.ring();
  }

  function entryOf(call: Call) {
    accountOf(call);
    const entry = entries.get(call.ids.action ?? '');
    if (!entry) throw new Refusal(404, 'Action not found');
    return entry;
  }

  const waitingFor = (device: Device) =>
    [...entries.values()]
      .filter((entry) => !entry.isSettled && (!entry.claimToken || entry.isListedUntilSettled))
      .map(({ action }) => action)
      .filter(({ device_id }) => !device_id || device_id === device.id);

  const routes: Routes = {
    'POST /api/desktop/devices/register': (call) => announced(call, randomUUID()),
    'POST /api/desktop/devices/{device}/heartbeat': (call) => announced(call, call.ids.device ?? ''),
    'POST /api/desktop/devices/{device}/revoke': (call) => {
      forget(deviceOf(call, call.ids.device ?? '').id);
      return {};
    },

    'GET /api/desktop/actions/pending': async (call) => {
      const device = deviceOf(call, call.query.get('device_id') ?? '');
      const deadline = Date.now() + Number(call.query.get('wait_seconds')) * 1000;
      while (!waitingFor(device).length && Date.now() < deadline && !call.gone.aborted) {
        await bell.heard(deadline - Date.now(), call.gone);
        deviceOf(call, device.id);
      }
      return { body: { pending: waitingFor(device) } };
    },
    'POST /api/desktop/actions/{action}/claim': (call) => {
      const entry = entryOf(call);
      const { id } = deviceOf(call, asText(call.body.device_id));
      // a computer that didn't get the answer to its claim may claim the action again
      if (entry.isSettled || (entry.claimToken && entry.action.device_id !== id))
        throw new Refusal(409, 'This action is taken');
      entry.action.device_id = id;
      entry.claimToken ??= randomUUID();
      return { body: { claim_token: entry.claimToken, action: entry.action } };
    },
    'POST /api/desktop/actions/{action}/complete': (call) => {
      const entry = entryOf(call);
      const { claim_token, device_id, status, result, error } = call.body;
      const isTheirs = claim_token ? claim_token === entry.claimToken : device_id === entry.action.device_id;
      if (!entry.claimToken || !isTheirs) throw new Refusal(403, 'Another computer claimed this action');
      entry.report ??= { status: status as Outcome['status'], result, error: asText(error) };
      if (entry.isSettled) throw new Refusal(409, 'This action was settled before');
      entry.settle(entry.report);
      return {};
    },
    'GET /api/desktop/actions/{action}/state': (call) => ({ body: { live: !entryOf(call).isSettled } }),
    'POST /api/desktop/sessions/{session}/stop': (call) => {
      accountOf(call);
      return {};
    },
  };

  return {
    routes,
    canDo: (deviceId: string, kind: string) => Boolean(devices.get(deviceId)?.supportedKinds.includes(kind)),

    /** Asks a computer for an action; `outcome` resolves with its report. */
    queueAction(
      asked: Pick<LocalAction, 'kind'> & Partial<LocalAction>,
      { listedUntilSettled = false } = {},
    ) {
      const action: LocalAction = {
        id: randomUUID(),
        payload: {},
        device_id: '',
        agent_id: '',
        agent_name: '',
        run_id: '',
        conversation_id: '',
        expires_at: Math.ceil(now() / 1000) + secondsToLive,
        ...asked,
      };
      const outcome = new Promise<Outcome>((resolve) => {
        const entry: Entry = {
          action,
          isListedUntilSettled: listedUntilSettled,
          isSettled: false,
          settle(reported) {
            entry.isSettled = true;
            clearTimeout(expiry);
            resolve(reported);
          },
        };
        const secondsLeft = action.expires_at ? action.expires_at - now() / 1000 : secondsToLive;
        const wait = Math.min((secondsLeft + secondsOfGrace) * 1000, 2 ** 31 - 1);
        const expiry = setTimeout(() => entry.settle({ status: 'expired' }), wait).unref();
        entries.set(action.id, entry);
      });
      bell.ring();
      return { id: action.id, outcome };
    },
    /** All actions so far, oldest first. */
    askedActions: (): readonly Pick<Entry, 'action' | 'claimToken' | 'isSettled' | 'report'>[] => [
      ...entries.values(),
    ],
    /** Cancels the actions that this run asked for. */
    withdraw(runId: string) {
      for (const { action, isSettled, settle } of entries.values()) {
        if (action.run_id === runId && !isSettled) settle({ status: 'cancelled' });
      }
    },
    /** Lets every poll that is held open check again whether it can be answered. */
    wakePolls: () => bell.ring(),
    /** Forgets all computers, so that they have to register again. */
    forgetDevice() {
      for (const id of devices.keys()) forget(id);
    },
  };
}
