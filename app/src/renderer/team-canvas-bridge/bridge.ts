// Runs in the team canvas before its first script and publishes `qvDesktop`, its only way to the app. In frames and on
// other origins it only takes the raw function away.
import { teamOrigin } from '../../shared/own-origin.ts';
import { canvasChannels, type QvDesktop } from '../../shared/records/team.ts';
import { receiveName, sendName, unpack, type FromPage, type ToPage } from '../../shared/wire.ts';

const page = globalThis as unknown as Record<string, unknown>;
const sendText = page[sendName] as ((text: string) => void) | undefined;
delete page[sendName];
if (sendText && window === top && location.origin === teamOrigin) {
  publish((message) => sendText(JSON.stringify(message)));
}

function publish(send: (message: FromPage) => void) {
  const listeners: ((key: string) => void)[] = [];
  const say = (channel: string, ...values: unknown[]) =>
    send({ kind: 'say', channel, text: JSON.stringify(values), long: [] });

  function receive(text: string) {
    const message = JSON.parse(text) as ToPage;
    if (message.kind !== 'event' || message.channel !== canvasChannels.feedOpen) return;
    const [key] = unpack(message.text) as unknown[];
    for (const listener of listeners) listener(String(key ?? ''));
  }

  const qvDesktop: QvDesktop = {
    openAgent: (agentId, conversationId) =>
      say(canvasChannels.openAgent, String(agentId ?? ''), String(conversationId ?? '')),
    feed: (feed) => say(canvasChannels.feed, feed),
    onFeedOpen: (listener) => void listeners.push(listener),
  };
  Object.defineProperty(globalThis, receiveName, { value: receive });
  Object.defineProperty(globalThis, 'qvDesktop', { value: Object.freeze(qvDesktop) });
}
