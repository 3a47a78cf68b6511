// The commands that agents run on this computer, in all conversations, with the end of their output.
import type { BackgroundCommand, CommandOutput } from '../../../../shared/records/action.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../../shared/unsaved-work.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { commandNames } from '../../../words/running-commands.ts';
import { place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside } from '../run/index.ts';

export interface Command
  extends Required<CommandOutput>, Partial<Pick<BackgroundCommand, 'outlives_app' | 'agent_id'>> {}

const MOST = { commands: 30, characters: 60_000 };

/** The commands by id, in the order in which they were first seen. */
const commands = new Map<string, Command>();
const changed = listeners();
const printed = listeners();
let frameAsked = false;

/** Most commands in the background end with the app, so the owner is asked before quitting. */
const endingWithApp: UnsavedWork = {
  name: () => commandNames(backgroundCommands().filter(endsWithApp)),
  kind: 'running',
  outlivesScreens: true,
};

/** Adds a listener, called when a command was first seen or has ended. */
export const onCommandsChanged = changed.add;
/** Adds a listener, called at most once a frame, however fast the output comes. */
export const onCommandsPrinted = printed.add;

export const backgroundCommands = (): Readonly<Command>[] =>
  [...commands.values()].filter(({ background }) => background);

const isRunning = ({ ended }: Command) => !ended;
const endsWithApp = ({ ended, outlives_app }: Command) => !ended && !outlives_app;

/** The commands that run now, in all conversations. */
export const runningCommands = (): Readonly<Command>[] => [...commands.values()].filter(isRunning);

/** The command that the agent of the open conversation is waiting for. */
export const foregroundCommand = (): Readonly<Command> | undefined =>
  [...commands.values()].findLast((command) => !command.background && !command.ended && isOfHere(command));

export function isOfHere({ conversation_id, run_id }: Pick<Command, 'conversation_id' | 'run_id'>): boolean {
  return (
    (conversation_id !== '' && conversation_id === place.conversationId) ||
    (run_id !== '' && run_id === state.run.runId)
  );
}

export const hasFailed = ({ exit_code }: Command) => exit_code !== null && exit_code !== 0;

export function startCommands() {
  changed.add(() => (backgroundCommands().some(endsWithApp) ? holdWork : releaseWork)(endingWithApp));
  qv2.onCommandOutput(takeOutput);
  qv2.onActionDone(({ id }) => {
    const command = commands.get(id);
    if (!command || command.background) return;
    Object.assign(command, { ended: true, text: '' });
    changed.tell();
  });
}

function takeOutput({ background = false, ended = false, exit_code = null, ...output }: CommandOutput) {
  const known = commands.get(output.id);
  const text = ((known?.text ?? '') + output.text).slice(-MOST.characters);
  keep({ ...output, text, background, ended, exit_code });
  if (known?.ended !== ended) changed.tell();
  if (frameAsked) return;
  frameAsked = true;
  requestAnimationFrame(() => {
    frameAsked = false;
    printed.tell();
  });
}

function keep(command: Command) {
  commands.set(command.id, command);
  for (const { id, ended } of commands.values())
    if (ended && commands.size > MOST.commands) commands.delete(id);
}

/** Reads the commands from the main process, which also knows those that began before this page was loaded. */
export async function readBackgroundCommands() {
  const rows = await qv2.workCommands().catch(() => undefined);
  if (!rows) return;
  // no event tells of the end of programs that outlive the app
  const listed = new Set(rows.map(({ id }) => id));
  for (const { id, outlives_app } of commands.values())
    if (outlives_app && !listed.has(id)) commands.delete(id);
  for (const { output, running, cwd: _, started_at: __, ...command } of rows) {
    const { text = output, conversation_id = '' } = commands.get(command.id) ?? {};
    keep({ ...command, text, background: true, ended: !running, conversation_id });
  }
  changed.tell();
}

export async function stopCommand(id: string) {
  try {
    await qv2.workCommandStop(id);
    const command = commands.get(id);
    if (!command?.outlives_app) return;
    keep({ ...command, ended: true });
    changed.tell();
  } catch (failure) {
    sayAside(() => friendlyError(failure));
  }
}
