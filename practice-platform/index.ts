// Replaces the hosted platform: `npm start` runs it as a process of its own, tests start one inside the test.
import { routesOfStanding, type Devices } from './local-actions/local-actions.ts';
import { openAreas, type AreaName } from './open-areas.ts';
import { startServer } from './server/server.ts';

export { practiceAccounts } from './accounts/accounts.ts';
export { readyGroups } from './conversations/conversation-groups.ts';
export { largeBusiness } from './businesses/large-business.ts';
export { school } from './businesses/school.ts';
export { readyConversations, yearsOfTalk } from './conversations/ready-conversations.ts';
export { practiceFiles } from './scenes/work-in-folder.ts';
export type { Echo } from './test-routes/echo.ts';
export { webServersPage, type PlayedAnswer } from './server/server.ts';

/** The port for `npm start`. Don't change it: the app stores the open business under the platform's address. */
export const practicePort = 47600;

export type PracticePlatform = Awaited<ReturnType<typeof startPracticePlatform>>;

/** Port 0 stands for any free port. With a `folder` the platform keeps its conversations there for the next start. */
export async function startPracticePlatform({ port = 0, folder = '' } = {}) {
  const server = await startServer(port);
  const devices: Devices = new Map();
  let areas = openAreas(server, folder, devices);
  const { address, secondAddress, speakHttps, answer, requests, unknownRoutes, goAway } = server;
  const { setClockAhead } = server;
  const controls = Object.fromEntries(
    Object.keys(areas.controls).map((name) => [
      name,
      (...values: unknown[]) => Reflect.get(areas.controls, name)(...values),
    ]),
  ) as typeof areas.controls;
  return {
    ...{ address, secondAddress, speakHttps, answer, requests, unknownRoutes, goAway, setClockAhead },
    ...controls,
    /** The controls of an area. They are valid until the next reset. */
    area: <Name extends AreaName>(name: Name) => areas.controlsOf(name),
    routes: () => areas.routes(),
    /** Resets everything to the start while an app is running: the app's session, device and long poll stay. */
    reset() {
      areas.end();
      areas = openAreas(server, folder, devices);
      server.reset(routesOfStanding);
    },
    async stop() {
      areas.end();
      await server.stop();
      await areas.loaded();
    },
  };
}
