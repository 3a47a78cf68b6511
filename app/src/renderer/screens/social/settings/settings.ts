// The settings of the social hub: its time zone, automatic publishing, and updates by WhatsApp.
import './settings.css';
import { newest } from '../../../../shared/late-answers.ts';
import { busyButton, whileBusy } from '../../../controls/busy-button.ts';
import { failureLine, labelled, makeToggle } from '../../../controls/fields.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { troubleNote } from '../../../controls/old-note.ts';
import type { OpenDialog } from '../../../controls/open-dialog.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h, partOf, readFailure } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import type { Updates } from '../audience-records.ts';
import type { Hub } from '../hub.ts';
import { t } from '../words.ts';
import { askAutopublish } from './autopublish.ts';

type Update = 'published' | 'failed';

const unreadUpdates: Updates = {
  published: false,
  failed: false,
  isVerified: false,
  phone: '',
  canVerify: false,
};

/** The time zones to choose from. The browser's list lacks UTC, and has some zones only under older names. */
function zonesWith(current: string): string[] {
  const listed = Intl.supportedValuesOf('timeZone');
  return [...new Set([...(listed.includes(current) ? [] : [current]), 'UTC', ...listed])].filter(Boolean);
}

export function settingsSheet(hub: Hub): OpenDialog {
  const { ctx, leave } = partOf(hub.ctx);
  const { calls, state } = hub;
  let updates: Updates | undefined;
  /** The WhatsApp notification to turn on once the owner's phone number is verified. */
  let waiting: Update | undefined;
  let sentTo = '';

  const unread = h('div');
  const zones: HTMLSelectElement = h('select', {
    autofocus: true,
    onchange: () => save(() => hub.saveSettings({ timezone: zones.value })),
  });
  const autopublish = toggleRow(t('settings.autopublish'), () =>
    save(() => askAutopublish(hub, !state.settings?.autopublish), { quietly: true }),
  );
  const rows: Record<Update, ReturnType<typeof toggleRow>> = {
    published: toggleRow(t('settings.published'), () => change('published')),
    failed: toggleRow(t('settings.failed'), () => change('failed')),
  };
  const verifiedAs = h('p.ns-faint');
  const waitingNote = loadingNote();
  const phoneCheck = h('div');
  const refused = failureLine();
  const note = h('p', { role: 'status' });
  const whenOther = { zones: whenDifferent(), phone: whenDifferent(), unread: whenDifferent() };

  /** A switch that shows the saved state. A press changes the switch only once the new state is saved. */
  function toggleRow(label: string, press: () => Promise<unknown>) {
    const { toggle, box } = makeToggle(false);
    box.onclick = (event) => {
      event.preventDefault();
      void whileBusy(box, press);
    };
    return { node: h('label.hub-switch', h('span', label), toggle), box };
  }

  function say(text: string) {
    refused.textContent = '';
    note.textContent = text;
  }
  function fail(failure: unknown) {
    say('');
    sayFailed(refused, failure, failureText(failure, t('genericError')));
  }

  async function save(work: () => Promise<unknown>, { quietly = false } = {}) {
    const before = state.settings;
    say('');
    try {
      await work();
      if (!quietly || state.settings !== before) say(t('saved'));
    } catch (failure) {
      fail(failure);
    }
    paint();
  }

  async function loadUpdates() {
    updates = await calls.updates().catch(() => state.settings?.notify ?? unreadUpdates);
    paint();
  }

  async function change(update: Update) {
    if (!updates) return;
    const isOn = !updates[update];
    say('');
    if (isOn && !updates.isVerified) {
      waiting = update;
      return paint();
    }
    await turn(update, isOn);
    paint();
  }

  const begin = newest();
  /** Turns a WhatsApp notification on or off. Returns whether that worked. */
  async function turn(update: Update, isOn: boolean): Promise<boolean> {
    const isNewest = begin();
    try {
      const told = await calls.changeUpdate({ [update]: isOn });
      // an answer to an earlier press may lack what was pressed since
      updates = { ...updates!, [update]: isOn, ...(isNewest() && told) };
      return true;
    } catch (failure) {
      if (readFailure(failure).code !== 'phone_not_verified') fail(failure);
      else {
        // the number isn't verified any more, whatever was read before
        updates = { ...updates!, isVerified: false };
        waiting = update;
      }
      return false;
    }
  }

  function phoneForm() {
    const phone = h('input', {
      ...{
        type: 'tel',
        dir: 'ltr',
        placeholder: '+972…',
        autocomplete: 'tel',
        ariaLabel: t('settings.phone'),
      },
      oninput: () => void (send.disabled = !phone.value.trim()),
    });
    const send = busyButton('primary', t('send_code'), async () => {
      const wanted = phone.value.trim();
      if (!wanted) return;
      say('');
      try {
        await kept.send(async () => {
          await calls.sendPhoneCode(wanted);
          kept.end();
        });
        sentTo = wanted;
      } catch (failure) {
        fail(failure);
      }
      paint();
    });
    const node = formOf(phone, send);
    const kept = keepFields(node, { ...ctx.copyOf('phone'), fields: { phone } });
    ctx.onLeave(kept.leave);
    send.disabled = !phone.value.trim();
    return { field: phone, node };
  }

  function codeForm() {
    const code = h('input', {
      ...{ type: 'text', inputMode: 'numeric', dir: 'ltr', autocomplete: 'one-time-code' },
      ...{ placeholder: t('settings.code'), ariaLabel: t('settings.code') },
      oninput() {
        code.value = code.value.replace(/\D/g, '').slice(0, 6);
        confirm.disabled = code.value.length < 6;
      },
    });
    const confirm = busyButton('primary', t('settings.confirm'), async () => {
      say('');
      try {
        await calls.confirmPhone(sentTo, code.value);
      } catch (failure) {
        return fail(failure);
      }
      const update = waiting;
      waiting = undefined;
      sentTo = '';
      const isOn = !update || (await turn(update, true));
      updates = await calls.updates().catch(() => updates);
      if (isOn) say(t('saved'));
      paint();
    });
    confirm.disabled = true;
    return {
      field: code,
      node: h('div', formOf(code, confirm), h('p.ns-faint', t('settings.codeSent', { p: sentTo }))),
    };
  }

  const formOf = (field: HTMLElement, send: HTMLButtonElement) =>
    h(
      'form.hub-phone-form',
      {
        noValidate: true,
        onsubmit(event: Event) {
          event.preventDefault();
          if (!send.disabled) send.click();
        },
      },
      field,
      send,
    );

  function paintPhoneCheck() {
    const isShown = !!waiting && !!updates && !updates.isVerified;
    const form = !isShown ? '' : !updates!.canVerify ? 'off' : sentTo ? `code ${sentTo}` : 'phone';
    whenOther.phone(form, () => {
      if (!form) return fill(phoneCheck);
      if (form === 'off') return fill(phoneCheck, h('p', { role: 'alert' }, t('settings.otpOff')));
      const { field, node } = sentTo ? codeForm() : phoneForm();
      fill(phoneCheck, h('p', t('settings.needPhone')), node);
      field.focus();
    });
  }

  function paint() {
    if (ctx.signal.aborted) return;
    const { settings, settingsTrouble } = state;
    const why = !settings && settingsTrouble;
    whenOther.unread(why, () =>
      fill(unread, why && troubleNote(why, busyButton('', t('request_retry'), hub.loadSettings))),
    );
    const zone = settings?.timezone || 'UTC';
    whenOther.zones([zone, !!settings], () =>
      fill(zones, settings ? zonesWith(zone).map((id) => h('option', { value: id }, id)) : h('option', '…')),
    );
    if (settings) zones.value = zone;
    zones.disabled = !settings;
    autopublish.box.disabled = !settings;
    autopublish.box.checked = settings?.autopublish === true;

    waitingNote.hidden = !!updates;
    for (const update of ['published', 'failed'] as const) {
      rows[update].node.hidden = !updates;
      rows[update].box.checked = updates?.[update] === true;
    }
    verifiedAs.textContent =
      updates?.isVerified && updates.phone ? t('settings.verifiedAs', { p: updates.phone }) : '';
    paintPhoneCheck();
  }

  const sheet = ctx.sheet({
    title: t('settings'),
    over: hub.over,
    body: h(
      '.ns-stack.hub-settings',
      unread,
      labelled(t('settings.timezone'), zones),
      autopublish.node,
      h('h3', t('settings.notify')),
      waitingNote,
      rows.published.node,
      rows.failed.node,
      verifiedAs,
      phoneCheck,
      refused,
      note,
    ),
  });
  ctx.onLeave(hub.onChange(paint));
  void sheet.closed.then(leave);
  paint();
  void loadUpdates();
  return sheet;
}
