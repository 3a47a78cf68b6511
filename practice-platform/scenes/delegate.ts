import type { Script } from '../agents/script.ts';

/** Three colleagues get a piece of work each: one ends well after `seconds`, one fails, one waits for the owner. */
export const delegate = (seconds = 20): Script =>
  async function* () {
    yield {
      handOn: 'Collect the prices of three suppliers',
      async *work({ pause }) {
        yield { step: 'Asking the suppliers' };
        await pause(seconds * 1000);
        yield { say: 'All three have answered. The mill in the north is the cheapest.' };
      },
    };
    yield {
      handOn: 'Book the delivery van for Friday',
      async *work() {
        yield { say: 'I will try the rental firm.' };
        yield { failure: 'The rental firm could not be reached.' };
      },
    };
    yield {
      handOn: 'Write the note to our regular customers',
      async *work() {
        yield { say: 'The note is ready. Shall it go out today or on Monday?' };
        yield { pauseFor: 24 * 3600_000 };
      },
    };
    yield { say: 'I have handed this to three colleagues. Their work is listed under my name.' };
  };
