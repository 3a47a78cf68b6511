import type { Script } from './script.ts';

const suppliers = ['Almond', 'Birch', 'Cedar', 'Dogwood', 'Elm', 'Fir', 'Ginkgo', 'Hazel', 'Ivy', 'Juniper'];

/** An agent's work that takes a minute, so that there is time to stop the agent. */
export const minuteOfResearch: Script = async function* ({ pause }) {
  yield { say: 'I’ll ask ten suppliers for their prices. This will take a minute.' };
  for (const supplier of suppliers) {
    yield { step: `Asking ${supplier} Supplies` };
    await pause(6000);
  }
  yield { say: 'All ten answered. Hazel Supplies is the cheapest.' };
};
