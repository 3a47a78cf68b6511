// Tells whether a screen has changed, and numbers its controls again after the page was loaded anew.
import { hashString } from '../url-identity.ts';
import { interactiveCandidates, stampCandidates } from './shared/candidates.ts';
import { plannedTimes, withoutClock } from './shared/clock.ts';
import { deepClosest, deepQ, deepWalk, READOUT } from './shared/deep.ts';
import { textsOf } from './shared/plain.ts';
import { isPlainOverlay, layersFor, OVERLAYS, topmost } from './shared/stacking.ts';

/** Elements that are ignored when screens are compared, such as timers and tooltips. */
const UNSEEN = `script, style, noscript, template, [hidden], [aria-hidden="true"], [role=timer], [role=tooltip], ${READOUT}`;
const STATES = ['aria-expanded', 'aria-selected', 'aria-checked', 'aria-current', 'aria-busy'];

/** An element as two texts: its kind with its own text, and its state. */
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
  const layers = layersFor(OVERLAYS).filter((layer) => {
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
    /** A hash of each element's class and text, to find new elements. Leaves out states, and record ids in classes. */
    marks: entries.map(([mark]) => hashString(mark.replace(/^[^:]+/, (kind) => kind.replace(/\d+/g, '')))),
    /** The times that the page shows. Not in the hashes, because clocks change: the crawler compares them itself. */
    times,
    overlay: Boolean(top || plain),
    overlay_role: top ? (/menu|listbox/i.test(kind) ? 'menu' : 'dialog') : plain ? 'dialog' : '',
  };
}

/** Numbers the controls again. If the document hasn't changed, each control gets the same number as before. */
export function swRestamp(stampAttr: string, maxInteractive = 250) {
  const { stamped, truncated } = stampCandidates(
    interactiveCandidates().candidates,
    stampAttr,
    maxInteractive || 250,
  );
  const walk = deepWalk();
  return { stamped, roots: walk.roots, seen: walk.visits, truncated: truncated || walk.truncated };
}
