// Chooses which agents may use something: a switch for each agent, saved at once.
import './panel-card.css';
import './panel-form.css';
import { button } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { isUnderWay } from '../shared/under-way.ts';
import { withOrWithout } from '../shared/with-or-without.ts';
import { t } from '../words/lookup.ts';
import { makeToggle } from './fields.ts';
import { oneWrite } from './one-write.ts';

interface Grants {
  agents: { id: string; name?: string }[];
  /** The agents with permission at present. Ids missing from `agents`, such as those of other businesses, are kept. */
  granted: readonly string[];
  /** Reads the current grants before each save, so that changes made elsewhere are kept. */
  now?(): Promise<readonly string[] | undefined>;
  /** Saves the whole new set. `agentId` and `isWanted` tell which change has led to it. */
  save(agentIds: string[], agentId: string, isWanted: boolean): Promise<unknown>;
  /** Returns the agents with permission after a save. Needed if a failed save may have changed some of them. */
  held?(): readonly string[];
}

export interface GrantEditor {
  node: HTMLElement;
  /** Shows newer grants from the platform. Ignored while a save is under way. */
  show(granted: readonly string[]): void;
}

/** A switch for each agent. Each save waits for the previous one and builds on it, or it would undo that change. */
export function grantEditor({ agents, granted, now, save, held }: Grants): GrantEditor {
  let inForce = granted;
  let lastSave: Promise<unknown> = Promise.resolve();

  function change(agentId: string, isWanted: boolean) {
    const saved = lastSave.then(async () => {
      const next = withOrWithout((await now?.()) ?? inForce, agentId, isWanted);
      try {
        await save(next, agentId, isWanted);
        inForce = next;
      } finally {
        inForce = held?.() ?? inForce;
      }
    });
    lastSave = Promise.allSettled([saved]);
    return saved;
  }

  const switches = agents.map(({ id, name }) => {
    const { toggle, box } = makeToggle(inForce.includes(id));
    box.ariaLabel = name || id;
    box.onclick = (click) => void (isUnderWay(box) && click.preventDefault());
    box.onchange = async () => {
      const isWanted = box.checked;
      await oneWrite(box, () => change(id, isWanted), { fallback: 'set_not_saved' });
      for (const one of switches) if (!isUnderWay(one.box)) one.box.checked = inForce.includes(one.id);
    };
    return {
      id,
      box,
      row: h(
        '.set-row',
        h('.set-text', h('bdi', name || id)),
        h('fieldset.set-control', { role: 'none' }, toggle),
      ),
    };
  });

  const rows = switches.map(({ row }) => row);
  return {
    node: h('.grant-editor', rows.length ? rows : h('p.muted', () => t('no_agents_yet'))),
    show(answered) {
      if (switches.some(({ box }) => isUnderWay(box))) return;
      inForce = answered;
      for (const { id, box } of switches) box.checked = inForce.includes(id);
    },
  };
}

/** A button that shows and hides the sharing editor under a card. The editor is built once, and keeps its state. */
export function shareButton(card: HTMLElement, build: () => HTMLElement): HTMLButtonElement {
  const heading = () => t('shared_with');
  let box: HTMLElement | undefined;

  function toggle() {
    box ??= h(
      '.panel-form.boxed.card-sharing',
      { role: 'group', ariaLabel: heading },
      h('h3', heading),
      build(),
    );
    card.append(box);
    box.hidden = share.ariaExpanded === 'true';
    share.ariaExpanded = String(!box.hidden);
  }

  const share = button('', () => t('share'), toggle);
  share.ariaExpanded = 'false';
  return share;
}
