// Opens the practice platform at a start or reset: `ground.ts` at once, and each area when it is first needed.
import { areas } from './areas.ts';
import { openGround } from './ground.ts';
import type { Devices } from './local-actions/local-actions.ts';
import { liesBelow, type Area } from './server/area.ts';
import { inMatchingOrder, type Routes } from './server/routes.ts';
import type { Server } from './server/server.ts';

export type AreaName = keyof typeof areas;
type Opened<Name extends AreaName> = ReturnType<Awaited<ReturnType<(typeof areas)[Name]['load']>>['open']>;
type ControlsOf<Name extends AreaName> =
  Opened<Name> extends { controls: infer Controls } ? Controls : undefined;

const names = Object.keys(areas) as AreaName[];
const controlPaths = ['/control'];

export function openAreas(server: Server, folder: string, devices: Devices) {
  const { ground, routes, controls, account, end } = openGround(server, folder, devices);
  const all: Routes = {};
  let ordered = inMatchingOrder(all);
  const opening = new Map<AreaName, Promise<Area>>();
  const opened: Area[] = [];
  let controlPage: Promise<void> | undefined;
  let hasEnded = false;

  function add(more: Routes) {
    const twice = Object.keys(more).find((route) => route in all);
    if (twice) throw new Error(`Two areas of the practice platform answer ${twice}`);
    ordered = inMatchingOrder(Object.assign(all, more));
  }

  async function load(name: AreaName) {
    const { paths, load } = areas[name];
    const area: Area = (await load()).open(ground);
    if (hasEnded) area.end?.();
    else opened.push(area);
    // A route outside the area's `paths` would exist only after a request to one of these paths has opened the area.
    const stray = Object.keys(area.routes).filter(
      (route) => !liesBelow([...paths, ...controlPaths], route.split(' ')[1] ?? ''),
    );
    if (stray.length) throw new Error(`The row of "${name}" lacks the paths of ${stray.join(', ')}`);
    add(area.routes);
    return area;
  }

  function open(name: AreaName) {
    const area = opening.get(name) ?? load(name);
    opening.set(name, area);
    return area;
  }

  async function openControlPage() {
    const every = await Promise.all(names.map(open));
    const { controlPage } = await import('./control-page/control-page.ts');
    add(controlPage(ground, account, () => every.flatMap((area) => area.section?.() ?? [])));
  }

  add(routes);
  server.useRoutes(async (path) => {
    if (path === '/' || liesBelow(controlPaths, path)) await (controlPage ??= openControlPage());
    else await Promise.all(names.filter((name) => liesBelow(areas[name].paths, path)).map(open));
    return ordered;
  });

  return {
    controls,
    controlsOf: async <Name extends AreaName>(name: Name) => (await open(name)).controls as ControlsOf<Name>,
    /** The routes of all areas, such as "POST /api/auth/support". */
    async routes() {
      await Promise.all(names.map(open));
      return Object.keys(all);
    },
    /** Resolves when no area is being loaded any more. */
    loaded: () => Promise.allSettled([...opening.values(), controlPage]),
    end() {
      hasEnded = true;
      end();
      for (const area of opened) area.end?.();
    },
  };
}
