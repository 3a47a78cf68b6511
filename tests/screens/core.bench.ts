// How much the Core screen slows the page down while the owner works, and whether a spoken conversation loses sound.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { speechFile } from '../../practice-platform/media/speech.ts';
import { withMicrophone } from '../support/composer.ts';
import { median, type Figure } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { openScreen } from '../support/screens.ts';

const CARDS = 12;
const ROWS = 161;
const ROUND_MS = 15_000;
const TALK_MS = 60_000;
const SAMPLES_PER_SECOND = 24_000;

export const measure = async (): Promise<Figure[]> => [
  await quietRound(),
  await typedLetter(),
  ...(await minuteOfVoice()),
];

async function withApp<Answer>(use: (app: PracticeApp) => Promise<Answer>) {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    return await use(app);
  } finally {
    await app.stop();
  }
}

const now = () => new Date().toISOString().slice(0, -1);

async function fillBoard({ page, platform }: PracticeApp) {
  const delegations = Array.from({ length: CARDS }, (_, at) => ({
    id: `delegation-${at}`,
    parent_run_id: 'run-0',
    run_id: `run-${at + 1}`,
    delegate_agent_id: 'agent-omar',
    delegate_name: 'Omar',
    goal: `Page ${at}`,
    live_state: 'working',
    conversation_id: `conversation-${at}`,
    created_at: now(),
  }));
  const messages = Array.from({ length: ROWS }, (_, at) => ({
    id: `message-${at}`,
    role: at % 2 ? 'assistant' : 'user',
    content: `Line ${at}`,
    created_at: now(),
  }));
  platform.answer('GET /api/agents/delegations/live', { body: { delegations } });
  platform.answer('GET /api/agents/{agent}/conversations/{conversation}/messages', { body: { messages } });
  platform.answer('GET /api/agents/{agent}/runs/{run}/events', { body: { events: [] } });
  await page.evaluate(() => {
    localStorage.setItem(
      'core.mission:business-bakery',
      JSON.stringify({ runs: ['run-0'], since: Date.now() }),
    );
    localStorage.setItem('core.conversation:business-bakery', 'conversation');
  });
}

const quietRound = () =>
  withApp(async (app): Promise<Figure> => {
    await fillBoard(app);
    const box = await openScreen(app, 'core');
    await box
      .locator('.core-tile')
      .nth(CARDS - 1)
      .waitFor();
    await box
      .locator('.core-said')
      .nth(ROWS - 1)
      .waitFor();
    await pause(10_000);
    const built = await box.evaluate(async (box, ms) => {
      let count = 0;
      const watch = new MutationObserver((changes) => {
        for (const { addedNodes } of changes)
          count += [...addedNodes].filter((node) => node instanceof Element).length;
      });
      watch.observe(box, { childList: true, subtree: true });
      await new Promise((over) => setTimeout(over, ms));
      watch.disconnect();
      return count;
    }, ROUND_MS);
    return { name: 'the Core, polls with nothing new', unit: 'elements', value: built, mark: { atMost: 0 } };
  });

const typedLetter = () =>
  withApp(async (app): Promise<Figure> => {
    const box = await openScreen(app, 'core');
    await box.locator('.core-form textarea').click();
    await pause(2000);
    const frames = [];
    for (const letter of 'good morning to all') frames.push(await framesAfterKey(app.page, letter));
    return {
      name: 'the Core, a letter beside the light',
      unit: 'frames',
      value: median(frames),
      mark: { atMost: 2 },
    };
  });

async function minuteOfVoice(): Promise<Figure[]> {
  const computer = makePracticeComputer();
  const file = join(computer.home, 'speech.wav');
  writeFileSync(file, await speechFile('Good morning. '.repeat(60)));
  const env = withMicrophone(computer, `--use-file-for-fake-audio-capture=${file}`);
  const app = await startPracticeApp({ computer, env });
  try {
    await app.mainView();
    await fillBoard(app);
    const { live } = await app.platform.area('core');
    const box = await openScreen(app, 'core');
    await box.locator('[data-act=speak]:enabled').click();
    await box.locator('.core-meter:visible').waitFor();
    while (!live.arrived().samples) await pause(20);
    const [began, before] = [performance.now(), live.arrived().samples];
    await pause(TALK_MS);
    const seconds = (performance.now() - began) / 1000;
    const arrived = (100 * (live.arrived().samples - before)) / (seconds * SAMPLES_PER_SECOND);
    return [
      { name: 'the Core, a minute of voice', unit: '% arrived', value: arrived, mark: { atLeast: 99 } },
    ];
  } finally {
    await app.stop();
    computer.remove();
  }
}
