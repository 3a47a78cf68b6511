// Opens everything that a view can open over itself, by keyboard: dialogs, side sheets and menus, one for each kind of
// control. Each has to take the focus, close with Escape and give the focus back to the screen.
import type { Page } from 'playwright-core';

const LAYER = ':is(dialog[open], :popover-open:not([role=status], [role=tooltip], .ns-toasts))';
/** The first words of controls that aren't pressed: they change something at once or lead out of the window. */
const acts =
  '^(delete|remove|revoke|send|stop|pause|resume|run|publish|approve|reject|download|export|copy|sign|pay|buy|refresh|try again|disconnect|connect|play|call|archive|restore|clock|save|start|test|mark|unlink|undo)\\b';
/** The most controls that are tried in one view. */
const MOST = 8;

/**
 * Opens and closes what the view's controls open, and returns the faults. Leaves out the controls in `met`, which were
 * pressed before. `look` checks what is open; `back` returns to the view.
 */
export async function walkOpenings(
  page: Page,
  { met, look, back }: { met: Set<string>; look(): Promise<string[]>; back(): Promise<unknown> },
): Promise<string[]> {
  const names = () => page.evaluate(controlsOf, acts);
  const layers = () => page.locator(LAYER).count();
  const findings: string[] = [];
  const comes = async (holds: () => Promise<boolean>) => {
    for (let turn = 0; turn < 20; turn++) {
      if (await holds()) return true;
      await page.waitForTimeout(25);
    }
    return false;
  };

  for (const name of (await names()).filter((one) => !met.has(one)).slice(0, MOST)) {
    met.add(name);
    const at = (await names()).indexOf(name);
    if (at < 0) continue;
    const control = page.locator('#embed-host [data-walked]').nth(at);
    const stood = (await names()).join();
    await control.focus();
    await page.keyboard.press('Enter');
    if (!(await comes(async () => (await layers()) > 0))) {
      if ((await names()).join() !== stood) await back();
      continue;
    }
    const hasFocus = () => page.evaluate<boolean>(`document.activeElement.matches('${LAYER} *, ${LAYER}')`);
    if (!(await comes(hasFocus))) findings.push(`"${name}" opens something without the focus`);
    findings.push(...(await look()).map((cause) => `"${name}": ${cause}`));
    await page.keyboard.press('Escape');
    if (!(await comes(async () => !(await layers())))) {
      findings.push(`"${name}": Escape doesn't close it`);
      await back();
      continue;
    }
    // any control of the screen will do, since the one that opened the layer may have been replaced
    const isBack = () => page.evaluate<boolean>(`document.activeElement.matches('#embed-host *')`);
    if (!(await comes(isBack))) findings.push(`"${name}": the focus doesn’t come back`);
  }
  return findings;
}

/** Runs in the page: marks the controls that may open something, in order, and returns their names, each once. */
function controlsOf(acts: string) {
  const names: string[] = [];
  for (const one of document.querySelectorAll<HTMLElement>('#embed-host :is(button, summary)')) {
    const name = (one.ariaLabel || one.textContent).trim().slice(0, 40);
    const isOther = one.matches(
      ':disabled, [role=tab], [role=switch], [role=radio], [type=submit], [aria-pressed], summary, nav *',
    );
    const counts = !isOther && name && !names.includes(name) && one.checkVisibility();
    one.toggleAttribute('data-walked', Boolean(counts) && !new RegExp(acts, 'i').test(name));
    if (one.matches('[data-walked]')) names.push(name);
  }
  return names;
}
