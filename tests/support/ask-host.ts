// Runs a script in the page that fills the main window and contains all its other pages (`shell/host-app/host.js`).
// Playwright doesn't see that page.
import type { ChildProcess } from 'node:child_process';
import { inTime } from '../../app/src/foundation/in-time.ts';

interface HostAnswer<Value = unknown> {
  question: number;
  value?: Value;
  failure?: string;
}

const answerWithinMs = 20_000;
let lastQuestion = 0;

export async function askHost<Value>(app: ChildProcess, script: string): Promise<Value> {
  const question = ++lastQuestion;
  let hear!: (message: { method?: string; params: HostAnswer<Value> }) => void;
  let gone!: () => void;
  // One listener for the whole wait: messages come in bursts, and one that is added after each would miss the rest.
  const answered = new Promise<HostAnswer<Value>>((resolve) => {
    hear = ({ method, params }) => method === 'inHost' && params.question === question && resolve(params);
    gone = () => resolve({ question, failure: 'The app has ended.' });
  });
  app.on('message', hear).on('exit', gone).send({ inHost: script, question });
  const answer = await inTime(answerWithinMs, answered);
  app.off('message', hear).off('exit', gone);
  if (!answer || answer.failure)
    throw new Error(answer?.failure ?? 'The main window did not answer in time.');
  return answer.value as Value;
}
