// In the app the main process sends the owner's messages, so that they arrive even if this page ends or another
// business is opened. The page hands over each message at once and is told the outcome.
import type { ReadFile } from '../../../shared/message-files.ts';
import type { TeamMessage, TeamOutcome } from '../../../shared/records/team.ts';
import { S } from '../live-model/store.ts';
import { convLocal, desktop } from '../page/environment.ts';

/** How a message is sent. */
export interface SendingRules {
  /** True if the message continues a conversation with the agent, false if it begins a new one. */
  useConv: boolean;
  /** True if earlier messages to the same agent are sent first. */
  waitsForEarlier: boolean;
}

export const isHandedOver = () => desktop !== undefined && !convLocal();

/**
 * Maps each agent's id to the id of the last message in the queue to this agent. The next message is sent after that
 * one.
 */
const underway = new Map<string, string>();
const ends = new Map<string, (outcome: TeamOutcome) => void>();
/** Ids of messages, also of those to other businesses, that may still come back unsent. */
const unsent = new Set<string>();

/** True while this page may still get back a message that couldn't be sent. A sign-out then asks first. */
export const holdsMessages = () => unsent.size > 0;

/** A file of a message, with its id on this page. */
export type FileToGo = ReadFile & { id: string; busy: boolean };

export const filesToGo = (files: FileToGo[]) =>
  files.map(({ id, busy, kind, name, text, said, ref, at }) =>
    busy ? id : { kind, name, text, said, ref, at },
  );

/** Hands a message to the app at once, without waiting for anything: this page may end at any time. */
export function handOver(
  agentId: string,
  { useConv, waitsForEarlier }: SendingRules,
  message: Pick<TeamMessage, 'id' | 'body' | 'written' | 'files'>,
): Promise<TeamOutcome> {
  const { id } = message;
  const after = underway.get(agentId) ?? '';
  const conversation = S.conv.get(agentId) ?? '';
  desktop!.send({
    ...message,
    agentId,
    waitsForEarlier,
    continuesConversation: useConv,
    after,
    conversation,
  });
  unsent.add(id);
  if (waitsForEarlier) underway.set(agentId, id);
  return new Promise((resolve) => ends.set(id, resolve));
}

/** Makes the app forget a message. Call this once the message's text is back in a text box or stored as a draft. */
export function takeBack(id: string) {
  unsent.delete(id);
  desktop?.takeBack(id);
}

/** Starts listening to the outcomes of messages. `earlier` gets those of messages sent before this page was loaded. */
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
