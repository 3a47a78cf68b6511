// Scenes (scripts that an agent plays) in which the agent shows steps of its work.
import type { Plan, Script } from '../agents/script.ts';

const STEP_SECONDS = 0.5;

export const steps = (seconds = STEP_SECONDS): Script =>
  async function* ({ pause }) {
    yield { say: 'I’ll look at the **orders** first.', passing: true };
    yield { step: 'Reading orders.csv', local: { kind: 'read_file', subject: 'orders.csv' } };
    await pause(seconds * 1000);
    yield { step: 'Running the report', local: { kind: 'run_command', subject: 'make report' }, fails: true };
    await pause(seconds * 1000);
    yield { step: 'The agent is now running: Adding up the orders.' };
    await pause(seconds * 1000);
    yield { say: 'The report wouldn’t run, so I added up the orders myself. There were 67 this week.' };
  };

export const plan = (seconds = STEP_SECONDS): Script =>
  async function* ({ pause }) {
    const titles = ['Collect the orders', 'Compare with last week', 'Write the summary'];
    const planAt = (current: number): Plan => ({
      title: 'The weekly summary',
      steps: titles.map((title, index) => ({
        title,
        status: index < current ? 'completed' : index === current ? 'in_progress' : 'pending',
      })),
    });
    for (const current of titles.keys()) {
      yield { plan: planAt(current) };
      await pause(seconds * 1000);
    }
    yield { plan: planAt(titles.length) };
    yield { say: 'All three steps are done. This week was a little better than the last.' };
  };

export const picture = (seconds = 2): Script =>
  async function* ({ pause: rest }) {
    yield { step: 'Drawing the poster' };
    await rest(seconds * 1000);
    yield { say: 'Here’s the poster: ![Poster](/api/uploads/core/post-2.png)' };
  };

export const pause = (seconds = 10): Script =>
  async function* () {
    yield { say: 'I asked the mill for a price and I’m waiting to hear back.' };
    yield { pauseFor: seconds * 1000 };
    yield { say: 'The mill replied: flour costs the same as last month.' };
  };

export const followup = (): Script =>
  async function* () {
    yield { say: 'I placed the order. I’ll follow up with a report.' };
    yield {
      async *followUp({ pause }) {
        await pause(STEP_SECONDS * 1000);
        yield { say: 'Here’s the report: the order is confirmed and arrives Monday.', every: 80 };
      },
    };
  };
