// The desktop portal of Linux: the desktop's file choosers, and pictures of the screen on Wayland.
import { randomUUID } from 'node:crypto';
import { basename, dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Choice } from '../../shared/chooser.ts';
import { callBus, hearBus, readBusProperty, Variant, type Bus, type Place, type Value } from './bus.ts';

const name = 'org.freedesktop.portal.Desktop';
export const portalPlace = (face: string): Place => [
  name,
  '/org/freedesktop/portal/desktop',
  `org.freedesktop.portal.${face}`,
];

type Values = Record<string, Value>;
export type Portal = ReturnType<typeof openPortal>;

export function openPortal(session: Promise<Bus | null>, title: string) {
  /**
   * Maps the token of each open request, which is the last part of its path, to the function that receives the answer.
   */
  const waiting = new Map<string, (results: Values) => void>();
  let listening: Promise<unknown> | undefined;

  const listen = (bus: Bus) =>
    Promise.all([
      hearBus(
        bus,
        { interface: 'org.freedesktop.portal.Request', member: 'Response' },
        ([code, results], _face, path) =>
          waiting.get(basename(path))?.(code === 0 ? (results as Values) : {}),
      ),
      hearBus(bus, { member: 'NameOwnerChanged', arg0: name }, ([, before]) => {
        if (before) for (const answer of waiting.values()) answer({}); // the portal has ended, and its dialogs with it
      }),
    ]);

  /** Asks the owner through the portal. The answer is empty if the owner cancels or the portal ends. */
  async function request(bus: Bus, face: string, member: string, texts: string[], options: Values) {
    await (listening ??= listen(bus));
    const token = `qv${randomUUID().replaceAll('-', '')}`;
    const answered = new Promise<Values>((resolve) => waiting.set(token, resolve));
    try {
      const all = { ...options, handle_token: new Variant('s', token) };
      await callBus(bus, portalPlace(face), member, `${'s'.repeat(texts.length)}a{sv}`, ...texts, all);
      return await answered;
    } finally {
      waiting.delete(token);
    }
  }

  return {
    async choose(choice: Choice, over?: number): Promise<string[] | null> {
      const bus = await session;
      if (!bus) return null;
      const version = await readBusProperty(bus, portalPlace('FileChooser'), 'version').catch(() => 0);
      if (Number(version) < (choice.kind === 'folder' ? 3 : 1)) return null; // older portals can't choose folders
      const member = choice.kind === 'save' ? 'SaveFile' : 'OpenFile';
      const parent = over ? `x11:${over.toString(16)}` : '';
      const { uris } = await request(bus, 'FileChooser', member, [parent, title], chooserOptions(choice));
      return pathsOf(uris?.value);
    },

    /** The path of a picture of all displays. The desktop may ask the owner first. */
    async screenshot(): Promise<string | undefined> {
      const bus = await session;
      if (!bus) return undefined;
      const { uri } = await request(bus, 'Screenshot', 'Screenshot', [''], {});
      return pathsOf([uri?.value])[0];
    },
  };
}

function chooserOptions(choice: Choice): Values {
  if (choice.kind === 'folder') return { directory: new Variant('b', true) };
  if (choice.kind === 'files') {
    const { onlyOne = false, accept = [] } = choice;
    const multiple = new Variant('b', !onlyOne);
    return accept.length ? { multiple, filters: new Variant('a(sa(us))', filtersFor(accept)) } : { multiple };
  }
  return {
    current_name: new Variant('s', basename(choice.suggestedPath)),
    current_folder: new Variant('ay', Buffer.from(`${dirname(choice.suggestedPath)}\0`)),
  };
}

/** The chooser's filters: the accepted types, then all files. Their names are patterns, which need no translation. */
function filtersFor(accept: string[]) {
  const name = accept.slice(0, 4).join(' ') + (accept.length > 4 ? ' …' : '');
  const anyCase = (ending: string) =>
    ending.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`);
  const rules = accept.map((one) => (one.startsWith('.') ? [0, `*${anyCase(one)}`] : [1, one]));
  return [
    [name, rules],
    ['*', [[0, '*']]],
  ];
}

function pathsOf(addresses: unknown): string[] {
  const all: unknown[] = Array.isArray(addresses) ? addresses : [];
  return all.flatMap((one) =>
    typeof one === 'string' && one.startsWith('file:') ? [fileURLToPath(one)] : [],
  );
}
