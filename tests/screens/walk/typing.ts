// Types into every field of every view, and changes every choice. Then the owner leaves, or the app ends. After that,
// each text and choice has to be in its own field and nowhere else, and discarded ones have to be gone. The result
// names what was lost, what shows in another field, and what came back after it was discarded.
import type { ElementHandle, Page } from 'playwright-core';
import type { ScreenName } from '../../../app/src/renderer/screens/registry.ts';
import type { PracticeApp } from '../../support/practice-app.ts';

interface Typing {
  open(app: PracticeApp): Promise<unknown>;
  /** Leaves the tested screen or panel. Resolves with the app to continue with: a new one if the old one has ended. */
  leave(app: PracticeApp): Promise<unknown>;
  /** Selector of the element that contains the tested screen or panel. */
  box: string;
  /**
   * Set if records are edited inside their rows. The test then recognises an open editor by new fields, since the
   * controls stay the same.
   */
  editsInRows?: boolean;
  /**
   * Set if the screen asks about unfinished work before it opens another view. Tells which answer the test gives: to
   * stay in the view or to go on.
   */
  asksFirst?: 'and stays' | 'and goes';
  /** Set if the test only types texts. This screen would ask about changed choices at each further tab. */
  onlyTypes?: boolean;
  /** Whether `leave` may end the app. Then no control that makes a record is pressed: a restart wouldn't reopen it. */
  ends?: boolean;
}

/** How the forms of a screen differ from those of most screens. */
export const formsOf = (name: ScreenName): Pick<Typing, 'editsInRows' | 'asksFirst' | 'onlyTypes'> => ({
  editsInRows: ['social', 'video'].includes(name),
  asksFirst: name === 'video' ? 'and goes' : undefined,
  onlyTypes: name === 'phone',
});

/** A press on a tab or on a control. Similar controls, such as the names in a list, are of one `kind`. */
interface Step {
  tab?: string;
  kind?: string;
  /** Which of several similar controls; -1 if there is only one. */
  nth?: number;
  text: string;
}

interface View {
  steps: Step[];
  text: string;
  /** The labels of the fields with typed text. */
  typed: string[];
  /** The choices and ticks, with their labels. */
  chosen: string[];
}

/** Names of controls that open a form. */
const opens = '^(\\+ ?)?(new|add|create|edit|reply|compose|rename|paste|invite|suggest|make a|write)\\b';
/** Names of controls that change something, lead out of the window, or replace what is in it. They aren't pressed. */
const acts =
  '^(add to|duplicate|delete|remove|revoke|send|stop|pause|resume|run|publish|approve|reject|download|export|copy|open|sign|pay|buy|refresh|try again|disconnect|connect|cancel|back|close|play|call|archive|next|previous|yes|no|write script)\\b';
const makes = '^create (with|in|prompts)\\b';
const MOST_CONTROLS = 12;

/** Labels of fields whose text or choice may be gone when the owner comes back. */
const mayForget = new RegExp(
  [
    'This is my voice', // has to be ticked for each recording
    'Batch size', // takes only numbers
    'Start from', // fills in the other fields
    '^Step ', // only chooses which preview is shown
    'Secret value', // secrets are never kept
    'Server URL', // may hold a key
  ].join('|'),
);

/** Enough for a busy machine. */
export const LONG = { timeout: 600_000 };

/** Kinds of forms that another test of the same file has already checked. */
const forms = new Set<string>();

export async function walkTyping(
  app: PracticeApp,
  { box, editsInRows, asksFirst, onlyTypes, ends, ...ways }: Typing,
): Promise<string[]> {
  const findings: string[] = [];
  const { platform } = app;
  let { page } = app;
  let { place, tabs, chooser, dialogs, question, wayBack } = partsOf(page, box);
  let mark = 0;

  const open = () => ways.open(app);
  async function leave() {
    const next = (await ways.leave(app)) as PracticeApp | undefined;
    if (!next?.page || next === app) return;
    app = next;
    ({ page } = app);
    ({ place, tabs, chooser, dialogs, question, wayBack } = partsOf(page, box));
  }

  async function settle() {
    for (let quiet = 0, turn = 0; quiet < 3 && turn < 400; turn++) {
      await page.waitForTimeout(40);
      const asks = platform
        .requests()
        .some(({ open: isOpen, path }) => isOpen && !/stream|events|pending/.test(path));
      const loads = await place.locator(':is(.load-note, .spinner, .web-placeholder):visible').count();
      quiet = asks || loads ? 0 : quiet + 1;
    }
  }
  const choices = () =>
    chooser.locator('option').evaluateAll((all) => all.map((one) => (one as HTMLOptionElement).value));
  const tabIds = () => tabs.evaluateAll((all) => all.map((one) => one.dataset.tab ?? one.textContent ?? ''));
  const openTab = () =>
    tabs.evaluateAll((all) => all.find((one) => one.ariaSelected === 'true')?.dataset.tab ?? '');

  /** A script for the page: the list of controls that `findControls` finds, followed by `what`, such as ".map(…)". */
  const inControls = (what: string) =>
    `(${findControls})(${JSON.stringify({ box, opens, acts: ends ? `${acts}|${makes}` : acts })})${what}`;
  const controlsHere = () =>
    page.evaluate<Step[]>(
      inControls(`.map(([kind, [one, ...others]]) =>
        ({ kind, nth: others.length ? 0 : -1, text: (one.ariaLabel || one.textContent).trim().slice(0, 40) }))`),
    );
  /** A summary of the view, which shows whether a press has changed anything. */
  const sight = async () =>
    JSON.stringify([
      await controlsHere(),
      editsInRows && (await place.locator(':is(textarea, input):visible').count()),
    ]);
  const controlOf = ({ kind, nth = 0 }: Step) =>
    page.evaluateHandle<HTMLElement | undefined>(
      inControls(`.find(([kind]) => kind === ${JSON.stringify(kind)})?.[1][${Math.max(nth, 0)}]`),
    );

  /** Presses a control or tab. One that was pressed before is clicked by script, which works on the slowest machine. */
  async function take(step: Step, { isKnown = true } = {}) {
    if (step.tab === undefined) {
      const control = (await controlOf(step)).asElement();
      if (!control) return false;
      if (isKnown) await control.evaluate((one) => one.click());
      else if (!(await isPressed(control))) return false;
    } else if ((await choices()).includes(step.tab)) await chooser.selectOption(step.tab);
    else {
      const at = (await tabIds()).indexOf(step.tab);
      if (at < 0) return false;
      await tabs.nth(at).click();
    }
    await settle();
    if (!(await question.count())) return true;
    const stays = asksFirst === 'and stays';
    await question.getByRole('button')[stays ? 'first' : 'last']().click();
    await settle();
    return !stays;
  }
  /** Clicks the control. Returns false if something covers it. */
  const isPressed = (control: ElementHandle) =>
    control.click({ timeout: 1500 }).then(
      () => true,
      () => false,
    );
  async function takeAll(steps: Step[]) {
    for (const step of steps) if (!(await take(step))) return false;
    return true;
  }
  async function begin(steps: Step[]) {
    await leave();
    await open();
    await settle();
    if (await takeAll(steps)) return true;
    // the screen may have opened with a view that the owner left open, from which a "Back" button leads to the first
    for (let turn = 0; turn < 3 && (await wayBack.count()); turn++) {
      await wayBack.click();
      if (await question.count()) await question.getByRole('button').last().click();
      await settle();
    }
    return takeAll(steps);
  }
  const fields = (text: string, isNew = false) => page.evaluate(fieldsWith, { box, text, isNew });
  const nameOf = ({ steps }: Pick<View, 'steps'>) =>
    steps.map(({ text }) => text).join(' > ') || 'first view';

  const choicesMade = (isNew = false) => page.evaluate(choicesIn, { box, isNew });
  /**
   * Cancels the question that may be open after a choice was changed: the screen asks before changes that take effect
   * at once.
   */
  async function refuse() {
    await settle();
    if (await question.count()) await question.getByRole('button').first().click();
  }
  async function typeInto(steps: Step[]): Promise<View> {
    const text = `Typed words ${++mark}.`;
    const before = await choicesMade(!onlyTypes);
    await refuse();
    const typed = await fields(text, true);
    if (before.length) await refuse();
    const chosen = (await choicesMade()).filter((one) => !before.includes(one));
    return { steps, text, typed, chosen };
  }
  async function isBegun({ text, typed, chosen }: View) {
    for (let turn = 0; turn < 8; turn++) {
      if ((await fields(text)).length) return true;
      if (!typed.length && (await choicesMade()).some((one) => chosen.includes(one))) return true;
      await page.waitForTimeout(50);
    }
    return false;
  }
  async function look(view: View) {
    let gone = [...view.typed, ...view.chosen];
    for (let turn = 0; turn < 100 && gone.length; turn++) {
      if (turn) await page.waitForTimeout(50);
      const there = await fields(view.text);
      const held = view.chosen.length ? await choicesMade() : [];
      gone = [
        ...view.typed.filter((label) => !there.includes(label)),
        ...view.chosen.filter((one) => !held.includes(one)),
      ].filter((label) => !mayForget.test(label));
    }
    if (gone.length) findings.push(`${nameOf(view)}: lost ${gone.join(', ')}`);
  }
  /** Closes the dialog. Resolves with whether it asked about unfinished work. */
  async function dismiss() {
    if (!(await dialogs.count())) return false;
    await page.keyboard.press('Escape');
    await settle();
    const asks = (await question.count()) > 0;
    if (asks) await question.getByRole('button').last().click();
    // without this wait, `take` could press the form's button while the question closes, which no owner can do
    if (asks) await settle();
    return asks;
  }
  async function escape() {
    if (!(await dialogs.count())) return;
    await page.keyboard.press('Escape');
    for (let turn = 0; turn < 30 && (await dialogs.count()) && !(await question.count()); turn++)
      await page.waitForTimeout(50);
    if (await question.count()) await question.getByRole('button').first().click();
  }

  // First the views behind tabs: fills in all of them, leaves, and then checks all of them.
  await open();
  await settle();
  const views: View[] = [];
  const controls: Step[][] = [];
  const seen = new Set<string>();
  const met = new Set<string>();
  async function note(steps: Step[]) {
    for (const step of await controlsHere())
      if (!met.has(step.kind!)) {
        met.add(step.kind!);
        controls.push([...steps, step]);
      }
    const found = [...(await choices()), ...(await tabIds())].filter((id) => !seen.has(id));
    found.forEach((id) => seen.add(id));
    return found.map((id) => [...steps, { tab: id, text: id }]);
  }
  // a screen may open with the tab that was last open
  const first = await openTab();
  if (first) seen.add(first);
  const next: Step[][] = [first ? [{ tab: first, text: first }] : []];
  for (let steps = next.shift(); steps; steps = next.shift()) {
    if (!(await takeAll(steps))) continue;
    views.push(await typeInto(steps));
    next.push(...(await note(steps)));
  }
  // if several views contain the same choice, only its last change can be expected later
  const labelOf = (choice: string) => choice.slice(0, choice.lastIndexOf('='));
  for (const [at, view] of views.entries()) {
    const later = new Set(views.slice(at + 1).flatMap(({ chosen }) => chosen.map(labelOf)));
    view.chosen = view.chosen.filter((one) => !later.has(labelOf(one)));
  }
  await begin([]);
  for (const view of views)
    if (view.typed.length + view.chosen.length && (await takeAll(view.steps))) await look(view);

  // Then the forms and records that controls open, one of each kind.
  const isForm = (steps: Step[]) => new RegExp(opens, 'i').test(steps.at(-1)!.text);
  controls.sort((one, other) => +isForm(other) - +isForm(one));
  let at = '';
  for (let steps = controls.shift(), count = 0; steps && count < MOST_CONTROLS; steps = controls.shift()) {
    count++;
    const before = steps.slice(0, -1);
    const last = steps.at(-1)!;
    // if the last press changed nothing, the view is still open
    if (at !== nameOf({ steps: before }) && !(await begin(before))) continue;
    const stood = await sight();
    at = '';
    const screen = await place.getAttribute('data-screen');
    if (!(await take(last, { isKnown: false })) || (await place.getAttribute('data-screen')) !== screen)
      continue;
    const isAsBefore = !(await dialogs.count()) && (await sight()) === stood;
    if (isAsBefore) {
      at = nameOf({ steps: before });
      continue;
    }
    const view = await typeInto(steps);
    if (!(await dialogs.count()) && steps.length < 4)
      for (const found of await note(steps)) controls.unshift(found);
    const begun = [...view.typed, ...view.chosen];
    const kind = `${last.nth === 0} ${begun.join()}`;
    if (!begun.length || forms.has(kind)) {
      await dismiss();
      continue;
    }
    forms.add(kind);
    const wasDialog = (await dialogs.count()) > 0;
    await escape();
    // a dialog that closes without a question discards its choices, so there is nothing to find again
    if (wasDialog && !view.typed.length && !(await dialogs.count())) continue;
    await leave();
    await open();
    await settle();
    // if the form is already open again, pressing its button would ask whether to discard it
    if (!(await isBegun(view))) {
      await begin(before);
      if (!(await isBegun(view))) await take(last);
    }
    await look(view);
    const isDialog = (await dialogs.count()) > 0;
    if (last.nth === 0) {
      if (!(await begin(before))) continue;
      // if editors open inside their rows, the text rightly shows in the first row
      const own = editsInRows ? (await fields(view.text)).length : 0;
      if (await take({ ...last, nth: 1 })) {
        const strayed = await fields(view.text);
        if (strayed.length > own) findings.push(`${nameOf(view)}: another one shows ${strayed.join(', ')}`);
      }
      if (!isDialog || !(await begin(before)) || !(await take(last))) continue;
    }
    if (!isDialog) continue;
    if (!(await dismiss())) continue;
    if ((await take(last)) && (await isBegun(view))) findings.push(`${nameOf(view)}: back after “Discard”`);
    await dismiss();
  }
  await leave();
  return findings;
}

function partsOf(page: Page, box: string) {
  const place = page.locator(box);
  return {
    place,
    tabs: place.locator(':is([role=tab]:enabled, a.ns-tab):visible'),
    /** A select that some screens have beside their tabs, or in place of them where there is no room. */
    chooser: place.locator('select:is(.web-places, [data-places]):visible').first(),
    dialogs: page.locator('dialog[open]:not(.confirm-dialog)'),
    question: page.locator('dialog.confirm-dialog[open]'),
    wayBack: place.getByRole('button', { name: /^Back\b/ }).first(),
  };
}

/** Runs in the page: finds controls that may lead to fields, grouped by their kind, such as "Edit" in all rows. */
function findControls({ box, opens, acts }: { box: string; opens: string; acts: string }) {
  const root = document.querySelector(box)!;
  const textOf = (one: HTMLElement) => (one.ariaLabel || one.textContent).trim();
  function formOf(one: HTMLElement) {
    let path = '';
    for (let part: HTMLElement | null = one, up = 0; part && part !== root && up < 5; up++) {
      path += `${part.localName}.${part.classList[0] ?? ''} `;
      part = part.parentElement;
    }
    return path;
  }
  const all = [...root.querySelectorAll<HTMLElement>('button:enabled, summary')].filter(
    (one) =>
      one.checkVisibility() &&
      !one.matches('[role=tab], [role=switch], [role=radio], [type=submit], nav *, [aria-pressed]') &&
      !new RegExp(acts, 'i').test(textOf(one)),
  );
  const groups = new Map<string, HTMLElement[]>();
  const join = (kind: string, one: HTMLElement) => groups.set(kind, [...(groups.get(kind) ?? []), one]);
  for (const one of all) join(formOf(one) + textOf(one), one);
  for (const [kind, [one, ...others]] of [...groups]) {
    if (others.length || one!.matches('summary')) continue;
    groups.delete(kind);
    // "New post, Monday" and "New post, Tuesday" are of one kind
    const isForm = new RegExp(opens, 'i').test(textOf(one!));
    join(
      formOf(one!) +
        (isForm
          ? textOf(one!)
              .split(/[\s,]+/, 2)
              .join(' ')
          : ''),
      one!,
    );
  }
  return [...groups].filter(([kind, { length }]) => length > 1 || !kind.endsWith(' '));
}

/**
 * Runs in the page: returns the labels of the fields that hold the text. With `isNew` it first types it into all
 * fields.
 */
function fieldsWith({ box, text, isNew }: { box: string; text: string; isNew?: boolean }): string[] {
  const fields = 'textarea, input:is(:not([type]), [type=text], [type=email], [type=url], [type=tel])';
  const passing = '[data-passing], [role=search], [role=searchbox], [role=combobox]';
  const dialog = [...document.querySelectorAll('dialog[open]')].at(-1);
  const all = (dialog ?? document.querySelector(box))?.querySelectorAll<HTMLInputElement>(fields) ?? [];
  function type(field: HTMLInputElement) {
    const isSet = field.disabled || field.readOnly || field.value.startsWith('Typed words');
    if (isSet || !field.checkVisibility() || field.closest(passing)) return;
    field.focus();
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, text);
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    // as the browser reports when the owner moves on to the next field
    field.dispatchEvent(new Event('change', { bubbles: true }));
  }
  if (isNew) {
    [...all].forEach(type);
    (document.activeElement as HTMLElement).blur();
  }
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

/** Runs in the page: returns all choices and ticks with their labels, but no filters. `isNew` changes them first. */
function choicesIn({ box, isNew }: { box: string; isNew?: boolean }): string[] {
  const choices = 'select:not([data-places], .web-places), input:is([type=checkbox], [type=radio])';
  const passing = '[data-passing], [role=search], .web-toolbar, nav, tbody td, [role=row], .panel-search';
  const dialog = [...document.querySelectorAll('dialog[open]')].at(-1);
  const root = dialog ?? document.querySelector(box);
  const all = [...(root?.querySelectorAll<HTMLSelectElement | HTMLInputElement>(choices) ?? [])].filter(
    (one) => !one.disabled && !one.closest(passing),
  );
  function choose(one: HTMLSelectElement | HTMLInputElement) {
    if (!one.isConnected || one.matches(':disabled')) return;
    if (one instanceof HTMLInputElement) return one.click();
    const other = [...one.options].findLast((option) => !option.disabled && option.value !== one.value);
    if (!other) return;
    Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value')!.set!.call(one, other.value);
    for (const type of ['input', 'change']) one.dispatchEvent(new Event(type, { bubbles: true }));
  }
  const read = () => {
    const counts = new Map<string, number>();
    return all.map((one) => {
      // the text of a label includes the options of a list inside it
      const named = one.labels?.[0]?.textContent.replace(one.textContent, '');
      const label = one.ariaLabel || named || one.ariaLabelledByElements?.[0]?.textContent || one.name;
      const count = counts.get(label) ?? 0;
      counts.set(label, count + 1);
      const value = one instanceof HTMLInputElement ? one.checked : one.selectedOptions[0]?.text;
      return `${label.trim().slice(0, 40)} ${count || ''}= ${value}`;
    });
  };
  const before = read();
  if (isNew)
    all
      .filter((one) => one.checkVisibility())
      .slice(0, 8)
      .forEach(choose);
  return before;
}
