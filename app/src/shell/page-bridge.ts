// Exchanges messages with a page. Only the page's top document may use the bridge, and only on the expected origin.
import { receiveName, sendName, type FromPage, type ToPage } from '../shared/wire.ts';
import { unheard, type Session } from './browser/pipe.ts';
import { close, type Exchange } from './channels.ts';
import type { ShellPage } from './types.ts';

export function makePageBridge(exchange: Exchange, origin: string) {
  let view: Session | undefined;
  let documentId: number | undefined; // the script context of the present document
  let held: ToPage[] | undefined = []; // messages for a page that is still loading

  function deliver(message: ToPage) {
    if (!view || documentId === undefined) return;
    const call = {
      executionContextId: documentId,
      functionDeclaration: `(text) => void ${receiveName}(text)`,
      arguments: [{ value: JSON.stringify(message) }],
    };
    unheard(view.send('Runtime.callFunctionOn', call));
  }

  return {
    isConnected: () => documentId !== undefined,
    send(channel: string, ...values: unknown[]) {
      const message: ToPage = { kind: 'event', channel, ...close(values) };
      if (held) held.push(message);
      else deliver(message);
    },
    connect(page: ShellPage, session: Session, mainFrame: string) {
      view = session;
      // holds messages back only once a new document has come: if a navigation is refused, the old document gets them
      session.on('Page.frameNavigated', ({ frame }) => frame.parentId || (held ??= []));
      session.on('Page.loadEventFired', () => {
        const messages = held ?? [];
        held = undefined;
        messages.forEach(deliver);
      });
      session.on('Inspector.targetCrashed', () => (documentId = undefined));
      session.on('Runtime.executionContextCreated', ({ context }) => {
        const { isDefault, frameId } = context.auxData as { isDefault: boolean; frameId: string };
        if (context.origin === origin && isDefault && frameId === mainFrame) documentId = context.id;
      });
      session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
        if (executionContextId === documentId) documentId = undefined;
      });
      // forgets the id, since a document of another origin may get the same id in a new process
      session.on('Runtime.executionContextsCleared', () => (documentId = undefined));
      session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
        if (name !== sendName || executionContextId !== documentId) return;
        const reply = (message: ToPage) => {
          if (documentId === executionContextId) deliver(message);
        };
        const sender = { page, isMainFrame: true, address: page.address };
        void exchange.arrived(sender, JSON.parse(payload) as FromPage, reply);
      });
      return session.send('Runtime.addBinding', { name: sendName });
    },
  };
}
