/** The owner sees the commands that agents left running, and stops any of them. */
import { listJobs, ownerStop } from '../local-actions/executors/background-jobs.ts';
import { stopChildOf } from '../local-actions/running-children.ts';
import { answer } from './registry.ts';

export function registerCommandChannels() {
  answer('work:commands', listJobs);
  answer('work:command-stop', (id) => ownerStop(String(id)) || stopChildOf(String(id)));
}
