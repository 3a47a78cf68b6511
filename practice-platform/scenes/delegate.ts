import type { Script } from '../agents/script.ts';

/** Three other agents each get some work: one succeeds after `seconds`, one fails, one waits for the owner. */
export const delegate = (seconds = 20): Script =>
  async function* () {
    yield {
      handOn: 'Get prices from three suppliers',
      async *work({ pause }) {
        yield { step: 'Asking the suppliers' };
        await pause(seconds * 1000);
        yield { say: 'All three replied. North mill is the cheapest.' };
      },
    };
    yield {
      handOn: 'Book the delivery van for Friday',
      async *work() {
        yield { say: 'I’ll try the rental company.' };
        yield { failure: 'Couldn’t reach the rental company.' };
      },
    };
    yield {
      handOn: 'Write the note to our regular customers',
      async *work() {
        yield { say: 'The note is ready. Should I send it today or on Monday?' };
        yield { pauseFor: 24 * 3600_000 };
      },
    };
    yield { say: 'I’ve handed this off to three teammates. You’ll find their tasks under my name.' };
  };
