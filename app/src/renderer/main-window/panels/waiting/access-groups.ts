// Groups requests for the same service, which agents make in several languages and spellings.
import { DAY_MS } from '../../../../shared/durations.ts';
import { languageOf, type Script } from '../../../../shared/languages.ts';
import type { WaitingRequest } from '../../../../shared/records/waiting.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { serviceKey } from '../../../shared/service-names.ts';

const REQUEST_STALE_DAYS = 14;

const cjk = /[\u3040-\u30ff\u4e00-\u9fff\uac00-\ud7af]/g;
/** If a text has the same number of characters in two scripts, the script listed first wins. */
const LETTERS: Record<Script, RegExp> = {
  hebrew: /[\u0590-\u05ff]/g,
  arabic: /[\u0600-\u06ff]/g,
  cyrillic: /[\u0400-\u04ff]/g,
  han: cjk,
  japanese: cjk,
  hangul: cjk,
  devanagari: /[\u0900-\u097f]/g,
  latin: /[A-Za-z\u00c0-\u024f]/g,
};

const rawAgentId = /^agt_[0-9a-f]{6,}$/i;

/** The requests for one service, newest first. */
export type RequestGroup = [WaitingRequest, ...WaitingRequest[]];

/** When a request was made. A request without a time counts as new. */
const timeOf = ({ created_at }: WaitingRequest, now: number) => serverMs(created_at) || now;

export function isStale(request: WaitingRequest, now = Date.now()): boolean {
  return timeOf(request, now) < now - REQUEST_STALE_DAYS * DAY_MS;
}

/** Groups by service key: the largest group first; among equal ones, the group with the newest request. */
export function groupRequests(requests: WaitingRequest[], now = Date.now()): [string, RequestGroup][] {
  const groups = new Map<string, RequestGroup>();
  for (const request of requests.toSorted((one, other) => timeOf(other, now) - timeOf(one, now))) {
    const key = serviceKey(request.target);
    groups.set(key, [...(groups.get(key) ?? []), request] as RequestGroup);
  }
  return [...groups].sort(([, one], [, other]) => other.length - one.length);
}

/** The oldest request of each agent, ordered by when the agents last asked. */
export function askersOf(group: WaitingRequest[]): WaitingRequest[] {
  return [...new Map(group.map((request) => [request.agent_id, request])).values()];
}

/** The agent's name from the request; empty if there is none or if it is an id. */
export function givenAgentName({ agent_name: name, agent_id }: WaitingRequest): string {
  return name && name !== agent_id && !rawAgentId.test(name) ? name : '';
}

export function reasonFits(reason = '', language: string): boolean {
  let leading: RegExp | undefined;
  let most = 0;
  for (const letters of Object.values(LETTERS)) {
    const count = reason.match(letters)?.length ?? 0;
    if (count > most) [leading, most] = [letters, count];
  }
  return leading === LETTERS[languageOf(language)?.script ?? 'latin'];
}
