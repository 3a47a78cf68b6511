// The agents selected to receive the same task.
import { listeners } from '../../shared/listeners.ts';
import { paintAll } from '../live-model/board.ts';
import { isOff, S } from '../live-model/store.ts';

/** Ids of the selected agents, in the order of selection. */
let chosen: string[] = [];

export const choiceChanged = listeners();
export const chosenIds = () => chosen;
export const isChosen = (id: string) => chosen.includes(id);

export function grpSet(ids: string[]) {
  const takesWork = (id: string) => {
    const agent = S.byId.get(id);
    return agent !== undefined && !isOff(agent);
  };
  const next = [...new Set(ids)].filter(takesWork);
  if (next.join() === chosen.join()) return;
  chosen = next;
  choiceChanged.tell();
  paintAll();
}

export const grpToggle = (id: string) =>
  grpSet(isChosen(id) ? chosen.filter((one) => one !== id) : [...chosen, id]);
