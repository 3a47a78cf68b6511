// The video studio: videos that finish by themselves, the balance from which they are paid, a checkout that refills it,
// and posting to TikTok.
import type { Ground } from '../ground.ts';
import { openSocialAccounts, tikTokAccount } from '../connections/social-accounts.ts';
import { drawPicture } from '../media/drawn-pictures.ts';
import { openMadeFiles } from '../media/made-files.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { openTimers } from '../server/timers.ts';
import { openCampaigns } from './campaigns.ts';
import { drawClip, type ClipRequest } from './clips.ts';
import { readyVideos } from './ready-videos.ts';

const BASE = '/api/video-studio';
const CLIP_MS = 2500;

const models = [
  {
    id: 'seedance-2.5',
    label: 'Seedance 2.5',
    provider: 'seedance',
    resolutions: ['720p', '1080p'],
    resolution_default: '720p',
  },
  { id: 'seedance-2', label: 'Seedance 2.0', provider: 'seedance' },
  {
    id: 'seedance-2-fast',
    label: 'Seedance 2.0 Fast',
    provider: 'seedance',
    resolutions: ['480p', '720p'],
    resolution_default: '480p',
  },
  { id: 'fal-kling-16-std', label: 'Kling 1.6', provider: 'fal', durations: [5, 10] },
  { id: 'heygen-avatar', label: 'HeyGen Avatar', provider: 'heygen' },
  { id: 'flux-3-video', label: 'FLUX 3', provider: 'bfl', duration_max: 12 },
  { id: 'magi-2', label: 'MAGI 2', provider: 'other', selectable: false },
];
const cents: Record<string, number> = { '480p': 12, '720p': 20, '1080p': 36 };

const access = {
  open: { allowed: true },
  waitlist: { allowed: false, invite_only: true },
  joined: { allowed: false, invite_only: true, waitlist: { status: 'waiting' } },
  locked: { allowed: false, invite_only: true, reason_code: 'video_studio_disabled' },
} as const;

type Job = Record<string, unknown> & { id: string; status: string; prompt: string };
interface Reference {
  url: string;
  type: string;
  name: string;
}

export function open({ accounts, businesses, errands, server, shared }: Ground) {
  const made = shared(openMadeFiles);
  const socialOf = shared(openSocialAccounts);
  const { later, stop } = openTimers();
  const owners = new Map<string, ReturnType<typeof newOwner>>();
  let mode: keyof typeof access = 'open';
  let isAdmin = false;
  let lacksKeys = false;
  let mayPost = true;
  let seed = 20;

  const addClip = (request: ClipRequest) =>
    `${BASE}/clips/${made.add('mp4', 'video/mp4', () => drawClip(request))}`;

  const campaigns = openCampaigns(
    accounts,
    (drawing) => `${BASE}/clips/${made.add('png', 'image/png', () => drawPicture(drawing))}`,
    (call) => ownerOf(call).jobs,
  );

  const newOwner = (id: string) => ({
    balance: 1500,
    jobs: (id === 'owner-dana' ? readyVideos(addClip) : []) as Job[],
    references: [] as Reference[],
    posts: new Map<string, Record<string, unknown>>(),
  });
  function ownerOf(call: Call) {
    const { id } = accounts.accountOf(call);
    const own = owners.get(id) ?? newOwner(id);
    owners.set(id, own);
    return own;
  }

  const credits = ({ balance }: ReturnType<typeof newOwner>) => ({
    balance_cents: balance,
    balance_usd: balance / 100,
    spendable_cents: balance,
    spendable_usd: balance / 100,
    packs: [10, 25, 50].map((usd) => ({ amount_cents: usd * 100, amount_usd: usd })),
    upgrade_offers: [{ plan_id: 'elite', plan_label: 'Elite', plan_price_usd: 199, bonus_usd: 50 }],
  });

  function priced({ body }: Call, isLong = body.long_mode === true) {
    const duration = Number(body.duration) || 15;
    const resolution = asText(body.resolution) || '480p';
    const charge_cents = duration * (cents[resolution] ?? 20);
    const segments = isLong ? Math.round(duration / 15) : 1;
    return {
      charge_cents,
      charge_usd: charge_cents / 100,
      duration,
      model: asText(body.model),
      resolution,
      segments,
    };
  }

  function begin(call: Call, isLong: boolean) {
    const own = ownerOf(call);
    const { body } = call;
    const prompt = asText(body.prompt) || asText(body.story);
    if (mode !== 'open')
      throw new Refusal(403, { code: 'video_invite_required', message: 'By invitation only' });
    if (/\bforbidden\b/i.test(prompt))
      throw new Refusal(400, {
        code: 'content_policy',
        message: 'This prompt isn’t allowed. Describe something else.',
      });
    const quote = priced(call, isLong);
    if (!isAdmin && quote.charge_cents > own.balance)
      throw new Refusal(402, {
        code: 'video_credits_required',
        message: 'Your video balance is too low for this video.',
        balance_cents: own.balance,
      });
    if (!isAdmin) own.balance -= quote.charge_cents;
    const n = quote.segments;
    const job: Job = {
      id: `video-${++seed}`,
      status: 'processing',
      prompt,
      model_id: quote.model,
      duration: quote.duration,
      resolution: quote.resolution,
      aspect_ratio: body.aspect_ratio,
      created_at: timeNow(),
      charged_usd: isAdmin ? 0 : quote.charge_usd,
      cost_usd: quote.charge_usd * 0.6,
      cost_estimated: true,
      ref_urls: body.image_urls,
      audio_urls: body.audio_urls,
      heygen_avatar_id: body.heygen_avatar_id,
      heygen_voice_id: body.heygen_voice_id,
      heygen_speed: body.heygen_speed,
      heygen_caption: body.heygen_caption,
      campaign_concept_id: body.concept_id,
      ...(isLong && {
        long_progress: { cur: 0, n },
        long_story: body.story,
        long_summary: body.prompt,
        long_prompt_mode: body.prompt_mode,
        long_segment_prompts: body.segment_prompts,
        voice_style: body.voice_style,
      }),
    };
    own.jobs.unshift(job);
    campaigns.filmed(call);
    step(0);
    return { body: { job, credits: credits(own) } };

    function step(at: number) {
      if (isLong) job.long_progress = { cur: at, n };
      later(CLIP_MS, () => {
        if (at + 1 < n) return step(at + 1);
        delete job.long_progress;
        if (/\bplease fail\b/i.test(prompt))
          return void Object.assign(job, {
            status: 'failed',
            error: 'The model didn’t finish this video.',
            charged_usd: 0,
          });
        const aspect = asText(body.aspect_ratio) || 'auto';
        const video_url = addClip({ prompt, aspect, seconds: Math.min(60, quote.duration), seed });
        Object.assign(job, { status: 'completed', video_url });
      });
    }
  }

  const jobOf = (call: Call) => {
    const job = ownerOf(call).jobs.find(({ id }) => id === call.ids.job);
    if (!job) throw new Refusal(404, 'Video not found');
    return job;
  };
  const tikTokOf = (call: Call) =>
    socialOf(businesses.openBusiness(call)).accounts.find(({ platform }) => platform === 'tiktok');

  const routes: Routes = {
    [`GET ${BASE}/access`]: (call) => {
      accounts.accountOf(call);
      return { body: { ...access[mode], is_admin: isAdmin, configured: true } };
    },
    'POST /api/video-generation/waitlist': (call) => {
      accounts.accountOf(call);
      if (!asText(call.body.email).includes('@')) throw new Refusal(422, { code: 'invalid_email' });
      mode = 'joined';
      return { body: { ok: true } };
    },
    [`GET ${BASE}/models`]: (call) => {
      accounts.accountOf(call);
      const pricing = Object.fromEntries(
        models.map(({ id }) => [id, { '480p': 0.07, '720p': 0.12, '1080p': 0.22 }]),
      );
      return {
        body: {
          models,
          pricing,
          defaults: { model: 'seedance-2', resolution: '480p', duration: 10 },
          fal_configured: !lacksKeys,
          bfl_configured: !lacksKeys,
          heygen_configured: true,
        },
      };
    },
    [`POST ${BASE}/quote`]: (call) => {
      accounts.accountOf(call);
      return { body: { quote: priced(call) } };
    },
    [`POST ${BASE}/fal-key`]: saveKey,
    [`POST ${BASE}/bfl-key`]: saveKey,
    [`GET ${BASE}/heygen/catalog`]: (call) => {
      accounts.accountOf(call);
      const people = ['Abigail', 'Daniel', 'Noa', 'Marcus', 'Yael', 'Tom'];
      return {
        body: {
          avatars: people.map((name, at) => ({
            id: `avatar-${at}`,
            name,
            gender: at % 2 ? 'male' : 'female',
          })),
          voices: people.map((name, at) => ({
            id: `voice-${at}`,
            name: `${name}’s voice`,
            language: at % 3 ? 'English' : 'Hebrew',
            gender: at % 2 ? 'male' : 'female',
          })),
        },
      };
    },

    [`GET ${BASE}/credits`]: (call) => ({ body: credits(ownerOf(call)) }),
    [`POST ${BASE}/credits/checkout`]: (call) => {
      const own = ownerOf(call);
      const amount = Number(call.body.amount_cents);
      const checkout_url = errands.begin({
        place: 'checkout',
        what: `$${amount / 100} video credits`,
        finish: () => void (own.balance += amount),
      });
      return { body: { checkout_url } };
    },

    [`GET ${BASE}/ref-media`]: (call) => ({ body: { refs: ownerOf(call).references } }),
    [`POST ${BASE}/ref-media`]: (call) => {
      const own = ownerOf(call);
      own.references = call.body.refs as Reference[];
      return { body: { refs: own.references } };
    },
    [`DELETE ${BASE}/ref-media`]: (call) => {
      const own = ownerOf(call);
      own.references = own.references.filter(({ url }) => url !== call.query.get('url'));
      return { body: { refs: own.references } };
    },
    [`POST ${BASE}/upload-ref`]: async (call) => {
      const own = ownerOf(call);
      const { file } = call.body;
      if (!(file instanceof File)) throw new Refusal(422, 'The file is missing');
      const bytes = new Uint8Array(await file.arrayBuffer());
      const url = `${BASE}/clips/${made.add(file.name.split('.').at(-1) ?? 'bin', file.type, async () => bytes)}`;
      own.references.push({ url, name: file.name, type: file.type.startsWith('audio/') ? 'audio' : 'image' });
      return { body: { refs: own.references } };
    },

    [`POST ${BASE}/generate`]: (call) => begin(call, false),
    [`POST ${BASE}/long-generate`]: (call) => begin(call, true),
    [`GET ${BASE}/jobs`]: (call) => {
      const { jobs } = ownerOf(call);
      const total_usd = jobs.reduce((sum, { charged_usd }) => sum + (Number(charged_usd) || 0), 0);
      return { body: { jobs: jobs.slice(0, Number(call.query.get('limit')) || 80), total_usd } };
    },
    [`DELETE ${BASE}/jobs/{job}`]: (call) => {
      const own = ownerOf(call);
      const job = jobOf(call);
      own.jobs = own.jobs.filter((one) => one !== job);
      return { body: { ok: true } };
    },
    ...campaigns.routes,
    [`GET ${BASE}/clips/{name}`]: ({ ids }) => made.reply(ids.name),

    'GET /api/connections/zernio-tiktok/status': (call) => {
      const account = tikTokOf(call);
      return {
        body: {
          enabled: true,
          configured: true,
          connected: !!account,
          username: account?.username ?? '',
          can_direct_post: !!account && mayPost,
        },
      };
    },
    'GET /api/connections/zernio-tiktok/oauth/url': (call) => {
      const { accounts: connected } = socialOf(businesses.openBusiness(call));
      const url = errands.begin({
        place: 'sign-in',
        what: 'tiktok',
        finish(name = 'Olive Street') {
          mayPost = true;
          if (connected.some(({ platform }) => platform === 'tiktok')) return;
          const username = name.toLowerCase().replaceAll(' ', '');
          connected.push({
            account_id: 'social-tiktok',
            platform: 'tiktok',
            display_name: name,
            username,
            status: 'active',
          });
        },
      });
      return { body: { url } };
    },
    [`POST ${BASE}/jobs/{job}/tiktok-publish`]: (call) => {
      const own = ownerOf(call);
      const job = jobOf(call);
      if (/\bplease fail\b/i.test(asText(call.body.caption)))
        return { body: { status: 'failed', error: 'TikTok didn’t accept this caption.' } };
      const { username } = tikTokAccount(socialOf(businesses.openBusiness(call)));
      const scheduled_for = asText(call.body.scheduled_for);
      const post: Record<string, unknown> = {
        post_id: `post-${job.id}`,
        status: scheduled_for ? 'scheduled' : 'publishing',
        scheduled_for,
        username,
        caption: call.body.caption,
      };
      own.posts.set(job.id, post);
      if (!scheduled_for)
        later(CLIP_MS, () =>
          Object.assign(post, {
            status: 'published',
            platform_post_url: `${server.address}${BASE}/posts/${job.id}`,
          }),
        );
      return { body: { publish_id: post.post_id, status: post.status, scheduled_for } };
    },
    [`GET ${BASE}/jobs/{job}/tiktok-status`]: (call) => ({
      body: ownerOf(call).posts.get(jobOf(call).id) ?? {},
    }),
    [`GET ${BASE}/posts/{job}`]: ({ ids }) => ({ body: `The published video ${ids.job}` }),

    'POST /control/video-access': onPress(({ to }) => controls.openTo((to || 'open') as keyof typeof access)),
    'POST /control/video-admin': onPress(({ admin }) => controls.makeAdmin(!!admin)),
    'POST /control/video-keys': onPress(({ missing }) => controls.loseKeys(!!missing)),
    'POST /control/video-balance': onPress(({ dollars }) => controls.setBalance(Number(dollars) * 100)),
  };

  function saveKey(call: Call) {
    accounts.accountOf(call);
    if (/wrong/i.test(asText(call.body.api_key))) throw new Refusal(400, 'The provider refused this key.');
    lacksKeys = false;
    return { body: { ok: true } };
  }

  const controls = {
    openTo: (to: keyof typeof access) => void (mode = to),
    makeAdmin: (admin: boolean) => void (isAdmin = admin),
    loseKeys: (missing: boolean) => void (lacksKeys = missing),
    /** Sets the balance of the first owner. */
    setBalance(balance: number) {
      const id = 'owner-dana';
      owners.set(id, { ...(owners.get(id) ?? newOwner(id)), balance });
    },
    /** Gives the first owner this many finished videos, for benchmarks. */
    holdVideos(count: number) {
      const own = newOwner('owner-dana');
      own.jobs = Array.from({ length: count }, (_, at) => ({ ...own.jobs[at % 5]!, id: `many-${at}` }));
      owners.set('owner-dana', own);
    },
  };

  const section = () => html`
    <h2>Videos</h2>
    <form method="post" action="/control/video-access">
      The studio is ${mode}:
      ${Object.keys(access).map((name) => html`<button name="to" value="${name}">${name}</button> `)}
    </form>
    <form method="post" action="/control/video-admin">
      The owner is
      <button name="admin" value="yes">an admin</button>
      <button name="admin" value="">a customer</button>
    </form>
    <form method="post" action="/control/video-keys">
      The providers’ keys are
      <button name="missing" value="yes">missing</button>
      <button name="missing" value="">there</button>
    </form>
    <form method="post" action="/control/video-balance">
      <label>Balance in dollars <input name="dollars" type="number" value="1" /></label>
      <button>Set</button>
    </form>
  `;

  return { routes, controls, section, end: stop } satisfies Area;
}
