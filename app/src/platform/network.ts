/** Notices when the platform can't be reached, and tells the window when it answers again. */
import { tellWindow } from '../foundation/event-hub.ts';

const GATEWAYS_OWN = [502, 503, 504];
const FIRST_LOOK_MS = 2000;
const LONGEST_PAUSE_MS = 15_000;
/** The least time between two `platform:back` events, so that the window doesn't reload after each call that fails. */
const REST_MS = 10_000;

let isAway = false;
let toldAt = -REST_MS;

/** Watches the answer to a call. While the platform can't be reached, calls `look` now and then to check. */
export async function followNetwork(
  answer: Promise<Response>,
  look: () => Promise<unknown>,
): Promise<Response> {
  try {
    if (isGateways(await answer)) waitUntilBack(look);
    else if (isAway) tellBack();
  } catch (failure) {
    if (failure instanceof TypeError) waitUntilBack(look); // there is no connection
    throw failure;
  }
  return answer;
}

const isGateways = ({ status, headers }: Response) =>
  GATEWAYS_OWN.includes(status) && !headers.get('content-type')?.includes('json');

function tellBack() {
  if (performance.now() - toldAt < REST_MS) return;
  [isAway, toldAt] = [false, performance.now()];
  tellWindow('platform:back');
}

function waitUntilBack(look: () => Promise<unknown>) {
  if (isAway) return;
  isAway = true;
  lookAfter(FIRST_LOOK_MS);
  function lookAfter(ms: number) {
    const next = () => isAway && lookAfter(Math.min(ms * 2, LONGEST_PAUSE_MS));
    setTimeout(() => isAway && void look().then(next, next), ms).unref();
  }
}
