// An agent at work on a task, a trigger, a goal or a skill. It takes long enough to appear under "Running now".
import { quoted, type Script } from './script.ts';

const STEPS = [
  'Reading the instructions',
  'Gathering what’s needed',
  'Doing the work',
  'Checking the result',
];
const STEP_MS = 2000;

export const workAlone: Script = async function* ({ message, pause }) {
  for (const step of STEPS) {
    yield { step };
    await pause(STEP_MS);
  }
  yield { say: `I’ve taken care of this: ${quoted(message)}` };
};
