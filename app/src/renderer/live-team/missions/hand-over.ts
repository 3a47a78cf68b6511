// In the app the main process sends what the owner tells the agents, whatever becomes of this page and of the open business.
// The page hands each message over at the press, and hears how it ends.
import type { ReadFile } from '../../../shared/message-files.ts';
import type { TeamMessage, TeamOutcome } from '../../../shared/records/team.ts';
import { S } from '../live-model/store.ts';
import { convLocal, desktop } from '../page/environment.ts';

/** Where a message goes. */
export interface Way {
  /** On in the agent's conversation. */
  useConv: boolean;
  /** Behind whatever is on its way to the agent. */
  inLine: boolean;
}

export const isHandedOver = () => desktop !== undefined && !convLocal();

/** By agent: the last of its line that hasn't ended. */
const underway = new Map<string, string>();
const ends = new Map<string, (outcome: TeamOutcome) => void>();
/** Also those of other businesses. */
const unsent = new Set<string>();

/** True while a message may still come back. */
export const holdsMessages = () => unsent.size > 0;

/** What the page knows of a file besides. */
export type FileToGo = ReadFile & { id: string; busy: boolean };

export const filesToGo = (files: FileToGo[]) =>
  files.map(({ id, busy, kind, name, text, said, ref, at }) =>
    busy ? id : { kind, name, text, said, ref, at },
  );

/** Nothing is waited for before it has left the page. */
export function handOver(
  agentId: string,
  { useConv: goesOn, inLine }: Way,
  message: Pick<TeamMessage, 'id' | 'body' | 'written' | 'files'>,
): Promise<TeamOutcome> {
  const { id } = message;
  const after = underway.get(agentId) ?? '';
  const conversation = S.conv.get(agentId) ?? '';
  desktop!.send({ ...message, agentId, inLine, goesOn, after, conversation });
  unsent.add(id);
  if (inLine) underway.set(agentId, id);
  return new Promise((resolve) => ends.set(id, resolve));
}

/** Its words are in a box again, or stored as a draft. */
export function takeBack(id: string) {
  unsent.delete(id);
  desktop?.takeBack(id);
}

/** From now on the app tells how messages end. `earlier` hears of those that another page has sent. */
export function hearEnds(earlier: (outcome: TeamOutcome) => void) {
  desktop?.onOutcome((outcome) => {
    const { id, agentId, status } = outcome;
    const end = ends.get(id);
    if (status === 200) unsent.delete(id);
    else unsent.add(id);
    if (status === undefined) underway.set(agentId, id);
    else if (underway.get(agentId) === id) underway.delete(agentId);
    if (!end) return earlier(outcome);
    ends.delete(id);
    end(outcome);
  });
  desktop?.listen();
}
