// The social hub: content on its way from an idea to a post on social networks. The producer, an AI program of the
// owner that makes new versions, and the content agent work on it.
import type { Business } from '../businesses/businesses.ts';
import type { Ground } from '../ground.ts';
import { entitlement, namesInHub, openSocialAccounts } from '../connections/social-accounts.ts';
import { largeBusiness } from '../businesses/large-business.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, Refusal, timeNow, type Call, type Reply, type Routes } from '../server/routes.ts';
import { openTimers } from '../server/timers.ts';
import {
  addRule,
  addStyle,
  brainOf,
  brainOfItem,
  changeRule,
  changeStyle,
  learnFrom,
  ruleOf,
  stylesOf,
} from './brain.ts';
import { addComment, answerOf, newMessage, type Attached } from './content-agent.ts';
import { openAudience } from './audience.ts';
import { fixFile, isPicture, problemsOf, takes } from './check.ts';
import { openFiles, type MediaFacts } from './files.ts';
import { limitsCatalog } from './limits.ts';
import { listed, openPosts } from './posts.ts';
import { largeHub, readyHub, readyVideo } from './ready-content.ts';
import {
  addVersion,
  currentVersion,
  emptyHub,
  itemRecord,
  newItem,
  readyVersions,
  roundsOf,
  takeIn,
  touch,
  type Hub,
  type Item,
  type Kind,
  type Message,
  type Stage,
} from './records.ts';
import { insightsOf, libraryOf } from './results.ts';
import { openUpdates } from './updates.ts';

const BASE = '/api/content';
const ANSWER_MS = 1200;
const LEARNING_MS = 2000;
const PRODUCING_MS = 8000;
const FAST_IMPORT_MS = 1500;

const texts = (value: unknown) => (Array.isArray(value) ? value.map(asText) : []);

export function open({ accounts: { accountOf }, businesses, errands, shared }: Ground) {
  const socialOf = shared(openSocialAccounts);
  const ownBusinesses = new WeakMap<Hub, Business>();
  let isOpenToOwner = true;
  let hasCheck = true;
  let learning = 0;
  const hubs = new Map<string, Hub>();
  const files = openFiles();
  const chatFiles = new Map<string, Attached>();
  const { later, stop } = openTimers();

  function hubOf(call: Call): Hub {
    const business = businesses.openBusiness(call);
    if (!isOpenToOwner)
      throw new Refusal(403, { code: 'content_disabled', message: 'Not open on this account' });
    const hub = hubFor(business.id);
    ownBusinesses.set(hub, business);
    return hub;
  }
  function hubFor(business: string) {
    const ready =
      { 'business-bakery': readyHub, [largeBusiness.id]: () => largeHub(500) }[business] ?? emptyHub;
    const hub = hubs.get(business) ?? ready();
    hubs.set(business, hub);
    return hub;
  }

  const socialAccounts = (hub: Hub) => socialOf(ownBusinesses.get(hub)!);
  const accountsOf = (hub: Hub) =>
    socialAccounts(hub).accounts.map((one) => (one.platform === 'x' ? { ...one, platform: 'twitter' } : one));

  /**
   * The hub's social accounts. If the hub has several businesses and no TikTok account, a TikTok account is added that
   * is only planned, not connected yet.
   */
  function accountsAnswer(hub: Hub) {
    const accounts = accountsOf(hub).map(({ status, ...one }) => ({
      ...one,
      status: status === 'active' ? 'connected' : status,
    }));
    const isPlanned = hub.businesses.length > 1 && !accounts.some(({ platform }) => platform === 'tiktok');
    const planned = {
      ...{
        account_id: 'planned-tiktok',
        platform: 'tiktok',
        display_name: 'Olive Street',
        username: 'olivestreet',
      },
      ...{ status: '', planned: true },
    };
    return {
      available: true,
      accounts: isPlanned ? [...accounts, planned] : accounts,
      slots: entitlement(socialAccounts(hub)),
      platforms: namesInHub,
    };
  }

  function itemOf(hub: Hub, id = ''): Item {
    const item = hub.items.find((one) => one.id === id);
    if (!item) throw new Refusal(404, 'Content not found');
    return item;
  }

  const tell = (hub: Hub, item: Item, kind: string, facts: Record<string, unknown>) =>
    hub.messages.push(
      newMessage({
        ...{ role: 'system', kind, item_id: item.id, business_id: item.business_id },
        facts: { title: item.title, ...facts },
      }),
    );

  /** Adds an item's next version, as if the owner's Claude had uploaded it, and marks all open comments as fixed. */
  function produce(hub: Hub, item: Item) {
    const seed = 1 + (item.versions.length % 6);
    const version = addVersion(item, {
      ...readyVideo(seed),
      source: 'mcp',
      note: 'The comments are in',
      filename: `version-${item.versions.length + 1}.mp4`,
    });
    const open = item.comments.filter(({ status }) => status === 'open');
    for (const comment of open) {
      comment.status = 'addressed';
      comment.addressed_version_number = version.number;
      comment.reply = 'Fixed in this version.';
    }
    tell(hub, item, 'version_ready', { number: version.number, source: 'mcp' });
    if (open.length) tell(hub, item, 'addressed', { number: version.number, count: open.length });
    return version;
  }

  function commented(hub: Hub, item: Item, comment: ReturnType<typeof addComment>) {
    learning++;
    later(LEARNING_MS, () => {
      learning--;
      learnFrom(hub, item, comment);
    });
    // a video's next version comes by itself, except in tests, where what the owner does in the browser doesn't end by
    // itself either
    if (errands.endThemselvesAfter() === undefined || item.kind !== 'video') return;
    later(PRODUCING_MS, () => item.comments.some(({ status }) => status === 'open') && produce(hub, item));
  }

  /** Turns a complete file into a version; one that can't be read becomes a failed version. */
  async function versionFrom(owner: string, item: Item, path: string, filename: string, note: string) {
    const own = { filename, note };
    try {
      return addVersion(item, { ...(await files.readMedia(owner, path, filename)), ...own });
    } catch (failure) {
      const error = String(Object(failure).message);
      return addVersion(item, { ...own, state: 'failed', error, media_type: '', media_url: '' });
    }
  }
  const outcome = ({ id, number, state, error }: ReturnType<typeof addVersion>) => ({
    id,
    number,
    state,
    error,
  });

  async function importVersion(call: Call): Promise<Reply> {
    const item = itemOf(hubOf(call), call.ids.item);
    const { id: owner } = accountOf(call);
    const link = asText(call.body.url);
    const address = URL.canParse(link) ? new URL(link) : undefined;
    if (!address || !['127.0.0.1', 'localhost'].includes(address.hostname))
      throw new Refusal(422, 'This link doesn’t lead to a file. / הקישור הזה לא מוביל לקובץ.');
    const answer = await fetch(address).catch(() => undefined);
    if (!answer?.ok)
      throw new Refusal(
        422,
        'The file couldn’t be downloaded from this link. / לא ניתן להוריד את הקובץ מהקישור הזה.',
      );
    const filename = decodeURIComponent(address.pathname.split('/').at(-1) ?? '') || 'file';
    const waiting = addVersion(item, {
      ...{ state: 'uploading', filename, note: asText(call.body.note), media_type: '', media_url: '' },
    });
    const arriving = answer
      .bytes()
      .then((bytes) => files.keep(filename, bytes))
      .then((path) => files.readMedia(owner, path, filename))
      .then(
        (media: MediaFacts) => takeIn(item, Object.assign(waiting, media, { state: 'ready' })),
        (failure: Error) => void Object.assign(waiting, { state: 'failed', error: failure.message }),
      );
    const isHere = await Promise.race([
      arriving.then(() => true),
      new Promise<boolean>((tooSlow) => later(FAST_IMPORT_MS, () => tooSlow(false))),
    ]);
    return { body: { state: isHere ? 'complete' : 'uploading', version: outcome(waiting), filename } };
  }

  /**
   * Makes a new version of an item, a piece of content, with a corrected file. The version exists at once, and is ready
   * when its file is.
   */
  function fix(call: Call): Reply {
    const item = itemOf(hubOf(call), call.ids.item);
    const { id: owner } = accountOf(call);
    const from = item.versions.find(({ id }) => id === call.ids.version);
    if (!from) throw new Refusal(404, 'Version not found');
    const action = asText(call.body.action);
    const made = addVersion(item, {
      ...{ state: 'processing', note: action, media_type: '', media_url: '' },
    });
    void files
      .pathOf(from.media_url)
      .then((path) => fixFile(path ?? '', action, Object(call.body.params), !isPicture(from)))
      .then((path) => files.readMedia(owner, path, path))
      .then(
        (media: MediaFacts) => {
          const { stage } = item;
          takeIn(item, Object.assign(made, media, { state: 'ready' }));
          item.stage = stage; // a fix doesn't send an approved item back to review
        },
        (failure: Error) => void Object.assign(made, { state: 'failed', error: failure.message }),
      );
    return { body: { version: outcome(made) } };
  }

  function preview(call: Call): Reply {
    const hub = hubOf(call);
    const item = itemOf(hub, call.ids.item);
    const platform = call.query.get('platform') ?? '';
    const copy =
      item.copy.find((one) => one.platform === platform) ??
      item.copy.find((one) => one.platform === 'default');
    const shown =
      readyVersions(item).find(({ id }) => id === item.approved_version_id) ?? currentVersion(item);
    const hashtags = copy?.hashtags.map((word) => `#${word}`).join(' ');
    return {
      body: {
        caption: copy
          ? [copy.hook, copy.caption, copy.cta, copy.link, hashtags].filter(Boolean).join('\n\n')
          : '',
        kind: item.kind,
        approved: shown ? shown.id === item.approved_version_id : item.stage === 'approved',
        account: accountsOf(hub).find(
          (one) =>
            one.platform === platform && [one.account_id, ''].includes(call.query.get('account_id') ?? ''),
        ),
        version: shown,
      },
    };
  }

  function answerLater(hub: Hub, message: Message) {
    later(ANSWER_MS, () => {
      const item =
        hub.items.find(({ id }) => id === message.item_id) ??
        hub.items.findLast(
          (one) => one.stage === 'review' && one.business_id === message.business_id && currentVersion(one),
        );
      const attached = message.attachments.flatMap(({ file_id }) => chatFiles.get(file_id) ?? []);
      const answer = answerOf({ hub, message, item, attached });
      message.state = answer ? 'done' : 'failed';
      touch(message);
      if (!answer) return;
      const { body, action } = answer;
      const { business_id, item_id } = message;
      hub.messages.push(newMessage({ role: 'assistant', business_id, item_id, body, actions: [action] }));
    });
  }

  function decide(call: Call): Reply {
    const hub = hubOf(call);
    const message = hub.messages.find(({ id }) => id === call.ids.message);
    const proposal = message?.actions[Number(call.ids.index)];
    if (!message || !proposal) throw new Refusal(404, 'Proposal not found');
    if (proposal.state !== 'open')
      throw new Refusal(409, { code: 'proposal_closed', message: 'This proposal was already answered' });
    proposal.state = call.body.accept ? 'accepted' : 'dismissed';
    touch(message);
    if (call.body.accept) carryOut(hub, proposal);
    return { body: { message } };
  }

  function carryOut(
    hub: Hub,
    { type, item_id, version_number, platform, scheduled_at }: Record<string, unknown>,
  ) {
    const item = itemOf(hub, asText(item_id));
    if (type === 'propose_approval') {
      const version = item.versions.find(({ number }) => number === version_number);
      if (version) approve(hub, item, version.id);
      return;
    }
    const network = asText(platform);
    const format =
      (['post', 'reel', 'story'] as const).find((one) => takes(network, one, item.kind)) ?? 'post';
    posts.plan(hub, item, { platform: network, account_id: '', format, scheduled_at: asText(scheduled_at) });
  }

  function approve(hub: Hub, item: Item, version: string) {
    const approved = readyVersions(item).find(({ id }) => id === version);
    if (!approved && item.kind !== 'text') throw new Refusal(422, 'This version can’t be approved.');
    Object.assign(item, { stage: 'approved', approved_version_id: approved?.id ?? '' });
    touch(item);
    if (approved) tell(hub, item, 'approved', { number: approved.number });
  }

  const read =
    (answer: (hub: Hub, call: Call) => unknown) =>
    (call: Call): Reply => ({
      body: answer(hubOf(call), call) ?? { ok: true },
    });
  const filterOf = ({ query }: Call) => ({
    businesses: listed(query.get('business')),
    platform: query.get('platform') ?? '',
  });

  const posts = openPosts({
    ...{ hubs, hubOf, itemOf, accountsOf, later },
    onPublished: (hub, post) => void audience.addComment(hub, post, 'Saved this one!', 'Tamar Golan'),
  });
  const audience = openAudience(hubOf);
  const updates = openUpdates(hubOf);

  const routes: Routes = {
    ...posts.routes,
    ...audience.routes,
    ...updates.routes,
    [`GET ${BASE}/settings`]: read(({ settings }) => settings),
    [`PATCH ${BASE}/settings`]: read(({ settings }, { body }) =>
      Object.assign(settings, body, body.autopublish && !settings.autopublish && { since: posts.now() }),
    ),
    [`GET ${BASE}/accounts`]: read(accountsAnswer),
    [`GET ${BASE}/limits`]: read(() => limitsCatalog),
    [`GET ${BASE}/businesses`]: read(({ businesses: all, items }) => ({
      businesses: all.map((one) => ({
        ...one,
        content_count: items.filter(({ business_id }) => business_id === one.id).length,
      })),
    })),
    [`POST ${BASE}/businesses`]: read(({ businesses: all }, { body }) => {
      const name = asText(body.name).trim();
      if (all.some((one) => one.name === name))
        throw new Refusal(409, 'A business with this name exists. / כבר יש עסק בשם הזה.');
      const business = { id: `business-${all.length + 1}`, name };
      all.push(business);
      return { business };
    }),

    [`GET ${BASE}/items`]: read(({ items }, call) => {
      const { businesses: wanted, platform } = filterOf(call);
      const words = (call.query.get('q') ?? '').toLowerCase();
      const texts = ({ title, brief, copy, comments }: Item) =>
        [title, brief, ...copy.map(({ caption }) => caption), ...comments.map(({ body }) => body)].join('\n');
      const found = items.filter(
        (item) =>
          (!wanted.length || wanted.includes(item.business_id)) &&
          (!platform || item.platforms.includes(platform)) &&
          texts(item).toLowerCase().includes(words),
      );
      return {
        items: found.sort((one, other) => other.updated_at.localeCompare(one.updated_at)).map(itemRecord),
      };
    }),
    [`POST ${BASE}/items`]: read(({ items }, { body }) => {
      const title = asText(body.title).trim();
      if (!title) throw new Refusal(422, 'A title is needed.');
      const item = newItem({
        title,
        kind: (asText(body.kind) || 'video') as Kind,
        business_id: asText(body.business_id) || 'default',
        platforms: texts(body.platforms),
        brief: asText(body.brief),
        messages: texts(body.messages),
        rating: Number(body.rating) || 0,
      });
      items.push(item);
      return { item: itemRecord(item) };
    }),
    [`GET ${BASE}/items/{item}`]: read((hub, { ids }) => {
      const item = itemOf(hub, ids.item);
      return {
        item: itemRecord(item),
        versions: item.versions,
        comments: item.comments,
        copy: item.copy,
        slots: hub.posts.filter(({ item_id }) => item_id === item.id),
        rounds: roundsOf(item),
      };
    }),
    [`PATCH ${BASE}/items/{item}`]: read((hub, { ids, body }) => {
      const item = itemOf(hub, ids.item);
      const isEditable = ['idea', 'production', 'review', 'archived'].includes(asText(body.stage));
      if (body.stage !== undefined && !isEditable) throw new Refusal(422, 'This stage can’t be set by hand.');
      const changes = [
        'title',
        'brief',
        'messages',
        'tags',
        'platforms',
        'rating',
        'business_id',
        'kind',
        'style_id',
      ];
      for (const name of changes) if (name in body) Object.assign(item, { [name]: body[name] });
      if (isEditable) item.stage = body.stage as Stage;
      touch(item);
      return { item: itemRecord(item) };
    }),
    [`POST ${BASE}/items/{item}/approve`]: read((hub, { ids, body }) =>
      approve(hub, itemOf(hub, ids.item), asText(body.version_id)),
    ),
    [`POST ${BASE}/items/{item}/comments`]: read((hub, { ids, body }) => {
      const item = itemOf(hub, ids.item);
      const comment = addComment(item, {
        version_id: asText(body.version_id),
        body: asText(body.body),
        t_seconds: typeof body.t_seconds === 'number' ? body.t_seconds : null,
      });
      commented(hub, item, comment);
      return { comment };
    }),
    [`PATCH ${BASE}/comments/{comment}`]: read(({ items }, { ids, body }) => {
      const item = items.find(({ comments }) => comments.some(({ id }) => id === ids.comment));
      const comment = item?.comments.find(({ id }) => id === ids.comment);
      if (!item || !comment) throw new Refusal(404, 'Comment not found');
      comment.status = body.status === 'resolved' ? 'resolved' : 'open';
      touch(item);
      return { comment };
    }),
    [`PUT ${BASE}/items/{item}/copy/{platform}`]: read((hub, { ids: { item: id, platform = '' }, body }) => {
      const item = itemOf(hub, id);
      item.copy = item.copy.filter((one) => one.platform !== platform);
      item.copy.push({
        platform,
        hook: asText(body.hook),
        caption: asText(body.caption),
        cta: asText(body.cta),
        link: asText(body.link),
        hashtags: texts(body.hashtags),
        updated_at: timeNow(),
      });
    }),
    [`PUT ${BASE}/items/{item}/slides`]: read((hub, { ids, body }) => {
      const item = itemOf(hub, ids.item);
      const known = readyVersions(item).map(({ id }) => id);
      const wanted = texts(body.version_ids);
      if (wanted.some((id) => !known.includes(id)))
        throw new Refusal(409, 'A slide is missing. / חסרה שקופית.');
      item.slides = wanted;
      touch(item);
    }),
    [`GET ${BASE}/items/{item}/preview`]: preview,
    [`POST ${BASE}/check`]: async (call) => {
      const item = itemOf(hubOf(call), asText(call.body.item_id));
      if (!hasCheck) throw new Refusal(404, 'Not Found');
      const { platform, format } = call.body;
      return { body: { problems: await problemsOf(item, asText(platform), asText(format), files) } };
    },
    [`POST ${BASE}/items/{item}/versions/{version}/fix`]: fix,
    [`GET ${BASE}/items/{item}/brain`]: read((hub, { ids }) => brainOfItem(hub, itemOf(hub, ids.item))),
    [`POST ${BASE}/items/{item}/import`]: importVersion,
    [`POST ${BASE}/items/{item}/uploads`]: read((hub, call) => {
      const item = itemOf(hub, call.ids.item);
      const { filename, size_bytes, note } = call.body;
      const { id: owner } = accountOf(call);
      return files.begin(owner, asText(filename), Number(size_bytes), async (path, name) => ({
        version: outcome(await versionFrom(owner, item, path, name, asText(note))),
      }));
    }),
    [`PUT ${BASE}/uploads/{upload}`]: (call) => files.takePiece(accountOf(call).id, call),
    [`GET ${BASE}/files/{file}`]: (call) => files.serve(accountOf(call).id, call),

    [`GET ${BASE}/library`]: read((hub, call) => ({
      entries: libraryOf(hub, filterOf(call), Number(call.query.get('days')), call.query.get('q') ?? ''),
    })),
    [`GET ${BASE}/insights`]: read((hub, call) => ({
      groups: insightsOf(hub, filterOf(call), call.query.get('tz') ?? ''),
    })),

    [`GET ${BASE}/brain`]: read((hub, call) => brainOf(hub, filterOf(call).businesses, learning)),
    [`GET ${BASE}/brain/rules/{rule}/evidence`]: read((hub, { ids }) => ({
      evidence: ruleOf(hub, ids.rule).evidence,
    })),
    [`POST ${BASE}/brain/rules`]: read(addRule),
    [`PATCH ${BASE}/brain/rules/{rule}`]: read(changeRule),
    [`GET ${BASE}/styles`]: read((hub, call) => ({ styles: stylesOf(hub, filterOf(call).businesses) })),
    [`POST ${BASE}/styles`]: read((hub, { body }) => addStyle(hub, body)),
    [`PATCH ${BASE}/styles/{style}`]: read(changeStyle),

    [`GET ${BASE}/chat`]: read(({ messages }, { query }) => {
      const [item, after] = [query.get('item'), query.get('after') ?? ''];
      return {
        messages: messages.filter(
          (one) =>
            one.business_id === query.get('business') &&
            (!item || one.item_id === item) &&
            one.updated_at > after,
        ),
      };
    }),
    [`POST ${BASE}/chat`]: read((hub, { body }) => {
      const attachments = texts(body.attachments).map((file_id) => ({
        file_id,
        name: chatFiles.get(file_id)?.name ?? '',
      }));
      const message = newMessage({
        role: 'owner',
        business_id: asText(body.business_id),
        body: asText(body.body),
        item_id: asText(body.item_id) || null,
        state: 'pending',
        attachments,
      });
      hub.messages.push(message);
      answerLater(hub, message);
      return { message };
    }),
    [`POST ${BASE}/chat/{message}/proposals/{index}`]: decide,
    [`POST ${BASE}/chat/files`]: async (call) => {
      const { id: owner } = accountOf(call);
      const { file } = call.body;
      if (!(file instanceof File)) throw new Refusal(422, 'The file is missing');
      const path = await files.keep(file.name, new Uint8Array(await file.arrayBuffer()));
      const media = await files.readMedia(owner, path, file.name).catch(() => undefined);
      const file_id = `file-${chatFiles.size + 1}`;
      chatFiles.set(file_id, { name: file.name, media });
      return { body: { file: { file_id, name: file.name, kind: media ? 'media' : 'document' } } };
    },
    'POST /control/social-produce': onPress(() => void controls.produce()),
    'POST /control/social-resume': onPress(() => controls.resumeNextAt(0)),
    'POST /control/social-clock': onPress(({ minutes }) => controls.moveClock(Number(minutes) * 60_000)),
    'POST /control/social-comment': onPress(({ text = '', author }) => {
      controls.comment(text, author || undefined);
    }),
    'POST /control/social-message': onPress(({ text = '' }) => controls.message(text)),
    'POST /control/social-check': onPress(({ offered }) => controls.offerCheck(!!offered)),
    'POST /control/social-access': onPress(({ open }) => controls.openToOwner(!!open)),
  };

  function latestOut(title: string) {
    for (const hub of hubs.values()) {
      const post = hub.posts
        .filter(({ status, item_id }) => status === 'published' && itemOf(hub, item_id).title.includes(title))
        .toSorted((one, other) => one.published_at.localeCompare(other.published_at))
        .at(-1);
      if (post) return { hub, post };
    }
    throw new Error('No post has gone out');
  }

  const controls = {
    /** Adds an item's next version, as if Claude had uploaded it; by default for the latest item with open comments. */
    produce(id?: string) {
      for (const hub of hubs.values()) {
        const item = hub.items.findLast((one) =>
          id ? one.id === id : one.stage === 'review' && one.comments.some(({ status }) => status === 'open'),
        );
        if (item) return produce(hub, item).number;
      }
      throw new Error('No item is waiting for a version');
    },
    /** Refuses the next piece of an upload. The app then has to continue from the byte with this number. */
    resumeNextAt: files.resumeNextAt,
    /** Path of the last complete upload, to compare its content. */
    uploaded: files.lastUpload,
    openToOwner: (isOpen: boolean) => void (isOpenToOwner = isOpen),
    /** Moves the clock that decides when posts are published. */
    moveClock: posts.moveClock,
    /** Sets whether posts can be checked. Older versions of the platform lack the route for that. */
    offerCheck: (isOffered: boolean) => void (hasCheck = isOffered),
    /** Somebody comments on the latest published post. */
    comment(text: string, author = 'Gal Peretz', title = '') {
      const { hub, post } = latestOut(title);
      return audience.addComment(hub, post, text, author).id;
    },
    /** Somebody writes to the business in a conversation. */
    message(text: string) {
      for (const hub of hubs.values())
        hub.conversations
          .find(({ id }) => id === 'talk-dana')
          ?.messages.push({ text, created_at: timeNow(), from_me: false });
    },
    /** The last code that was sent by WhatsApp to verify the owner's number. */
    code: updates.code,
  };

  const section = () => html`
    <h2>Social hub</h2>
    <p>
      The content agent listens for “rule”, “style”, “note … 0:08”, “produce”, “approve”, “schedule”, “refuse”
      and “silence”. Anything else becomes an idea.
    </p>
    <form method="post" action="/control/social-produce">
      <button>Claude uploads the next version</button>
    </form>
    <form method="post" action="/control/social-resume"><button>Start the running upload over</button></form>
    <form method="post" action="/control/social-clock">
      Its clock shows ${new Date(posts.now()).toISOString()}. Move it by
      <input name="minutes" type="number" value="60" /> minutes <button>Move</button>
    </form>
    <form method="post" action="/control/social-comment">
      <input name="author" placeholder="Gal Peretz" /> <input name="text" placeholder="Comment" required />
      <button>Comment on the latest post</button>
    </form>
    <form method="post" action="/control/social-message">
      <input name="text" placeholder="Message" required /> <button>Write a private message</button>
    </form>
    <form method="post" action="/control/social-check">
      Posts are
      <button name="offered" value="yes">checked</button>
      <button name="offered" value="">not checked</button>
      before they are planned.
    </form>
    <p>The code sent by WhatsApp: ${updates.code() || 'none'}</p>
    <form method="post" action="/control/social-access">
      The hub is
      <button name="open" value="yes">open</button>
      <button name="open" value="">closed to this account</button>
    </form>
  `;

  function end() {
    posts.end();
    stop();
    files.end();
  }

  return { routes, controls, section, end } satisfies Area;
}
