// A reply with every kind of link that opens beside the conversation.
import type { Script } from '../agents/script.ts';
import { documentNames, documentPath } from '../documents/index.ts';
import { otherSiteOf, pagePath } from '../pages/index.ts';

const onPlatform = {
  'A page that greets you': pagePath('hello'),
  'An app': '/apps/app-orders/preview',
  'White for five seconds': pagePath('late'),
  'White forever': pagePath('white'),
  'Leads to another site': pagePath('away'),
  'Starts a download': pagePath('download'),
  'Wants to hand over a program': pagePath('program'),
  'Not found': pagePath('missing'),
  'Too busy': pagePath('busy'),
  'Needs 31 seconds': pagePath('slow'),
};

const elsewhere = {
  'Forbids framing': pagePath('no-framing'),
  'Asks for everything': pagePath('prying'),
  'Leads back to the platform': pagePath('away'),
};

const listed = (site: string, paths: [string, string][]) =>
  paths.map(([words, path]) => `- [${words}](${site}${path})\n`).join('');

export const links = (): Script =>
  async function* ({ platform }) {
    const documents = documentNames.map((name): [string, string] => [name, documentPath(name)]);
    yield {
      say: [
        `**On the platform**\n\n${listed(platform, Object.entries(onPlatform))}\n`,
        `**On other sites**\n\n${listed(otherSiteOf(platform), Object.entries(elsewhere))}`,
        '- [Nobody answers](http://localhost:47599/)\n\n',
        `**Documents**\n\n${listed(platform, documents)}`,
      ],
    };
  };
