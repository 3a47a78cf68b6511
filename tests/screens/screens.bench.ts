// How soon each business screen appears while the platform doesn't answer.
import type { ScreenName } from '../../app/src/renderer/screens/names.ts';
import { median, type Figure } from '../support/figure.ts';
import { speak } from '../support/frame.ts';
import { frameMs } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { answerAllCalls, builtScreens, leaveScreen, openScreen } from '../support/screens.ts';
import { reloadPage } from '../support/sidebar.ts';

/** The screens with the most words. They are measured in Hindi too, where each letter takes three bytes. */
const withMostWords: ScreenName[] = ['outreach', 'phone', 'timeclock'];

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const figures: Figure[] = [];
  try {
    // opens any screen first, so that the files that all screens share are in the browser's cache
    await app.mainView();
    await openScreen(app, 'help');
    await leaveScreen(app);
    for (const name of builtScreens()) figures.push(...(await openings(app, name, name)));
    await speak(app, 'hi');
    for (const name of withMostWords) figures.push(...(await openings(app, name, `${name} in Hindi`)));
    return figures;
  } finally {
    await app.stop();
  }
}

async function openings(app: PracticeApp, name: ScreenName, label: string): Promise<Figure[]> {
  // so that the first opening also runs the code that all screens share, as after a start of the app
  await reloadPage(app);
  await app.page.locator('#plan-card').waitFor();
  await app.page.waitForTimeout(2000); // files that load after the start have arrived
  const speakAgain = answerAllCalls(app, { never: true });
  // the plan card needs this answer at the next reload
  const tellCredits = app.platform.answer('GET /api/agents/credits', {});
  const frames = [];
  for (let round = 0; round < 8; round++) frames.push(await framesUntilPainted(app, name));
  speakAgain();
  tellCredits();
  const [first = 0, ...later] = frames;
  return [
    {
      name: `${label}: opened until its frame is painted, the first time`,
      unit: 'frames',
      value: first,
      mark: { atMost: 6 },
    },
    { name: `${label}: the same later`, unit: 'frames', value: median(later), mark: { atMost: 2 } },
  ];
}

/** From the call that opens a screen to the end of the first frame that shows it. */
async function framesUntilPainted(app: PracticeApp, name: ScreenName) {
  const ms = await app.page.evaluate(async (name) => {
    const start = performance.now();
    await Reflect.get(window, 'openEmbed')(name);
    await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
    return performance.now() - start;
  }, name);
  await leaveScreen(app);
  await app.page.waitForTimeout(100);
  return ms / frameMs;
}
