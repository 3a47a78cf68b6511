// Makes a date field a single stop of the Tab key, instead of one for day, month, year and calendar button. Arrows and
// typing still move between the parts, and Space opens the calendar. In a half-typed date Tab moves to the next part.
// Day and month follow the order of the app's language.

const FIELDS = ['date', 'time', 'month', 'week', 'datetime-local']
  .map((type) => `input[type=${type}]`)
  .join();

/** The language for which each field was last built. */
const builtLanguage = new WeakMap<HTMLInputElement, string>();
/** True while a field is rebuilt: the focus events of that moment are hidden from all other listeners. */
let isMakingAnew = false;

export function startDateFields() {
  for (const type of ['blur', 'focusout', 'focus', 'focusin'])
    addEventListener(type, (event) => isMakingAnew && event.stopImmediatePropagation(), true);
  followLanguage();
  new MutationObserver(followLanguage).observe(document.documentElement, { attributeFilter: ['lang'] });
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes)
      for (const node of addedNodes) if (node instanceof Element) putInOrder(node);
  }).observe(document.body, { childList: true, subtree: true });
  let goesBack = false;
  addEventListener('keydown', (event) => {
    goesBack = event.key === 'Tab' && event.shiftKey;
    const field = event.target;
    if (event.key !== 'Tab' || event.defaultPrevented || !isDateField(field) || field.validity.badInput)
      return;
    field.inert = true; // makes the browser skip the remaining parts of the field
    const end = () => (field.inert = false);
    field.addEventListener('blur', end, { once: true });
    // the timer is needed because no "blur" comes if nothing else can get the focus
    setTimeout(end);
  });
  addEventListener('focusin', ({ target }) => {
    const hasGoneBack = goesBack;
    goesBack = false; // so that a later click reaches the part that was clicked
    if (!hasGoneBack || !isDateField(target)) return;
    // Shift+Tab lands on the calendar button, which takes no typing; focusing anew starts at the first part
    target.blur();
    target.focus();
  });
}

/** Sets the language by which date fields order day and month. For English the owner's country decides. */
function followLanguage() {
  const { lang } = document.documentElement;
  const ownEnglish = lang === 'en' && navigator.languages.find((tag) => /^en\b/i.test(tag));
  document.body.lang = ownEnglish || lang;
  putInOrder(document.body);
}

/**
 * Rebuilds the date fields in `place`: the browser chooses the order of day and month when it builds a field, which may
 * be before the field is in the page and has the page's language.
 */
function putInOrder(place: Element) {
  if (isDateField(place)) return makeAnew(place);
  for (const field of place.querySelectorAll<HTMLInputElement>(FIELDS)) makeAnew(field);
}

function makeAnew(field: HTMLInputElement) {
  const { lang } = document.body;
  if (builtLanguage.get(field) === lang) return;
  builtLanguage.set(field, lang);
  const { type } = field;
  const hasFocus = field === document.activeElement;
  isMakingAnew = true;
  // without `blur` the caret would stay in the part that was first in the old order
  if (hasFocus) field.blur();
  field.type = 'text';
  field.type = type;
  if (hasFocus) field.focus({ preventScroll: true });
  isMakingAnew = false;
}

const isDateField = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof HTMLInputElement && target.matches(FIELDS);
