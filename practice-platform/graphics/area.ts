// The graphics studio: concepts for advertising images from a scripted model, drawn images, and the saved work of each
// business.
import { setTimeout as pause } from 'node:timers/promises';
import type { Ground } from '../ground.ts';
import { drawPicture, type Drawing } from '../media/drawn-pictures.ts';
import { openMadeFiles } from '../media/made-files.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { charge } from '../credits-and-budgets/charge.ts';
import { openReferences } from './references.ts';
import { readyWork } from './ready-work.ts';
import { conceptsFor, drawingOf, planFor } from './scripted-model.ts';

const BASE = '/api/creative-generator';
const CONCEPT_MS = 250;
const IMAGE_MS = 600;

interface Kept {
  revision: number;
  state?: unknown;
}

type StreamMode = 'works' | 'resets' | 'missing';

export function open({ accounts, businesses, plans, server, shared }: Ground) {
  const made = shared(openMadeFiles);
  const references = shared(openReferences);
  const works = new Map<string, Kept>();
  /** How many images each owner has made this month. Only the free plan limits their number. */
  const used = new Map<string, number>();
  let stream: StreamMode = 'works';
  let paidOnly = false;
  let seed = 0;

  const addPicture = (drawing: Drawing) =>
    `${BASE}/images/${made.add('png', 'image/png', () => drawPicture(drawing))}`;

  function workOf(call: Call): Kept {
    const { id } = businesses.openBusiness(call);
    const kept = works.get(id) ?? {
      revision: id === 'business-bakery' ? 4 : 0,
      state: id === 'business-bakery' ? readyWork(addPicture) : undefined,
    };
    works.set(id, kept);
    return kept;
  }

  function usage(call: Call) {
    const account = accounts.accountOf(call);
    const plan = plans.planOf(account);
    const own = { credits_remaining: plan.balance };
    if (plan.id !== 'free') return { ...own, image_limit: null };
    const images_used = used.get(account.id) ?? 0;
    return { ...own, image_limit: 20, images_used, images_remaining: Math.max(0, 20 - images_used) };
  }

  function pay(call: Call) {
    if (paidOnly)
      throw new Refusal(402, {
        error: 'paid_subscription_required',
        message: 'Creating images is part of the paid plans.',
      });
    charge(accounts, plans, call, 1);
    return usage(call);
  }

  /** Refuses a prompt if it contains one of the words below, so that a test can see each refusal. */
  function judge(prompt: string) {
    if (/\b(weapon|forbidden)\b/i.test(prompt))
      throw new Refusal(400, { code: 'image_content_policy', message: 'Blocked by the content policy' });
    if (/\bplease fail\b/i.test(prompt)) throw new Refusal(502, 'The image model didn’t finish this image.');
  }

  async function* concepts(call: Call) {
    const blocks = conceptsFor(call.body);
    if (stream === 'resets') {
      for (const block of blocks.slice(0, 2)) yield { type: 'block', ...block };
      yield { type: 'reset' };
    }
    for (const [at, block] of blocks.entries()) {
      await pause(CONCEPT_MS, undefined, { ref: false });
      yield { type: 'progress', blocks: at, elapsed: (at + 1) * (CONCEPT_MS / 1000) };
      yield { type: 'block', ...block };
    }
    yield { type: 'done', blocks, ...pay(call) };
  }

  async function sourceOf({ source_image_data_url, source_image_url }: Call['body']) {
    const [, data] = /^data:image\/[\w.+-]+;base64,(.+)$/.exec(asText(source_image_data_url)) ?? [];
    if (data) return Buffer.from(data, 'base64');
    const name = asText(source_image_url).split('/').at(-1) ?? '';
    return made.bytesOf(name);
  }

  const routes: Routes = {
    [`GET ${BASE}/usage`]: (call) => ({ body: usage(call) }),
    [`GET ${BASE}/images/{name}`]: ({ ids }) => made.reply(ids.name),
    [`POST ${BASE}/analyze-landing`]: async (call) => {
      accounts.accountOf(call);
      const url = asText(call.body.url);
      await pause(IMAGE_MS, undefined, { ref: false });
      if (!/^(https?:\/\/)?[\w-]+(\.[\w-]+)+/i.test(url) && !url.startsWith(server.address))
        throw new Refusal(422, 'This page can’t be opened. Check the address.');
      const pictures = ['A loaf on the counter', 'The shop in the morning', 'The workshop'];
      return {
        body: {
          final_url: url.includes('//') ? url : `https://${url}`,
          title: 'Olive Street Bakery – Sourdough workshop',
          analysis: {
            goal: 'Fill Thursday’s sourdough workshop with people who have never baked bread',
            example: 'Learn in one evening what grandma knew.',
            count: 4,
            language: 'en',
            target: 'Facebook Ad',
            referenceType: 'place',
            vibe: 'social-proof',
            summary: 'An evening workshop for eight people: dough, shaping, and a loaf to take home.',
          },
          image_candidates: pictures.map((label, at) => ({
            url: `${server.address}${addPicture({ ratio: '4:3', headline: label, seed: at + 1 })}`,
            label,
            recommended: at === 1,
          })),
          ...pay(call),
        },
      };
    },
    [`POST ${BASE}/generate-blocks/stream`]: (call) => {
      accounts.accountOf(call);
      if (stream === 'missing') throw new Refusal(404, 'Not Found');
      judge(asText(call.body.goal));
      return { events: concepts(call) };
    },
    [`POST ${BASE}/generate-blocks`]: (call) => ({ body: { blocks: conceptsFor(call.body), ...pay(call) } }),
    [`POST ${BASE}/generate-image`]: async (call) => {
      const account = accounts.accountOf(call);
      const prompt = asText(call.body.prompt);
      judge(prompt);
      const told = pay(call);
      used.set(account.id, (used.get(account.id) ?? 0) + 1);
      const drawing = { ...drawingOf(prompt, seed++), inside: await sourceOf(call.body) };
      await pause(IMAGE_MS, undefined, { ref: false });
      return { body: { url: addPicture(drawing), ...told } };
    },

    [`POST ${BASE}/batch-plan`]: async (call) => {
      accounts.accountOf(call);
      judge(asText(call.body.brief));
      await pause(IMAGE_MS, undefined, { ref: false });
      return { body: { prompts: planFor(call.body), ...pay(call) } };
    },

    [`GET ${BASE}/workspace`]: (call) => {
      const { revision, state } = workOf(call);
      return { body: { revision, state, references: references.dataOf(accounts.accountOf(call).id) } };
    },
    [`PUT ${BASE}/workspace`]: (call) => {
      const kept = workOf(call);
      if (call.body.revision !== kept.revision)
        throw new Refusal(409, { code: 'revision_conflict', message: 'A newer copy was saved' });
      kept.state = call.body.state;
      return { body: { revision: ++kept.revision } };
    },

    'POST /control/graphics-elsewhere': onPress(() => controls.saveElsewhere()),
    'POST /control/graphics-stream': onPress(({ mode }) =>
      controls.streamConcepts((mode || 'works') as StreamMode),
    ),
    'POST /control/graphics-paid': onPress(({ only }) => controls.askForPaidPlan(!!only)),
  };

  const controls = {
    /** Acts as if another device had saved work in every business. */
    saveElsewhere: () => works.forEach((kept) => void kept.revision++),
    streamConcepts: (mode: StreamMode) => void (stream = mode),
    askForPaidPlan: (isAsked: boolean) => void (paidOnly = isAsked),
    /** The stored work of a business. */
    savedWork: (business: string) => works.get(business)?.state,
    /** Fills the bakery's saved work with this many concepts, as if after a year of use. */
    holdConcepts(count: number) {
      const { blocks, ...rest } = readyWork(addPicture);
      const many = Array.from({ length: count }, (_, at) => ({
        ...blocks[at % blocks.length],
        id: `many-${at}`,
      }));
      works.set('business-bakery', { revision: 1, state: { ...rest, blocks: many } });
    },
  };

  const section = () => html`
    <h2>Graphics</h2>
    <p>“Please fail” in a prompt makes an image fail, “forbidden” has it refused for its content.</p>
    <form method="post" action="/control/graphics-elsewhere">
      <button>Another device saves its work</button>
    </form>
    <form method="post" action="/control/graphics-stream">
      The stream of concepts
      <button name="mode" value="works">works</button>
      <button name="mode" value="resets">starts over</button>
      <button name="mode" value="missing">is missing</button>
    </form>
    <form method="post" action="/control/graphics-paid">
      Images are for
      <button name="only" value="">everyone</button>
      <button name="only" value="yes">paid plans</button>
    </form>
  `;

  return { routes, controls, section } satisfies Area;
}
