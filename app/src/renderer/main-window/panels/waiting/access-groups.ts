// Many agents ask for the same service, in several languages and spellings. Here their requests become one group each.
import type { WaitingRequest } from '../../../../shared/records/waiting.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { serviceKey } from '../../../shared/service-names.ts';

const REQUEST_STALE_DAYS = 14;
const DAY_MS = 86_400_000;

/** Of two with as many characters the earlier one wins. */
const SCRIPTS = {
  hebrew: /[\u0590-\u05ff]/g,
  arabic: /[\u0600-\u06ff]/g,
  cyrillic: /[\u0400-\u04ff]/g,
  cjk: /[\u3040-\u30ff\u4e00-\u9fff\uac00-\ud7af]/g,
  devanagari: /[\u0900-\u097f]/g,
  latin: /[A-Za-z\u00c0-\u024f]/g,
};
type Script = keyof typeof SCRIPTS;

/** Every other language is written in Latin letters. */
const LANG_SCRIPT: Record<string, Script> = {
  he: 'hebrew',
  ar: 'arabic',
  fa: 'arabic',
  ur: 'arabic',
  ru: 'cyrillic',
  ja: 'cjk',
  ko: 'cjk',
  zh: 'cjk',
  hi: 'devanagari',
};

const rawAgentId = /^agt_[0-9a-f]{6,}$/i;

/** The requests for one service, newest first. */
export type RequestGroup = [WaitingRequest, ...WaitingRequest[]];

/** What has no time is as new as can be. */
const timeOf = ({ created_at }: WaitingRequest, now: number) => serverMs(created_at) || now;

export function isStale(request: WaitingRequest, now = Date.now()): boolean {
  return timeOf(request, now) < now - REQUEST_STALE_DAYS * DAY_MS;
}

/** By service key: the largest group first, and of equal ones that with the newest request. */
export function groupRequests(requests: WaitingRequest[], now = Date.now()): [string, RequestGroup][] {
  const groups = new Map<string, RequestGroup>();
  for (const request of requests.toSorted((one, other) => timeOf(other, now) - timeOf(one, now))) {
    const key = serviceKey(request.target);
    groups.set(key, [...(groups.get(key) ?? []), request] as RequestGroup);
  }
  return [...groups].sort(([, one], [, other]) => other.length - one.length);
}

/** One request for each agent, its oldest, in the order in which the agents last asked. */
export function askersOf(group: WaitingRequest[]): WaitingRequest[] {
  return [...new Map(group.map((request) => [request.agent_id, request])).values()];
}

/** Empty when the request carries no name, or an id in its place. */
export function givenAgentName({ agent_name: name, agent_id }: WaitingRequest): string {
  return name && name !== agent_id && !rawAgentId.test(name) ? name : '';
}

function scriptOf(text: string): Script | undefined {
  let leading: Script | undefined;
  let most = 0;
  for (const script of Object.keys(SCRIPTS) as Script[]) {
    const count = text.match(SCRIPTS[script])?.length ?? 0;
    if (count > most) [leading, most] = [script, count];
  }
  return leading;
}

export function reasonFits(reason: string | undefined, language: string): boolean {
  return scriptOf(reason ?? '') === (LANG_SCRIPT[language] ?? 'latin');
}
