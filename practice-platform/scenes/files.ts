// Scenes (scripts that an agent plays) in which the agent makes pictures, clips and files, and visits pages.
import type { Script } from '../agents/script.ts';
import { documentPath } from '../documents/index.ts';
import { otherSiteOf, pagePath } from '../pages/index.ts';

const STEP_MS = 200;

const picture = '/api/agent-media/chart.png';
const clip = '/api/agent-media/rising-loaf.webm';
const sound = '/api/uploads/greeting.wav';

export const files = (): Script =>
  async function* ({ platform, pause }) {
    const pages = [
      { kind: 'site', title: 'The mill’s prices', url: otherSiteOf(platform) + pagePath('no-framing') },
      { kind: 'link', title: 'open_page', url: platform + pagePath('hello') },
    ];
    for (const page of pages) {
      yield { oddEvent: { event_type: 'browser_step', message: `Reading ${page.url}` } };
      yield { made: { ...page, tool: 'open_page' } };
      await pause(STEP_MS);
    }
    yield { step: 'Asking the shop for its photos', fails: true };
    yield { step: 'Drawing the chart and filming the loaf' };
    await pause(STEP_MS);
    yield { made: { kind: 'image', title: 'Orders by day', url: picture } };
    yield { made: { kind: 'video', title: 'The loaf rises', url: clip } };
    yield { made: { kind: 'audio', title: 'A greeting for the phone', url: sound } };
    yield { made: { kind: 'document', title: 'Weekly report', url: documentPath('Weekly report.docx') } };
    yield {
      say: `Here’s the week:\n![Orders by day](${picture})\nAnd the clip for the shop: [The loaf rises](${clip})`,
      metadata: { images: [picture], media: [{ url: sound, name: 'A greeting for the phone' }] },
    };
  };

export const badfiles = (): Script =>
  async function* () {
    const made = [
      { kind: 'image', title: 'Forbidden', url: '/api/uploads/403.png' },
      { kind: 'image', title: 'Missing', url: '/api/uploads/404.png' },
      { kind: 'video', title: 'Too large to play', url: '/api/uploads/70mib.mp4' },
      { kind: 'image', title: 'Outside the media', url: '/api/uploads/%2e%2e/%2e%2e/api/auth/me' },
    ];
    for (const one of made) yield { made: one };
    const named = made.map(({ kind, title, url }) => `${kind === 'image' ? '!' : ''}[${title}](${url})`);
    yield { say: `None of these can be shown:\n${named.join('\n')}` };
  };
