// Nothing is sent, paid, approved or locked that the owner hasn't seen as it is now.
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
  const before = new Map<string, number>();
  for (const [, text] of textsIn(box)) before.set(text, (before.get(text) ?? 0) + 1);
  await show(now);
  await new Promise((drawn) => setTimeout(drawn)); // a web screen draws a moment later
  for (const [part, text] of textsIn(box)) {
    const left = before.get(text) ?? 0;
    if (left) before.set(text, left - 1);
    else part.dataset.changed = '';
  }
  return false;
}

/** The parts that hold text themselves, and fields by their value. */
function textsIn(box: HTMLElement): [HTMLElement, string][] {
  return [...box.querySelectorAll<HTMLElement>('*')].flatMap((part) => {
    const own =
      'value' in part
        ? String(part.value)
        : [...part.childNodes]
            .map((node) => (node.nodeType === Node.TEXT_NODE ? node.textContent : ''))
            .join('')
            .trim();
    return own ? [[part, own]] : [];
  });
}
