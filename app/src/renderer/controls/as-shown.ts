// Nothing is sent, paid, approved or locked that the owner hasn't seen as it is now.
//
// `if (!(await isAsShown(box, { seen, read, show }))) return say(t('seen_changed'))`: the record is read again and
// compared with what the owner has in sight. If it differs, it is drawn anew with the difference marked, and nothing
// leaves before they press again. Call it after the owner's last answer; a question that named a figure is asked again
// with `before`. Web screens have `useAsShown`. `tests/screens/changed-elsewhere/` has a row for each editor and each
// button of this kind, and fails when one is missing.
import './as-shown.css';
import { isSame } from './working-copy.ts';

/**
 * Before what sends, pays, approves or locks: whether it is still what the owner has in sight. Else `show` draws it anew
 * in `box`, what differs is marked there, and nothing may leave before the owner has pressed again.
 */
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

/** A web screen draws a moment later, and its fields after that. */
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

/** The parts that hold text themselves, fields by their value, and pictures by their address. */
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
