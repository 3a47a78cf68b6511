// Avatars that visitors talk to: creating, publishing and calling them, and what the owner gets from each call, such as
// a summary.
import { openAppStore } from '../apps/app-store.ts';
import { practiceAccounts } from '../accounts/accounts.ts';
import type { Ground } from '../ground.ts';
import { openMadeFiles } from '../media/made-files.ts';
import { avatarPage } from '../pages/index.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import {
  asText,
  businessOf,
  lostAnswer,
  Refusal,
  timeIn,
  timeNow,
  type Call,
  type Reply,
  type Routes,
} from '../server/routes.ts';
import {
  caseOf,
  conversationDetail,
  conversationRow,
  dailyActions,
  isCase,
  newCall,
  readyCalls,
  requestsOf,
  within,
} from './calls.ts';
import { playerRoutes } from './player.ts';
import { facesOf, providerMedia, stockVoices } from './provider.ts';
import { checkForm, publishIssue, type Config } from './rules.ts';
import { openAvatarStore, type Avatar, type Own } from './store.ts';

const BASE = '/api/avatars';
const packages = [
  { id: 'basic', minutes: 60, cents: 1900 },
  { id: 'business', minutes: 200, cents: 4900 },
  { id: 'pro', minutes: 600, cents: 11_900 },
];
const topup = { minutes: 50, cents: 1450 };
/** A new voice is ready once the app has checked its status this many times. */
const VOICE_CHECKS = 2;

const refusals = [
  'provider_payment_required',
  'provider_busy',
  'provider_rejected',
  'provider_unavailable',
  'avatar_busy',
];

const pageOf = <Item>(all: Item[], { query }: Call, usual: number) => {
  const [page, limit] = [Number(query.get('page')) || 1, Number(query.get('limit')) || usual];
  return { items: all.slice((page - 1) * limit, page * limit), hasMore: page * limit < all.length, page };
};

/** Length in seconds; undefined if it isn't a WAV file. */
function lengthOf(sound: Buffer): number | undefined {
  if (sound.toString('latin1', 0, 4) !== 'RIFF') return undefined;
  return (sound.length - 44) / sound.readUInt32LE(28);
}

export function open({ server, accounts, errands, businesses, shared }: Ground) {
  const store = openAvatarStore(server.address);
  const apps = shared(openAppStore);
  const made = shared(openMadeFiles);
  let isDenied = false;
  let isPartial = false;
  let losesNext = false;
  let nextRefusal = '';
  let nextVoice: 'fails' | 'uncertain' | undefined;

  const ownOf = (call: Call) => store.ownOf(accounts.accountOf(call).id, businessOf(call.headers));
  function avatarOf(call: Call): { own: Own; avatar: Avatar } {
    const own = ownOf(call);
    const avatar = own.avatars.find(({ id }) => id === call.ids.avatar);
    if (!avatar) throw new Refusal(404, 'avatar_not_found');
    return { own, avatar };
  }
  const needsConnection = (own: Own) => {
    if (!own.isConnected) throw new Refusal(409, 'connection_required');
  };
  function refuseIfAsked() {
    const code = nextRefusal;
    nextRefusal = '';
    if (code) throw new Refusal(code === 'provider_payment_required' ? 402 : 409, code);
  }

  /** Wraps the handler of a change, so that `loseNextAnswer` can lose its answer. */
  const changing =
    (change: (call: Call) => unknown): Routes[string] =>
    async (call): Promise<Reply> => {
      const body = await change(call);
      if (!losesNext) return { body };
      losesNext = false;
      return lostAnswer;
    };

  // creating and publishing

  function save(call: Call) {
    const { avatar } = avatarOf(call);
    const config = Object(call.body.config) as Config;
    store.needsRevision(avatar, call.body.revision);
    checkForm(config);
    store.change(avatar, config);
    return store.recordOf(avatar);
  }
  function create(call: Call) {
    const own = ownOf(call);
    checkForm(call.body);
    const avatar = store.newAvatar(call.body);
    own.avatars.unshift(avatar);
    return store.recordOf(avatar);
  }
  function publish(call: Call) {
    const { own, avatar } = avatarOf(call);
    const { config } = avatar;
    if (config.engine !== 'rivedo') needsConnection(own);
    refuseIfAsked();
    const issue = publishIssue(config);
    if (issue) throw new Refusal(422, issue);
    const voice = own.voices.find(({ value }) => value === config.voice_id);
    if (voice && voice.status !== 'completed') throw new Refusal(409, 'voice_not_ready');
    const { publicSeconds, trialSeconds } = own.minutes;
    if (own.isManaged && publicSeconds + trialSeconds <= 0) throw new Refusal(402, 'avatar_minutes_required');
    store.publish(avatar);
    return store.recordOf(avatar);
  }
  function pause(call: Call) {
    const { avatar } = avatarOf(call);
    avatar.status = 'inactive';
    avatar.history.unshift({
      action: 'status_changed',
      revision: avatar.revision,
      created_at: timeNow(),
      fields: [],
    });
    return store.recordOf(avatar);
  }
  function duplicate(call: Call) {
    const { own, avatar } = avatarOf(call);
    store.needsRevision(avatar, call.body.revision);
    const copy = store.newAvatar({ ...avatar.config, name: asText(call.body.name) });
    own.avatars.unshift(copy);
    return store.recordOf(copy);
  }

  async function takePicture(call: Call) {
    accounts.accountOf(call);
    const { file } = call.body;
    if (!(file instanceof File)) throw new Refusal(422, 'image_invalid');
    const bytes = new Uint8Array(await file.arrayBuffer());
    const isPng = bytes[0] === 0x89 && bytes[1] === 0x50;
    if (!isPng && !(bytes[0] === 0xff && bytes[1] === 0xd8) && !/webp/.test(file.type))
      throw new Refusal(422, 'image_invalid');
    if (isPng && Buffer.from(bytes).readUInt32BE(16) < 100) throw new Refusal(422, 'image_dimensions');
    return { url: `${server.address}${BASE}/pictures/${made.add('png', file.type, async () => bytes)}` };
  }

  // voices

  async function takeRecording(call: Call) {
    const { own, avatar } = avatarOf(call);
    const { file, name, consent, revision, request_id, start_seconds, end_seconds } = call.body;
    if (own.voiceRequests.has(asText(request_id))) return store.recordOf(avatar);
    needsConnection(own);
    refuseIfAsked();
    store.needsRevision(avatar, revision);
    if (avatar.config.source !== 'image') throw new Refusal(422, 'voice_image_only');
    if (consent !== 'true') throw new Refusal(422, 'voice_consent_required');
    if (!(file instanceof File)) throw new Refusal(422, 'voice_invalid_audio');
    const length = lengthOf(Buffer.from(await file.arrayBuffer()));
    const [start, end] = [Number(start_seconds ?? 0), Number(end_seconds ?? length ?? 60)];
    if (length !== undefined && length < 10) throw new Refusal(422, 'voice_sample_duration');
    if (end - start < 10 || end - start > 180 || (length !== undefined && end > length + 0.1))
      throw new Refusal(422, 'voice_invalid_selection');
    if (nextVoice === 'uncertain') {
      avatar.isVoiceUncertain = true;
      nextVoice = undefined;
      throw new Refusal(502, 'provider_confirmation_required');
    }
    own.voiceRequests.add(asText(request_id));
    const value = `voice-own-${own.voices.length + 1}`;
    own.voices.unshift({ value, name: asText(name), kind: 'user', status: 'training', checks: 0 });
    store.change(avatar, { ...avatar.config, voice_id: value, voice_name: '' });
    return store.recordOf(avatar);
  }
  function voiceOf(call: Call) {
    const { own, avatar } = avatarOf(call);
    const voice = own.voices.find(({ value }) => value === avatar.config.voice_id);
    if (!voice) throw new Refusal(404, 'voice_not_found');
    if (++voice.checks >= VOICE_CHECKS && voice.status === 'training')
      voice.status = nextVoice === 'fails' ? 'error' : 'completed';
    if (voice.status === 'error') nextVoice = undefined;
    const { value, status, name } = voice;
    return { body: { value, status, name, created_at: timeIn(-0.05) } };
  }

  // call minutes

  function minutes(call: Call) {
    const own = ownOf(call);
    const { publicSeconds, trialSeconds, package: current, usage } = own.minutes;
    return {
      body: {
        managed: own.isManaged,
        balance: {
          public_seconds: publicSeconds,
          trial_seconds: trialSeconds,
          package: current || null,
          period_end: timeIn(17 * 24),
        },
        currency: 'usd',
        packages,
        topup,
        can_buy: true,
        paid_plan: true,
        visitor_calls_a_day: 5,
        usage: usage
          .slice(0, 12)
          .map(({ at, seconds }) => ({ ended_at: new Date(at).toISOString(), seconds })),
      },
    };
  }
  function checkout(call: Call) {
    const { minutes: balance } = ownOf(call);
    const wanted = packages.find(({ id }) => id === call.body.package);
    if (call.body.kind === 'package' && !wanted) throw new Refusal(422, 'package_unknown');
    const bought = wanted ?? topup;
    const finish = () => {
      balance.publicSeconds += bought.minutes * 60;
      if (wanted) balance.package = wanted.id;
    };
    return { checkout_url: errands.begin({ place: 'checkout', what: `${bought.minutes} minutes`, finish }) };
  }

  // what visitors have left for the owner in their calls

  const activity = (call: Call) => {
    const { avatar } = avatarOf(call);
    const all = avatar.calls.flatMap(requestsOf);
    const from = call.query.get('before')
      ? all.findIndex(({ id }) => id === call.query.get('before')) + 1
      : 0;
    const limit = Number(call.query.get('limit')) || 50;
    const items = all.slice(from, from + limit);
    return { body: { items, next_cursor: from + limit < all.length ? items.at(-1)?.id : null } };
  };
  function resolve(call: Call) {
    const { avatar } = avatarOf(call);
    const past = avatar.calls.find(({ id }) => call.ids.item === `${id}-handoff`);
    if (!past) throw new Refusal(404, 'activity_not_found');
    past.handoff = 'resolved';
    return { item: requestsOf(past).find(({ id }) => id === call.ids.item) };
  }
  function operations(call: Call) {
    const { avatar } = avatarOf(call);
    const days = Number(call.query.get('days')) || 30;
    const calls = avatar.calls.filter(within(days));
    const cases = calls.filter(isCase).map(caseOf);
    return {
      body: {
        cases,
        totals: {
          cases: cases.length,
          contacts: cases.filter(({ contact }) => contact).length,
          failures: cases.reduce((sum, { failures }) => sum + failures, 0),
          needs_attention: cases.filter(
            ({ needs_attention, failures, review }) =>
              review.status !== 'closed' && (needs_attention || failures > 0),
          ).length,
        },
        partial: isPartial,
        legacy_captures: 0,
        daily: dailyActions(calls, days),
      },
    };
  }
  const pastCall = (call: Call) => {
    const found = avatarOf(call).avatar.calls.find(({ id }) => id === call.ids.conversation);
    if (!found) throw new Refusal(404, 'conversation_not_found');
    return found;
  };
  function review(call: Call) {
    const past = pastCall(call);
    const { revision, status, note, follow_up_at } = call.body;
    if (revision !== past.review.revision) throw new Refusal(409, 'stale_revision');
    past.review = {
      status: asText(status),
      note: asText(note),
      follow_up_at: asText(follow_up_at) || null,
      revision: past.review.revision + 1,
    };
    return { review: past.review };
  }
  const overview = (call: Call) => ({
    body: {
      avatars: ownOf(call).avatars.map((avatar) => {
        const { calls } = avatar;
        return {
          id: avatar.id,
          image_url: store.imageOf(avatar) || undefined,
          conversations: calls.length,
          ended: calls.filter(({ status }) => status === 'ended').length,
          leads: calls.filter(({ capture }) => capture).length,
          active: calls.filter(({ status }) => status === 'active').length,
          needs_attention: calls.filter(({ handoff }) => handoff === 'needs_attention').length,
          conversation_status: isPartial ? 'partial' : 'complete',
          leads_status: isPartial ? 'partial' : 'complete',
        };
      }),
      sampled_at: timeNow(),
      provider: { status: isPartial ? 'partial' : 'ready' },
    },
  });

  // pages on which visitors meet avatars

  function makeLandingPage(call: Call) {
    const { avatar } = avatarOf(call);
    store.needsRevision(avatar, call.body.revision);
    const { status } = store.recordOf(avatar).sharing;
    if (status === 'origin_restricted') throw new Refusal(409, 'avatar_origin_restricted');
    if (status !== 'ready') throw new Refusal(409, 'avatar_publish_required');
    if (!avatar.landingAppId) {
      const { id: owner_id } = accounts.accountOf(call);
      avatar.landingAppId = `app_${store.newId()}`;
      apps.appsOf(owner_id, businessOf(call.headers)).unshift({
        id: avatar.landingAppId,
        name: `Meet ${asText(avatar.config.name)}`,
        published: false,
        access_role: 'owner',
        owner_id,
        updated_date: timeNow(),
      });
    }
    return { app_id: avatar.landingAppId };
  }
  /** Records a call that a visitor has just had with an avatar. */
  function talk({ ids }: Call): Reply {
    const found = store.findPublic(ids.avatar);
    if (!found || found.avatar.status !== 'active') throw new Refusal(404, 'This avatar isn’t available');
    const call = newCall(asText(found.avatar.published?.config.greeting));
    found.avatar.calls.unshift(call);
    store.spend(found.own, call);
    return { headers: { 'access-control-allow-origin': '*' }, body: { ok: true } };
  }
  function publicPage(call: Call): Reply {
    const config = store.findPublic(call.ids.avatar)?.avatar.published?.config;
    if (!config) return avatarPage(call);
    const { text } = html`<h1>${asText(config.name)}</h1>
      <h2 id="greeting">${asText(config.greeting)}</h2>
      <button
        onclick="this.disabled = true; fetch(location.pathname + '/calls', { method: 'POST' }).then(() => (this.textContent = 'The call has ended'))"
      >
        Start conversation
      </button>`;
    return avatarPage(call, text);
  }

  const routes: Routes = {
    [`GET ${BASE}`]: (call) => {
      const own = ownOf(call);
      if (isDenied) throw new Refusal(403, 'avatar_access_denied');
      return {
        body: {
          avatars: own.avatars.map(store.recordOf),
          connected: own.isConnected,
          managed: own.isManaged,
          rivedo_available: own.isManaged,
        },
      };
    },
    [`POST ${BASE}`]: changing(create),
    [`POST ${BASE}/connection`]: (call) => {
      const own = ownOf(call);
      if (!asText(call.body.api_key).startsWith('tavus-')) throw new Refusal(422, 'connection_invalid');
      own.isConnected = true;
      return { body: { connected: true } };
    },
    [`POST ${BASE}/readiness`]: (call) => {
      ownOf(call);
      const issue = publishIssue(call.body);
      return { body: { ready: !issue, issue } };
    },
    [`GET ${BASE}/overview`]: overview,
    [`GET ${BASE}/faces`]: (call) => {
      needsConnection(ownOf(call));
      const all = facesOf(server.address);
      return { body: { faces: pageOf(all, call, 24).items, total: all.length } };
    },
    [`GET ${BASE}/voices`]: (call) => {
      const own = ownOf(call);
      needsConnection(own);
      const all = call.query.get('source') === 'user' ? own.voices : stockVoices(server.address);
      return { body: { voices: pageOf(all, call, 12).items, total: all.length } };
    },
    [`GET ${BASE}/action-agents`]: (call) => {
      ownOf(call);
      const agents = businesses.agentsOf(call).slice(0, 4);
      return {
        body: { agents: agents.map(({ id, name, role }) => ({ id, name, description: role ?? '' })) },
      };
    },
    [`POST ${BASE}/image`]: changing(takePicture),
    [`GET ${BASE}/pictures/{file}`]: ({ ids }) => made.reply(ids.file),
    [`PUT ${BASE}/{avatar}`]: changing(save),
    [`POST ${BASE}/{avatar}/publish`]: changing(publish),
    [`POST ${BASE}/{avatar}/pause`]: changing(pause),
    [`POST ${BASE}/{avatar}/duplicate`]: changing(duplicate),
    [`POST ${BASE}/{avatar}/voice`]: changing(takeRecording),
    [`GET ${BASE}/{avatar}/voice`]: voiceOf,
    [`POST ${BASE}/{avatar}/landing-page`]: changing(makeLandingPage),
    [`GET ${BASE}/{avatar}/config-history`]: (call) => ({
      body: { items: avatarOf(call).avatar.history, partial: false },
    }),
    [`GET ${BASE}/{avatar}/activity`]: activity,
    [`POST ${BASE}/{avatar}/activity/{item}/resolve`]: changing(resolve),
    [`GET ${BASE}/{avatar}/conversations`]: (call) => {
      const { items, hasMore, page } = pageOf(avatarOf(call).avatar.calls, call, 20);
      return { body: { conversations: items.map(conversationRow), next_page: hasMore ? page + 1 : null } };
    },
    [`GET ${BASE}/{avatar}/conversations/{conversation}`]: (call) => ({
      body: conversationDetail(pastCall(call)),
    }),
    [`GET ${BASE}/{avatar}/operations`]: operations,
    [`PUT ${BASE}/{avatar}/operations/{conversation}`]: changing(review),
    [`GET ${BASE}/minutes`]: minutes,
    [`POST ${BASE}/minutes/checkout`]: changing(checkout),
    [`POST ${BASE}/minutes/portal`]: (call) => {
      ownOf(call);
      return { body: { url: errands.begin({ place: 'billing-portal', what: 'minutes', finish() {} }) } };
    },
    'GET /avatar/{avatar}': publicPage,
    'POST /avatar/{avatar}/calls': talk,
    ...providerMedia,
    ...playerRoutes(),
    'POST /control/avatars': onPress(({ refuse, voice, spent, denied, partial, lose }) => {
      if (refuse) controls.refuseNext(refuse);
      if (voice) controls.nextVoice(voice as 'fails');
      if (spent) controls.setMinutes(0);
      if (denied) controls.denyAccess(denied === 'yes');
      if (partial) controls.reportInPart(partial === 'yes');
      if (lose) controls.loseNextAnswer();
    }),
  };

  const first = () => store.ownOf(practiceAccounts[0]!.id);
  const named = (name: string) => first().avatars.find(({ config }) => config.name === name)!;
  const controls = {
    /** The next publishing or voice is refused with this code. */
    refuseNext: (code: string) => void (nextRefusal = code),
    nextVoice: (how: 'fails' | 'uncertain') => void (nextVoice = how),
    /** The next change is made, but its answer is lost. */
    loseNextAnswer: () => void (losesNext = true),
    denyAccess: (denied: boolean) => void (isDenied = denied),
    reportInPart: (partial: boolean) => void (isPartial = partial),
    /** Sets the minutes that the first owner has left. */
    setMinutes: (left: number) =>
      void Object.assign(first().minutes, { publicSeconds: left * 60, trialSeconds: 0 }),
    saveElsewhere(name: string, change: Config) {
      const avatar = named(name);
      store.change(avatar, { ...avatar.config, ...change });
    },
    reviewElsewhere(name: string, conversation: string, note: string) {
      const past = named(name).calls.find(({ id }) => id === conversation)!;
      past.review = { ...past.review, note, revision: past.review.revision + 1 };
    },
    addMany(count: number) {
      const [model] = first().avatars;
      for (let at = 1; at <= count; at++)
        first().avatars.push({ ...store.newAvatar({ ...model!.config, name: `Host number ${at}` }) });
    },
    addCalls: (name: string, count: number) => void named(name).calls.push(...readyCalls(count, 500)),
    avatars: (ownerId = practiceAccounts[0]!.id) => store.ownOf(ownerId).avatars,
  };

  const section = () => html`
    <h2>Avatars</h2>
    <p>
      <a href="${server.secondAddress}/practice/avatars/website">A small website</a> that takes the code of an
      avatar.
    </p>
    <form method="post" action="/control/avatars">
      The next publish or voice is refused:
      ${refusals.map((code) => html`<button name="refuse" value="${code}">${code}</button>`)}
    </form>
    <form method="post" action="/control/avatars">
      The next voice <button name="voice" value="fails">fails</button>
      <button name="voice" value="uncertain">is uncertain</button>
      <button name="lose" value="yes">The next change’s answer is lost</button>
      <button name="spent" value="yes">No minutes left</button>
    </form>
    <form method="post" action="/control/avatars">
      Access <button name="denied" value="yes">denied</button>
      <button name="denied" value="no">given</button> Figures
      <button name="partial" value="yes">in part</button> <button name="partial" value="no">whole</button>
    </form>
  `;
  return { routes, controls, section } satisfies Area;
}
