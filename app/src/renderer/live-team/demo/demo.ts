// The demo: scripted commands to the owner's real agents. The commands look real, but nothing is sent.
import { safeAvatar } from '../card-parts/faces.ts';
import { leaveLayers } from '../chrome/layers.ts';
import { layoutNow, paintAll } from '../live-model/board.ts';
import type { Mission } from '../live-model/mission-records.ts';
import type { Agent, RunEvent } from '../live-model/records.ts';
import { agentKey, isOff, S } from '../live-model/store.ts';
import { applyChildEvent } from '../missions/delegations.ts';
import { dropMission, ingest, newMission, onMessages } from '../missions/missions.ts';
import { setMissionTicker } from '../missions/mission-tools.ts';
import { clip, shortName } from '../page/text.ts';
import { t } from '../words/words.ts';
import { closeCmd, emptyCmd, isCmdOpen, openCmd, pressSend, typeIntoCmd } from '../writing/command-box.ts';
import { DEMO_EPH, DEMO_KINDS, KIND_ORDER, kindOf, type DemoWork } from './kinds.ts';
import { Sched, stopAllScenes, type Step } from './step-clock.ts';

interface DemoPlan {
  mgr: Agent;
  mates: Agent[];
}

const DM = { missions: new Set<Mission>(), delIds: new Set<string>() };
let DSEQ = 0;

/** Picks agents for a scene, preferably with different kinds of work. */
function pickDistinct(agents: Agent[], n: number): Agent[] {
  const placeOf = (agent: Agent) => KIND_ORDER.indexOf(kindOf(agent));
  const inOrder = [...agents].sort(
    (one, other) => placeOf(one) - placeOf(other) || Number(!safeAvatar(one)) - Number(!safeAvatar(other)),
  );
  const kinds = new Set<string>();
  const distinct = inOrder.filter((agent) => !kinds.has(kindOf(agent)) && kinds.add(kindOf(agent)));
  return [...distinct, ...inOrder.filter((agent) => !distinct.includes(agent))].slice(0, n);
}

function demoPlanFor(agentId = ''): DemoPlan | undefined {
  const candidates = S.vis.filter((agent) => !isOff(agent));
  const reportsOf = ({ id }: Agent) =>
    (S.kids.get(id) ?? []).map((kid) => S.byId.get(kid)!).filter((agent) => !isOff(agent));
  const busiest = [...candidates].sort((one, other) => reportsOf(other).length - reportsOf(one).length)[0];
  const chosen = busiest && reportsOf(busiest).length ? busiest : undefined;
  const mgr = S.byId.get(agentId) ?? chosen ?? candidates.find((agent) => safeAvatar(agent)) ?? candidates[0];
  if (!candidates.length || !mgr) return undefined;
  const mates = pickDistinct(reportsOf(mgr), 3);
  if (agentId) return { mgr, mates: mates.slice(0, 2) };
  if (mates.length < 2) {
    const others = candidates.filter((agent) => agent !== mgr && !mates.includes(agent));
    mates.push(...pickDistinct(others, 3 - mates.length));
  }
  return { mgr, mates };
}

interface Piece extends DemoWork {
  id: string;
  agent?: Agent;
}

interface ScriptOptions {
  /** The agent's answer to a command that was typed; the other commands have scripted answers. */
  generic?: string;
  ack?: string;
}

function demoSteps(plan: DemoPlan, mission: Mission, options: ScriptOptions = {}): Step[] {
  const { generic, ack = t('demoAck') } = options;
  const run = ++DSEQ;
  const pieces: Piece[] = plan.mates.map((agent, at) => ({
    ...DEMO_KINDS[kindOf(agent)],
    id: `dlg_demo_${run}_${at}`,
    agent,
  }));
  pieces.push({ ...DEMO_EPH, id: `dlg_demo_${run}_e` });
  const findingOf = ({ finding, agent }: Piece) => t(finding, { name: shortName(agent?.name) });

  const steps: Step[] = [];
  const at = (seconds: number, act: () => void) =>
    steps.push({ at: seconds * 1000, run: () => S.missions.has(mission.id) && act() });
  const event = (event_type: string, more: Partial<RunEvent> = {}): RunEvent => ({
    id: `dm_${++DSEQ}`,
    event_type,
    title: '',
    message: '',
    created_at: new Date().toISOString(),
    metadata: {},
    ...more,
  });
  const tell = (seconds: number, type: string, more?: Partial<RunEvent>) =>
    at(seconds, () => !mission.finished && ingest(mission, [event(type, more)]));
  const titled = (tool: DemoWork['tool']) => ({ title: t(`demo_tool_${tool}`), metadata: { tool } });

  at(0.7, () => setMissionTicker(mission, ack));
  tell(1.4, 'run_started');
  tell(2.1, 'engine_started');
  tell(2.9, 'tool_started', { metadata: { tool: 'team.list' } });
  tell(3.6, 'tool_started', { metadata: { tool: 'agent.activity.list' } });
  tell(4.3, 'delegation_planned');
  pieces.forEach((piece, i) => {
    const { id, agent, goal } = piece;
    const name = agent?.name ?? t(DEMO_EPH.name);
    at(4.8 + 0.4 * i, () => {
      DM.delIds.add(id);
      S.delById.set(id, {
        ...{ id, parentId: plan.mgr.id, name, goal: t(goal), status: 'queued', error: '' },
        ...{ created: Date.now(), finished: 0, synthetic: true },
      });
      const metadata = {
        delegation_id: id,
        execution_agent_id: agent?.id ?? plan.mgr.id,
        ...(!agent && { specialist_role: name }),
      };
      ingest(mission, [event('delegation_queued', { message: t(goal), metadata })]);
    });
  });
  const queued = 4.8 + 0.4 * pieces.length;
  tell(queued + 0.15, 'run_pending');
  pieces.forEach(({ id }, i) =>
    tell(queued + 0.45 + 0.42 * i, 'delegation_started', {
      metadata: { delegation_id: id, child_run_id: `run_demo_${id}` },
    }),
  );
  const started = queued + 0.45 + 0.42 * pieces.length;
  pieces.forEach(({ id, tool, tick }, i) => {
    const child = (type: string, more: Partial<RunEvent>, animate: boolean) => () => {
      const delegation = mission.dels.get(id);
      if (delegation) applyChildEvent(delegation, event(type, more), animate);
    };
    at(started + 0.35 + 0.5 * i, child('tool_started', titled(tool), true));
    at(started + 1.5 + 0.55 * i, child('demo_tick', { title: t(tick) }, false));
  });
  const working = started + 3;
  const [first, second, ...others] = pieces;
  const finishing = second ? [second, first!, ...others] : pieces;
  finishing.forEach((piece, j) =>
    tell(working + 1.05 * j, 'delegation_completed', {
      message: findingOf(piece),
      metadata: { delegation_id: piece.id },
    }),
  );
  const review = working + 1.05 * pieces.length;
  tell(review + 0.1, 'delegation_batch_review_queued');
  tell(review + 0.8, 'assistant_stream_delta');
  tell(review + 1.7, 'final_answer_ready');
  at(review + 2.1, () => {
    const hasFinance = plan.mates.some((agent) => kindOf(agent) === 'finance');
    const decision = t(hasFinance ? 'demoDecision' : 'demoDecisionGeneric');
    const findings = pieces.map((piece) => `- ${findingOf(piece)}`);
    const lines = [t('demoAnswerTitle'), '', ...findings, '', decision, '', t('demoAnswerTail')];
    playAnswer(mission, `dm_answer_${++DSEQ}`, generic ?? lines.join('\n'));
  });
  return steps;
}

export const playAnswer = (mission: Mission, id: string, content: string) =>
  onMessages(mission, [{ id, role: 'assistant', content, created_at: new Date().toISOString() }]);

function begin(mission: Mission) {
  Object.assign(mission, { convId: 'demo', userAt: Date.now() - 500 });
  DM.missions.add(mission);
}

/** Shows how agents would carry out a command that the owner has typed. */
export function runDemoMission(mission: Mission) {
  begin(mission);
  const own = S.byId.get(mission.agentId);
  const plan = demoPlanFor(mission.agentId) ?? (own && { mgr: own, mates: [] });
  if (!plan) return;
  const text = clip(mission.texts[0], 200);
  const generic = t('demoGeneric', { name: shortName(plan.mgr.name), text });
  new Sched(demoSteps(plan, mission, { generic, ack: t('tk_received') })).start();
}

/** Plays the opening scene, which types and sends a command. `frame` brings the agents of the scene into view. */
export function demoStart(frame: (agentId: string) => void) {
  const plan = demoPlanFor();
  if (!plan) return;
  const { id } = plan.mgr;
  const command = t('demoCmd');
  new Sched([
    { at: 300, run: () => frame(id) },
    { at: 1200, run: () => openCmd(id) },
    { at: 1500, run: () => typewriter(command, 1300) },
    { at: 3150, run: () => pressSend() },
    {
      at: 3350,
      run() {
        if (isCmdOpen()) emptyCmd();
        closeCmd(true);
        const mission = newMission(id, command, 'demo');
        begin(mission);
        new Sched(demoSteps(plan, mission)).start();
      },
    },
  ]).start();
}

function typewriter(text: string, duration: number) {
  const characters = Array.from(text);
  new Sched(
    characters.map((_, at) => ({
      at: ((at + 1) * duration) / characters.length,
      run: () => typeIntoCmd(characters.slice(0, at + 1).join('')),
    })),
  ).start();
}

/** Removes everything that the scenes have left on the page, and plays the first scene again. */
export function demoReplay(frame: (agentId: string) => void, dropPulses: () => void) {
  stopAllScenes();
  for (const mission of DM.missions) {
    mission.finished = true;
    for (const delegation of mission.dels.values()) {
      delegation.gone = true;
      S.live.delete(delegation.key);
      S.recent.delete(delegation.targetId);
    }
    if (S.missions.has(mission.id)) dropMission(mission, false);
    S.live.delete(agentKey(mission.agentId));
    S.recent.delete(mission.agentId);
  }
  for (const id of DM.delIds) S.delById.delete(id);
  DM.missions.clear();
  DM.delIds.clear();
  dropPulses();
  emptyCmd();
  closeCmd(true);
  leaveLayers('conversation');
  paintAll();
  layoutNow();
  setTimeout(() => demoStart(frame), 700);
}
