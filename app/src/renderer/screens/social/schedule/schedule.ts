// One post of one item: where, on which account, in which form and when. Also written here from scratch.
import './schedule.css';
import { failureLine, labelled } from '../../../controls/fields.ts';
import type { OpenDialog } from '../../../controls/open-dialog.ts';
import { button } from '../../../shared/element.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fromLocalInput, toLocalInput } from '../../../../shared/zoned-time.ts';
import { badge, fill, h, partOf, readFailure, repaint, type Child } from '../../host/index.ts';
import {
  accountPicture,
  failureText,
  mediaKind,
  networkLabel,
  networkTile,
} from '../../kits/social/index.ts';
import { isOver, quarterAfter } from '../calendar/times.ts';
import type { Hub, ScheduleRequest } from '../hub.ts';
import {
  firstFormat,
  formatRefusal,
  FORMATS,
  loadLimits,
  type Catalog,
  type Format,
} from '../limits/catalog.ts';
import { isOpen, type PostProblem } from '../post-records.ts';
import { postTime } from '../post-time.ts';
import { postPreview, type PreviewOf } from '../preview/post-preview.ts';
import type { ItemDetail } from '../records.ts';
import { isPlannedAs, type Plan } from '../routes.ts';
import { named, t } from '../words.ts';
import { begunPost, keepPost } from './begun-post.ts';
import { fixing } from './fixing.ts';
import { BadFile, makePost, nothingMade } from './new-post.ts';
import {
  CAPTION_MAX,
  draftKind,
  draftTitle,
  draftTrouble,
  offeredNetworks,
  versionsKey,
  withFiles,
} from './rules.ts';

const ACCEPT = 'video/mp4,video/quicktime,video/webm,.m4v,image/jpeg,image/png,image/webp';
const HOUR = 3_600_000;
const APPROVED = ['approved', 'scheduled', 'published', 'measured'];

const isFormat = (name: string): name is Format => FORMATS.some((one) => one === name);

export function scheduleSheet(hub: Hub, request: ScheduleRequest): OpenDialog {
  const { ctx, leave } = partOf(hub.ctx);
  const { calls } = hub;
  const { slot } = request;
  const isFixed = !!(slot || request.item);
  const mayChange = !slot || isOpen(slot);

  /** Empty for a new post. */
  let itemId = slot?.item || request.item || '';
  let detail: ItemDetail | undefined;
  let isAsked = false;
  let catalog: Catalog | undefined;
  /** What the owner wants. Where that can't be, the sheet shows what can, and the wish waits. */
  const wish = {
    network: slot?.platform || request.platform || '',
    account: slot?.account ?? '',
    format: slot?.format ?? '',
  };
  /** The instant itself: a clock can show one time twice, and an untouched post must not move. */
  let at: number | undefined = slot?.at || request.at || quarterAfter(Date.now() + HOUR);
  const place = `${ctx.owner}|${ctx.business}`;
  const begun = isFixed ? undefined : begunPost(place);
  let files: File[] = [...(begun?.files ?? [])];
  let fileUrl: { file: File; url: string } | undefined;
  let made = nothingMade();
  /** The title of an item that was made here. */
  let written = '';
  let phase: '' | 'creating' | 'checking' | 'saving' = '';
  let trouble = '';
  let progress = '';
  let closing = '';
  let checked: { key: string; problems: PostProblem[] } | undefined;
  /** The last save may have arrived although its answer did not. */
  let unsure = false;

  const item = () =>
    detail?.item.id === itemId ? detail.item : hub.state.items.find(({ id }) => id === itemId);
  const kind = () => (itemId ? item()?.kind : draftKind(files));

  /** A planned post keeps its own network and format until the owner chooses others. */
  function chosen() {
    const known = kind();
    const networks = offeredNetworks(catalog, known, [
      item()?.platforms ?? [],
      hub.accounts().map(({ platform }) => platform),
      wish.network ? [wish.network] : [],
    ]);
    const isOwn = slot?.platform === wish.network;
    const offered = isOwn && !networks.includes(wish.network) ? [wish.network, ...networks] : networks;
    const network = offered.includes(wish.network) ? wish.network : (offered[0] ?? '');
    const own = hub.accounts(network);
    const wishedAccount = network === wish.network ? wish.account : '';
    const account = wishedAccount || hub.usualAccount(network);
    const wished = isFormat(wish.format) ? wish.format : undefined;
    const isKept = isOwn && wished === slot?.format;
    const fits = wished && (isKept || !known || !formatRefusal(catalog, network, wished, known));
    const format = fits ? wished : ((known && firstFormat(catalog, network, known)) ?? 'post');
    return { offered, network, own, account, format, kind: known };
  }

  const keyOf = () => {
    const { network, format } = chosen();
    return [itemId, network, format, versionsKey(item())].join('|');
  };
  const problems = () => (checked?.key === keyOf() ? checked.problems : undefined);

  async function load() {
    if (!itemId) return undefined;
    const wanted = itemId;
    const answer = await calls.item(wanted).catch(() => undefined);
    if (wanted !== itemId) return undefined;
    isAsked = true;
    if (answer) detail = answer;
    paint();
    return answer;
  }

  const fixes = fixing(ctx, hub, {
    item,
    load,
    setFormat(format) {
      wish.format = format;
      paint();
    },
    edit(tab) {
      const wanted = itemId;
      sheet.close();
      hub.openItem(wanted, tab);
    },
    forgetCheck: () => void (checked = undefined),
    sayTrouble,
    paint,
  });

  function sayTrouble(text: string) {
    trouble = text;
    paint();
  }
  function setPhase(next: typeof phase) {
    phase = next;
    if (!next) progress = '';
    if (!next && hub.ctx.signal.aborted) sayWhereItWaits();
    paint();
  }

  // What to post.
  const text = h('textarea', {
    ...{ dir: 'auto', rows: 5, maxLength: CAPTION_MAX, autofocus: !isFixed, value: begun?.text ?? '' },
    oninput: paint,
  });
  const textField = labelled(t('sched.compose.text'), text);
  textField.append(h('span.ns-faint', t('sched.compose.textHint')));
  const fileList = h('ol.hub-picked');
  const addFiles = button('', t('sched.compose.addMedia'), async () => {
    const picked = await ctx.chooseFiles({ accept: ACCEPT, multiple: true });
    if (!picked.length || phase) return;
    trouble = '';
    files = withFiles(files, picked);
    paint();
  });
  const compose = h(
    '.ns-stack',
    textField,
    h(
      'fieldset.hub-picker',
      h('legend', t('sched.compose.media')),
      fileList,
      addFiles,
      h('p.ns-faint', t('sched.compose.mediaHint')),
    ),
  );
  const what = h('div');
  const picker = h('select', {
    onchange() {
      itemId = picker.value;
      detail = checked = undefined;
      isAsked = false;
      trouble = '';
      fixes.end();
      paint();
      void load();
    },
  });

  // Where, how and when.
  const where = h('fieldset.hub-picker');
  const accounts = h('fieldset.hub-picker');
  const formats = h('fieldset.hub-picker');
  const when = h('input', {
    type: 'datetime-local',
    required: true,
    dir: 'ltr',
    disabled: !mayChange,
    oninput() {
      at = fromLocalInput(when.value, hub.zone())?.getTime();
      trouble = '';
      paint();
    },
  });
  const whenName = h('span');
  const whenField = h('label.field', whenName, when);
  const shifted = h('p.hub-shifted', { role: 'status' });
  const notApproved = h('p.ns-faint');
  const told = h('p', { role: 'status' });
  const found = h('.ns-stack', { 'aria-live': 'polite' });
  const refused = failureLine();
  const preview = postPreview(ctx, calls, previewOf());
  const submit = h('button.primary', { type: 'submit', hidden: !mayChange });
  const cancel = button('', t('header.cancel'), async () => (await mayClose()) && sheet.close());

  const whenOther = {
    what: whenDifferent(),
    picker: whenDifferent(),
    files: whenDifferent(),
    where: whenDifferent(),
    accounts: whenDifferent(),
    formats: whenDifferent(),
    zone: whenDifferent(),
    found: whenDifferent(),
    title: whenDifferent(),
  };

  const choice = (isChosen: boolean, choose: () => void, label: Child, more = {}) =>
    h(
      'button.ns-chip',
      {
        ...{ type: 'button', ariaPressed: String(isChosen), disabled: !mayChange || !!phase },
        onclick() {
          choose();
          paint();
        },
        ...more,
      },
      label,
    );

  function paintWhat() {
    const shown = item();
    if (isFixed)
      return whenOther.what([shown?.title, shown?.kind, shown?.cover?.poster], () => {
        const poster = slot?.poster || shown?.cover?.poster;
        fill(
          what,
          h(
            '.hub-row',
            h('span.hub-thumb', poster && h('img', { src: ctx.media(poster), alt: '' })),
            h(
              '.hub-lines',
              h('strong', { dir: 'auto' }, shown?.title ?? slot?.title),
              shown && h('span.ns-faint', named('details.kinds', shown.kind)),
            ),
          ),
        );
      });
    const all = hub.activeItems();
    const others = shown && !all.some(({ id }) => id === shown.id) ? [shown] : [];
    const listed = [...others, ...all].map(({ id, title, stage }) => ({
      id,
      label: ['approved', 'scheduled'].includes(stage) ? title : `${title} · ${t('gantt.notReady')}`,
    }));
    whenOther.picker(listed, () =>
      fill(
        picker,
        h('option', { value: '' }, t('sched.compose.option')),
        listed.map(({ id, label }) => h('option', { value: id }, label)),
      ),
    );
    picker.value = itemId;
    picker.disabled = !!phase;
  }

  function paintFiles() {
    whenOther.files([files.map(({ name, size }) => [name, size]), phase], () =>
      repaint(
        fileList,
        () =>
          files.map((file) => {
            const remove = button('ghost tiny-btn', t('sched.compose.remove'), () => {
              files = files.filter((one) => one !== file);
              trouble = '';
              paint();
            });
            remove.disabled = !!phase;
            return h('li', h('bdi', file.name), remove);
          }),
        addFiles,
      ),
    );
    addFiles.disabled = !!phase;
    addFiles.textContent = t(files.length ? 'sched.compose.addMore' : 'sched.compose.addMedia');
  }

  function previewOf(): PreviewOf {
    const { network, account, format, kind: known } = chosen();
    const common = { network, account, format, lacksChoice: !hub.isAccountChosen(network, account) };
    if (itemId) return { ...common, item: itemId, state: versionsKey(item()) };
    const [file] = files;
    if (file && file !== fileUrl?.file) fileUrl = { file, url: ctx.objectUrl(file) };
    const version = file && {
      number: 1,
      media: fileUrl!.url,
      poster: '',
      isPicture: mediaKind(file) !== 'video',
    };
    const own = hub.accounts(network).find(({ id }) => id === account);
    return {
      ...common,
      draft: { caption: text.value, kind: known ?? 'text', isApproved: true, account: own, version },
    };
  }

  const isWritten = () => !itemId && (!!text.value.trim() || files.length > 0);

  /** Under a long form: what begins to be told comes into view. */
  function tell(line: HTMLElement, words: string) {
    if (line.textContent === words) return;
    const isNew = !line.textContent;
    line.textContent = words;
    if (isNew) line.scrollIntoView({ block: 'nearest' });
  }

  function paint() {
    if (ctx.signal.aborted) return;
    if (!isFixed) keepPost(place, isWritten() ? { text: text.value, files } : undefined);
    const now = chosen();
    const { offered, network, own, account, format } = now;
    const isNew = !itemId;
    const zone = hub.zone();
    const p = networkLabel(network);

    const title = t(slot ? 'sched.titleEdit' : isNew ? 'sched.compose.title' : 'sched.title');
    whenOther.title(title, () => fill(sheet.heading, title));
    paintWhat();
    compose.hidden = !isNew;
    text.disabled = !!phase;
    paintFiles();

    whenOther.where([offered, network, now.kind, phase], () =>
      repaint(where, () => [
        h('legend', t('sched.platform')),
        offered.length
          ? h(
              '.hub-chips',
              offered.map((id) =>
                choice(
                  id === network,
                  () => {
                    // back on its own network a planned post is what it was
                    const isBack = id === slot?.platform;
                    Object.assign(wish, { network: id, account: isBack ? slot.account : '' });
                    if (isBack) wish.format = slot.format;
                  },
                  [networkTile(id, { size: 18, title: '' }), networkLabel(id)],
                ),
              ),
            )
          : h('p', t('sched.noPlatform', { k: named('kinds', now.kind ?? 'video') })),
      ]),
    );
    accounts.hidden = !network;
    whenOther.accounts([own, account, p, phase], () =>
      repaint(accounts, () => [
        h('legend', t('sched.account')),
        own.length
          ? h(
              '.hub-chips',
              own.map((one) =>
                choice(one.id === account, () => Object.assign(wish, { network, account: one.id }), [
                  accountPicture(one, { size: 20, badge: false }),
                  h('bdi', one.display_name || one.username),
                  one.isLost && badge(t('acc.reconnect'), 'warn'),
                ]),
              ),
            )
          : null,
        own.every(({ isLost }) => isLost) &&
          h(
            'p',
            t('sched.notConnected', { p }),
            ' · ',
            h('button.hub-link', { type: 'button', disabled: !!phase, onclick: connect }, t('sched.connect')),
          ),
      ]),
    );
    formats.hidden = !network;
    const refusals = FORMATS.map((one) => (now.kind ? formatRefusal(catalog, network, one, now.kind) : ''));
    whenOther.formats([refusals, format, phase], () =>
      repaint(formats, () => {
        const first = refusals.find(Boolean);
        return [
          h('legend', t('sched.format')),
          h(
            '.hub-chips',
            FORMATS.map((one, index) =>
              choice(one === format, () => void (wish.format = one), named('formats', one), {
                disabled: !mayChange || !!phase || !!refusals[index],
                dataset: { tip: refusals[index] || undefined },
              }),
            ),
          ),
          first && h('p.ns-faint', first),
        ];
      }),
    );

    whenOther.zone(zone, () => {
      whenName.textContent = t('sched.when', { z: zone });
      if (at) when.value = toLocalInput(at, zone);
    });
    when.disabled = !mayChange || !!phase;
    const isShifted = at !== undefined && !!when.value && toLocalInput(at, zone) !== when.value.slice(0, 16);
    const shift = isShifted ? t('sched.shifted', { t: postTime(at!, zone) }) : '';
    if (shifted.textContent !== shift) shifted.textContent = shift;

    const { stage } = item() ?? {};
    notApproved.textContent = !isNew && stage && !APPROVED.includes(stage) ? t('sched.notApproved') : '';
    tell(told, progress);
    tell(refused, trouble);
    const counted = problems() ?? [];
    whenOther.found([counted, fixes.facts()], () => {
      repaint(found, () => fixes.paint(counted));
      if (counted.length) found.scrollIntoView({ block: 'nearest' });
    });

    const isBlocked = counted.some(({ isBlocking }) => isBlocking);
    const isKnown = isNew ? !!text.value.trim() || files.length > 0 : !!now.kind || isAsked;
    submit.disabled = !!phase || !network || isBlocked || fixes.isUnderWay() || !isKnown;
    submit.textContent =
      phase === 'creating'
        ? t('sched.compose.creatingShort')
        : phase === 'checking'
          ? t('sched.checking')
          : t(slot ? 'sched.save' : counted.length && !isBlocked ? 'sched.anyway' : 'sched.schedule');
    preview.update(previewOf());
  }

  /** What is written here waits under the accounts. */
  function connect() {
    hub.openSheet('accounts', { staysHere: true });
  }

  async function send() {
    if (phase || submit.disabled) return;
    sayTrouble('');
    if (at === undefined) return sayTrouble(t('sched.noTime'));
    if (isOver(at)) return sayTrouble(t('sched.past'));
    const { network, account } = chosen();
    if (!hub.isAccountChosen(network, account)) return sayTrouble(t('sched.pickAccount'));
    if (!itemId && !(await create())) return;
    const known = problems();
    if (known && !known.some(({ isBlocking }) => isBlocking)) return save();
    await check();
  }

  async function create(): Promise<boolean> {
    const draft = { text: text.value.trim(), files };
    const why = draftTrouble(draft);
    if (why) {
      sayTrouble(why);
      return false;
    }
    progress = t('sched.compose.creating');
    setPhase('creating');
    const say = (line: string) => {
      progress = line;
      paint();
    };
    try {
      const place = { platform: chosen().network, business: hub.pickedBusiness() };
      const isApproved = await makePost(made, draft, place, { ctx, calls, say });
      if (!isApproved) closing = t('sched.compose.stillProcessing');
    } catch (failure) {
      trouble = failure instanceof BadFile ? failure.message : failureText(failure, t('genericError'));
      setPhase('');
      return false;
    }
    // from here on it is a post like any other, and the sheet shows its item
    written = draftTitle(draft);
    itemId = made.item;
    made = nothingMade();
    files = [];
    text.value = '';
    await load();
    void hub.reloadLists();
    return true;
  }

  async function check() {
    setPhase('checking');
    const { network, format } = chosen();
    const key = keyOf();
    try {
      checked = { key, problems: await calls.checkPost(itemId, network, format) };
    } catch (failure) {
      // a platform without a check refuses an impossible post when it is planned
      if (![404, 405].includes(readFailure(failure).status)) {
        trouble = failureText(failure, t('genericError'));
        return setPhase('');
      }
      checked = { key, problems: [] };
    }
    if (checked.problems.length) return setPhase('');
    await save();
  }

  async function save() {
    if (at === undefined || isOver(at)) {
      trouble = t('sched.past');
      return setPhase('');
    }
    setPhase('saving');
    const { network, account, format } = chosen();
    const plan = { scheduled_at: new Date(at).toISOString(), account_id: account, platform: network, format };
    try {
      if (slot) await calls.changePost(slot.id, plan);
      else if (!(unsure && (await isPlanned(plan)))) await calls.planPost(itemId, plan);
    } catch (failure) {
      const { status } = readFailure(failure);
      unsure ||= !(status >= 400 && status < 500);
      trouble = failureText(failure, t('genericError'));
      return setPhase('');
    }
    phase = '';
    isDone = true;
    sheet.close();
    hub.postsChanged(closing || t(slot ? 'sched.saved' : 'sched.done'));
  }

  /** After a lost answer: the same post must not go out twice. */
  const isPlanned = async (plan: Plan) => (await calls.item(itemId)).posts.some(isPlannedAs(plan));

  let isDone = false;
  async function mayClose() {
    if (phase) return false;
    return (
      !isWritten() ||
      ctx.confirm(t('sched.discardBody'), {
        title: t('sched.discard'),
        ok: t('sched.discardYes'),
        danger: true,
      })
    );
  }

  const sheet: OpenDialog = ctx.sheet({
    title: '',
    over: hub.over,
    class: 'hub-schedule wide',
    mayClose,
    body: h(
      '.hub-schedule-body',
      preview.node,
      h(
        '.ns-stack',
        isFixed ? what : labelled(t('sched.item'), picker),
        compose,
        request.hint && h('p.ns-faint', request.hint),
        where,
        accounts,
        formats,
        h('div', whenField, shifted),
        notApproved,
        told,
        found,
        refused,
      ),
    ),
    actions: [cancel, submit],
    onSubmit: send,
  });
  /** Once the sheet has gone. What it has begun goes on, and says so only if the post isn't planned in the end. */
  const sayWhereItWaits = () => {
    if (made.item) keepPost(place);
    else if (isWritten()) keepPost(place, { text: text.value, files });
    const n = made.item ? draftTitle({ text: text.value, files }) : written;
    if (n && !isDone) hub.ctx.toast(t('sched.onBoard', { n }));
  };
  const left = () => (phase ? keepPost(place) : sayWhereItWaits());
  hub.ctx.signal.addEventListener('abort', left);
  const stopHearing = hub.onChange(paint);
  void sheet.closed.then(() => {
    stopHearing();
    leave();
    if (hub.ctx.signal.aborted) return;
    hub.ctx.signal.removeEventListener('abort', left);
    sayWhereItWaits();
    if (!isFixed) keepPost(place);
    if (made.item) void hub.reloadLists();
  });
  void loadLimits(calls.limits).then((answer) => {
    catalog = answer;
    paint();
    // another network's preview, which stands above in a narrow sheet, has another height
    if (document.activeElement === text) textField.scrollIntoView({ block: 'nearest' });
  });
  paint();
  void load();
  return sheet;
}
