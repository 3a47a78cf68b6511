// Collects the page's controls. Each gets a number in the record and in the document, to be found again.
import { withoutFragment } from '../../../../shared/web-address.ts';
import { interactiveCandidates, stampCandidates } from '../shared/candidates.ts';
import { deepClosest, deepQ } from '../shared/deep.ts';
import { visible } from '../shared/sight.ts';
import { short } from '../shared/text.ts';
import { hashString as hash } from '../../url-identity.ts';
import {
  cssPath,
  cuts,
  inactive,
  isScript,
  labelOf,
  rectOf,
  resolved,
  scriptedLink,
  selectBehind,
  type Rect,
  type Safety,
} from './common.ts';

export interface InventoryEntry {
  swid: number;
  label: string;
  kind: string;
  tag: string;
  role: string;
  href: string;
  js_href: string;
  selector: string;
  rect: Rect;
  icon: string;
  disabled: boolean;
  in_form: boolean;
  inferred: boolean;
  form_selector: string;
  high_stakes: boolean;
  /** What a click on the control did. Empty if it wasn't clicked. */
  effect: string;
  icon_class?: string;
  /** The control only opens a field's choices, which are already in the form's record, so it needn't be clicked. */
  of_field?: true;
  /** The control belongs to a message that the owner hasn't read yet. Opening it might mark it as read. */
  unread?: true;
}

export function collectInventory(stampAttr: string, most: number, safety: Safety) {
  const compile = (patterns: string[] = []) => patterns.map((source) => new RegExp(source, 'i'));
  const destructive = compile(safety.DESTRUCTIVE_LABELS);
  const unsafe = compile(safety.UNSAFE_URL_PATTERNS);
  const matches = (patterns: RegExp[], text: string) => patterns.some((pattern) => pattern.test(text));

  const { candidates, inferred } = interactiveCandidates();
  const elements: HTMLElement[] = [];
  const interactive: InventoryEntry[] = [];
  const { truncated } = stampCandidates(candidates, stampAttr, most, (element, swid) => {
    const written = element.tagName === 'A' ? (element.getAttribute('href') ?? '') : '';
    const runs = isScript(written);
    const href = runs ? '' : resolved(written);
    const form = (element as HTMLButtonElement).form ?? deepClosest(element, 'form');
    const label = labelOf(element);
    const scripted = href ? scriptedLink(element) : undefined;
    elements.push(element);
    interactive.push({
      swid,
      label,
      kind: runs ? scriptKind(written) : scripted ? 'action' : kindOf(element, href, form !== null),
      tag: element.tagName.toLowerCase(),
      role: element.getAttribute('role') ?? '',
      href,
      js_href: runs ? short(written, 160) : '',
      selector: cssPath(element),
      rect: rectOf(element),
      icon: iconOf(element),
      disabled: inactive(element),
      in_form: form !== null,
      inferred: inferred.has(element),
      form_selector: cssPath(form),
      high_stakes:
        scripted === 'write' || matches(destructive, label) || (href !== '' && matches(unsafe, href)),
      effect: '',
      ...(isOfField(element) && { of_field: true }),
      ...(isUnread(element) && { unread: true }),
    });
  });
  if (truncated) cuts.any = true;
  return { interactive, elements, truncated };
}

/** Whether the control is drawn for a hidden `select`, or is a label that only leads into its field. */
function isOfField(element: HTMLElement): boolean {
  const field = element instanceof HTMLLabelElement ? element.control : undefined;
  return field
    ? visible(field) && !field.matches('[type=checkbox], [type=radio]')
    : selectBehind(element) !== undefined;
}

/** Whether the control's row has a class such as "unread". In a menu, this only says that a folder has new messages. */
function isUnread(element: HTMLElement): boolean {
  const row = deepClosest(element, 'tr, li, article, [role=row], [role=listitem], [role=option]') ?? element;
  return /(?:^|[\s_-])un(?:read|seen)(?:$|[\s_-])/i.test(row.getAttribute('class') ?? '') && !isInMenu(row);
}

const scriptKind = (written: string) =>
  /\bvoid\b/i.test(written) || /^javascript:;?$/i.test(written) ? 'action' : 'postback';

const isInMenu = (element: Element) =>
  element.matches('[role=menuitem], [role=treeitem]') ||
  element.closest('nav, [role=menu], [role=menubar], aside, .sidebar, #sidebar') !== null;

function kindOf(element: Element, href: string, isInForm: boolean): string {
  const role = element.getAttribute('role') ?? '';
  const type = (element.getAttribute('type') ?? '').toLowerCase();
  const isButton = element.tagName === 'BUTTON';
  if (href) {
    if (!href.startsWith(location.origin)) return 'external';
    const staysHere = withoutFragment(href) === withoutFragment(location.href) && href.includes('#');
    return staysHere ? 'anchor' : 'link';
  }
  if (role === 'tab') return 'tab';
  if (isInMenu(element)) return 'menu';
  const unfolds = element.hasAttribute('aria-expanded') || element.hasAttribute('aria-haspopup');
  if (unfolds || role === 'switch' || role === 'checkbox' || element.tagName === 'SUMMARY') return 'toggle';
  if (isButton || role === 'button' || type === 'button')
    return isInForm && (type === 'submit' || (isButton && !type)) ? 'submit' : 'button';
  return type === 'submit' ? 'submit' : 'action';
}

function iconOf(element: Element): string {
  const [svg] = deepQ('svg', element);
  if (svg) return `svg:${hash(svg.outerHTML)}`;
  const [image] = deepQ('img', element);
  return image ? `img:${(image.getAttribute('src') ?? '').slice(0, 200)}` : '';
}

/** Adds the classes of the controls' icons. Call this when the rest of the page has been read. */
export function addIconClasses({ interactive, elements }: ReturnType<typeof collectInventory>) {
  for (const [at, entry] of interactive.entries()) {
    const [icon] = deepQ(
      'i[class], span[class*="icon" i], [class*="fa-"], [class*="material-icons"], [class*="glyphicon"], [class*="mdi-"]',
      elements[at]!,
    );
    if (!icon) continue;
    const names = [...icon.classList].filter((name) =>
      /^(?:fa|material|glyphicon|mdi|icon|bi|pi|ki)/i.test(name),
    );
    entry.icon_class = names.join(' ').slice(0, 80);
  }
}
