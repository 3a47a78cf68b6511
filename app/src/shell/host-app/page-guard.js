// Runs in the window's page and, in a world of its own, at the start of every document of every view.

// The browser's own shortcuts would open browser windows, developer tools, history or printing, or end every view of the
// window by reloading it. The page's own handlers come first.
addEventListener('keydown', (event) => {
  const command = (event.ctrlKey || event.metaKey) && !event.altKey; // with Alt it may be AltGr, which types characters
  const keys = event.shiftKey ? 'bcdijmnoprt+' : 'dfghjklnoprstu+-=0123456789';
  const withCommand = command && (keys.includes(event.key.toLowerCase()) || event.key === 'Tab');
  if (withCommand || /^F(1|3|5|6|7|11|12)$/.test(event.key)) event.preventDefault();
});

// The browser's menu is of use only for text: to copy it, or to edit it.
addEventListener('contextmenu', (event) => {
  const isText = event.target.closest?.(':read-write, a[href], img') || String(getSelection());
  if (!isText) event.preventDefault();
});

// A dropped file would replace the page.
for (const name of ['dragover', 'drop']) {
  addEventListener(name, (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
}

{
  const report = (event, detail) => globalThis.shellEvent?.(JSON.stringify({ event, ...detail }));

  // The browser doesn't tell which window has the focus; the documents together do.
  for (const name of ['focus', 'blur']) {
    addEventListener(name, () => report('focus', { focused: document.hasFocus() }));
  }

  // The window's page takes the theme of the page it shows, so that nothing flashes when the next launch paints.
  document.addEventListener('DOMContentLoaded', () => {
    const root = document.documentElement;
    const reportTheme = () => root.dataset.theme && report('theme', { theme: root.dataset.theme });
    new MutationObserver(reportTheme).observe(root, { attributeFilter: ['data-theme'] });
    reportTheme();
  });
}
