// Whether a screen has changed, and the numbers of its controls after it was loaded again.
import { hashString } from '../url-identity.ts';
import { interactiveCandidates, stampCandidates } from './shared/candidates.ts';
import { plannedTimes, withoutClock } from './shared/clock.ts';
import { deepClosest, deepQ, deepWalk, READOUT } from './shared/deep.ts';
import { textsOf } from './shared/plain.ts';
import { isPlainOverlay, OVERLAYS, topmost } from './shared/stacking.ts';

/** Nor does it count what only shows because the pointer stands there. */
const UNSEEN = `script, style, noscript, template, [hidden], [aria-hidden="true"], [role=timer], [role=tooltip], ${READOUT}`;
const STATES = ['aria-expanded', 'aria-selected', 'aria-checked', 'aria-current', 'aria-busy'];

/** What it shows, and in which state. */
function entryOf(element: HTMLElement, shown: string): [mark: string, state: string] {
  const text = withoutClock(shown).replace(/\s+/g, ' ').trim().slice(0, 240);
  const { className, checked, selected } = element as HTMLElement & { checked?: boolean; selected?: boolean };
  const first = typeof className === 'string' ? `.${className.split(' ')[0]}` : '';
  const states = STATES.map((name) => element.getAttribute(name) ?? '').join(',');
  return [`${element.tagName}${first}:${text}`, `${states}:${Boolean(checked)}:${Boolean(selected)}`];
}

export function swFingerprint() {
  const entries: ReturnType<typeof entryOf>[] = [];
  const times: number[] = [];
  for (const element of deepQ('*')) {
    if (entries.length === 1200) break;
    const { width, height } = element.getBoundingClientRect();
    if (width < 2 || height < 2) continue;
    const { display, visibility } = getComputedStyle(element);
    if (display === 'none' || visibility === 'hidden' || deepClosest(element, UNSEEN)) continue;
    const text = textsOf(element)
      .map(({ data }) => data)
      .join(' ');
    entries.push(entryOf(element, text));
    times.push(...plannedTimes(text));
  }
  const layers = deepQ(OVERLAYS).filter((layer) => {
    const { width, height } = layer.getBoundingClientRect();
    return width > 2 && height > 2 && getComputedStyle(layer).visibility !== 'hidden';
  });
  const top = topmost(layers);
  const plain =
    !top &&
    deepQ('div, section, aside')
      .slice(0, 1501)
      .some((element) => {
        const { display, visibility } = getComputedStyle(element);
        return isPlainOverlay(element) && display !== 'none' && visibility !== 'hidden';
      });
  const kind = top ? top.getAttribute('role') || (top.getAttribute('class') ?? '') : '';
  return {
    url: location.href,
    title: document.title,
    hash: hashString(`${entries.map((entry) => entry.join(':')).join('|')}#${document.title}`),
    visible: entries.length,
    /**
     * By which two looks tell what has come between them: a tick alone shows nothing new, nor does another record's id in
     * the name of a class.
     */
    marks: entries.map(([mark]) => hashString(mark.replace(/^[^:]+/, (kind) => kind.replace(/\d+/g, '')))),
    /** Left out of all above, since they may tick: how far each has moved tells whether it did. */
    times,
    overlay: Boolean(top || plain),
    overlay_role: top ? (/menu|listbox/i.test(kind) ? 'menu' : 'dialog') : plain ? 'dialog' : '',
  };
}

/** On an unchanged document every control gets the number it had in the record. */
export function swRestamp(stampAttr: string, maxInteractive = 250) {
  const { stamped, truncated } = stampCandidates(
    interactiveCandidates().candidates,
    stampAttr,
    maxInteractive || 250,
  );
  const walk = deepWalk();
  return { stamped, roots: walk.roots, seen: walk.visits, truncated: truncated || walk.truncated };
}
