// What a field is called, by which it is known again.
import { readingsOf } from '../words/readings.ts';
import { namesOfRow, ROW, wordsOf } from './row-beginnings.ts';

export type Field = HTMLInputElement | HTMLTextAreaElement;

export const WRITTEN =
  'textarea, input:is(:not([type]), [type=text], [type=email], [type=url], [type=tel], [type=number], [type=date], [type=time], [type=datetime-local])';
const PASSING =
  '[data-passing], [data-passing] *, [role=search] *, :is([role=searchbox], [role=combobox], [readonly]:not([data-sending]))';
const NAMED_TEXT = 'input:is(:not([type]), [type=text], [type=email], [type=url])';
const HEADING = 'h1, h2, h3, h4, legend, summary';
export const FORM = 'form, [role=form], dialog';
/** Between the parts of a field's name. */
const JOINT = ' > ';

export const isPassing = (field: Field) => field.matches(PASSING) || field.type === 'search';

/** Each field by what it stands under, and its own label. `cameWith`: what stood in it before the owner wrote. */
export function namesIn(box: Element | null, cameWith: (field: Field) => string): Map<Field, string> {
  const under = new Map<Element, string>();
  function nameOf(part: Element): string {
    const known = under.get(part);
    if (known !== undefined) return known;
    const names = [part === box ? '' : nameOf(part.parentElement!), titleOf(part as HTMLElement, cameWith)];
    const name = names.filter(Boolean).join(JOINT);
    under.set(part, name);
    return name;
  }
  const counts = new Map<string, number>();
  const names = new Map<Field, string>();
  for (const field of box?.querySelectorAll<Field>(WRITTEN) ?? []) {
    const name = [nameOf(field.parentElement!), labelOf(field)].join(JOINT).replace(/\(\d+\)/g, '');
    const count = counts.get(name) ?? 0;
    counts.set(name, count + 1);
    names.set(field, count ? name + JOINT + count : name);
  }
  return names;
}

/**
 * Which record a part shows, as far as every screen tells it anyway: by its name for a screen reader, its heading, how a
 * row begins, and the first text that a form came filled in with.
 */
function titleOf(part: HTMLElement, cameWith: (field: Field) => string): string {
  const { id, record } = part.dataset;
  if (id || record) return (id || record)!;
  const title = part.matches(ROW) ? rowTitle(part) : part.ariaLabel || headingOf(part);
  const given = part.matches(FORM) && givenText(part, cameWith);
  return given ? title + JOINT + given : title;
}

/** Among its children, since a part may be a long conversation. */
function headingOf({ children }: Element) {
  for (const child of children) {
    const heading = child.matches(HEADING)
      ? child
      : child.localName === 'header' && child.querySelector('h1, h2');
    if (heading) return heading.textContent;
  }
  return '';
}

/** Without what the owner may be writing. */
const rowTitle = (row: Element) =>
  namesOfRow(row, { lasts: true })
    .filter((part) => !part.matches(WRITTEN))
    .map(wordsOf)
    .join(' ');

function givenText(form: Element, cameWith: (field: Field) => string) {
  for (const field of form.querySelectorAll<Field>(NAMED_TEXT)) {
    const text = cameWith(field);
    if (text && !isPassing(field)) return text;
  }
  return '';
}

function labelOf(field: Field) {
  const { ariaLabel, id, placeholder, name } = field;
  // its `labels` are looked for in the whole page
  const label = field.closest('label') ?? (id ? field.labels?.[0] : undefined);
  return ariaLabel || (label?.firstElementChild ?? label)?.textContent || placeholder || name;
}

/** The same field, called in another language. */
export function readsLike(name: string, earlier: string) {
  const [parts, now] = [earlier, name].map(textsIn) as [string[], string[]];
  return (
    now.length === parts.length &&
    now.every((part, at) => part === parts[at] || readingsOf(parts[at]!).has(part))
  );
}

/** A heading may name its record behind its own words, marked where the two run in opposite directions. */
const textsIn = (name: string) =>
  name
    .replace(/[\u2066-\u2069]/g, '')
    .split(/ > | · /)
    .map((text) => text.trim());
