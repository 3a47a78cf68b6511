// Before something is sent, paid, approved or locked, checks that the owner sees its current state. `if (!(await
// isAsShown(box, { seen, read, show }))) return say(t('seen_changed'))` reads the record again. If it differs, the new
// state is drawn with the differences marked, and nothing is sent until the owner presses again. Call it after the
// owner has answered all questions. Screens in `web-screens/` call `useAsShown` instead. If an amount has changed since
// such a screen asked the owner about it, the screen asks again, and passes the old question's text as `before` to
// `useConfirmDialog`, which marks the changed lines.
// `tests/screens/changed-elsewhere/` lists every request that changes something, and fails when one is missing.
import './as-shown.css';
import { isSame } from './working-copy.ts';

/** Whether the owner still sees the current record. If not, draws it with the changes marked: then send nothing. */
export async function isAsShown<Seen>(
  box: HTMLElement,
  { seen, read, show }: { seen: Seen; read(): Promise<Seen>; show(now: Seen): unknown },
): Promise<boolean> {
  for (const marked of box.querySelectorAll('[data-changed]')) marked.removeAttribute('data-changed');
  const now = await read();
  if (isSame(seen, now)) return true;
  const before = textsIn(box).map(([, text]) => text);
  await show(now);
  for (const ms of DRAWN_AFTER_MS) {
    await new Promise((drawn) => setTimeout(drawn, ms));
    markOthers(box, before);
  }
  const marked = [...box.querySelectorAll('[data-changed]')];
  marked.find((part) => part.checkVisibility())?.scrollIntoView({ block: 'nearest' });
  return false;
}

/** The box is searched for differences after each of these pauses, since some screens draw the new state late. */
const DRAWN_AFTER_MS = [0, 50, 200];

function markOthers(box: HTMLElement, texts: string[]) {
  const left = new Map<string, number>();
  for (const text of texts) left.set(text, (left.get(text) ?? 0) + 1);
  for (const [part, text] of textsIn(box)) {
    const same = left.get(text) ?? 0;
    if (same) left.set(text, same - 1);
    else part.dataset.changed = '';
  }
}

/** The elements with a content of their own, each with its text, its value (fields) or its address (pictures). */
function textsIn(box: HTMLElement): [HTMLElement, string][] {
  return [...box.querySelectorAll<HTMLElement>('*')].flatMap((part) => {
    const own = part.matches('input, select, textarea')
      ? (part as HTMLInputElement).value
      : part instanceof HTMLImageElement
        ? part.src
        : [...part.childNodes]
            .map((node) => (node.nodeType === Node.TEXT_NODE ? node.textContent : ''))
            .join('')
            .trim();
    return own ? [[part, own]] : [];
  });
}
