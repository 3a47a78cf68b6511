// The dialog that shares a system: people with their roles, invitations, and a link with which others can join.
import { route } from '../../../shared/platform-path.ts';
import { iconButton } from '../../controls/icon-button.ts';
import { outcomeBar } from '../../controls/outcome-bar.ts';
import { button } from '../../shared/element.ts';
import { grownList } from '../../shared/long-list.ts';
import { rowsById, type LiveRow } from '../../shared/rows-by-id.ts';
import { isUnsure } from '../../shared/unanswered.ts';
import { markUnderWay } from '../../shared/under-way.ts';
import { copyText } from '../../shared/copy-text.ts';
import {
  badge,
  errorText,
  fill,
  h,
  readFailure,
  repaint,
  whenSubmitted,
  type Child,
  type ScreenContext,
} from '../host/index.ts';
import { field, status, statusLine } from '../kits/account/index.ts';
import { nameOf, type DashboardSystem } from './dashboard.ts';
import {
  changeRole,
  invite,
  readSharing,
  removePerson,
  switchLink,
  type AppSharing,
  type Collaborator,
} from './sharing.ts';
import { t, tNodes } from './words.ts';

const SHARE_REFUSAL_KEYS = new Map<string, Parameters<typeof t>[0]>([
  ['You are already the owner', 'systemsDashboard.errAlreadyOwner'],
  ['That email already owns this project', 'systemsDashboard.errEmailOwns'],
  ['Enter a valid email address', 'systemsDashboard.errInvalidEmail'],
  ['Collaborator not found', 'systemsDashboard.errPersonGone'],
]);

type Person = Collaborator & { isOwner?: boolean };

/** `onPeople` runs with each list of people that the platform has confirmed. */
export function openShareDialog(
  ctx: ScreenContext,
  system: DashboardSystem,
  onPeople: (people: Collaborator[]) => void,
): Promise<void> {
  const { id } = system;
  const top = h('div');
  const heading = h('h3.ns-faint');
  const list = h('ul.share-people');
  const people = grownList(list, rowsById<Person>(list, personRow).show);
  const isAlone = h('p.muted', t('systemsDashboard.notSharedYet'));
  const shared = h('section', { hidden: true }, heading, list, isAlone);
  const link = h('section.ns-stack', { hidden: true });
  const content = h('.ns-stack.share-body', { tabIndex: -1 }, top, shared, link);
  const line = statusLine();
  const email = h('input', {
    type: 'email',
    dir: 'ltr',
    placeholder: 'name@company.com',
    oninput: () => enable(),
  });
  const role = roleChoice('editor');
  role.title = t('systemsDashboard.permissionLevel');
  const add = h('button.primary', { type: 'submit' }, t('invite'));
  const onsubmit = whenSubmitted(() => !add.disabled && addPerson());
  const form = h(
    'form',
    { noValidate: true, onsubmit },
    field(t('systemsDashboard.addPeople'), email),
    h('.ns-row.share-invite', role, add),
  );
  let sharing: AppSharing | undefined;
  let isBusy = false;
  let isOpen = true;
  let stopNotice = () => {};

  async function load() {
    try {
      const answer = await readSharing(ctx, id);
      if (isOpen) take(answer);
    } catch (failure) {
      const code = readFailure(failure).status;
      const why = code
        ? t('systemsDashboard.errLoadShare', { status: code })
        : t('systemsDashboard.errLoadFailed');
      status(line, why, 'error');
    }
    paint();
    email.focus(); // does nothing if the owner may not invite anybody: this field isn't on the page then
  }

  function take(answer: AppSharing) {
    sharing = answer;
    onPeople(answer.collaborators);
  }

  function notice(text: string, ms: number) {
    stopNotice();
    status(line, text, 'ok');
    stopNotice = ctx.later(ms, () => status(line));
  }

  async function shareCall(
    pressed: HTMLElement,
    refused: Parameters<typeof t>[0],
    work: (sharing: AppSharing) => Promise<unknown>,
  ) {
    if (isBusy || !sharing || !isOpen) return;
    isBusy = true;
    stopNotice();
    status(line);
    const answered = [markUnderWay(content, { isSent: true }), markUnderWay(pressed)];
    paint();
    try {
      await work(sharing);
    } catch (failure) {
      const known = SHARE_REFUSAL_KEYS.get(readFailure(failure).message);
      const mayBeDone = isUnsure(failure); // the change may have been made, so read what is true now
      if (mayBeDone) await readSharing(ctx, id).then(take, () => {});
      status(line, mayBeDone ? errorText(failure) : t(known ?? refused), 'error', failure);
    }
    isBusy = false;
    for (const end of answered) end();
    if (!isOpen) return;
    paint();
    // a disabled control loses the focus
    if (!content.contains(document.activeElement)) pressed.focus({ preventScroll: true });
    if (!content.contains(document.activeElement)) content.focus({ preventScroll: true });
  }

  function takePeople(people: Collaborator[]) {
    if (sharing) sharing.collaborators = people;
    onPeople(people);
  }

  const addPerson = () =>
    shareCall(add, 'systemsDashboard.errInvite', async ({ collaborators }) => {
      const { people, isSent } = await invite(ctx, id, email.value.trim(), role.value);
      email.value = '';
      kept!.end();
      takePeople(people ?? collaborators);
      notice(t(isSent ? 'systemsDashboard.noticeEmailSent' : 'systemsDashboard.noticeAccessAdded'), 2600);
    }).then(() => email.focus()); // ready for the next person, or to correct this address

  function setRole(person: Collaborator, choice: HTMLSelectElement) {
    const next = choice.value; // until the answer the row shows the old role again
    return shareCall(choice, 'systemsDashboard.errRole', async (sharing) => {
      sharing.collaborators = (await changeRole(ctx, id, person.id, next)) ?? sharing.collaborators;
      notice(t('systemsDashboard.noticeRoleUpdated'), 1800);
    });
  }

  const remove = (person: Collaborator, pressed: HTMLElement) =>
    shareCall(pressed, 'systemsDashboard.errRemove', async ({ collaborators }) => {
      const without = collaborators.filter((one) => one.id !== person.id);
      takePeople((await removePerson(ctx, id, person.id)) ?? without);
      notice(t('systemsDashboard.noticeRemoved'), 2000);
    });

  const toggleLink = (pressed: HTMLElement) =>
    shareCall(pressed, 'systemsDashboard.errLink', async (sharing) => {
      sharing.invite_link = await switchLink(ctx, id, !sharing.invite_link.enabled);
    });

  async function copyLink(url: string) {
    if (await copyText(url)) notice(t('share_copied'), 2000);
    else status(line, t('systemsDashboard.errCopy'), 'error');
  }

  function enable() {
    add.disabled = isBusy || !email.value.trim();
  }

  function paint() {
    email.disabled = role.disabled = isBusy;
    enable();
    if (!sharing) return void fill(top, line.hidden && h('p.muted', t('systemsDashboard.loadingSharing')));
    const { can_manage, owner, collaborators, invite_link } = sharing;
    repaint(top, () => (can_manage ? form : h('p.muted', t('systemsDashboard.readOnly'))));
    fill(heading, t('systemsDashboard.peopleWithAccess', { count: collaborators.length + 1 }));
    people.show([{ id: '', email: owner, role: 'editor', isActive: true, isOwner: true }, ...collaborators]);
    isAlone.hidden = collaborators.length > 0;
    shared.hidden = false;
    repaint(link, () => linkPanel(invite_link));
    link.hidden = !can_manage;
  }

  function personRow(first: Person): LiveRow<Person> {
    if (first.isOwner) {
      const name = first.email || t('systemsDashboard.user');
      return { row: personLine(name, badge(t('systemsDashboard.roleOwner'), 'accent')) };
    }
    let person = first;
    const state = h('span');
    const choice = roleChoice(person.role);
    choice.ariaDescription = person.email;
    choice.onchange = () => setRole(person, choice);
    const removal: HTMLButtonElement = iconButton(
      'trash',
      () => t('systemsDashboard.removeAccess'),
      () => remove(person, removal),
      15,
    );
    function update(now: Person) {
      person = now;
      const isActive = badge(t('systemsDashboard.active'), 'ok');
      fill(state, now.isActive ? isActive : badge(t('systemsDashboard.pendingInvite'), 'warn'));
      choice.value = now.role;
      choice.disabled = isBusy || !sharing?.can_manage;
      removal.disabled = isBusy;
      removal.hidden = !sharing?.can_manage;
    }
    update(first);
    return { row: personLine(person.email, state, choice, removal), update };
  }

  function linkPanel({ enabled, url }: AppSharing['invite_link']) {
    const change = button('', t(enabled ? 'systemsDashboard.linkOn' : 'systemsDashboard.linkCreate'), () =>
      toggleLink(change),
    );
    change.disabled = isBusy;
    return [
      h('.ns-row', change),
      enabled &&
        !!url &&
        h(
          '.ns-row',
          h('code.ns-code.ns-grow', { dir: 'ltr' }, url),
          button('', t('share_copy'), () => copyLink(url)),
        ),
    ];
  }

  const { closed, kept } = ctx.dialog({
    title: tNodes('acc_systems_share', { name: h('bdi', nameOf(system)) }),
    body: h('.ns-stack', content, outcomeBar(line)),
    keeps: {
      ...ctx.copyOf('system', `${id}/invitation`, route`/api/apps/${id}/share`),
      isRecord: false,
      fields: { email, role },
    },
  });
  void closed.then(() => {
    isOpen = false;
    stopNotice();
  });
  paint();
  void load();
  return closed;
}

const roleChoice = (chosen: string) =>
  h(
    'select',
    { ariaLabel: t('systemsDashboard.permissionLevel') },
    h('option', { value: 'editor', selected: chosen === 'editor' }, t('systemsDashboard.roleEditor')),
    h('option', { value: 'viewer', selected: chosen === 'viewer' }, t('systemsDashboard.roleViewer')),
  );

const personLine = (email: string, ...rest: Child[]) =>
  h(
    'li.share-person',
    h('span.share-letter', { ariaHidden: 'true' }, ([...email][0] ?? 'U').toUpperCase()),
    h('bdi.ns-grow', { 'data-row-name': '' }, email),
    rest,
  );
