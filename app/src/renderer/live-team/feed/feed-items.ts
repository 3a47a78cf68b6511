// What is happening now, newest first: the owner's commands, work that agents hand on, and notable steps.
import { serverMs } from '../../shared/platform-time.ts';
import { agentBusy } from '../card-parts/status-line.ts';
import { matchMate } from '../missions/delegations.ts';
import { forAgent } from '../live-model/agent-words.ts';
import { eventLabel } from '../live-model/event-lines.ts';
import { FINAL_DEL, type Mission } from '../live-model/mission-records.ts';
import { bucketOf, mapDelStatus } from '../live-model/status-names.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, S } from '../live-model/store.ts';
import { normName } from '../page/text.ts';
import { sayText } from '../../../shared/message-files.ts';

export interface FeedItem {
  /** Identifies the item, and changes with the item's state. */
  key: string;
  /** The owner's command that the item shows; missing if it shows something else. */
  mission?: Mission;
  at: number;
  /** Who acts: "owner" or an agent's id. */
  from: string;
  /** Id of the receiving agent; empty if there is none, or if `toName` isn't one of the agents. */
  to: string;
  toName: string;
  text: string;
  st: 'live' | 'done' | 'fail' | 'wait';
}

const MOST = 60;

const FEED_EV: Record<string, FeedItem['st']> = {
  tool_started: 'live',
  tool_error: 'fail',
  run_completed: 'done',
  run_failed: 'fail',
  run_error: 'fail',
  run_blocked: 'fail',
  awaiting_approval: 'wait',
  awaiting_user_input: 'wait',
};

const missionStates: Record<string, FeedItem['st']> = {
  running: 'live',
  stale: 'live',
  completed: 'done',
  failed: 'fail',
  blocked: 'fail',
  cancelled: 'fail',
};

const delegationStates: Record<string, FeedItem['st']> = {
  queued: 'wait',
  input: 'wait',
  running: 'live',
  done: 'done',
};

export function feedItems(): FeedItem[] {
  const all = [...commands(), ...storedHandOffs(), ...freshHandOffs(), ...steps()];
  return all.sort((one, other) => other.at - one.at).slice(0, MOST);
}

const commands = () =>
  [...S.missions.values()].map((mission): FeedItem => {
    const { id, texts, result, agentId, at } = mission;
    const state = result?.state ?? 'running';
    return {
      key: `m:${id}:${texts.length}:${state}`,
      mission,
      at,
      from: 'owner',
      to: agentId,
      toName: '',
      text: sayText(texts.at(-1) ?? ''),
      st: missionStates[state] ?? 'wait',
    };
  });

const storedHandOffs = () =>
  S.dels.flatMap(({ id, parentId, name, goal, status, created, finished }): FeedItem[] => {
    const parent = S.byId.get(parentId);
    if (!parent || S.hidden.has(parentId)) return [];
    const state = mapDelStatus(status);
    const isItself = normName(name) === normName(parent.name);
    const to = isItself ? '' : matchMate(parentId, name);
    return [
      {
        key: `d:${id}:${state}`,
        at: finished || created,
        from: parentId,
        to,
        toName: to || isItself ? '' : name,
        text: goal,
        st: delegationStates[state] ?? 'fail',
      },
    ];
  });

/** Handed-on work that the platform's list doesn't contain yet. */
const freshHandOffs = () =>
  [...S.missions.values()]
    .flatMap(({ dels }) => [...dels.values()])
    .filter(({ id, materialized }) => materialized && !S.dels.some((row) => row.id === id))
    .map(({ id, status, parentId, targetId, name, goal, doneAt, t }): FeedItem => {
      const st = FINAL_DEL.has(status)
        ? status === 'done'
          ? 'done'
          : 'fail'
        : status === 'queued'
          ? 'wait'
          : 'live';
      const toName = targetId ? '' : name;
      return { key: `l:${id}:${st}`, at: doneAt || t, from: parentId, to: targetId, toName, text: goal, st };
    });

const steps = () =>
  S.vis.flatMap((agent) => {
    const isAtWork = agentBusy(agent.id) || bucketOf(statusOf(agentKey(agent.id))) === 'working';
    return (S.ops.get(agent.id)?.events ?? []).slice(0, 5).flatMap((event): FeedItem[] => {
      const { id, event_type, created_at } = event;
      const kind = FEED_EV[event_type];
      const line = kind && eventLabel(event);
      if (!line) return [];
      // the platform doesn't report the end of a step, so it counts as done once the agent stops working
      const st = kind === 'live' && !isAtWork ? 'done' : kind;
      const key = `e:${id || agent.id + event_type + created_at}:${st}`;
      return [
        {
          key,
          at: serverMs(created_at),
          from: agent.id,
          to: '',
          toName: '',
          // the item's state already says "Done"
          text: event_type === 'run_completed' ? '' : forAgent(agent, line),
          st,
        },
      ];
    });
  });
