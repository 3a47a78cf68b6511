// Runs in the page of the bar above another web application whose screens are captured, before the page's first script.
// Publishes `scanControls`, the page's only way to this app. In frames and on other origins it publishes nothing, and
// removes the function that `scanControls` sends with.
import {
  barChannels,
  barOrigin,
  type ControlBarState,
  type ScanControls,
} from '../../shared/records/capture.ts';
import { receiveName, sendName, unpack, type FromPage, type ToPage } from '../../shared/wire.ts';

const page = globalThis as unknown as Record<string, unknown>;
const sendText = page[sendName] as ((text: string) => void) | undefined;
delete page[sendName];
if (sendText && window === top && location.origin === barOrigin) publish(sendText);

function publish(send: (text: string) => void) {
  const listeners: ((state: ControlBarState) => void)[] = [];
  const say = (message: FromPage) => send(JSON.stringify(message));

  function receive(text: string) {
    const message = JSON.parse(text) as ToPage;
    if (message.kind !== 'event' || message.channel !== barChannels.state) return;
    const [state] = unpack(message.text) as [ControlBarState];
    for (const listener of listeners) listener(state);
  }

  const scanControls: ScanControls = {
    action: (name) =>
      say({ kind: 'say', channel: barChannels.action, text: JSON.stringify([name]), long: [] }),
    onState: (listener) => void listeners.push(listener),
  };
  Object.defineProperty(globalThis, receiveName, { value: receive });
  Object.defineProperty(globalThis, 'scanControls', { value: Object.freeze(scanControls) });
}
