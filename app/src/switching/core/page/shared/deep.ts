// Finds elements, including those inside open shadow roots. Keeps what the first search has found, until `forgetWalk` is
// called. Each call of a page function has its own copy of this module, and so begins with a new search.
import { childrenOf } from './plain.ts';

const MOST_VISITS = 30_000;
const MOST_ROOTS_DEEP = 10;
const MOST_STEPS_UP = 60;
export const READOUT = 'qve2-switching-hud';

type Root = Document | ShadowRoot;

/** The names of elements that browser extensions put into pages. */
const FOREIGN =
  /^(?:grammarly|lastpass|onepassword|op-|bitwarden|dashlane|honey|metamask|loom|1password|pixiebrix|requestly|adblock|ghostery|wappalyzer|qve2)-/i;

export function isForeign(host: Element): boolean {
  const besideBody = host.parentElement?.tagName === 'HTML' && !/^(?:BODY|HEAD)$/.test(host.tagName);
  return FOREIGN.test(host.tagName) || besideBody;
}

function openRootOf(element: Element): ShadowRoot | null {
  try {
    return element.shadowRoot;
  } catch {
    return null;
  }
}

const newWalk = () => ({
  idx: new Map<Element, number>(),
  scopes: [] as { root: Root; foreign: boolean }[],
  roots: 0,
  visits: 0,
  unreadable: [] as string[],
  third: [] as string[],
  truncated: false,
  done: false,
});
let walk = newWalk();

/** Makes the next search read the document again. Needed after a function has changed the document. */
export const forgetWalk = () => void (walk = newWalk());

/** Notes elements that seem to have a closed shadow root: empty, but with a size and a hyphen in the name. */
function noteClosedRoot(element: Element) {
  if (element.tagName.indexOf('-') < 1 || element.childElementCount || walk.unreadable.length >= 40) return;
  const { width, height } = element.getBoundingClientRect();
  if (width > 2 && height > 2) walk.unreadable.push(element.tagName.toLowerCase());
}

function visit(element: Element, depth: number, foreign: boolean) {
  if (walk.visits >= MOST_VISITS) {
    walk.truncated = true;
    return;
  }
  walk.idx.set(element, ++walk.visits);
  if (element.tagName.toLowerCase() === READOUT) return;
  const root = openRootOf(element);
  if (!root) noteClosedRoot(element);
  else if (depth < MOST_ROOTS_DEEP) {
    const isThird = foreign || isForeign(element);
    walk.roots++;
    if (isThird && !foreign && walk.third.length < 20) walk.third.push(element.tagName.toLowerCase());
    walk.scopes.push({ root, foreign: isThird });
    for (const child of root.children) visit(child, depth + 1, isThird);
  }
  for (const child of childrenOf(element)) visit(child, depth, foreign);
}

export function deepWalk() {
  if (walk.done) return walk;
  walk.done = true;
  walk.scopes.push({ root: document, foreign: false });
  try {
    for (const child of document.documentElement.children) visit(child, 0, false);
  } catch {
    // the document is being removed, so only what was found until now is returned
  }
  walk.idx.set(document.documentElement, 0);
  return walk;
}

/** The open shadow roots below an element. Searches anew, since `deepWalk` lists those of the whole document. */
function rootsBelow(node: Element): Root[] {
  const found: Root[] = [];
  let visits = 0;
  function look(element: Element, depth: number) {
    if (++visits > MOST_VISITS || element.tagName.toLowerCase() === READOUT) return;
    const root = openRootOf(element);
    if (root && depth < MOST_ROOTS_DEEP && !isForeign(element)) {
      found.push(root);
      for (const child of root.children) look(child, depth + 1);
    }
    for (const child of childrenOf(element)) look(child, depth);
  }
  const own = openRootOf(node);
  if (own && !isForeign(node)) {
    found.push(own);
    for (const child of own.children) look(child, 1);
  }
  for (const child of childrenOf(node)) look(child, 0);
  return found;
}

function query(scope: ParentNode, selector: string): Element[] {
  try {
    return [...scope.querySelectorAll(selector)];
  } catch {
    return [];
  }
}

/** All matching elements, also inside open shadow roots, in the document's order. With `node`, only those below it. */
export function deepQ(selector: string, node?: Element): HTMLElement[] {
  const { roots, truncated, scopes, idx } = deepWalk();
  if (!roots && !truncated) return query(node ?? document, selector) as HTMLElement[];
  const searched = node
    ? [node, ...rootsBelow(node)]
    : scopes.flatMap((one) => (one.foreign ? [] : one.root));
  const found = [...new Set(searched.flatMap((scope) => query(scope, selector)))];
  const place = (element: Element) => idx.get(element) ?? Infinity;
  return found.sort((one, other) => {
    const [first, second] = [place(one), place(other)];
    return first === second ? 0 : first - second;
  }) as HTMLElement[];
}

export const deepFind = (selector: string) => deepQ(selector)[0];

export function rootOf(element: Element): Root {
  const root = element.getRootNode();
  return root instanceof ShadowRoot || root instanceof Document ? root : document;
}

export function hostOf(element: Element): Element | null {
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? root.host : null;
}

export const upOf = (element: Element) => element.parentElement ?? hostOf(element);

/** Like `closest`, but also searches outside the element's shadow root. */
export function deepClosest(element: Element | null, selector: string): Element | null {
  let at = element;
  for (let steps = 0; at && steps < MOST_STEPS_UP; steps++, at = upOf(at)) {
    try {
      if (at.matches(selector)) return at;
    } catch {
      return null;
    }
  }
  return null;
}

export function deepContains(ancestor: Element, element: Element | null): boolean {
  let at = element;
  for (let steps = 0; at && steps < MOST_STEPS_UP; steps++, at = upOf(at)) if (at === ancestor) return true;
  return false;
}
