// The customers whom a business system (its page, posts and phone agent) brought: what was done with each, and where
// they stand.
import { initialOf } from '../../../controls/avatar.ts';
import { fmtDate, h, type ScreenContext } from '../../host/index.ts';
import type { WorkKind } from '../board/card.ts';
import { kindIcon } from '../board/work-drawings.ts';
import { t, words } from '../words.ts';
import type { SystemCalls } from './calls.ts';
import type { PhoneCalls } from './phone-dialog.ts';
import {
  shownCustomers,
  STAGES,
  writtenNumber,
  type BusinessSystem,
  type Customer,
  type CustomerStep,
  type Stage,
} from './system.ts';
import type { Systems } from './systems.ts';

const STEP_ICONS: Record<string, WorkKind> = { call: 'phone', whatsapp: 'whatsapp', mail: 'mail' };
const KNOWN_STATES = ['queued', 'sent', 'ringing', 'talking', 'done'];
/** How long the call button stays busy. By then the map was read again and shows the call instead of the button. */
const SHOWN_MS = 4000;
/**
 * Maps each customer's id to the stage that the owner has chosen last. A late answer to an earlier choice is ignored.
 */
const lastChoice = new Map<string, Stage>();
const isOnCall = ({ kind, state }: CustomerStep) => kind === 'call' && ['ringing', 'talking'].includes(state);

interface Parts {
  ctx: ScreenContext;
  systemCalls: SystemCalls;
  systems: Systems;
  phone: PhoneCalls;
  code(address: string): Node | null;
  repaint(): void;
}

export function peopleOf({ ctx, systemCalls, systems, phone, code, repaint }: Parts, system: BusinessSystem) {
  const { people, shown } = shownCustomers(system);

  async function move(customer: Customer, select: HTMLSelectElement) {
    const before = customer.stage;
    const next = (customer.stage = select.value as Stage);
    lastChoice.set(customer.id, next);
    const isLast = () => lastChoice.get(customer.id) === next;
    try {
      await systemCalls.move(system.id, customer.id, next);
      // the system may have been read meanwhile, with the old stage
      const now = systems.of(system.id)?.customers.find(({ id }) => id === customer.id);
      if (now && isLast()) now.stage = next;
    } catch (failure) {
      if (isLast()) select.value = customer.stage = before;
      ctx.toastFailure(failure);
    }
    repaint();
  }

  function drawPerson(customer: Customer) {
    const { id, name, email, stage, isTest, steps } = customer;
    const phoneNumber = writtenNumber(customer.phone);
    const isOpen = systems.person() === id;
    const select = h(
      'select',
      { ariaLabel: `${t('sysStage')}: ${name || email || phoneNumber}`, dataset: { act: 'stage' } },
      STAGES.map((one) => h('option', { value: one }, t(`st_${one}`))),
    );
    select.value = stage;
    select.onchange = () => move(customer, select);
    const toggle = h(
      'button.ghost',
      {
        type: 'button',
        ariaExpanded: String(isOpen),
        onclick() {
          systems.openPerson(isOpen ? '' : id);
          repaint();
          void systems.load(system.id);
        },
      },
      h('strong', { dir: 'auto', 'data-row-name': '' }, name || email || phoneNumber),
      h('small', { dir: 'ltr' }, [phoneNumber, email].filter(Boolean).join(' · ')),
    );
    const marks = isTest
      ? h('small.muted', t('sysTest'))
      : steps.map((step) =>
          h(
            'span.ns-badge',
            { class: toneOf(step) },
            kindIcon(STEP_ICONS[step.kind] ?? 'work', 12),
            ' ',
            stepWord(step),
          ),
        );
    return h(
      'li',
      { class: systems.isFresh(id) && 'fresh', dataset: { customer: id, stage } },
      h(
        'div.core-person',
        h('span.avatar', { ariaHidden: 'true' }, initialOf(name)),
        toggle,
        h('span.core-steps', marks),
        select,
      ),
      isOpen ? drawMore(customer) : null,
    );
  }

  function drawMore({ id, note, at, phone: number, isTest, steps }: Customer) {
    const call = steps.find(({ kind, summary }) => kind === 'call' && summary);
    const canCall = number && !isTest && system.phone && !steps.some(isOnCall);
    const callNow = h('button', { type: 'button', dataset: { act: 'call' } }, t('callNow'));
    callNow.onclick = async () => {
      if (callNow.ariaBusy === 'true') return;
      callNow.ariaBusy = 'true';
      await phone.callPerson(system.id, { customer_id: id });
      ctx.later(SHOWN_MS, () => (callNow.ariaBusy = null));
    };
    return h(
      'div.core-person-more',
      note ? h('p', { dir: 'auto' }, note) : null,
      call ? h('p', { dir: 'auto' }, [call.label, call.summary].filter(Boolean).join('. ')) : null,
      systems
        .chat()
        .map(({ text, isTheirs }) => h('p.core-line', { dir: 'auto', class: isTheirs && 'theirs' }, text)),
      canCall ? callNow : null,
      h('small.muted', fmtDate(at, { dateStyle: 'short', timeStyle: 'short' })),
    );
  }

  const { mail, whatsapp, phone: agent, page } = system;
  const waiting = !page.url ? 'sysSoon' : mail && whatsapp && agent ? 'sysScan' : 'sysScanShort';
  return [
    h('h3', t('sysPeople'), ' ', people.length ? h('small', [people.length]) : null),
    people.length
      ? null
      : h('div.core-no-people', page.url ? code(page.url) : null, h('p.muted', t(waiting))),
    h('ul.core-people', shown.map(drawPerson)),
  ];
}

function stepWord({ kind, state, hasReplied }: CustomerStep): string {
  if (kind === 'whatsapp' && hasReplied) return t('do_replied');
  const key = `do_${KNOWN_STATES.includes(state) ? state : 'failed'}`;
  return words.has(key) ? t(key) : '';
}

function toneOf({ state, hasReplied, success }: CustomerStep) {
  if (hasReplied || success) return 'ok';
  if (['ringing', 'talking'].includes(state)) return 'accent';
  return KNOWN_STATES.includes(state) ? '' : 'bad';
}
