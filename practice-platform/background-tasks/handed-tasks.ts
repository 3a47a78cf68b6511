// Tasks that agents get from other areas of the practice platform (`areas.ts`), such as after a phone call. They take
// some seconds. The areas hand them over by `shared(handedTasks)`.
import { randomUUID } from 'node:crypto';
import type { Agent, Business } from '../businesses/businesses.ts';
import type { ScheduledTask } from './school-tasks.ts';

const BEGINS_MS = 2000;
const ENDS_MS = 8000;

export function handedTasks() {
  const tasks: { business: string; task: ScheduledTask; at: number; isListed: boolean }[] = [];

  function goOn() {
    for (const { task, at } of tasks) {
      const age = Date.now() - at;
      if (task.status !== 'active' || age < BEGINS_MS) continue;
      if (age < ENDS_MS) task.last_status = 'running';
      else Object.assign(task, { status: 'completed', last_status: 'completed' });
    }
  }

  return {
    /** Gives an agent a task and returns the task's id. */
    hand(
      business: string,
      agent: Agent,
      { title, instructions }: { title: string; instructions: string },
      at = Date.now(),
    ) {
      const id = `task-${randomUUID()}`;
      const staff = { agent_id: agent.id, agent_name: agent.name };
      const task = { id, ...staff, title, instructions, status: 'active', last_status: 'queued' };
      tasks.push({ business, task, at, isListed: false });
      return id;
    },
    /** New tasks for the task list of a business. Each is returned only once. */
    arrivedFor({ id }: Business): ScheduledTask[] {
      goOn();
      const arrived = tasks.filter(({ business, isListed }) => business === id && !isListed);
      for (const one of arrived) one.isListed = true;
      return arrived.map(({ task }) => task);
    },
    stateOf(id: string) {
      goOn();
      return tasks.find(({ task }) => task.id === id)?.task;
    },
  };
}
