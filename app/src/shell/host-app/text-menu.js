// The context menu for text, in our own and foreign pages. Runs in the shell's isolated world. The menu never takes the
// focus, since its entries work on the selection, and a field might save or close when it loses the focus.
globalThis.showTextMenu ??= ({ words, theme, style }) => {
  const { target, link, x, y } = globalThis.textMenuWish;
  const isField = target.matches('input, textarea');
  const isEditable = target.matches(':read-write');
  const canCopy = target.type !== 'password' && String(getSelection()) !== '';
  const command = (name) => () => document.execCommand(name);
  const offers = [
    link && { label: words.copyLink, run: () => copyText(link) },
    isEditable && { label: words.cut, run: command('cut'), disabled: !canCopy },
    (canCopy || isEditable || isField) && { label: words.copy, run: command('copy'), disabled: !canCopy },
    // the main process pastes, since documents can't read the clipboard
    isEditable && { label: words.paste, run: () => shellEvent(JSON.stringify({ event: 'paste' })) },
    (isEditable || isField) && { label: words.selectAll, run: command('selectAll') },
  ].filter(Boolean);
  globalThis.closeTextMenu?.();
  if (!offers.length) return;

  const holder = Object.assign(document.createElement('div'), { popover: 'manual', contentEditable: false });
  const shadow = holder.attachShadow({ mode: 'closed' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(style);
  shadow.adoptedStyleSheets = [sheet];
  const menu = Object.assign(document.createElement('div'), { role: 'menu', dir: words.direction });
  menu.style.colorScheme = theme;
  const runs = new Map();
  for (const { label, run, disabled = false } of offers) {
    const entry = menu.appendChild(document.createElement('div'));
    Object.assign(entry, { role: 'menuitem', textContent: label, ariaDisabled: disabled });
    if (!disabled) runs.set(entry, run);
  }
  shadow.append(menu);
  // if the text is in an open dialog, the menu must be inside too, since the page around a dialog can't be clicked
  (target.closest('dialog, [popover]') ?? document.documentElement).append(holder);
  holder.showPopover();
  stand();

  const listening = new AbortController();
  const close = (globalThis.closeTextMenu = () => (listening.abort(), holder.remove()));
  const hear = (names, listener) => {
    const options = { capture: true, signal: listening.signal };
    for (const name of names) addEventListener(name, (event) => event.isTrusted && listener(event), options);
  };
  hear(['pointermove', 'pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'auxclick'], onPointer);
  hear(['keydown'], onKey);
  hear(['wheel', 'resize', 'blur'], close);

  let marked;
  function mark(entry) {
    marked?.classList.remove('marked');
    marked = runs.has(entry) ? entry : undefined;
    marked?.classList.add('marked');
  }

  function choose() {
    if (!marked) return;
    close();
    runs.get(marked)();
  }

  function onPointer(event) {
    if (!event.composedPath().includes(holder)) return event.type === 'pointerdown' && close();
    event.stopImmediatePropagation(); // the page must not get clicks on the menu
    if (event.type === 'mousedown') event.preventDefault();
    mark(shadow.elementFromPoint(event.clientX, event.clientY));
    if (event.type === 'click') choose();
  }

  function onKey(event) {
    const entries = [...runs.keys()];
    const at = entries.indexOf(marked);
    const act = {
      ArrowDown: () => mark(entries[(at + 1) % entries.length]),
      ArrowUp: () => mark(entries.at(Math.max(at, 0) - 1)),
      Enter: choose,
      Escape: close,
    }[event.key];
    if (!act) return close();
    event.preventDefault();
    event.stopImmediatePropagation();
    act();
  }

  /** Places the menu at the pointer, but completely inside the document. */
  function stand() {
    // puts the entries side by side in a very low window, such as the launcher
    menu.classList.toggle('flat', menu.offsetHeight > innerHeight);
    const { offsetWidth: width, offsetHeight: height } = menu;
    const within = (wanted, room) => `${Math.max(0, Math.min(wanted, room - 4))}px`;
    menu.style.left = within(words.direction === 'rtl' ? x - width : x, innerWidth - width);
    menu.style.top = within(y + height > innerHeight ? y - height : y, innerHeight - height);
  }

  function copyText(text) {
    // `keepCopied` exists only in views with a separate clipboard
    if (globalThis.keepCopied) return globalThis.keepCopied({ 'text/plain': text });
    function fill(event) {
      event.preventDefault();
      event.stopImmediatePropagation();
      event.clipboardData.setData('text/plain', text);
    }
    addEventListener('copy', fill, true);
    document.execCommand('copy');
    removeEventListener('copy', fill, true);
  }
};
