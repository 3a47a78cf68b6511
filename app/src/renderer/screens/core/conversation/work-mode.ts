// How much agents ask before they act. The platform holds this setting; this computer only remembers its last value.
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { h, type ScreenContext } from '../../host/index.ts';
import type { Calls, WorkMode } from '../routes.ts';
import { t } from '../words.ts';

const KEY = 'core-work';
const MODES: readonly WorkMode[] = ['ask', 'auto', 'full'];
const WORDS = {
  ask: ['modeAsk', 'autoOff'],
  auto: ['modeAuto', 'autoHint'],
  full: ['modeFull', 'fullHint'],
} as const;
/** Before agents may do more by themselves, the owner reads what that covers and how long it lasts. */
const QUESTIONS = {
  auto: ['autoSure', 'autoSureBody'],
  full: ['fullSure', 'fullSureBody'],
} as const;

export function workMode(ctx: ScreenContext, calls: Calls, changed: () => void) {
  const stored = storedChoice(KEY) as WorkMode | null;
  let mode: WorkMode = stored && MODES.includes(stored) ? stored : 'ask';
  /** Whether the platform has confirmed `mode`. Until then, `mode` is only the value that this computer remembers. */
  let isConfirmed = false;
  /** How many changes have no answer yet. */
  let changing = 0;
  const begin = ctx.newest();

  const note = h('p.ns-faint');
  const { node: group, mark } = choiceButtons(
    { class: 'core-modes', name: () => t('modeTitle') },
    MODES,
    (one) =>
      h('button', { type: 'button', title: t(WORDS[one][1]), onclick: () => change(one) }, t(WORDS[one][0])),
  );

  function paint(next: WorkMode, confirmed: boolean) {
    [mode, isConfirmed] = [next, confirmed];
    mark(mode);
    group.classList.toggle('unconfirmed', !isConfirmed);
    note.textContent = t(isConfirmed ? WORDS[mode][1] : 'modeUnread');
    if (isConfirmed) storeChoice(KEY, mode);
    changed();
  }

  async function change(next: WorkMode) {
    if (isConfirmed && next === mode) return;
    if (!(await isMeant(next))) return;
    const before = mode;
    const isWanted = begin();
    paint(next, isConfirmed);
    changing++;
    try {
      const answer = await calls.changeWorkMode(next);
      if (isWanted()) paint(answer, true);
    } catch (failure) {
      if (!isWanted()) return;
      paint(before, false); // unconfirmed: although the call failed, the platform may have changed the mode
      ctx.toastFailure(failure);
      await load();
    } finally {
      changing--;
    }
  }

  async function isMeant(next: WorkMode) {
    const asksLess = !isConfirmed || MODES.indexOf(next) > MODES.indexOf(mode);
    if (next === 'ask' || !asksLess) return true;
    const [title, body] = QUESTIONS[next];
    return ctx.confirm(t(body), { title: t(title), ok: t(WORDS[next][0]), danger: next === 'full' });
  }

  async function load() {
    const isWanted = begin();
    try {
      const answer = await calls.workMode();
      if (isWanted() && !(isConfirmed && answer === mode)) paint(answer, true);
    } catch {
      if (isWanted()) paint(mode, false); // unconfirmed, so that a press on the marked mode also counts
    }
  }
  /** Reads the mode again, since a colleague may have changed it. */
  const follow = async () => void (changing || (await load()));

  mark(mode);
  note.textContent = t(WORDS[mode][1]);
  return { node: h('div.core-work-mode', group, note), load, follow, mode: () => mode };
}
