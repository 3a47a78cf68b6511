// The form of an automation: what it makes and how often, who approves it, where it publishes, and its quiet hours.
import { earlierChangesNote } from '../../../../../controls/earlier-changes-note.ts';
import { fill, h, isKeyOf, type Child } from '../../../../host/index.ts';
import { localTimeZone } from '../../../../../../shared/zoned-time.ts';
import { networkLabel } from '../../../../../shared/network-names.ts';
import { rowsById, type LiveRow } from '../../../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../../../shared/when-different.ts';
import { withOrWithout } from '../../../../../shared/with-or-without.ts';
import { joined } from '../../../../../words/figures.ts';
import { button, field, icon, input, select, textarea } from '../../elements.ts';
import { livePart } from '../../live-part.ts';
import { t } from '../words.ts';
import { configurationForm } from './configuration-form.ts';
import type { Planner } from './planner.ts';
import { USUAL_QUIET_HOURS, type Account, type Note, type QuietHours, type Readiness } from './records.ts';
import type { Unit } from './schedule.ts';

const templateWords = {
  MISSING: 'cr_gr_au_tpl_missing',
  PENDING: 'cr_gr_au_tpl_pending',
  SUBMITTED: 'cr_gr_au_tpl_pending',
  REJECTED: 'cr_gr_au_tpl_rejected',
} as const;

const zones = () => [
  ...new Set(['UTC', localTimeZone(), 'Asia/Jerusalem', ...Intl.supportedValuesOf('timeZone')]),
];

export function formView(planner: Planner) {
  const { state, ctx } = planner;
  const updates: (() => void)[] = [];
  const draft = () => state.draft;
  /** Keeps a box at the draft's value. The box is written to only if it shows another value. */
  function follow<Box extends HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>(
    box: Box,
    value: () => string,
  ) {
    updates.push(() => box.value !== value() && (box.value = value()));
    return box;
  }
  function tick(name: string, isOn: () => boolean, change: (isOn: boolean) => void) {
    const box: HTMLInputElement = h('input', {
      type: 'checkbox',
      onchange: () => (change(box.checked), planner.paint()),
    });
    updates.push(() => void (box.checked = isOn()));
    return h('label.au-tick', box, h('span', name));
  }
  const card = (number: number, title: string, hint: string, ...body: Child[]) =>
    h('.ns-card.ns-stack', h('div', h('h4', `${number} · ${title}`), h('p.ns-faint', hint)), body);

  const configuration = configurationForm(planner);
  updates.push(configuration.update);

  const every = follow(
    input({
      type: 'number',
      min: 1,
      dir: 'ltr',
      oninput: () => void (draft().every = Math.max(0, Math.round(Number(every.value)) || 0)),
    }),
    () => String(draft().every || ''),
  );
  const unit = follow(
    select([
      { value: 'minutes', label: t('cr_gr_au_minutes') },
      { value: 'hours', label: t('cr_gr_au_hours') },
      { value: 'days', label: t('cr_gr_au_days') },
    ]),
    () => draft().unit,
  );
  unit.onchange = () => void (draft().unit = unit.value as Unit);
  unit.ariaLabel = t('cr_gr_au_unit');
  const interval = card(
    2,
    t('cr_gr_au_s2'),
    t('cr_gr_au_s2_hint'),
    h('.au-pair', field(t('cr_gr_au_every'), every), unit),
    tick(
      t('cr_gr_au_run_now_first'),
      () => draft().startsNow,
      (isOn) => void (draft().startsNow = isOn),
    ),
  );

  const otherPhone = follow(
    input({
      type: 'tel',
      dir: 'ltr',
      placeholder: ctx.lang === 'he' ? '050-123-4567' : '+1 202-555-0123',
      oninput() {
        const wasBlank = !draft().otherPhone.trim();
        draft().otherPhone = otherPhone.value;
        if (wasBlank !== !otherPhone.value.trim()) planner.paint();
      },
    }),
    () => draft().otherPhone,
  );
  const otherField = field(t('cr_gr_au_recipient'), otherPhone);
  updates.push(() => void (otherField.hidden = !!draft().verifiedPhone));
  const verified = livePart(
    '',
    () => [state.readiness?.verifiedPhones, draft().verifiedPhone],
    () => {
      const { verifiedPhones: phones = [] } = state.readiness ?? {};
      if (!phones.length) return null;
      const list = select(
        [
          ...phones.map((phone) => ({
            value: phone,
            label: `\u2066+${phone}\u2069 · ${t('cr_gr_au_verified')}`,
          })),
          { value: '', label: t('cr_gr_au_other_number') },
        ],
        draft().verifiedPhone,
      );
      list.onchange = () => {
        draft().verifiedPhone = list.value;
        planner.paint();
      };
      return field(t('phone_number'), list);
    },
  );
  const sender = livePart(
    'ns-stack',
    () => [state.readiness?.canSend, state.readiness?.template],
    () => state.readiness && senderFacts(state.readiness),
  );
  const approval = card(
    3,
    t('cr_gr_au_s3'),
    t('cr_gr_au_s3_hint'),
    verified.node,
    otherField,
    h('p.ns-faint', t('cr_gr_au_phone_hint')),
    sender.node,
  );

  const accounts = livePart(
    'ns-stack',
    () => [state.readiness?.accounts, draft().destinations],
    () => {
      const { accounts: known } = state.readiness ?? {};
      if (!known) return null;
      // a chosen account that is no longer connected is still listed, so that the owner can untick it
      const gone = draft()
        .destinations.filter((id) => !known.some((one) => one.id === id))
        .map((id) => ({ id, name: id, platform: '', isUsable: false }));
      const list = [...known, ...gone];
      if (!list.length)
        return [
          h('p.ns-faint', t('cr_gr_au_no_accounts')),
          h(
            '.ns-row',
            button(t('cr_gr_au_connect_accounts'), () => ctx.host.window.openScreen('social'), {
              icon: 'plug',
              kind: 'plain',
              small: true,
            }),
          ),
        ];
      return [
        list.map(accountRow),
        !draft().destinations.length && h('p.ns-faint', t('cr_gr_au_pick_account')),
      ];
    },
  );
  function accountRow({ id, name, platform, isUsable }: Account) {
    const box = h('input', {
      type: 'checkbox',
      checked: draft().destinations.includes(id),
      disabled: !isUsable && !draft().destinations.includes(id),
      onchange() {
        draft().destinations = withOrWithout(draft().destinations, id, box.checked);
        planner.paint();
      },
    });
    return h(
      'label.au-tick',
      box,
      h(
        'span',
        h('strong', { dir: 'auto' }, name),
        h('span.ns-faint', joined(networkLabel(platform), !isUsable && t('cr_gr_au_reconnect'))),
      ),
    );
  }

  const quiet = () => draft().publish.sleep_mode;
  const changeQuiet = (patch: Partial<QuietHours>) => {
    draft().publish = { ...draft().publish, sleep_mode: { ...quiet(), ...patch } };
    planner.paint();
  };
  function time(key: 'start_time' | 'end_time') {
    const usual = USUAL_QUIET_HOURS[key];
    const box: HTMLInputElement = follow(
      input({ type: 'time', dir: 'ltr', onchange: () => changeQuiet({ [key]: box.value || usual }) }),
      () => quiet()[key] || usual,
    );
    updates.push(() => void (box.disabled = !quiet().enabled));
    return box;
  }
  const zone = select(zones().map((value) => ({ value })));
  updates.push(() => {
    const { timezone } = draft();
    // a saved time zone may have a name that this system doesn't list
    if (![...zone.options].some(({ value }) => value === timezone)) zone.add(new Option(timezone));
    zone.value = timezone;
  });
  zone.onchange = () => void (draft().timezone = zone.value);
  const action = follow(
    select([
      { value: 'auto_publish', label: t('cr_gr_au_sleep_auto') },
      { value: 'skip', label: t('cr_gr_au_sleep_skip') },
    ]),
    () => (quiet().action === 'auto_publish' ? 'auto_publish' : 'skip'),
  );
  action.onchange = () => changeQuiet({ action: action.value });
  const actionField = field(t('cr_gr_au_sleep_what'), action);
  const alike = h('p.ck-warn', { role: 'status' }, t('cr_gr_au_sleep_same'));
  updates.push(() => {
    const { enabled, start_time, end_time } = quiet();
    actionField.hidden = !enabled;
    alike.hidden = !enabled || start_time !== end_time;
  });
  const rest = card(
    5,
    t('cr_gr_au_s5'),
    t('cr_gr_au_s5_hint'),
    tick(
      t('cr_gr_au_sleep_on'),
      () => quiet().enabled,
      (enabled) => changeQuiet({ enabled }),
    ),
    h(
      '.ss-grid',
      field(t('cr_gr_au_starts'), time('start_time')),
      field(t('cr_gr_au_ends'), time('end_time')),
      field(t('cr_gr_au_timezone'), zone),
      actionField,
    ),
    alike,
  );

  const notes = notesCard(planner);
  updates.push(notes.update);

  const name = follow(input({ oninput: () => void (draft().name = name.value) }), () => draft().name);
  const save = button('', planner.save, { kind: 'primary' });
  const missing = h('p.ns-faint', { role: 'status' });
  updates.push(() => {
    const { isBusy, readiness } = state;
    const isEdit = !!draft().id;
    const label = t(isEdit ? 'save_changes' : 'cr_gr_au_save');
    if (save.textContent !== label) fill(save, icon(isEdit ? 'edit' : 'clock', 15), label);
    const lacks = planner.missing();
    save.disabled = isBusy || !!lacks;
    missing.textContent = lacks && readiness ? t(lacks) : '';
    missing.hidden = !missing.textContent;
  });

  const line = h('div');
  const whenOtherCopy = whenDifferent();
  updates.push(() => {
    const copy = planner.copy();
    whenOtherCopy(copy.place.id, () => fill(line, earlierChangesNote(copy, planner.discard)));
  });

  const node = h(
    'section.ns-stack.au-form',
    {
      ...{ ariaLabel: t('cr_gr_au_form'), tabIndex: -1 },
      ...{ oninput: planner.keep, onchange: planner.keep },
    },
    line,
    card(1, t('cr_gr_au_s1'), t('cr_gr_au_s1_hint'), configuration.node),
    interval,
    approval,
    card(4, t('cr_gr_au_s4'), t('cr_gr_au_s4_hint'), accounts.node),
    rest,
    notes.node,
    h('.ns-card.ns-stack', field(t('cr_gr_au_name'), name), h('.ns-row', save, missing)),
  );
  function update() {
    for (const one of updates) one();
    for (const part of [verified, sender, accounts]) part.update();
  }
  planner.onPaint(update);
  update();
  return node;
}

function senderFacts({ canSend, template }: Readiness) {
  const { isReady, status, error, name, language } = template;
  const word = isKeyOf(templateWords, status) && templateWords[status];
  return [
    h(
      '.ns-row',
      h(
        'span',
        { class: `ns-badge ${canSend ? 'ok' : 'warn'}` },
        t(canSend ? 'cr_gr_au_sender_ready' : 'cr_gr_au_sender_missing'),
      ),
    ),
    h(
      'p',
      { class: isReady ? 'ck-ok' : 'ck-warn', dir: 'auto' },
      isReady ? t('cr_gr_au_tpl_ready') : word ? t(word) : error || t('cr_gr_au_tpl_unknown'),
    ),
    !isReady && h('p.ns-faint', h('bdi', `${name} · ${language}`)),
  ];
}

/**
 * The owner's notes, which every new slideshow of the automation follows. A saved automation's notes are saved one by
 * one. A new automation can have one note.
 */
function notesCard(planner: Planner) {
  const { state } = planner;
  const draft = () => state.draft;

  function row({ id }: Note): LiveRow<Note> {
    const box = textarea({
      rows: 2,
      ariaLabel: t('cr_gr_au_note'),
      'data-row-name': '',
      oninput: () => void draft().notes.set(id, box.value),
    });
    const save = button(t('save'), () => planner.saveNote(id), { icon: 'check', small: true });
    const remove = button('', () => planner.deleteNote(id), {
      icon: 'trash',
      small: true,
      title: t('cr_gr_au_note_remove'),
    });
    return {
      row: h('li.au-note', { tabIndex: -1 }, box, save, remove),
      update({ text }) {
        const now = draft().notes.get(id) ?? text;
        if (box.value !== now) box.value = now;
        save.disabled = remove.disabled = state.isBusy;
      },
    };
  }

  const list = h('ol.ss-items');
  const fresh = textarea({
    rows: 2,
    ariaLabel: t('cr_gr_au_note_new'),
    oninput() {
      draft().note = fresh.value;
      updateAdd();
    },
  });
  const rows = rowsById(list, row, fresh);
  const add = button(t('cr_gr_au_add_memory'), planner.addNote, {
    icon: 'message',
    kind: 'plain',
    small: true,
  });
  const hint = h('p.ns-faint', t('cr_gr_au_note_with_create'));
  const updateAdd = () => void (add.disabled = state.isBusy || !draft().note.trim());

  return {
    node: h(
      '.ns-card.ns-stack',
      h('div', h('h4', t('cr_gr_au_notes_title')), h('p.ns-faint', t('cr_gr_au_notes_hint'))),
      list,
      fresh,
      h('.ns-row', add, hint),
    ),
    update() {
      const item = planner.edited();
      const notes = item?.notes ?? [];
      rows.show(notes);
      rows.updateShown(notes);
      list.hidden = !notes.length;
      if (fresh.value !== draft().note) fresh.value = draft().note;
      fresh.placeholder = t(item ? 'cr_gr_au_note_more_ph' : 'cr_gr_au_note_first_ph');
      add.hidden = !item;
      hint.hidden = !!item;
      updateAdd();
    },
  };
}
