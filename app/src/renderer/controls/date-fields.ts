// The browser stops in a date's field at the day, the month, the year and the calendar, one after the other. Here it is one
// stop, as any other field: arrows and typing lead through its parts, and Space opens the calendar. A date that is typed only
// half keeps Tab, which then leads to its next part. Day and month stand in the order of the app's language.

export function startDateFields() {
  followLanguage();
  new MutationObserver(followLanguage).observe(document.documentElement, { attributeFilter: ['lang'] });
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
  for (const field of document.querySelectorAll('input')) {
    if (!isDateField(field)) continue;
    const { type } = field; // it keeps the order that it was made with
    field.type = 'text';
    field.type = type;
  }
}

const isDateField = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof HTMLInputElement && /^(date|time|month|week|datetime-local)$/.test(target.type);
