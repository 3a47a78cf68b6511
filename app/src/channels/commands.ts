/** Background commands of agents: lists and stops them. */
import { listJobs, ownerStop } from '../local-actions/executors/background-jobs.ts';
import { stopChildOf } from '../local-actions/running-children.ts';
import { answer } from './registry.ts';

export function registerCommandChannels() {
  answer('work:commands', listJobs);
  answer('work:command-stop', (id) => ownerStop(String(id)) || stopChildOf(String(id)));
}
