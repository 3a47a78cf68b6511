// What the owner has pressed lately, by the control's own words, to remind them of it later.
interface Press {
  at: number;
  name: string;
}

const MOST = 50;
/** From a press until its request leaves. */
const SOON_MS = 5000;

const presses: Press[] = [];

export function startPresses() {
  const note = (name: string) => {
    presses.push({ at: Date.now(), name });
    if (presses.length > MOST) presses.shift();
  };
  const click = ({ target }: Event) => {
    const control = (target as Element).closest<HTMLElement>('button, a, [role=button], [role=menuitem]');
    if (control) note(nameOf(control));
  };
  // it may send what was typed, and then no button that was clicked before; one that it presses is clicked after it
  const key = (event: KeyboardEvent) => event.key === 'Enter' && note('');
  window.addEventListener('click', click, { capture: true, passive: true });
  window.addEventListener('keydown', key, { capture: true, passive: true });
}

/** As it is read: parts that stand apart have no space between them in the text. */
const nameOf = (control: HTMLElement) =>
  (control.ariaLabel || control.innerText || '').replace(/\s+/g, ' ').trim();

/** What was pressed to send what left at that time; empty when nothing was, or it has no words. */
export function pressBefore(time: number): string {
  const last = presses.findLast(({ at }) => at <= time);
  return last && time - last.at < SOON_MS && last.name.length <= 60 ? last.name : '';
}
