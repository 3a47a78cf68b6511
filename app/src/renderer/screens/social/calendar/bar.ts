// The bar above the calendar: its dates and views, the accounts, and the switch for automatic publishing.
import { busyButton, whileBusy } from '../../../controls/busy-button.ts';
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { makeToggle } from '../../../controls/fields.ts';
import { troubleNote } from '../../../controls/old-note.ts';
import { button } from '../../../shared/element.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { h, repaint, setText } from '../../host/index.ts';
import { accountPicture, backChevron, failureText, forwardChevron } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { dayText, fullDay } from '../post-time.ts';
import { askAutopublish } from '../settings/autopublish.ts';
import { t } from '../words.ts';
import { VIEWS, type CalendarViewName, type ShownDay } from './window.ts';

const MOST_ACCOUNTS = 6;

interface Ways {
  step(by: 1 | -1): void;
  today(): void;
  pick(view: CalendarViewName): void;
  sayTrouble(text: string): void;
}

function rangeLabel(view: CalendarViewName, days: ShownDay[]) {
  const first = days[0]!;
  if (view === 'month')
    return dayText(days.find(({ inMonth }) => inMonth) ?? first, { month: 'long', year: 'numeric' });
  if (view === 'day') return fullDay(first);
  return t('gantt.weekOf', { from: dayText(first), to: dayText(days.at(-1)!) });
}

export function calendarBar(hub: Hub, ways: Ways) {
  const arrow = (name: string, icon: HTMLElement, by: 1 | -1) => {
    const made = button('ghost tiny-btn', undefined, () => ways.step(by));
    made.append(icon);
    made.ariaLabel = name;
    return made;
  };
  const label = h('h2.gantt-range', { 'aria-live': 'polite' });
  const views = choiceButtons({ class: 'segmented', name: () => t('gantt.view') }, VIEWS, (view) =>
    button('', t(`gantt.views.${view}`), () => ways.pick(view)),
  );
  const accounts = h('.gantt-bar-accounts');
  const zone = h('span.ns-faint', { dir: 'ltr' });
  const { toggle, box } = makeToggle(false);
  const toggleWord = h('span');
  const notes = h('.ns-stack.gantt-notes');
  const whenOtherAccounts = whenDifferent();
  const whenOtherNotes = whenDifferent();

  // the switch always shows the saved setting, so a click alone doesn't turn it
  box.onclick = (event) => {
    event.preventDefault();
    void whileBusy(box, async () => {
      try {
        await askAutopublish(hub, !hub.state.settings?.autopublish);
      } catch (failure) {
        ways.sayTrouble(failureText(failure, t('genericError')));
      }
    });
  };

  const node = h(
    '.gantt-bar',
    h(
      '.gantt-move',
      { 'data-each-click': '' },
      arrow(t('gantt.prev'), backChevron(), -1),
      arrow(t('gantt.next'), forwardChevron(), 1),
      button('', t('today'), ways.today),
      label,
    ),
    views.node,
    h('.gantt-facts', accounts, zone, h('label.gantt-autopublish', toggle, toggleWord)),
  );

  function drawNotes() {
    const { settings, settingsTrouble, accountsTrouble, accounts: known } = hub.state;
    const unknown = hub.unknownZone();
    const isOff = settings?.autopublish === false;
    const isAway = known?.isAvailable === false;
    whenOtherNotes([isOff, isAway, settingsTrouble, accountsTrouble, unknown, hub.zone()], () =>
      repaint(notes, () => [
        isOff && h('p.ns-faint', t('gantt.offNote')),
        isAway && h('p.ns-faint', t('gantt.providerOff')),
        !settings &&
          settingsTrouble &&
          troubleNote(t('gantt.settingsUnread'), busyButton('', t('request_retry'), hub.loadSettings)),
        accountsTrouble && troubleNote(accountsTrouble, busyButton('', t('request_retry'), hub.loadAccounts)),
        unknown &&
          troubleNote(
            t('gantt.zoneUnknown', { z: unknown, own: hub.zone() }),
            button('', t('gantt.changeZone'), () => hub.openSheet('settings', undefined)),
          ),
      ]),
    );
  }

  return {
    node,
    notes,
    show(view: CalendarViewName, days: ShownDay[]) {
      const range = rangeLabel(view, days);
      setText(label, range);
      views.mark(view);
      const { settings, accounts: known } = hub.state;
      box.disabled = !settings;
      box.checked = settings?.autopublish === true;
      toggleWord.textContent = settings
        ? t(settings.autopublish ? 'gantt.autopublishOn' : 'gantt.autopublishOff')
        : t('settings.autopublish');
      zone.textContent = hub.zone();
      whenOtherAccounts(known?.connected, () =>
        repaint(accounts, () =>
          known && !known.connected.length
            ? button('ghost tiny-btn', t('connectAccount'), () => hub.openSheet('accounts', undefined))
            : known?.connected
                .slice(0, MOST_ACCOUNTS)
                .map((account) => accountPicture(account, { size: 24 })),
        ),
      );
      drawNotes();
    },
  };
}
