// The commands of a running display; their help is in `display.mjs`. A command answers with the text to print.
import { writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Point } from '../../app/src/shell/types.ts';
import { practiceAccounts } from '../../practice-platform/index.ts';
import { stackedWindows, typeText, xdotool } from '../../tests/support/real-input.ts';
import { anyControl, findPlaces, type Place } from './places.ts';
import { pictureOfScreen } from './screen-picture.ts';
import type { Stage } from './stage.ts';

type Commands = Record<string, (...words: string[]) => Promise<string | void>>;

const titleBarHeight = 20;

/** Gives the app time to react, so that the next command sees the result. */
const settle = () => pause(300);

export const commandsOn = (stage: Stage): Commands => ({
  ...hands(stage),
  ...eyes(stage),
  ...surroundings(stage),
});

async function whenThere(stage: Stage, thing: string, seconds = 3): Promise<Place[]> {
  for (const end = Date.now() + seconds * 1000; ; await pause(150)) {
    const { process: child } = stage.app();
    const places = await findPlaces(stage, thing).catch(async (failure: unknown) => {
      await settle();
      if (stage.installation && !child.connected) return []; // the app may be restarting itself
      throw failure;
    });
    if (places.length) return places;
    if (Date.now() > end) throw new Error(`"${thing}" is not on the screen.`);
  }
}

function hands(stage: Stage): Commands {
  async function pointOf(place = ''): Promise<Point> {
    const [, x, y] = /^(\d+),(\d+)$/.exec(place) ?? [];
    if (x) return { x: Number(x), y: Number(y) };
    const [first] = await whenThere(stage, place);
    if (first!.isCovered) throw new Error(`It is covered or scrolled away: ${describe(first!)}`);
    return first!;
  }
  async function act(...words: (string | number)[]) {
    const said = await xdotool(...words);
    await settle();
    return said;
  }
  async function actAt(place: string | undefined, ...words: (string | number)[]) {
    const { x, y } = await pointOf(place);
    await act('mousemove', x, y, 'sleep', 0.05, ...words);
  }
  return {
    xdotool: act,
    key: (...keys) => act('key', '--delay', 60, ...keys),
    type: (...words) => typeText(stage.display, words.join(' ')).then(settle),
    hover: (place) => actAt(place),
    click: (place) => actAt(place, 'click', 1),
    'double-click': (place) => actAt(place, 'click', '--repeat', 2, '--delay', 60, 1),
    'middle-click': (place) => actAt(place, 'click', 2),
    'right-click': (place) => actAt(place, 'click', 3),
    wheel: (place, notches = '3') =>
      actAt(place, 'click', '--repeat', Math.abs(+notches), '--delay', 30, +notches < 0 ? 4 : 5),
    async drag(start, end) {
      const [from, to] = [await pointOf(start), await pointOf(end)];
      const steps = 12;
      const way = Array.from({ length: steps }, (_, step) => {
        const along = (axis: 'x' | 'y') =>
          Math.round(from[axis] + ((to[axis] - from[axis]) * (step + 1)) / steps);
        return ['mousemove', along('x'), along('y'), 'sleep', 0.03];
      });
      await act('mousemove', from.x, from.y, 'mousedown', 1, ...way.flat(), 'sleep', 0.1, 'mouseup', 1);
    },
  };
}

const describe = ({ x, y, width, height, what, isCovered }: Place) =>
  `${x},${y}  ${width}x${height}  ${what}${isCovered ? '  (covered)' : ''}`;

function eyes(stage: Stage): Commands {
  let pictures = 0;
  return {
    async wait(what = '1') {
      await (Number.isNaN(+what) ? whenThere(stage, what, 20) : pause(+what * 1000));
    },
    async picture(...words) {
      const part = words.find((word) => /^\d+(,\d+){3}$/.test(word));
      const name = words.find((word) => word !== part) ?? String(++pictures);
      const [x = 0, y = 0, width = 0, height = 0] = part?.split(',').map(Number) ?? [];
      const file = join(stage.folder, `${basename(name, '.png')}.png`);
      writeFileSync(file, await pictureOfScreen(stage.display, part ? { x, y, width, height } : undefined));
      return file;
    },
    find: async (thing = '') => (await whenThere(stage, thing)).map(describe).join('\n'),
    async controls() {
      const inReach = (await findPlaces(stage, anyControl)).filter(({ isCovered }) => !isCovered);
      return inReach.map(describe).join('\n');
    },
    async text(thing) {
      if (!thing) return stage.app().page.locator('body').innerText();
      return (await whenThere(stage, thing)).map(({ text }) => text).join('\n');
    },
    async windows() {
      const lines = (await stackedWindows(stage.display)).map(
        ({ id, title, x, y, width, height, focused }) =>
          `${id}  ${x},${y}  ${width}x${height}  "${title}"${focused ? '  (focused)' : ''}`,
      );
      return lines.join('\n');
    },
    run: async (...script) => JSON.stringify(await stage.app().page.evaluate(script.join(' ')), null, 2),
  };
}

function surroundings(stage: Stage): Commands {
  const { platform, computer, tray, display } = stage;
  return {
    stop: stage.close,
    restart: () => stage.restart().then(settle),
    launch: async (...args) => stage.launchByItself(args),
    async language(code = 'en') {
      const { page } = stage.app();
      await page.locator('#lang-select').selectOption(code, { force: true });
      await page.locator(`html[lang=${code}]`).waitFor();
      await settle();
    },
    async theme(name = 'system') {
      await stage.app().page.evaluate(`desktopTheme.set(${JSON.stringify(name)})`);
      await settle();
    },
    async size(size = 'full') {
      const [, width, height] = /^(\d+)x(\d+)$/.exec(size) ?? [];
      if (!width && size !== 'full') throw new Error('A size is written 900x600, or "full".');
      const outerWidth = await stage.inHost('outerWidth');
      const main = (await stackedWindows(display)).find((window) => window.width === outerWidth);
      if (!main) throw new Error('The main window is hidden.');
      const { X, root, atoms } = display;
      const maximised = [atoms._NET_WM_STATE_MAXIMIZED_HORZ, atoms._NET_WM_STATE_MAXIMIZED_VERT];
      X.SendClientMessage(root, main.id, atoms._NET_WM_STATE, 32, [width ? 0 : 1, ...maximised, 2]);
      await settle();
      if (width)
        await xdotool('windowsize', main.id, width, height!, 'windowmove', main.id, 0, titleBarHeight);
      await settle();
    },
    async tray(entry) {
      if (!tray) throw new Error('This display was started without a tray.');
      if (!entry) return (await tray.menu()).map(({ label }) => label).join('\n');
      await (entry === 'click' ? tray.click() : tray.choose(entry));
      return settle();
    },
    async control(path, ...fields) {
      if (!path) return formsOf(await (await fetch(platform.address)).text());
      const body = new URLSearchParams(fields.map((field) => field.split(/=(.*)/s, 2) as [string, string]));
      const address = `${platform.address}/control/${path.replace(/^\/?control\//, '')}`;
      const answer = await fetch(address, { method: 'POST', body });
      if (!answer.ok) throw new Error(`${answer.status} ${await answer.text()}`);
      return settle();
    },
    async status() {
      const { email, password } = practiceAccounts[0]!;
      const { process: child, output } = stage.app();
      return [
        `DISPLAY=${process.env['DISPLAY']}; the app ${child.connected ? 'runs' : 'has ended'}`,
        `Control page: ${platform.address}  (${email}, password "${password}")`,
        `Home: ${computer.home}`,
        `Profile: ${computer.profile}`,
        `Pictures: ${stage.folder}`,
        ...(stage.installation ? [`Installation: ${stage.installation}`] : []),
        ...computer.opened().map((opened) => `Opened: ${opened}`),
        output().trim(),
      ].join('\n');
    },
  };
}

/**
 * Describes each form of the page in a line: the address that it is sent to, its fields, and the values to choose from.
 */
function formsOf(page: string): string {
  const lines = (page.match(/<form.*?<\/form>/gs) ?? []).map((form) =>
    [...form.matchAll(/(action|name|value)="([^"]*)"|<option[^>"]*>([^<]*)/g)]
      .map(([, kind, said, option]) => {
        if (kind === 'action') return `\n${said!.replace('/control/', '')}`;
        return kind === 'name' ? `  ${said}=` : `${(said ?? option)!.trim()}|`;
      })
      .join(''),
  );
  return lines
    .join('')
    .replace(/\|(?=\s|$)/g, '')
    .trim();
}
