// Which agents may use a thing: a switch for each, saved as it is turned.
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import { makeToggle } from './fields.ts';
import { oneWrite } from './one-write.ts';

interface Grants {
  agents: { id: string; name?: string }[];
  /** Ids that `agents` lacks, such as those of another business, stay in every set that is sent. */
  granted: readonly string[];
  /** Gets the whole new set. */
  save(agentIds: string[]): Promise<unknown>;
}

export interface GrantEditor {
  node: HTMLElement;
  /** What the platform has answered since. It doesn't count while a save is under way. */
  show(granted: readonly string[]): void;
}

/** Saves wait for each other, and each starts from the last that went through: a right taken away never comes back. */
export function grantEditor({ agents, granted, save }: Grants): GrantEditor {
  let inForce = granted;
  let lastSave: Promise<unknown> = Promise.resolve();

  function change(agentId: string, isWanted: boolean) {
    const saved = lastSave.then(async () => {
      const others = inForce.filter((id) => id !== agentId);
      const next = isWanted ? [...others, agentId] : others;
      await save(next);
      inForce = next;
    });
    lastSave = Promise.allSettled([saved]);
    return saved;
  }

  const switches = agents.map(({ id, name }) => {
    const { toggle, box } = makeToggle(inForce.includes(id));
    box.ariaLabel = name || id;
    box.onclick = (click) => void (box.ariaBusy && click.preventDefault());
    box.onchange = async () => {
      const isWanted = box.checked;
      await oneWrite(box, () => change(id, isWanted), { fallback: 'set_not_saved' });
      box.checked = inForce.includes(id);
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
      if (switches.some(({ box }) => box.ariaBusy)) return;
      inForce = answered;
      for (const { id, box } of switches) box.checked = inForce.includes(id);
    },
  };
}
