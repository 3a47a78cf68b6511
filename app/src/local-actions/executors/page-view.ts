/** Lets an agent view a page on this computer: a file, or an address of a local server. */
import { pathToFileURL } from 'node:url';
import { dataAddress } from '../../foundation/data-address.ts';
import { asCount, textOrJson } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { raise } from '../action-events.ts';
import { absolutePath, type Asked, type KindRow } from '../kind-row.ts';
import { readRule, viewRule } from './page-files.ts';
import { isLocalAddress, visitPage } from './page-visit.ts';
import { describePicture } from './picture-description.ts';

const WIDTH = { usual: 1280, least: 320, most: 1920 };
/** How long the page's scripts may work after loading. */
const SETTLE_MS = { usual: 900, least: 300, most: 10_000 };
const MOST_DESCRIBED = 20_000;
const VIEWABLE = /\.(html?|svg|pdf|png|jpe?g|webp|gif)$/i;

export const viewPage: KindRow = {
  request: ({ payload }) =>
    payload.url ? { url: localAddress(textOrJson(payload.url)) } : { path: viewableFile(payload.path) },

  subject: ({ request }) => request.url ?? request.path ?? '',

  async execute(allowed) {
    const { action, signal } = allowed;
    const { payload, agent_id, run_id, conversation_id } = action;
    const address = addressOf(allowed);
    const width = asCount(payload.width, WIDTH);
    const settleMs = asCount(payload.wait_ms, SETTLE_MS);
    const { report, jpeg } = await visitPage({
      address,
      width,
      settleMs,
      mayRead: readRule(allowed),
      mayView: viewRule(allowed),
      signal,
    });

    const caption = `How the page ${address} looks at ${width} pixels wide. Its words are read separately: do not copy them. In a few lines: the layout from top to bottom, whether it looks finished, and anything broken, cut off, overlapping, empty or hard to read.`;
    const looks =
      payload.look && jpeg
        ? await describePicture(agent_id, { name: 'page.jpg', jpeg, caption }, signal)
        : '';
    if (jpeg) {
      const picture = await dataAddress('image/jpeg', jpeg);
      raise('page:viewed', { run_id, conversation_id, address, title: report.title ?? '', width, picture });
    }
    return { ...report, ...(payload.look ? lookFields(looks) : {}) };
  },
};

function localAddress(url: string): string {
  if (!URL.canParse(url)) throw new Error('url is not an address');
  if (isLocalAddress(url)) return new URL(url).href;
  throw new Error(
    "view_page opens only this computer's own pages: a file (path) or a localhost address. For a page on the internet use your web tools.",
  );
}

function viewableFile(named: unknown): string {
  const path = absolutePath(named);
  if (!path) throw new Error('path or url is required');
  if (VIEWABLE.test(path)) return path;
  throw new Error(
    'view_page opens a page or a picture (html, svg, pdf, png, jpg, webp); for text use read_file',
  );
}

function addressOf({ request: { url, path = '' } }: Asked): string {
  return url ?? pathToFileURL(path).href;
}

function lookFields(description: string) {
  if (description) return { looks: cut(description, MOST_DESCRIBED) };
  return {
    looks_unavailable: true,
    note: 'The picture could not be read: judge by the text and the errors only, and do not describe how the page looks.',
  };
}
