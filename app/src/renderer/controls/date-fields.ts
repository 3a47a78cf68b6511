// The browser stops in a date's field at the day, the month, the year and the calendar, one after the other. Here it is one
// stop, as any other field: arrows and typing lead through its parts, and Space opens the calendar. A date that is typed only
// half keeps Tab, which then leads to its next part. Day and month stand in the order of the app's language.

const FIELDS = ['date', 'time', 'month', 'week', 'datetime-local']
  .map((type) => `input[type=${type}]`)
  .join();

/** The language in whose order each field stands. */
const orders = new WeakMap<HTMLInputElement, string>();
/** While a field is made anew, nobody hears that the focus leaves it and comes back. */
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
    field.inert = true; // the browser passes over all of it
    const end = () => (field.inert = false);
    field.addEventListener('blur', end, { once: true });
    setTimeout(end); // there may be nowhere to go
  });
  addEventListener('focusin', ({ target }) => {
    const hasGoneBack = goesBack;
    goesBack = false; // a later click reaches the part that was clicked
    if (!hasGoneBack || !isDateField(target)) return;
    target.blur(); // from the calendar's button, which takes no typing
    target.focus();
  });
}

/** The browser goes by the nearest `lang`. Each country writes English dates in an order of its own. */
function followLanguage() {
  const { lang } = document.documentElement;
  const ownEnglish = lang === 'en' && navigator.languages.find((tag) => /^en\b/i.test(tag));
  document.body.lang = ownEnglish || lang;
  putInOrder(document.body);
}

/** A field keeps the order that it was made with: the system's, since it was made before it stood in the page. */
function putInOrder(place: Element) {
  if (isDateField(place)) return makeAnew(place);
  for (const field of place.querySelectorAll<HTMLInputElement>(FIELDS)) makeAnew(field);
}

function makeAnew(field: HTMLInputElement) {
  const { lang } = document.body;
  if (orders.get(field) === lang) return;
  orders.set(field, lang);
  const { type } = field;
  const hasFocus = field === document.activeElement;
  isMakingAnew = true;
  if (hasFocus) field.blur(); // else its first part would be the one that was first before
  field.type = 'text';
  field.type = type;
  if (hasFocus) field.focus({ preventScroll: true });
  isMakingAnew = false;
}

const isDateField = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof HTMLInputElement && target.matches(FIELDS);
