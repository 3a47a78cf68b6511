// The commands that agents run on this computer, in all conversations, with the end of their output.
import type { CommandOutput } from '../../../../shared/records/action.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../../shared/unsaved-work.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { commandNames } from '../../../words/running-commands.ts';
import { place } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { state } from '../../ground/window-state.ts';
import { sayAside } from '../run/index.ts';

export type Command = Required<CommandOutput>;

const MOST = { commands: 30, characters: 60_000 };

/** The commands by id, in the order in which they were first seen. */
const commands = new Map<string, Command>();
const changed = listeners();
const printed = listeners();
let frameAsked = false;

/** The commands in the background end with the app, so the owner is asked before quitting. */
const endingWithApp: UnsavedWork = {
  name: () => commandNames(backgroundCommands().filter(isRunning)),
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
  changed.add(() => (backgroundCommands().some(isRunning) ? holdWork : releaseWork)(endingWithApp));
  whenSignedIn(() => void readBackgroundCommands(), { afterMainView: true });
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
  for (const { id, command, output, running, exit_code, run_id } of await qv2
    .workCommands()
    .catch(() => [])) {
    const { text = output, conversation_id = '' } = commands.get(id) ?? {};
    keep({ id, command, text, background: true, ended: !running, exit_code, run_id, conversation_id });
  }
  changed.tell();
}

export async function stopCommand(id: string) {
  try {
    await qv2.workCommandStop(id);
  } catch (failure) {
    sayAside(() => friendlyError(failure));
  }
}
