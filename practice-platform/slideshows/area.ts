// The slideshow maker: scripts, drawn slides, earlier slideshows, and publishing.
import { setTimeout as pause } from 'node:timers/promises';
import { openSocialAccounts, tikTokAccount } from '../connections/social-accounts.ts';
import type { Ground } from '../ground.ts';
import { drawPicture } from '../media/drawn-pictures.ts';
import { openMadeFiles } from '../media/made-files.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, Refusal, timeIn, timeNow, type Call, type Routes } from '../server/routes.ts';
import { charge } from '../credits-and-budgets/charge.ts';
import { openTimers } from '../server/timers.ts';
import { captionFor, numbered, scriptFor, type Slide } from './scripts.ts';

const BASE = '/api/creative-generator';
const WORK_MS = 700;
const ratios: Record<string, string> = { ig_portrait: '4:5', ig_square: '1:1' };

interface Saved {
  id: string;
  goal: string;
  concept: string;
  slides: Slide[];
  created_at: string;
  rating: number;
  caption_full: string;
  params: Record<string, unknown>;
  /** The picture that the owner has chosen for the call to action, as a data address; empty for none. */
  picture: string;
}

const goals = [
  'Show how we bake at night',
  'Five ways to keep bread fresh',
  'להזמין את השכונה לסדנת לחם',
  'Why sourdough takes 24 hours',
  'Introduce the new olive bread',
];

export function open({ accounts, businesses, plans, server, shared }: Ground) {
  const made = shared(openMadeFiles);
  const socialOf = shared(openSocialAccounts);
  const works = new Map<string, Saved[]>();
  const posts = new Map<string, Record<string, unknown>>();
  const timers = openTimers();
  let draftsOnly = false;
  let count = 0;
  let seed = 0;

  function draw({ text, source_image }: Slide, format: unknown, longest?: number) {
    const [, photo] = /^data:image\/[\w.+-]+;base64,(.+)$/.exec(source_image ?? '') ?? [];
    const drawing = {
      ratio: ratios[String(format)] ?? '9:16',
      headline: text,
      seed: seed++,
      inside: photo ? Buffer.from(photo, 'base64') : undefined,
      isPhoto: !!photo,
      longest,
    };
    return `${BASE}/images/${made.add('png', 'image/png', () => drawPicture(drawing))}`;
  }
  const drawn = (slides: Slide[], format: unknown) =>
    slides.map((slide) => ({ ...slide, url: draw(slide, format) }));

  const readySlideshow = (_: unknown, at: number): Saved => {
    const goal = goals[at % goals.length]!;
    const language = /[\u0590-\u05ff]/.test(goal) ? 'he' : 'en';
    const output_format = at % 3 ? 'tiktok' : 'ig_portrait';
    return {
      id: `slideshow-${at + 1}`,
      goal,
      concept: 'Small habits that keep a loaf alive',
      slides: drawn(scriptFor(4 + (at % 4), language), output_format),
      created_at: timeIn(-26 * (at + 1)),
      rating: at % 6 === 1 ? 1 : 0,
      caption_full: captionFor(goal),
      params: {
        goal,
        count_mode: 'fixed',
        slide_count: 4 + (at % 4),
        visual_style: 'photographic',
        content_style: 'x_ways',
        language,
        language_label: language === 'he' ? 'עברית' : 'English',
        text_align: 'center',
        output_format,
      },
      picture: '',
    };
  };
  function savedOf(call: Call) {
    const { id } = businesses.openBusiness(call);
    const own = works.get(id) ?? (id === 'business-bakery' ? Array.from({ length: 35 }, readySlideshow) : []);
    works.set(id, own);
    return own;
  }
  function savedWith(call: Call, id: unknown = call.ids.id) {
    const found = savedOf(call).find((one) => one.id === id);
    if (!found) throw new Refusal(404, 'This slideshow no longer exists.');
    return found;
  }
  const thumbs = new Map<string, string>();
  function thumbOf({ id, slides: [first], params }: Saved) {
    const known = thumbs.get(id) ?? (first && draw(first, params.output_format, 160));
    if (known) thumbs.set(id, known);
    return known;
  }
  const listed = ({ picture, ...item }: Saved) => ({
    ...item,
    thumb_url: thumbOf({ picture, ...item }),
    params: { ...item.params, had_image: !!picture },
  });

  async function generate(call: Call) {
    const own = savedOf(call);
    const { body } = call;
    const goal = asText(body.goal);
    if (/\bplease fail\b/i.test(goal)) throw new Refusal(502, 'The writer didn’t finish this slideshow.');
    const photos = Array.isArray(body.slide_images) ? body.slide_images.map(asText) : [];
    const texts = Array.isArray(body.slide_texts) ? (body.slide_texts as { text: string }[]) : [];
    const wanted = photos.length || Number(body.slide_count) || 6;
    const cost = body.script_only ? 1 : wanted;
    charge(accounts, plans, call, cost);
    await pause(WORK_MS, undefined, { ref: false });
    let slides = scriptFor(wanted, asText(body.language));
    while (slides.length < wanted) slides = numbered([slides[0]!, ...slides]);
    slides = slides.map((slide, at) => ({
      ...slide,
      text: texts[at]?.text.trim() || slide.text,
      ...(photos[at] && { source_image: photos[at] }),
    }));
    if (!body.script_only) slides = drawn(slides, body.output_format);
    const { cta_image_data_url, script_only, ...params } = body;
    const saved: Saved = {
      id: `slideshow-made-${++count}`,
      goal,
      concept: 'A useful habit first, the bakery second',
      slides,
      created_at: timeNow(),
      rating: 0,
      caption_full: captionFor(goal),
      params: { ...params, slide_texts_provided: texts.length > 0 },
      picture: asText(cta_image_data_url),
    };
    own.unshift(saved);
    return {
      body: {
        ...saved.params,
        ...saved,
        params: undefined,
        history_id: saved.id,
        language_name: body.language_label,
        credit_cost: cost,
        script_only,
        generated: script_only ? 0 : slides.length,
        count: slides.length,
        copy_quality_warnings: [],
        copy_quality_unresolved: [],
      },
    };
  }

  const change =
    (act: (saved: Saved, call: Call) => object | Promise<object>, cost = 0): Routes[string] =>
    async (call) => {
      const saved = savedWith(call, call.body.history_id);
      if (cost) charge(accounts, plans, call, cost);
      await pause(WORK_MS / 2, undefined, { ref: false });
      return { body: await act(saved, call) };
    };
  const slideOf = (saved: Saved, index: unknown) => {
    const slide = saved.slides.find((one) => one.index === index);
    if (!slide) throw new Refusal(404, 'This slide no longer exists.');
    return slide;
  };

  const goOut = (key: string) =>
    Object.assign(posts.get(key) ?? {}, {
      status: 'published',
      platform_post_url: `${server.address}${BASE}/posts/${key}`,
    });
  function publish(key: string, scheduled_for: string, username: string) {
    const post: Record<string, unknown> = {
      post_id: `post-${key}`,
      status: scheduled_for ? 'scheduled' : 'pending',
      scheduled_for,
      username,
    };
    posts.set(key, post);
    timers.later(scheduled_for ? Date.parse(scheduled_for) - Date.now() : 2000, () => goOut(key));
    return post;
  }

  const history = `${BASE}/slideshow-history`;
  const routes: Routes = {
    [`POST ${BASE}/generate-slideshow`]: generate,
    [`POST ${BASE}/clone-reference`]: async (call) => {
      accounts.accountOf(call);
      await pause(WORK_MS, undefined, { ref: false });
      return {
        body: { voice_spec: 'Short sentences, one joke, no exclamation marks.', name: call.body.name },
      };
    },
    [`POST ${BASE}/update-slideshow-script`]: change((saved, { body }) => {
      Object.assign(slideOf(saved, body.slide_index), { text: body.text, subtext: body.subtext });
      return { slides: saved.slides };
    }),
    [`POST ${BASE}/edit-slideshow-script`]: change((saved, { body }) => {
      for (const slide of saved.slides)
        if (body.slide_index === null || body.slide_index === slide.index)
          slide.text = `${slide.text.replace(/[.!]$/, '')} – ${asText(body.instruction).slice(0, 40)}.`;
      return { slides: saved.slides, caption_full: saved.caption_full };
    }, 1),
    [`POST ${BASE}/render-slideshow-images`]: change((saved) => {
      saved.slides = drawn(saved.slides, saved.params.output_format);
      return { slides: saved.slides, generated: saved.slides.length };
    }, 4),
    [`POST ${BASE}/regenerate-slide`]: change((saved, { body }) => {
      const slide = slideOf(saved, body.index);
      slide.text = asText(body.note).slice(0, 120) || slide.text;
      slide.url = draw(slide, saved.params.output_format);
      return { ...slide, history_saved: true };
    }, 1),
    [`POST ${BASE}/rerender-slide`]: change((saved, { body }) => {
      const slide = slideOf(saved, body.index);
      slide.url = draw(slide, saved.params.output_format);
      return { ...slide, history_saved: true };
    }, 1),
    [`POST ${BASE}/insert-slide`]: change((saved, { body }) => {
      const at = saved.slides.indexOf(slideOf(saved, body.anchor_index)) + Number(body.side === 'after');
      const text = asText(body.note) || 'Knock on it: a baked loaf sounds hollow.';
      const slide: Slide = { index: 0, role: 'way', text, subtext: '', visual: 'A hand knocks on a loaf' };
      saved.slides.splice(at, 0, { ...slide, url: draw(slide, saved.params.output_format) });
      saved.slides = numbered(saved.slides);
      return { slides: saved.slides, history_saved: true };
    }, 1),

    [`GET ${history}`]: (call) => {
      const all = savedOf(call);
      const before = call.query.get('before_id');
      const first = before ? all.findIndex(({ id }) => id === before) + 1 : 0;
      const items = all.slice(first, first + (Number(call.query.get('limit')) || 30));
      const has_more = first + items.length < all.length;
      return {
        body: { items: items.map(listed), has_more, next_before_id: has_more ? items.at(-1)?.id : null },
      };
    },
    [`GET ${history}/{id}`]: (call) => ({ body: listed(savedWith(call)) }),
    [`DELETE ${history}/{id}`]: (call) => {
      const own = savedOf(call);
      own.splice(own.indexOf(savedWith(call)), 1);
      return { body: { ok: true } };
    },
    [`POST ${history}/{id}/rate`]: (call) => {
      savedWith(call).rating = Number(call.body.rating);
      return { body: { ok: true } };
    },
    [`GET ${history}/{id}/cta-image`]: (call) => ({ body: { cta_image_data_url: savedWith(call).picture } }),
    [`POST ${history}/{id}/tiktok-draft`]: (call) => {
      savedWith(call);
      return { body: { ok: true } };
    },
    [`POST ${history}/{id}/tiktok-publish`]: (call) => {
      const { id } = savedWith(call);
      if (draftsOnly) return { body: { ok: false, error: 'TikTok allows drafts only.' } };
      const { username } = tikTokAccount(socialOf(businesses.openBusiness(call)));
      const { post_id, ...post } = publish(id, asText(call.body.scheduled_for), username);
      return { body: { ok: true, publish_id: post_id, ...post } };
    },
    [`GET ${history}/{id}/tiktok-status`]: (call) => ({ body: posts.get(savedWith(call).id) ?? {} }),
    [`POST ${history}/{id}/social-publish`]: (call) => {
      const { id } = savedWith(call);
      const { accounts: connected } = socialOf(businesses.openBusiness(call));
      const wanted = Array.isArray(call.body.account_ids) ? call.body.account_ids.map(asText) : [];
      const targets = connected
        .filter(({ account_id }) => wanted.includes(account_id))
        .map(({ account_id, display_name }, at) =>
          at === 1
            ? {
                account_id,
                display_name,
                status: 'failed',
                error: 'Instagram asks this account to sign in again.',
              }
            : {
                account_id,
                display_name,
                status: 'published',
                platform_post_url: `${server.address}${BASE}/posts/${id}`,
              },
        );
      return { body: { ok: true, targets } };
    },
    [`GET ${BASE}/posts/{id}`]: ({ ids }) => ({ body: `The published slideshow ${ids.id}` }),
    'POST /control/slideshow-scheduled': onPress(() => controls.publishScheduled()),
    'POST /control/slideshow-drafts': onPress(({ only }) => controls.allowDraftsOnly(!!only)),
  };

  const controls = {
    allowDraftsOnly: (only: boolean) => void (draftsOnly = only),
    publishScheduled: () => [...posts.keys()].forEach(goOut),
  };
  const section = () => html`
    <h2>Slideshows</h2>
    <form method="post" action="/control/slideshow-drafts">
      TikTok takes
      <button name="only" value="yes">drafts only</button>
      <button name="only" value="">posts</button>
    </form>
    <form method="post" action="/control/slideshow-scheduled">
      <button>Publish what is scheduled</button>
    </form>
  `;
  return { routes, controls, section, end: timers.stop } satisfies Area;
}
