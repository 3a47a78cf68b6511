import type { SectionName } from '../../app/src/renderer/main-window/frame/settings/sections/index.ts';
import type { PracticeApp } from './practice-app.ts';

/** Opens a section of the settings, and waits until each row of the settings was read or has failed. */
export async function openSection({ page }: Pick<PracticeApp, 'page'>, section: SectionName) {
  if (await page.locator('#modal-settings').isHidden()) await page.locator('#btn-settings').click();
  await page.locator(`#modal-settings [data-section=${section}]`).click();
  await page.waitForFunction(() => !document.querySelector('[data-read=waiting]'));
}
