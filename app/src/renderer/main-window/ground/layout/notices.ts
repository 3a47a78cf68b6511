// The bar above the conversation. The bar shows the oldest notice; the others wait until that one is hidden.
import { whileBusy } from '../../../controls/busy-button.ts';
import { ignoreClicksBriefly } from '../../../controls/ignored-clicks.ts';
import { isFocusLost } from '../../../controls/lost-focus.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, el, type Words } from '../../../shared/element.ts';
import { onNotOpened } from '../../../shared/late.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { onPlace } from '../place/index.ts';
import { isChatShown, mainArea, onMainArea } from './main-area.ts';
import { onOverlays } from './overlays.ts';

export interface Notice {
  title?: Words;
  body?: Words;
  tone?: '' | 'bad' | 'ok' | 'info';
  /** True for something that can't go on without the owner: the notice also shows over a panel or screen. */
  everywhere?: boolean;
  /** Given for a notice about one conversation, which shows only while `isHere` returns true. */
  isHere?(): boolean;
  /** True if a form in a dialog can't be sent before the owner acts: the notice then shows in the open dialog. */
  overDialogs?: boolean;
  /** True to show the notice on one line, with the body as its tooltip. */
  compact?: boolean;
  /** True for a notice that reports a result: it stays until the owner closes it. */
  closable?: boolean;
  /** Called when the owner closes the notice. */
  closed?(): void;
  /** What the notice's button does. The button is busy until the action is done. A failure shows in the notice. */
  action?: (button: HTMLButtonElement) => unknown;
  actionLabel?: Words;
}

const PASSING_MS = 8000;

const notices = new Map<string, Notice>();
let shown: Notice | undefined;
/** The key of the notice on screen; empty if there is none. */
let shownKey = '';
let bar: HTMLElement;
/** What had the focus before it moved to a button of the bar. */
let cameFrom: EventTarget | null = null;

export function startNoticeBar() {
  bar = $('notice-bar');
  bar.addEventListener('focusin', ({ relatedTarget }) => {
    if (relatedTarget && !bar.contains(relatedTarget as Node)) cameFrom = relatedTarget;
  });
  onMainArea(() => {
    placeBar();
    paintNotices();
  });
  onOverlays(placeBar);
  onPlace('entered', paintNotices);
  onNotOpened(() =>
    showPassingNotice('not-opened', { title: () => t('part_not_opened'), tone: 'bad', everywhere: true }),
  );
}

/**
 * Call this when the dialog or view that a notice's button had opened has closed. If nothing has the focus, it returns
 * to where it was before the owner used the notice.
 */
export function leaveNotice() {
  if (isFocusLost() && cameFrom instanceof HTMLElement) cameFrom.focus({ preventScroll: true });
}

function placeBar() {
  // a dialog blocks everything behind it, so the notice moves into the dialog
  const over = shown?.overDialogs && [...document.querySelectorAll('dialog:modal:not(.sign-in-over)')].at(-1);
  if (over) return void (over.contains(bar) || over.append(bar));
  // in a panel or screen the notice is at the bottom, so that nothing moves when the notice appears
  if (!isChatShown()) $(mainArea() === 'panel' ? 'workspace' : 'embed-pane').append(bar);
  else if (bar.nextElementSibling !== $('messages')) $('messages').before(bar);
}

/** Shows a notice. A notice with a known key replaces the earlier one and keeps its place in the order. */
export function showNotice(key: string, notice: Notice) {
  notices.set(key, { ...notice });
  paintNotices();
}

/** Shows a notice that hides by itself, unless another notice has taken its key by then. */
export function showPassingNotice(key: string, notice: Notice) {
  showNotice(key, notice);
  const passing = notices.get(key);
  setTimeout(() => notices.get(key) === passing && hideNotice(key), PASSING_MS);
}

export function hideNotice(key: string) {
  if (notices.delete(key)) paintNotices();
}

function paintNotices() {
  const isInPlace = ({ everywhere, isHere }: Notice) => (everywhere || isChatShown()) && isHere?.() !== false;
  const [key = '', notice] = [...notices].find(([, one]) => isInPlace(one)) ?? [];
  if (notice === shown) return;
  // the new notice's button is where the old one's was, so clicks are ignored for a moment
  if (shownKey && key && key !== shownKey) ignoreClicksBriefly(bar);
  [shown, shownKey] = [notice, key];
  placeBar();
  const marks = notice ? [notice.tone, notice.compact && 'compact'] : ['hidden'];
  bar.className = ['notice-bar', ...marks].filter(Boolean).join(' ');
  bar.replaceChildren();
  if (!notice) return;

  const { title, body, compact, action, actionLabel = () => t('open') } = notice;
  const text = bar.appendChild(el('div', 'notice-text'));
  if (title) text.append(el('div', 'notice-title', title));
  if (body && compact) {
    localize(text, typeof body === 'function' ? body : () => body, 'tip');
    text.tabIndex = 0;
  } else if (body) {
    text.append(el('div', 'notice-body', body));
  }
  if (action) bar.append(actionButton(actionLabel, action, text));
  if (notice.closable) bar.append(closeButton(key, notice));
}

function closeButton(key: string, { closed }: Notice) {
  const button = localize(el('button', 'ghost tiny-btn notice-close'), () => t('close'), 'ariaLabel');
  button.append(iconEl('close', 14));
  button.onclick = () => {
    hideNotice(key);
    closed?.();
  };
  return button;
}

function actionButton(label: Words, action: NonNullable<Notice['action']>, text: HTMLElement) {
  const button = el('button', 'primary', label);
  button.onclick = () =>
    whileBusy(button, async () => {
      text.querySelector('.failure')?.remove();
      try {
        await action(button);
      } catch (failure) {
        text.append(el('div', 'failure', () => friendlyError(failure)));
      }
    });
  return button;
}
