import type { Ground } from '../ground.ts';
import { ownApp, openAppStore } from '../apps/app-store.ts';
import { openAppContents } from '../apps/contents-store.ts';
import { openLibraries } from '../libraries/libraries.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import type { Call } from '../server/routes.ts';
import { buildJobs } from './build-jobs.ts';
import { openBuilds } from './builds.ts';
import { fileRoutes } from './files.ts';
import { liveStyles, readyStyles } from './styles.ts';
import { versionRoutes } from './versions.ts';

export function open({ accounts, shared }: Ground) {
  const apps = shared(openAppStore);
  const contents = shared(openAppContents);
  const styles = shared(openLibraries).library(readyStyles());
  /** The app named in the request's headers. */
  const openApp = (call: Call) => ownApp(accounts, apps, call, call.headers['x-app-id']?.toString());
  const contentsOf = (call: Call) => contents.of(openApp(call));

  const jobs = buildJobs(accounts, apps, contents, shared(openBuilds), openApp);
  const versions = versionRoutes(contentsOf);

  const controls = {
    ...jobs.controls,
    ...versions.controls,
    holdStyles: (count: number) => void styles.splice(0, Infinity, ...liveStyles(count)),
  };

  const routes = {
    'GET /api/templates/': (call: Call) => {
      accounts.accountOf(call);
      return { body: { templates: styles } };
    },
    ...jobs.routes,
    ...fileRoutes(contentsOf),
    ...versions.routes,
    'POST /control/styles': onPress(({ count }) => controls.holdStyles(Number(count))),
    'POST /control/cut-builds': onPress(({ events }) => controls.cutStreamsAfter(Number(events))),
    'POST /control/lose-build-start': onPress(() => controls.loseNextStart()),
    'POST /control/restoring': onPress(({ allowed }) => controls.allowRestoring(!!allowed)),
    'POST /control/versions': onPress(({ count }) => controls.holdVersions(Number(count))),
  };

  const section = () => html`
    <h2>App builder</h2>
    <form method="post" action="/control/cut-builds">
      Cut each stream of a build after
      <button name="events" value="5">5 events</button>
      <button name="events" value="0">none</button>
    </form>
    <form method="post" action="/control/lose-build-start">
      <button>Lose the answer to the next start</button>
    </form>
    <form method="post" action="/control/restoring">
      Restoring a version is
      <button name="allowed" value="">not part of the plan</button>
      <button name="allowed" value="yes">part of it</button>
    </form>
    <form method="post" action="/control/versions">
      Order ahead gets <button name="count" value="1000">1,000 versions</button>
    </form>
    <form method="post" action="/control/styles">
      The live library holds ${String(styles.length)}.
      <button name="count" value="300">300 styles</button>
    </form>
  `;

  return { routes, controls, section, end: jobs.end } satisfies Area;
}
