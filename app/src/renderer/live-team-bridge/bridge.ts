// Runs in the page of the live team before its first script. Publishes `qvDesktop`, its only way to the app. In frames
// and on other origins it publishes nothing, and removes the function that `qvDesktop` sends with.
import { teamOrigin } from '../../shared/own-origin.ts';
import { canvasChannels, type QvDesktop, type TeamOutcome } from '../../shared/records/team.ts';
import { receiveName, sendName, unpack, type FromPage, type ToPage } from '../../shared/wire.ts';

const page = globalThis as unknown as Record<string, unknown>;
const sendText = page[sendName] as ((text: string) => void) | undefined;
delete page[sendName];
if (sendText && window === top && location.origin === teamOrigin) {
  publish((message) => sendText(JSON.stringify(message)));
}

function publish(send: (message: FromPage) => void) {
  const feedListeners: ((key: string) => void)[] = [];
  const outcomeListeners: ((outcome: TeamOutcome) => void)[] = [];
  const say = (channel: string, ...values: unknown[]) =>
    send({ kind: 'say', channel, text: JSON.stringify(values), long: [] });

  function receive(text: string) {
    const message = JSON.parse(text) as ToPage;
    if (message.kind !== 'event') return;
    const [told] = unpack(message.text) as unknown[];
    if (message.channel === canvasChannels.feedOpen)
      for (const listener of feedListeners) listener(String(told ?? ''));
    if (message.channel === canvasChannels.outcome)
      for (const listener of outcomeListeners) listener(told as TeamOutcome);
  }

  const qvDesktop: QvDesktop = {
    openAgent: (agentId, conversationId) =>
      say(canvasChannels.openAgent, String(agentId ?? ''), String(conversationId ?? '')),
    feed: (feed) => say(canvasChannels.feed, feed),
    onFeedOpen: (listener) => void feedListeners.push(listener),
    send: (message) => say(canvasChannels.send, message),
    listen: () => say(canvasChannels.listen),
    takeBack: (id) => say(canvasChannels.takeBack, id),
    onOutcome: (listener) => void outcomeListeners.push(listener),
  };
  Object.defineProperty(globalThis, receiveName, { value: receive });
  Object.defineProperty(globalThis, 'qvDesktop', { value: Object.freeze(qvDesktop) });
}
