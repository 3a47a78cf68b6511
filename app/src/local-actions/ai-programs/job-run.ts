/** Runs a job: checks, temporary files, the program itself, and the uploads after its end. */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { news } from '../../foundation/event-hub.ts';
import { textOrJson } from '../../foundation/outside-values.ts';
import { startCommandLine, type ProcessTree, type TreeOptions } from '../../foundation/process-tree.ts';
import { realPath } from '../../foundation/real-path.ts';
import { api } from '../../platform/client.ts';
import { cut } from '../../shared/cut.ts';
import { messageOf } from '../../shared/error-mark.ts';
import { withinApproval } from '../executors/within-approval.ts';
import { actionRoute, CALL_LIMIT, type OutboxAction } from '../outbox-action.ts';
import { endOf, lastsUntil, trackChild } from '../running-children.ts';
import { childEnv, spawnProgram } from './child-programs.ts';
import { linesAboutConversation, followNotes, prepareConversationFiles } from './conversation-files.ts';
import { openJobOutput } from './job-output.ts';
import { inFreePlace, type Job } from './jobs.ts';
import { KNOWN, type Access, type KnownProgram } from './known-programs.ts';
import { locate } from './locate.ts';
import { briefName, madeFiles, snapshot, type MadeFile, type Snapshot } from './made-files.ts';
import { customAgents, programWith, signedIn, type CustomProgram } from './programs.ts';
import { openScratchFiles, type ScratchFiles } from './scratch-files.ts';
import { fetchAgentInput, inputsOf, uploadAgentFile } from './transfers.ts';

/** A job that was allowed, and the signals that end it. */
export interface Order {
  action: OutboxAction;
  access: Access;
  cwd: string;
  extraDirs: readonly string[];
  /** Aborted when the action service stops. */
  signal: AbortSignal;
  /** Aborted when the action that asked for the job no longer waits for the job to start. */
  unwanted: AbortSignal;
  /** Throws if the owner's permission no longer holds. Called after each long wait. */
  checkStillAllowed(): void;
}

type Program = KnownProgram | CustomProgram;

interface Prepared {
  id: string;
  program: Program;
  task: string;
  model: string;
  sessionId: string;
  inputNames: string[];
  before: Snapshot;
}

const MOST_UPLOADS = 6;

export const programIdOf = ({ payload }: OutboxAction) => textOrJson(payload.agent).toLowerCase();

/** Reads the task. Throws if the job can't start, so that the owner isn't asked in vain. */
export function readTask(action: OutboxAction) {
  const program = programOf(programIdOf(action));
  const task = textOrJson(action.payload.task).trim();
  if (!task) throw new Error('task is required: everything the other agent needs to know, in one brief');
  return { program, task, model: argumentOf(action, 'model'), sessionId: argumentOf(action, 'session_id') };
}

/** Starts a job. If that fails, neither the job nor its temporary files remain. */
export async function startRun(order: Order): Promise<Job> {
  const { action, cwd, unwanted } = order;
  const asked = readTask(action);
  function checkGoOn() {
    unwanted.throwIfAborted();
    order.checkStillAllowed();
  }

  return inFreePlace(async (id) => {
    await checkSignedIn(asked.program);
    checkGoOn();
    await mkdir(cwd, { recursive: true });
    const inputNames = [];
    for (const input of inputsOf(action.payload)) {
      checkGoOn();
      inputNames.push(await fetchAgentInput(input, cwd, unwanted));
    }
    const before = await snapshot(cwd);
    checkGoOn();

    const files = openScratchFiles(id);
    try {
      return launch(order, { ...asked, id, inputNames, before }, files);
    } catch (failure) {
      files.close();
      throw failure;
    }
  });
}

function programOf(id: string): Program {
  const program = programWith(id);
  if (program) return program;
  const ids = [...KNOWN.filter((known) => locate(known.id)), ...customAgents()].map((other) => other.id);
  const others = ids.length
    ? `There are: ${ids.join(', ')}`
    : 'None was found: the owner can install Claude Code, Codex or Gemini CLI, or add a program in Settings -> Connections.';
  throw new Error(`no AI agent "${id}" on this computer. ${others}`);
}

/** Accepts only plain names: an option such as "--x" could give the program more rights than were approved. */
function argumentOf({ payload }: OutboxAction, field: 'model' | 'session_id'): string {
  const value = textOrJson(payload[field]);
  if (!value || /^[a-z0-9][\w.:/@[\]-]*$/i.test(value)) return value;
  throw new Error(`${field} must begin with a letter or digit and hold only those and . _ : / @ [ ] -`);
}

async function checkSignedIn(program: Program) {
  if ('command' in program || (await signedIn(program, locate(program.id))) !== false) return;
  throw new Error(
    `${program.name} is not signed in on this computer. Open its sign-in for the owner with local_agents.work do='signin' agent='${program.id}': it waits until the owner approved in the browser, then run this again.`,
  );
}

/** Starts the program. Must not use `await`: a stop between the last check and the start would miss the program. */
function launch(order: Order, prepared: Prepared, files: ScratchFiles): Job {
  const { action, access, cwd, extraDirs, signal } = order;
  const { id, program, model, sessionId } = prepared;
  const format = 'command' in program ? undefined : program.id;
  const changed = news();
  const output = openJobOutput(format, sessionId, changed.tell);
  const conversationFiles = prepareConversationFiles(files, action.payload.conversation, {
    takesNotes: Boolean(action.conversation_id),
    asTools: format === 'claude',
  });
  const brief = briefOf(order, prepared) + linesAboutConversation(conversationFiles);
  const taskFile = files.write(join(cwd, briefName(id)), brief);
  const lastFile = format === 'codex' ? files.temporary('last.txt') : '';

  const options: TreeOptions = { cwd, input: brief, leavesWindows: true, onOutput: output.take };
  let tree: ProcessTree;
  if ('command' in program) {
    const env = childEnv({
      QV_TASK_FILE: taskFile,
      QV_ACCESS: access,
      QV_WORK_FOLDER: cwd,
      ...conversationFiles.env,
    });
    tree = startCommandLine(program.command, { ...options, env });
  } else {
    const file = locate(program.id);
    if (!file) throw new Error(`${program.name} is no longer found on this computer`);
    if (sessionId && !program.resumes) {
      output.pushOutput(
        `(${program.name} cannot continue an earlier session from here: it starts fresh with this brief)`,
      );
    }
    const args = program.args({
      access,
      extraDirs,
      model,
      sessionId,
      lastFile,
      mcpConfig: conversationFiles.mcpConfig,
    });
    tree = spawnProgram(file, args, { ...options, env: childEnv(conversationFiles.env) });
  }

  const job: Job = {
    id,
    agent: program.id,
    agentName: program.name,
    owner: action.agent_id,
    cwd,
    output,
    startedAt: Date.now(),
    done: false,
    stopped: false,
    changed,
    signal,
    kill: tree.killTree,
  };
  const postLastNotes =
    conversationFiles.notesFile &&
    followNotes(conversationFiles.notesFile, (text) => postNote(action, job, text));
  const untrack = trackChild(files.remove);

  const ended = endOf(tree);
  lastsUntil(action, ended);
  void ended.then(async ({ exitCode, startFailure }) => {
    if (startFailure) output.pushOutput(`could not start ${program.name}: ${startFailure.message}`);
    const final = await output.answer(lastFile);
    if (postLastNotes) await postLastNotes();
    files.close();
    untrack();
    const made = signal.aborted ? [] : await madeFiles(prepared.before);
    job.end = { at: Date.now(), exitCode, final, files: made };
    changed.tell();
    if (action.payload.upload && made.length) job.uploads = await uploadAll(job, made);
    job.done = true;
    changed.tell();
  });
  return job;
}

function briefOf({ access, extraDirs }: Order, { task, inputNames }: Prepared): string {
  const inputs = `\nFiles for this task are in the working folder: ${inputNames.join(', ')}`;
  const folders = [
    `\n\nThe owner's own folders for this work (you may ${access === 'read' ? 'read' : 'use'} them; find what the task means there, do not ask the owner for a path):`,
    ...extraDirs.map((folder) => `- ${folder}`),
  ].join('\n');
  return task + (inputNames.length ? inputs : '') + (extraDirs.length ? folders : '');
}

async function postNote(action: OutboxAction, { agentName, output, signal }: Job, text: string) {
  if (signal.aborted) return;
  try {
    const note = { text, agent_name: agentName };
    await api('POST', actionRoute(action.id, 'note'), note, { signal, timeoutMs: CALL_LIMIT });
  } catch (failure) {
    output.pushOutput(`(a note could not reach the conversation: ${cut(messageOf(failure), 160)})`);
  }
}

async function uploadAll(job: Job, made: MadeFile[]) {
  const uploads = [];
  for (const { name } of made.slice(0, MOST_UPLOADS)) {
    if (job.signal.aborted) break;
    const failed = (failure: unknown) => ({ error: cut(messageOf(failure), 200) });
    uploads.push({ name, ...(await uploadOpen(job, name).catch(failed)) });
  }
  return uploads;
}

/** Uploads a file that the job made or changed, if agents may read it. The AI program may read more than agents. */
async function uploadOpen({ owner, cwd, signal }: Job, name: string) {
  const path = join(realPath(cwd), name);
  const { openFiles } = withinApproval({ kind: 'read_file', agent_id: owner, place: [cwd] }, cwd);
  if (openFiles([path]).has(path)) return uploadAgentFile(path, owner, signal);
  return { skipped: 'the owner has not opened this file to agents; it stays on this computer' };
}
