/** Background commands of agents: lists and stops them. */
import { listJobs, ownerStop } from '../local-actions/executors/background-jobs.ts';
import { leftRunning, stopLeft } from '../local-actions/left-running.ts';
import { stopChildOf } from '../local-actions/running-children.ts';
import { answer } from './registry.ts';

export function registerCommandChannels() {
  answer('work:commands', async () => [...listJobs(), ...(await leftRunning())]);
  answer(
    'work:command-stop',
    async (id) => ownerStop(String(id)) || stopChildOf(String(id)) || stopLeft(String(id)),
  );
}
