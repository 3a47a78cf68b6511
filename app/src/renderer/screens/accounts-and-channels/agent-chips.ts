// The buttons beside a connection, one for each agent: a press gives the agent access to the connection, or takes it
// away. The buttons are disabled until the platform has said which agents have access. The app asks the platform only
// when the connection's row comes into sight, since a large account has thousands of connections.
import { busyButton } from '../../controls/busy-button.ts';
import { firstRows, grownList } from '../../shared/long-list.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { orIsSo } from '../../shared/unanswered.ts';
import { once } from '../../shared/under-way.ts';
import { fill, h, readFailure, type ScreenContext } from '../host/index.ts';
import type { Named } from '../kits/account/index.ts';
import type { SharedLists } from './frame.ts';
import { t } from './words.ts';

interface Access {
  agents(): Promise<Named[]>;
  inSight: SharedLists['inSight'];
  read(): Promise<Set<string>>;
  change(agentId: string, isShared: boolean): Promise<unknown>;
  noAgents: string;
  /** Whether sharing is disabled, for example because the connection is inactive. */
  isOff?(): boolean;
  sayFailed(failure: unknown): void;
  onChange?(granted: Set<string>): void;
  /** Called when the connection no longer exists. */
  onGone?(): void;
}

export function agentChips(ctx: ScreenContext, access: Access) {
  const chips = h('.conn-chips', { role: 'group' });
  /** Adds buttons as the owner scrolls: a large team has hundreds of agents, and each connection lists them all. */
  const shown = grownList<Named>(
    chips,
    (some) => {
      chips.append(...some.slice(chips.childElementCount).map(chip));
      mark();
    },
    { ...firstRows(20), near: '0px' }, // a wider margin would add hundreds of buttons to each connection in sight
  );
  const trouble = h('div');
  const begin = ctx.newest();
  const ifDifferent = whenDifferent();
  let agents: Named[] | undefined;
  let granted: Set<string> | undefined;
  let isBusy = false;
  let hasFailed = false;

  function paint() {
    const all = agents ?? [];
    if (agents)
      ifDifferent(
        all.map(({ id, name }) => [id, name]),
        () => {
          fill(chips, !all.length && h('span.ns-faint', access.noAgents));
          shown.show(all, { anew: true });
        },
      );
    mark();
  }

  function mark() {
    for (const [at, { id, name }] of (agents ?? []).slice(0, chips.childElementCount).entries()) {
      const button = chips.children[at] as HTMLButtonElement;
      const isOn = granted?.has(id) ?? false;
      button.ariaPressed = String(isOn);
      button.ariaDisabled = String(isBusy || !granted || !!access.isOff?.());
      const known = isOn ? 'agentSharing.chipOn' : 'agentSharing.chipOff';
      const unread = hasFailed ? 'agentSharing.chipUnknown' : 'loading_short';
      button.dataset.tip = t(granted ? known : unread, { name });
    }
  }

  function chip({ id, name }: Named) {
    const made = h('button.conn-chip', { type: 'button' }, h('bdi', name));
    made.onclick = () => once(made, () => toggle(id));
    return made;
  }

  async function toggle(id: string) {
    if (isBusy || !granted || access.isOff?.()) return;
    const isShared = !granted.has(id);
    isBusy = true;
    paint();
    try {
      await orIsSo(
        () => access.change(id, isShared),
        async () => (await access.read()).has(id) === isShared,
      );
    } catch (failure) {
      access.sayFailed(failure);
    }
    await read(); // read the access also after a failure: the change may have gone through
    isBusy = false;
    paint();
  }

  async function read() {
    const isWanted = begin();
    const reading = Promise.all([access.agents(), access.read()]);
    try {
      const [all, now] = await reading;
      if (!isWanted()) return;
      [agents, granted, hasFailed] = [all, now, false];
      fill(trouble);
      access.onChange?.(granted);
    } catch (failure) {
      if (!isWanted()) return;
      granted = undefined;
      hasFailed = true;
      if (readFailure(failure).status === 404 && access.onGone) return access.onGone();
      const again = busyButton('ghost tiny-btn', t('agentSharing.refresh'), read);
      fill(
        trouble,
        h('.conn-trouble.ns-row', h('span', { role: 'alert' }, t('agentSharing.errGrants')), again),
      );
    }
    paint();
  }

  function showUnread(all: Named[]) {
    agents ??= all;
    paint();
  }

  const node = h('.conn-access', chips, trouble);
  const load = () => access.inSight.watch(node, read);
  access.agents().then(showUnread, () => {}); // ignore a failure here: `read` shows it to the owner
  load();
  return {
    node,
    /** Reads the access again, as soon as the row is in sight. */
    load,
  };
}
