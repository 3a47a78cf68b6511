// A hidden page of the app's own that scales and joins pictures and uses the clipboard. The browser does this work in
// the same way on every system, and without blocking this process.
import { serveFiles } from '../foundation/serve-files.ts';
import { bytesPath } from '../shared/wire.ts';
import { grant } from './browser/browser.ts';
import { answerBytes, leaveBytes } from './browser/long-bytes.ts';
import type { LoopbackServer } from './browser/loopback-server.ts';
import type { Connection, Session } from './browser/pipe.ts';
import { whileUsed, type Started } from './browser/while-used.ts';
import { fittedSize, type Size } from './picture-size.ts';
import type { Bounds, Clipboard, Picture, PictureForm, Shell } from './types.ts';

const origin = 'http://helper-page.zevovozo.localhost';
const idleTime = 60_000;

export interface HelperPage {
  clipboard: Clipboard;
  /** Scales a picture, or only `part` of it, given in fractions of the picture's width and height. */
  fitPicture(bytes: Uint8Array, form: PictureForm, part?: Bounds): Promise<Picture>;
  joinPictures: Shell['joinPictures'];
}

/** `connect` resolves when the browser has another page, without which it can't open a hidden one. */
export function openHelperPage(
  connect: () => Promise<Connection>,
  server: LoopbackServer,
  hostApp: string,
): HelperPage {
  const files = serveFiles(hostApp);
  server.serve(origin, async (request) => (await answerBytes(request)) ?? files(request));
  const hiddenPage = whileUsed(async () => openPage(await connect(), server), idleTime);
  const call = (name: string, ...values: unknown[]) => hiddenPage.use((page) => page.call(name, ...values));
  let written = '';
  let lastJoined = 0;

  return {
    clipboard: {
      async readText() {
        const text = String(await call('navigator.clipboard.readText'));
        // on Windows the browser changes the line ends of a written text
        const isOurs = process.platform === 'win32' && text === written.replace(/\r?\n/g, '\r\n');
        return isOurs ? written : text;
      },
      async writeText(text) {
        written = text;
        await call('navigator.clipboard.writeText', text);
      },
    },
    async fitPicture(bytes, form, part = { x: 0, y: 0, width: 1, height: 1 }) {
      const address = bytesPath + leaveBytes(bytes);
      return encode(address, (await call('readPicture', address, part)) as Size, form);
    },
    async joinPictures(parts, height, form) {
      const placed = parts.map(({ bytes, y }) => ({ address: bytesPath + leaveBytes(bytes), y }));
      const whole = `joined-${++lastJoined}`;
      return encode(whole, (await call('joinPictures', whole, placed, height)) as Size, form);
    },
  };

  async function encode(address: string, whole: Size, form: PictureForm): Promise<Picture> {
    const size = fittedSize(whole, form);
    const type = form.jpegQuality ? 'image/jpeg' : 'image/png';
    const encoded = await call('encodePicture', address, size, type, form.jpegQuality);
    return { ...size, type, bytes: Buffer.from(String(encoded), 'base64') };
  }
}

async function openPage(connection: Connection, { launchCookie }: LoopbackServer): Promise<Started<Session>> {
  const { browser } = connection;
  const { targetId } = await browser.send('Target.createTarget', {
    url: 'about:blank',
    hidden: true,
    background: true,
  });
  const end = () => browser.send('Target.closeTarget', { targetId });
  const page = await connection.attach(targetId);
  page.on('Inspector.targetCrashed', () => void end().catch(() => {}));
  const ended = new Promise((resolve) => page.on('Inspector.detached', resolve));
  await Promise.all([
    page.send('Page.enable'),
    page.send('Network.setCookie', { ...launchCookie, url: origin, httpOnly: true, sameSite: 'Strict' }),
    page.send('Emulation.setFocusEmulationEnabled', { enabled: true }), // only a page in front may use the clipboard
    grant(connection, origin, ['clipboard-read', 'clipboard-write']),
  ]);
  await Promise.all([
    page.next('Page.loadEventFired'),
    page.send('Page.navigate', { url: `${origin}/helper-page.html` }),
  ]);
  return { thing: page, ended, end };
}
