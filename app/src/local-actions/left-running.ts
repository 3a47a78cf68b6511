/**
 * Programs that agents' commands have left running when they ended, as with `nohup`. The owner can stop them like
 * commands in the background, but unlike these they go on after the app has quit. Only Linux tells which they are.
 */
import { beginningOf, programsOfAgents } from '../foundation/programs-using-files.ts';
import { showsWindow } from '../foundation/shown-windows.ts';
import type { BackgroundCommand } from '../shared/records/action.ts';

export async function leftRunning(): Promise<BackgroundCommand[]> {
  const found = await programsOfAgents();
  const all = new Set([...found, String(process.pid)]);
  return found.flatMap((pid) => {
    const { parent, command, folder, ranFor } = beginningOf(pid);
    if (all.has(parent) || !command || showsWindow(pid)) return [];
    return {
      id: `left_${pid}`,
      command,
      cwd: folder,
      agent_id: '',
      run_id: '',
      running: true,
      exit_code: null,
      started_at: Date.now() - ranFor,
      output: '',
      outlives_app: true,
    };
  });
}

/** Stops all such programs at the sign-out: afterwards nothing shows them any more. */
export async function stopAllLeft() {
  for (const { id } of await leftRunning()) await stopLeft(id).catch(console.error);
}

/** Stops such a program for the owner, with those that it has started. Returns false if it has ended. */
export async function stopLeft(id: string): Promise<boolean> {
  const pid = /^left_(\d+)$/.exec(id)?.[1] ?? '';
  if (!(await programsOfAgents()).includes(pid)) return false;
  process.kill(-beginningOf(pid).group, 'SIGTERM');
  return true;
}
