// The browser stops in a date's field at the day, the month, the year and the calendar, one after the other. Here it is one
// stop, as any other field: arrows and typing lead through its parts, and Space opens the calendar. A date that is typed only
// half keeps Tab, which then leads to its next part.

export function startDateFields() {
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

const isDateField = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof HTMLInputElement && /^(date|time|month|week|datetime-local)$/.test(target.type);
