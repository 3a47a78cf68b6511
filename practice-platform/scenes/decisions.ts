// Scenes (scripts that an agent plays) in which the agent needs the owner: an answer, an approval or an account.
import { quoted, type AccessNeed, type Script } from '../agents/script.ts';

const STEP_MS = 400;

export const takeAnswer: Script = async function* ({ message }) {
  yield { say: `Thanks. I’ll go with ${quoted(message)}.` };
};

export const question = (): Script =>
  async function* () {
    yield {
      needs: {
        bottom_line: 'Which mill should I order the flour from?',
        question: 'We have enough flour until Thursday. Three mills can deliver 200 kg this week.',
        options: [
          { label: 'Valley mill', description: 'The usual flour, arrives Tuesday.', recommended: true },
          { label: 'North mill', description: '8% cheaper, arrives Thursday morning.' },
          { label: 'Stone mill', value: 'Stone mill, organic', description: 'Organic, 15% more expensive.' },
        ],
        then: takeAnswer,
      },
    };
  };

export const ask = (): Script =>
  async function* () {
    yield { needs: { question: 'What should the window sign say this week?', then: takeAnswer } };
  };

const offerLines = Array.from(
  { length: 32 },
  (_, index) =>
    `Week ${index + 1}: 120 sourdough loaves and 300 rolls, delivered to your kitchen door by six each morning.`,
);
const offer = ['Dear Ms. Levin,', 'Here’s our offer for your breakfast room.', ...offerLines, 'Best, Dana'];

const sendOffer: Script = async function* ({ pause }) {
  yield { step: 'Sending the offer' };
  await pause(STEP_MS);
  yield {
    async *followUp({ pause }) {
      await pause(STEP_MS);
      yield { say: 'I sent the offer to the Harbor Hotel. I’ll let you know when they reply.' };
    },
  };
};

export const approval = (): Script =>
  async function* (task) {
    yield { say: 'I’ve written the offer for the Harbor Hotel.' };
    yield {
      needs: {
        tool: 'offers.send',
        title: 'Send the offer to the Harbor Hotel',
        summary: offer.join('\n'),
        then: sendOffer,
      },
    };
    yield* sendOffer(task);
  };

const accessTo = (need: Omit<AccessNeed, 'then'>): AccessNeed => ({
  ...need,
  then: (granted) =>
    async function* () {
      yield {
        say: granted
          ? `${need.label} is connected. I’ll keep going.`
          : `I’ll continue without ${need.label}.`,
      };
    },
});

/** Three requests: with a choice of accounts, for an account not connected yet, and from another agent. */
export const access = (): Script =>
  async function* () {
    yield { say: 'For the weekly plan we need three of your accounts.' };
    yield {
      needs: accessTo({
        target: 'imap',
        label: 'Mailbox',
        reason: 'To read this week’s orders.',
        accounts: ['orders@practice.example', 'hello@practice.example'],
      }),
    };
    yield { needs: accessTo({ target: 'composio:boards', label: 'Boards', reason: 'To post the plan.' }) };
    yield {
      needs: accessTo({
        target: 'calendar',
        label: 'Calendar',
        reason: 'To schedule the deliveries.',
        accounts: ['Bakery calendar'],
        colleagueId: 'agent-iris',
      }),
    };
  };
