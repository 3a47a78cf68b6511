// A scene in which an agent waits for its team, and one in which it can't continue.
import type { Script, TeamWork } from '../agents/script.ts';

const piece = (goal: string, step: string, seconds: number, result: string): TeamWork => ({
  goal,
  async *work({ pause }) {
    yield { step };
    await pause(seconds * 500);
    yield { step: 'Checking the numbers' };
    await pause(seconds * 500);
    yield { say: result };
  },
});

/** Two agents and a temporary helper work for about `seconds`. The second agent fails if the message asks for it. */
export const team = (seconds = 6): Script =>
  async function* ({ message, pause }) {
    yield { step: 'Looking at who is on the team' };
    await pause(400);
    const second = piece(
      'Check the open invoices',
      'Reading the invoices',
      seconds * 1.4,
      'Two invoices are overdue.',
    );
    yield {
      team: [
        piece(
          'Sum up this week’s sales',
          'Reading this week’s orders',
          seconds,
          'Sales are up 12% on last week.',
        ),
        message.includes('fails') ? { ...second, work: failing(seconds) } : second,
        {
          ...piece(
            'Scan what competitors launched',
            'Searching the web',
            seconds * 0.7,
            'Two competitors cut prices.',
          ),
          helper: 'Market scan',
        },
      ],
    };
    await pause(600);
    yield { say: 'The week in short: **sales are up 12%**, and two invoices are overdue.' };
  };

const failing = (seconds: number): Script =>
  async function* ({ pause }) {
    yield { step: 'Opening the invoices' };
    await pause(seconds * 700);
    yield { failure: 'The bookkeeping app didn’t answer.' };
  };

export const blocked = (): Script =>
  async function* ({ pause }) {
    yield { step: 'Opening the website' };
    await pause(600);
    yield { blocked: 'I can’t publish this, because the website isn’t connected.' };
  };
