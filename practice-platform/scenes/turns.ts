// Scenes (scripts that an agent plays) in which the agent shows its thinking, sums up its turn and offers next steps,
// or later goes on by itself.
import type { Script } from '../agents/script.ts';

const STEP_MS = 600;
/**
 * How long a run lasts that an agent starts by itself. The app's window looks for new runs only now and then, so a
 * shorter one might never be seen at work.
 */
const OWN_RUN_MS = 8000;

export const thinks = (): Script =>
  async function* ({ pause }) {
    yield { thought: 'Flour costs 8% more.\nThe breads should follow, the cakes can stay.', ms: 4200 };
    yield { stepNote: 'First, I’ll update the price list' };
    yield {
      step: 'Changing prices.csv',
      local: { kind: 'edit_file', subject: 'prices.csv' },
      change: {
        kind: 'file',
        target: 'prices.csv',
        items: [{ before: 'rye,18\nchallah,22', after: 'rye,19.5\nchallah,24' }],
        whole_file: true,
      },
    };
    await pause(STEP_MS);
    yield { stepNote: 'Now the same prices in the shop' };
    yield { thought: 'The shop keeps one record for each bread.', ms: 400 };
    yield {
      step: 'Updating the products',
      change: {
        kind: 'records',
        target: 'Products',
        count: 3,
        items: [
          { field: 'Rye', before: 18, after: 19.5 },
          { field: 'Spelt', after: 26 },
        ],
        truncated: true,
      },
    };
    await pause(STEP_MS);
    yield { say: 'I updated the bread prices in the price list and the shop.' };
  };

/**
 * The message becomes the topic of a new chapter of the conversation. The summary of the agent's turn comes
 * `closedAfterSeconds` after the answer.
 */
export const chapters = (closedAfterSeconds = 0): Script =>
  async function* ({ message }) {
    const topic = message.replace(/#chapters[\d. ]*/, '').trim() || 'The spring menu';
    const planWith = (status: 'in_progress' | 'completed') => ({
      title: topic,
      steps: [
        { title: 'Look at last year', status: 'completed' as const },
        { title: 'Write a proposal', status },
      ],
    });
    yield { plan: planWith('in_progress') };
    yield {
      say: 'Here’s my proposal:\n\n1. Keep what sold best last year.\n2. Try two new things for a month.',
    };
    yield {
      afterMs: closedAfterSeconds * 1000,
      nextStep: {
        recap: 'The proposal is ready. Nothing has been ordered yet.',
        question: 'Should I work out the costs?',
        options: [
          { label: 'Work out the costs', message: 'The costs #chapters 10' },
          { label: 'Not now', message: 'Leave the costs for now.' },
        ],
        new_chapter: true,
        topic,
        plan: planWith('completed'),
      },
    };
  };

export const later = (seconds = 10): Script =>
  async function* () {
    yield { say: 'I wrote to the mill. I’ll let you know when they reply.' };
    yield {
      afterMs: seconds * 1000,
      async *later({ pause }) {
        yield { step: 'Reading the mill’s reply' };
        await pause(OWN_RUN_MS);
        yield { say: 'The mill replied: the flour arrives Monday.' };
      },
    };
  };
