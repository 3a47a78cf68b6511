// The walk that types: into every field of every view, all at once. Then the owner looks elsewhere, comes back, and finds
// each text where it was. It answers what was lost.
import type { PracticeApp } from '../../support/practice-app.ts';

export interface Typing {
  open(): Promise<unknown>;
  leave(): Promise<unknown>;
  /** Where the place is drawn. */
  box: string;
}

interface View {
  tabs: string[];
  opener?: string;
}

/** What the owner presses to get a form. */
const OPENS = /^(\+ ?)?(new|add .|create|edit|reply|compose|rename|paste|invite|suggest|make a)\b/i;
const MOST_OPENERS = 12;

/** `forms` holds the kinds of forms that were met, and `mayForget` the labels of fields that may lose their text. */
export async function walkTyping(
  { page, platform }: PracticeApp,
  { open, leave, box }: Typing,
  forms: Set<string>,
  mayForget: RegExp,
): Promise<string[]> {
  const findings: string[] = [];
  const place = page.locator(box);
  const tabs = place.locator(':is([role=tab]:enabled, a.ns-tab):visible');
  const tabIds = () => tabs.evaluateAll((all) => all.map((one) => one.dataset.tab ?? one.textContent ?? ''));
  let mark = 0;

  async function settle() {
    for (let quiet = 0, turn = 0; quiet < 3 && turn < 400; turn++) {
      await page.waitForTimeout(50);
      const asks = platform
        .requests()
        .some(({ open: isOpen, path }) => isOpen && !/stream|events|pending/.test(path));
      const loads = await place.locator(':is(.load-note, .spinner, .web-placeholder):visible').count();
      quiet = asks || loads ? 0 : quiet + 1;
    }
  }
  async function goTo({ tabs: path, opener }: View) {
    for (const id of path) {
      const at = (await tabIds()).indexOf(id);
      if (at < 0) return false;
      await tabs.nth(at).click();
      await settle();
    }
    if (!opener) return true;
    const way = place.getByRole('button', { name: opener, exact: true }).first();
    if (!(await way.count())) return false;
    await way.click({ timeout: 2000 }).catch(() => {}); // something may lie over it
    await settle();
    return true;
  }
  const type = (text: string) => page.evaluate(fieldsWith, { box, text, isNew: true });

  async function comeBack(view: View, text: string, typed: string[]) {
    // a begun form may stand there again by itself, and its opener would ask whether it may go
    if (!(await page.evaluate(fieldsWith, { box, text })).length) await goTo(view);
    let there: string[] = [];
    for (let turn = 0; turn < 20 && there.length < typed.length; turn++) {
      there = await page.evaluate(fieldsWith, { box, text });
      await page.waitForTimeout(50);
    }
    const gone = typed.filter((label) => !there.includes(label) && !mayForget.test(label));
    const where = [...view.tabs, view.opener].filter(Boolean).join(' > ');
    if (gone.length) findings.push(`${where || 'first view'}: ${gone.join(', ')}`);
  }

  // the views that tabs lead to: typed into one after the other, then left together
  await open();
  await settle();
  const views: { view: View; text: string; typed: string[]; openers: string[] }[] = [];
  const seen = new Set<string>();
  // a screen may open where it was left
  const first = await place
    .locator('[role=tab][aria-selected=true]:visible')
    .first()
    .getAttribute('data-tab', { timeout: 100 })
    .catch(() => null);
  const next: View[] = [{ tabs: first ? [first] : [] }];
  if (first) seen.add(first);
  for (let view = next.shift(); view; view = next.shift()) {
    if (view.tabs.length && !(await goTo(view))) continue;
    const text = `Typed words ${++mark}.`;
    const openers = await place
      .getByRole('button')
      .evaluateAll((all) =>
        all
          .filter((one) => one.checkVisibility() && !one.matches(':disabled, form [type=submit]'))
          .map((one) => one.ariaLabel || one.textContent.trim()),
      );
    views.push({ view, text, typed: await type(text), openers: openers.filter((name) => OPENS.test(name)) });
    for (const id of view.tabs.length < 2 ? await tabIds() : [])
      if (!seen.has(id)) {
        seen.add(id);
        next.push({ tabs: [...view.tabs, id] });
      }
  }
  await leave();
  await open();
  await settle();
  for (const { view, text, typed } of views) if (typed.length) await comeBack(view, text, typed);

  // the forms behind a button, each kind once
  const pressed = new Set<string>();
  for (const { view, openers } of views)
    for (const opener of openers) {
      if (pressed.has(opener) || pressed.size >= MOST_OPENERS) continue;
      pressed.add(opener);
      await leave();
      await open();
      await settle();
      const form = { ...view, opener };
      const text = `Typed words ${++mark}.`;
      if (!(await goTo(form))) continue;
      const typed = await type(text);
      const kind = typed.join();
      if (!typed.length || forms.has(kind)) continue;
      forms.add(kind);
      const dialogs = page.locator('dialog[open]:not(.confirm-dialog)');
      const isDialog = (await dialogs.count()) > 0;
      if (isDialog) {
        await page.keyboard.press('Escape');
        const question = page.locator('dialog.confirm-dialog[open]');
        const hasAsked = await question.waitFor({ timeout: 1500 }).then(
          () => true,
          () => false,
        );
        if (hasAsked) await question.getByRole('button').first().click();
        else if (!(await dialogs.count())) findings.push(`${opener}: closed without a question`);
      }
      await leave();
      await open();
      await settle();
      await comeBack(form, text, typed);
    }
  await leave();
  return findings;
}

/** In the page: the labels of the fields that hold the text, once it was typed into all of a view if it `isNew`. */
function fieldsWith({ box, text, isNew }: { box: string; text: string; isNew?: boolean }): string[] {
  const fields = 'textarea, input:is(:not([type]), [type=text], [type=email], [type=url], [type=tel])';
  const dialog = [...document.querySelectorAll('dialog[open]')].at(-1);
  const all = (dialog ?? document.querySelector(box))?.querySelectorAll<HTMLInputElement>(fields) ?? [];
  function type(field: HTMLInputElement) {
    const isSet = field.disabled || field.readOnly || field.value.startsWith('Typed words');
    if (isSet || !field.checkVisibility() || field.closest('[data-passing], [role=search]')) return;
    field.focus();
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, text);
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }
  if (isNew) [...all].forEach(type);
  return [...all]
    .filter(({ value }) => value === text)
    .map(({ ariaLabel, labels, placeholder, name }) => {
      const label = labels?.[0];
      return (ariaLabel || (label?.firstElementChild ?? label)?.textContent || placeholder || name).slice(
        0,
        40,
      );
    });
}
