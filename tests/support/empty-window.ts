// Starts only the app's shell (its access to windows and the rest of the desktop), in the way in which the app starts
// it, and shows one window with a line of text. The bench compares the app with it. When the line is painted, the page
// sends the platform a request whose path contains the time, as `plain-start.ts` does.
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import { openShell } from '../../app/src/shell/open-shell.ts';
import { ownOrigin, ownPageAddress } from '../../app/src/shared/own-origin.ts';
import { ownPartition } from '../../app/src/shell/types.ts';

const content = `<!doctype html><title>Empty window</title><p>Empty window</p><script>
  const tell = (list) => fetch('/painted-' + Math.round(performance.timeOrigin + list.getEntries()[0].startTime));
  new PerformanceObserver(tell).observe({ type: 'paint', buffered: true });
</script>`;

const { shell } = openShell({
  buildFolder: import.meta.dirname,
  name: 'zevovozo-desktop',
  title: 'Empty window',
  browserProgram: findBrowser()!,
  headless: true,
  ownChooser: async () => [],
});
shell.app.moveProfile(process.env['QV_DESKTOP_USERDATA']!);
await shell.app.claimInstance();
await shell.app.ready();

shell.partition(ownPartition).serve(ownOrigin, async (request) => {
  const { pathname } = new URL(request.url);
  if (!pathname.startsWith('/painted-'))
    return new Response(content, { headers: { 'content-type': 'text/html' } });
  await fetch(`${process.env['QV_DESKTOP_PLATFORM']}/api/agents${pathname}`);
  return new Response();
});
const window = shell.openWindow({ title: 'Empty window', width: 1280, height: 840, page: 'main-window' });
window.maximise();
window.page.load(ownPageAddress('main-window'));
