import { startPracticeApp } from '../support/practice-app.ts';
import { builtScreens, answerAllCalls, openScreen, leaveScreen } from '../support/screens.ts';
import { placesOf } from './walk/places.ts';
export async function measure() {
  const app = await startPracticeApp();
  try {
    await app.mainView();
    const { page } = app;
    answerAllCalls(app, { longer: 100 });
    for (const name of builtScreens()) {
      let next = '';
      const places = placesOf(page, name as never, () => page.waitForTimeout(50), (at: string) => { next = at; });
      const visit = async () => {
        await page.waitForTimeout(700);
        const found = await page.evaluate(() => {
          const by = new Map<string, number[]>();
          for (const one of document.querySelectorAll('select')) {
            const k = one.getAttribute('aria-label')?.replace(/ .*/, '') + ' ' + one.className + ' <' + one.parentElement?.className;
            by.set(k, [...(by.get(k) ?? []), one.options.length]);
          }
          return [...by].map(([k, v]) => `${k}: ${v.length} selects, ${v.reduce((a, b) => a + b, 0)} options`).filter((t) => Number(/(\d+) options/.exec(t)![1]) > 300);
        });
        if (found.length) console.log(name, next, found);
      };
      await openScreen(app, name as never);
      await places.eachTab(visit);
      await leaveScreen(app);
    }
    return [];
  } finally { await app.stop(); }
}
