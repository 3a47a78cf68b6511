// Runs that do more than talk.
import type { Plan, Script } from '../agents/script.ts';

const STEP_MS = 500;

export const steps = (): Script =>
  async function* ({ pause }) {
    yield { say: 'I will look at the **orders** first.', passing: true };
    yield { step: 'Reading orders.csv', local: { kind: 'read_file', subject: 'orders.csv' } };
    await pause(STEP_MS);
    yield { step: 'Running the report', local: { kind: 'run_command', subject: 'make report' }, fails: true };
    await pause(STEP_MS);
    yield { step: 'The agent is now running: Adding up the orders.' };
    await pause(STEP_MS);
    yield { say: 'The report would not run, so I added up the orders myself: there were 67 this week.' };
  };

export const plan = (): Script =>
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
      await pause(STEP_MS);
    }
    yield { plan: planAt(titles.length) };
    yield { say: 'All three steps are done. This week was a little better than the last.' };
  };

export const pause = (seconds = 10): Script =>
  async function* () {
    yield { say: 'I have asked the mill for its price and wait for the answer.' };
    yield { pauseFor: seconds * 1000 };
    yield { say: 'The mill has answered: flour costs the same as last month.' };
  };

export const followup = (): Script =>
  async function* () {
    yield { say: 'I have placed the order. My report on it follows.' };
    yield {
      async *followUp({ pause }) {
        await pause(STEP_MS);
        yield { say: 'Here is the report: the order was confirmed and comes on Monday.', every: 80 };
      },
    };
  };
