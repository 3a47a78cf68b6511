// Small pieces of work for which nobody waits, a few milliseconds at a time. The latest come first: what was drawn last is
// what the owner looks at.
const SLICE_MS = 4;

const due: (() => void)[] = [];
let isAsked = false;

export function whenIdle(work: () => void) {
  due.push(work);
  ask();
}

function ask() {
  if (isAsked) return;
  isAsked = true;
  requestIdleCallback(goOn, { timeout: 200 });
}

function goOn() {
  isAsked = false;
  const end = performance.now() + SLICE_MS;
  while (due.length && performance.now() < end) due.pop()!();
  if (due.length) ask();
}
