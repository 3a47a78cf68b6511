/** The actions by which an agent lists the AI programs, gives one a task, reads its output and stops it. */
import { basename } from 'node:path';
import { asCount, textOrJson } from '../../foundation/outside-values.ts';
import { realPath } from '../../foundation/real-path.ts';
import { decide, holdsClosedPlace } from '../../permissions/decision.ts';
import { notes } from '../../shared/approval-notes.ts';
import { cut } from '../../shared/cut.ts';
import { inOneLine } from '../../shared/short-text.ts';
import { placeToOpen, programFolder, type Asked, type KindRow } from '../kind-row.ts';
import { publicServers } from '../mcp/servers.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { foldersInText } from '../named-folders.ts';
import { endingWithRun, trackChild } from '../running-children.ts';
import { untilNews } from '../until-news.ts';
import { programIdOf, readTask, startRun } from './job-run.ts';
import { jobOf, listJobs, ownerStop, view, waitFor, type Job } from './jobs.ts';
import { accessOf } from './known-programs.ts';
import { enabled, listAgents, localAgentsGate, programWith } from './programs.ts';
import { recentFolders } from './recent-folders.ts';
import { inputsOf } from './transfers.ts';
import { chosenFoldersOf, extraFoldersOf, workFolderOf } from './work-folders.ts';

const STOP_MS = 4000;

/** For each action, the real paths of its `dirs` (folders besides the work folder) when the permission was judged. */
const judgedFolders = new WeakMap<OutboxAction, string[]>();

export const agentsList: KindRow = {
  async execute() {
    if (!enabled()) {
      const note =
        'The owner switched this off in the desktop app (Settings -> Connections). Do not ask again unless they bring it up.';
      return { enabled: false, agents: [], servers: [], note };
    }
    return {
      enabled: true,
      agents: (await listAgents()).map(({ command: _, ...agent }) => agent),
      servers: await publicServers(),
      running: listJobs().map(({ output: _, ...row }) => row),
      recent_folders: await recentFolders(20),
    };
  },
};

export const agentRun: KindRow = {
  async request(action, place) {
    localAgentsGate();
    const { task } = readTask(action);
    const access = accessOf(action.payload.access);
    const cwd = workFolderOf(action, place);
    const dirs = await extraFoldersOf(action, cwd, place);
    judgedFolders.set(action, dirs.map(realPath));
    const chosen = chosenFoldersOf(action);
    // the program's own confinement keeps it out of other folders, unless it has full access
    const works_in = access === 'full' ? foldersInText(task) : [];
    return { target: `${programIdOf(action)}:${access}`, access, cwd, dirs, works_in, chosen };
  },

  subject: ({ action, request }) => `${displayName(action)} · ${request.access}\n(${request.cwd})`,

  card({ action, request }) {
    const { payload } = action;
    const { cwd = '', dirs = [] } = request;
    const access = accessOf(request.access);
    const inputs = inputsOf(payload).map(({ name, url }) => name || url);
    return {
      detail: textOrJson(payload.task) + (inputs.length ? `\n\n+ ${inputs.join(', ')}` : ''),
      note_keys: notes(
        'perm_agent_run_note',
        access === 'full' && 'perm_agent_run_full_note',
        Boolean(payload.upload) && 'perm_agent_run_upload_note',
        holdsClosedPlace(request) && 'perm_agent_run_closed_note',
      ),
      run: {
        program: programIdOf(action),
        program_name: displayName(action),
        access,
        folder: cwd,
        folder_name: basename(cwd) || cwd,
        more_folders: dirs.length,
        folders: [...dirs],
        purpose: cut(inOneLine(textOrJson(payload.purpose)), 140),
      },
    };
  },

  changedFolder: programFolder,

  execute(allowed) {
    const { action, request, signal } = allowed;
    return endingWithRun(action, async (runEnded) => {
      const job = await startRun({
        action,
        access: accessOf(request.access),
        cwd: request.cwd ?? '',
        extraDirs: request.dirs ?? [],
        signal,
        unwanted: AbortSignal.any([signal, runEnded]),
        checkStillAllowed: () => checkStillAllowed(allowed),
      });
      await awaitJob(action, job, 60);
      const note = `It keeps working on this computer. Read what it does and its answer with agent_output (job_id ${job.id}); stop it with agent_stop.`;
      return { ...view(job), ...(!job.end && { note }) };
    });
  },
};

export const agentOutput: KindRow = {
  subject: ({ action }) => textOrJson(action.payload.job_id),
  async execute({ action }) {
    const job = jobOf(action);
    await endingWithRun(action, () => awaitJob(action, job, 30));
    return view(job, Number(textOrJson(action.payload.from) || NaN));
  },
};

export const agentStop: KindRow = {
  subject: agentOutput.subject,
  async execute({ action }) {
    const job = jobOf(action);
    if (ownerStop(job.id)) await untilNews(job.changed, () => Boolean(job.end), STOP_MS);
    return view(job);
  },
};

const displayName = (action: OutboxAction) => programWith(programIdOf(action))?.name ?? programIdOf(action);

/** Waits for the job, at most as long as the agent wants. If the owner stops the agent's run, the job stops too. */
async function awaitJob(action: OutboxAction, job: Job, usual: number) {
  const untrack = trackChild(() => ownerStop(job.id), action.id);
  await waitFor(job, asCount(action.payload.wait_seconds, { usual })).finally(untrack);
}

function checkStillAllowed(asked: Asked) {
  const { action, request } = asked;
  localAgentsGate();
  const path = placeToOpen(asked);
  const bent = request.dirs?.find((folder, index) => realPath(folder) !== judgedFolders.get(action)?.[index]);
  if (bent) throw new Error(`${bent} leads somewhere else now; nothing was done`);

  // a job that only reads was judged without the rules for writing, but its input files are written into the folder
  const { agent_id, place } = request;
  if (
    inputsOf(action.payload).length &&
    decide({ kind: 'write_file', agent_id, place, path }).rule?.effect === 'deny'
  )
    throw new Error(`the owner allows no writing in ${request.cwd}, so no input can be put there`);
}
