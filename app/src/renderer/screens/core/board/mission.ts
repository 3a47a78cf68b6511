// The mission is all work on the owner's current request: its runs, and a card for each piece handed to an agent.
import { HOUR_MS, MINUTE_MS } from '../../../../shared/durations.ts';
import { storeChoice, storedValue } from '../../../shared/stored-choices.ts';
import { asRecord, type ScreenContext } from '../../host/index.ts';
import type { CoreNews } from '../news.ts';
import type { SiteAddresses } from '../results/addresses.ts';
import type { Calls, Handoff } from '../routes.ts';
import type { Team } from '../team.ts';
import { hasEnded, newCard, type Card, type WorkKind } from './card.ts';
import { resultsAmong } from './made-files.ts';
import { stepWords } from './step-words.ts';

const MISSION_KEY = 'core.mission:';

const POLL_MS = 3500;
/** A request joins the board if the board's first request was sent less than this ago. Else it begins a new board. */
const JOINS_WITHIN = 45 * MINUTE_MS;
const COMES_BACK_WITHIN = 3 * HOUR_MS;
const QUIET_AFTER_END = 10 * MINUTE_MS;
const FILES_EVERY = 9000;
const MOST_RESULTS = 8;

export type Mission = ReturnType<typeof openMission>;

export function openMission(
  ctx: ScreenContext,
  calls: Calls,
  team: Team,
  site: SiteAddresses,
  { changed }: CoreNews,
) {
  const key = MISSION_KEY + ctx.business;
  let runs = new Set<string>();
  let since = 0;
  let cards = new Map<string, Card>();
  let kinds = new Map<string, WorkKind>();
  let quietSince = 0;
  let stopPolls: (() => void) | undefined;
  let polling: Promise<void> | undefined;
  let isWantedAgain = false;
  let readAlong: () => Promise<unknown> = async () => {};

  const store = () => storeChoice(key, runs.size ? JSON.stringify({ runs: [...runs], since }) : null);

  function keepPolling() {
    void poll();
    stopPolls ??= ctx.every(POLL_MS, poll, { whileHidden: true });
  }

  function stopPolling() {
    stopPolls?.();
    stopPolls = undefined;
  }

  function join(run: string) {
    if (!run || runs.has(run)) return;
    runs.add(run);
    quietSince = 0;
    store();
  }

  /** Reads how far the agents are with the request. A call during a read causes one more read afterwards. */
  function poll(): Promise<void> {
    if (polling) isWantedAgain = true;
    return (polling ??= readAll().finally(() => {
      polling = undefined;
      if (isWantedAgain) void poll();
    }));
  }

  async function readAll() {
    isWantedAgain = false;
    const own = runs;
    if (!own.size) return;
    const age = Date.now() - since;
    const hours = Math.min(168, Math.max(3, Math.ceil(age / HOUR_MS) + 1));
    let handoffs: Handoff[];
    try {
      handoffs = await calls.handoffs(hours, age > 3 * HOUR_MS ? 300 : 120);
    } catch {
      return; // the next poll tries again
    }
    if (own !== runs) return;
    takeIn(handoffs.filter(({ at }) => at >= since - MINUTE_MS));
    if ([...cards.values()].some(({ who }) => who && !team.of(who))) void team.load();
    await Promise.all([...[...cards.values()].map(follow), readAlong()]);
    if (own !== runs) return;
    const isQuiet = cards.size > 0 && [...cards.values()].every(hasEnded);
    quietSince = isQuiet ? quietSince || Date.now() : 0;
    if (quietSince && Date.now() - quietSince > QUIET_AFTER_END) stopPolling();
    changed.tell();
  }

  /** Adds a card for each handoff of the request, also for work that agents passed on to further agents. */
  function takeIn(handoffs: Handoff[]) {
    let hasGrown = true;
    while (hasGrown) {
      hasGrown = false;
      for (const handoff of handoffs.toReversed()) {
        if (!runs.has(handoff.parentRun)) continue;
        const known = cards.get(handoff.id);
        if (known) Object.assign(known, handoff);
        else cards.set(handoff.id, newCard(handoff));
        if (handoff.run && !runs.has(handoff.run)) runs.add(handoff.run);
        else if (known) continue;
        hasGrown = true;
      }
    }
  }

  /** Updates a card with its agent's new steps and files and, at the end, its answer. */
  async function follow(card: Card) {
    const { agent, run, conversation, read } = card;
    if (!run || !agent || (hasEnded(card) && read.isAnswerRead)) return;
    try {
      takeSteps(card, await calls.runEvents(agent, run));
      if (!conversation) return;
      if (hasEnded(card) || Date.now() - read.filesAt > FILES_EVERY) {
        await readFiles(card);
        read.filesAt = Date.now();
      }
      if (hasEnded(card)) {
        const messages = await calls.messages(agent, conversation, 6);
        const answer = messages.findLast(({ role, isNote }) => role === 'assistant' && !isNote);
        if (answer) {
          card.answer = answer.content;
          card.made = [...card.made, ...site.resultsIn(answer.content, card.made)];
        }
        read.isAnswerRead = true;
      }
    } catch {
      // the next poll tries again
    }
    card.made = card.made.slice(0, MOST_RESULTS);
  }

  async function readFiles(card: Card) {
    const files = await calls.madeFiles(card.agent, card.conversation);
    Object.assign(card, resultsAmong(files, card, site));
  }

  return {
    runs: (): ReadonlySet<string> => runs,
    since: () => since,
    cards: () => [...cards.values()],
    kinds: (): ReadonlyMap<string, WorkKind> => kinds,
    partIs: (title: string, kind: WorkKind) => void kinds.set(title, kind),
    /** Shows the work (`run`) on a request sent at the time `at`. If the board is old, a new one begins. */
    begin(run: string, at: number) {
      if (!run) return;
      if (!runs.size || Date.now() - since > JOINS_WITHIN) {
        [runs, cards, since] = [new Set(), new Map(), at];
      }
      quietSince = 0;
      join(run);
      keepPolling();
    },
    join,
    /** Calls `read` with each poll, so that the conversation keeps up with the work. */
    onEachPoll(read: typeof readAlong) {
      readAlong = read;
    },
    restore(known: string[], at: number) {
      [runs, cards, since, quietSince] = [new Set(known), new Map(), at, 0];
      store();
      keepPolling();
    },
    /** Restores the board of the last visit, unless it is too old. */
    restoreLast() {
      const { runs: known, since: at } = asRecord(storedValue(key));
      if (Array.isArray(known) && known.length && Date.now() - Number(at) < COMES_BACK_WITHIN)
        this.restore(known.map(String), Number(at));
    },
    end() {
      [runs, cards, kinds, since] = [new Set(), new Map(), new Map(), 0];
      store();
      stopPolling();
      changed.tell();
    },
    poll: () => void poll(),
    follow,
    readFiles,
  };
}

function takeSteps(card: Card, events: Awaited<ReturnType<Calls['runEvents']>>) {
  for (const event of events) {
    if (card.read.events.has(event.id)) continue;
    card.read.events.add(event.id);
    if (event.type === 'tool_completed') card.isDoing = false;
    if (!/^(tool_started$|subagent_activity$|delegation_)/.test(event.type)) continue;
    const text = stepWords(event);
    if (!text) continue;
    card.isDoing = event.type === 'tool_started';
    card.now = text.slice(0, 80);
    const last = card.steps.at(-1);
    if (last?.text === text) last.count++;
    else card.steps.push({ text, count: 1 });
  }
}
