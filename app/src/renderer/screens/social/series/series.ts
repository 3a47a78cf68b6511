// Plans many pieces of content (items) at once, one every few days. The dates shown are computed as on the platform.
import './series.css';
import { failureLine, labelled } from '../../../controls/fields.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import type { OpenDialog } from '../../../controls/open-dialog.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { button } from '../../../shared/element.ts';
import { grownList } from '../../../shared/long-list.ts';
import { liveRows, type LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { withOrWithout } from '../../../shared/with-or-without.ts';
import { fromLocalInput, toLocalInput } from '../../../../shared/zoned-time.ts';
import { fill, h, partOf } from '../../host/index.ts';
import { failureText, networkIds, networkLabel } from '../../kits/social/index.ts';
import { isOver } from '../calendar/times.ts';
import type { Hub } from '../hub.ts';
import { dayText, postTime } from '../post-time.ts';
import { USUAL_NETWORKS } from '../schedule/where-it-goes.ts';
import {
  defaultStartDate,
  orderedPick,
  SERIES_MAX,
  seriesCandidates,
  seriesDates,
} from '../rules/series-plan.ts';
import { named, t } from '../words.ts';

const STEPS = [1, 2, 3, 4, 5, 6, 7, 14];

const dateText = (key: string) => {
  const [y = 0, m = 0, d = 0] = key.split('-').map(Number);
  return dayText({ y, m, d }, { weekday: 'short', day: 'numeric', month: 'short' });
};

/** An item that can be part of the series. `about` is the text beside its title: the date if picked, else the stage. */
interface Candidate {
  id: string;
  title: string;
  about: string;
  isPicked: boolean;
}

export function seriesSheet(hub: Hub): OpenDialog {
  const { ctx, leave } = partOf(hub.ctx);
  let picked: string[] = [];
  /** The chosen account, kept even while it is disconnected: another account may belong to another brand. */
  let chosen = '';
  let isOwnChoice = false;
  let isSending = false;

  const legend = h('legend');
  const all = button('ghost', '', () => {
    const candidates = seriesCandidates(hub.state.items);
    picked = isWhole(candidates) ? [] : candidates.slice(0, SERIES_MAX).map(({ id }) => id);
    paint();
  });
  /** Whether all items are picked, or as many as a series can have. */
  const isWhole = ({ length }: { length: number }) => picked.length >= Math.min(length, SERIES_MAX);
  const list = h('ul.hub-series');
  const { show } = liveRows<Candidate>(list, candidateRow, all);
  const rows = grownList(list, show);
  const none = h('p.ns-faint', t('series.none'));
  const network = h('select', {
    onchange() {
      chosen = '';
      isOwnChoice = false;
      paint();
    },
  });
  const account: HTMLSelectElement = h('select', {
    onchange() {
      chosen = account.value;
      isOwnChoice = true;
    },
  });
  const start = h('input', {
    type: 'date',
    required: true,
    dir: 'ltr',
    value: defaultStartDate(hub.zone()),
    oninput: () => paint(),
  });
  const time = h('input', {
    type: 'time',
    required: true,
    dir: 'ltr',
    value: '17:00',
    oninput: () => paint(),
  });
  const timeName = h('span');
  const every = h(
    'select',
    { value: '1', onchange: () => paint() },
    STEPS.map((n) =>
      h('option', { value: String(n) }, n === 1 ? t('series.daily') : t('series.everyN', { n })),
    ),
  );
  const preview = h('p', { role: 'status' });
  const refused = failureLine();
  const submit = h('button.primary', { type: 'submit' });
  const whenOther = { networks: whenDifferent(), accounts: whenDifferent(), list: whenDifferent() };

  function paint() {
    if (ctx.signal.aborted) return;
    const candidates = seriesCandidates(hub.state.items);
    picked = picked.filter((id) => candidates.some((one) => one.id === id));
    const order = orderedPick(candidates, picked);
    const dates = seriesDates(start.value, order.length, Number(every.value));
    const n = order.length;

    legend.textContent = `${t('series.items')} · ${t('series.selected', { n })}`;
    all.textContent = t(n > 0 && isWhole(candidates) ? 'series.clear' : 'series.selectAll');
    all.hidden = !candidates.length;
    none.hidden = candidates.length > 0;
    const dateOf = new Map(order.map((id, at) => [id, dates[at]]));
    whenOther.list(
      [candidates.map(({ id, title, stage }) => [id, title, stage]), order, dates, time.value, hub.zone()],
      () =>
        rows.show(
          candidates.map(({ id, title, stage }) => {
            const date = dateOf.get(id);
            const about = date ? whenText(date) : named('stageOne', stage);
            return { id, title, about, isPicked: dateOf.has(id) };
          }),
        ),
    );

    const connected = hub.accounts().map(({ platform }) => platform);
    const offered = [...new Set([...connected, network.value, ...USUAL_NETWORKS])].filter((id) =>
      networkIds.includes(id),
    );
    whenOther.networks(offered, () => {
      const shown = network.value || 'instagram';
      fill(
        network,
        offered.map((id) => h('option', { value: id }, networkLabel(id))),
      );
      network.value = shown;
    });
    const own = hub.accounts(network.value);
    whenOther.accounts([network.value, own], () => {
      chosen ||= hub.usualAccount(network.value);
      const isThere = own.some(({ id }) => id === chosen);
      fill(
        account,
        !isThere && h('option', { value: '' }, t(own.length ? 'series.pickAccount' : 'series.firstAccount')),
        own.map(({ id, display_name, username, isLost }) =>
          h(
            'option',
            { value: id },
            [display_name || username || id, isLost && t('acc.reconnect')].filter(Boolean).join(' · '),
          ),
        ),
      );
      account.value = isThere ? chosen : '';
    });

    timeName.textContent = t('series.time', { z: hub.zone() });
    const isTooLong = n > SERIES_MAX;
    preview.textContent = isTooLong
      ? t('series.tooMany', { n: SERIES_MAX })
      : dates.length
        ? t('series.preview', { n, from: dateText(dates[0]!), to: dateText(dates.at(-1)!) })
        : '';
    submit.textContent = t('series.submit', { n });
    submit.disabled = isSending || !n || isTooLong || !hub.areAccountsRead();
  }

  function candidateRow({ id }: Candidate): LiveRow<Candidate> {
    const box = h('input', {
      type: 'checkbox',
      onchange() {
        picked = withOrWithout(picked, id, box.checked);
        paint();
      },
    });
    const name = h('bdi');
    const about = h('span.ns-faint');
    function update(now: Candidate) {
      box.checked = now.isPicked;
      name.textContent = now.title;
      about.textContent = now.about;
    }
    return { row: h('li', h('label', box, name, about)), update };
  }

  /** An item's date, with the time of day if a clock change skips the chosen time. */
  function whenText(date: string) {
    const zone = hub.zone();
    const wanted = `${date}T${time.value}`;
    const at = fromLocalInput(wanted, zone);
    return at && toLocalInput(at, zone) !== wanted ? postTime(at.getTime(), zone) : dateText(date);
  }

  async function send() {
    const order = orderedPick(seriesCandidates(hub.state.items), picked);
    if (!order.length || isSending) return;
    if (!start.value || !time.value) return void (refused.textContent = t('sched.noTime'));
    const first = fromLocalInput(`${start.value}T${time.value}`, hub.zone());
    if (first && isOver(first.getTime())) return void (refused.textContent = t('sched.past'));
    if (!hub.isAccountChosen(network.value, account.value))
      return void (refused.textContent = t('sched.pickAccount'));
    isSending = true;
    refused.textContent = '';
    paint();
    try {
      const count = await hub.calls.planSeries({
        item_ids: order,
        platform: network.value,
        account_id: account.value,
        start_date: start.value,
        time: time.value,
        every_days: Number(every.value) || 1,
        timezone: hub.zone(),
      });
      sheet.close();
      hub.postsChanged(t('series.done', { n: Number(count) || order.length }));
    } catch (failure) {
      sayFailed(refused, failure, failureText(failure, t('genericError')));
    }
    isSending = false;
    paint();
  }

  const sheet = ctx.sheet({
    title: t('series.title'),
    over: hub.over,
    class: 'hub-series-sheet',
    body: h(
      '.ns-stack',
      h('fieldset.hub-picker', legend, all, none, list),
      labelled(t('platform'), network),
      labelled(t('account'), account),
      h('.hub-pair', labelled(t('series.start'), start), h('label.field', timeName, time)),
      labelled(t('series.every'), every),
      preview,
      refused,
    ),
    actions: [button('', t('cancel'), () => sheet.close()), submit],
    onSubmit: () => whileBusy(submit, send),
    keeps: {
      ...ctx.copyOf('series'),
      fields: {
        picked: {
          get: () => picked,
          set(value) {
            picked = value as string[];
            paint();
          },
        },
        // network and account are kept as one field, because the choices of both depend on the connected accounts
        place: {
          get: () => [network.value, isOwnChoice ? chosen : ''],
          set(value) {
            const [platform = '', id = ''] = value as string[];
            network.value = platform;
            if (network.value !== platform) network.add(new Option(networkLabel(platform), platform));
            network.value = platform;
            chosen = id;
            isOwnChoice = !!id;
            paint();
          },
        },
        ...{ start, time, every },
      },
    },
  });
  ctx.onLeave(hub.onChange(paint));
  void sheet.closed.then(leave);
  paint();
  return sheet;
}
