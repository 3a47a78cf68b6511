// How fast it is to drag a step and to type, for a voice agent that has 60 steps and as much knowledge as allowed.
import { median, type Figure } from '../support/figure.ts';
import { framesAfterKey } from '../support/frames.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { openScreen, openTab } from '../support/screens.ts';
import { watch, watchDrag } from '../support/smoothness.ts';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { page } = app;
  const typing = async () => {
    const frames: number[] = [];
    for (const letter of 'tomorrow') frames.push(await framesAfterKey(page, letter));
    return median(frames);
  };
  try {
    await app.mainView();
    await page.setViewportSize({ width: 1900, height: 1000 });
    const idle = await watch(page, () => page.waitForTimeout(2000));

    const box = await openScreen(app, 'phone');
    await page.locator('.voice-switcher > summary').click();
    await box
      .getByRole('combobox', { name: 'Voice agent', exact: true })
      .selectOption({ label: 'Catering desk' });
    await page.locator('.voice-toolbar h2', { hasText: 'Catering desk' }).waitFor();
    const card = page.locator('.graph-card[data-name="Vegan dishes"]');
    await card.waitFor();
    await page.waitForTimeout(1000);
    const dragged = await watchDrag(page, card);

    await card.focus();
    await page.keyboard.press('Enter');
    await box.getByLabel('What should the agent do here?').click();
    const inInstructions = await typing();
    await openTab(app, 'settings');
    await box.getByLabel(/^Approved business knowledge/).click();
    const inKnowledge = await typing();
    return [
      {
        name: 'a step dragged among 60, beside the empty page',
        unit: '%',
        value: (dragged.frames / idle.frames) * 100,
        mark: { atLeast: 90 },
      },
      {
        name: 'a letter typed in that step’s instructions',
        unit: 'frames',
        value: inInstructions,
        mark: { atMost: 2 },
      },
      {
        name: 'a letter typed in full knowledge',
        unit: 'frames',
        value: inKnowledge,
        mark: { atMost: 2 },
      },
    ];
  } finally {
    await app.stop();
  }
}
