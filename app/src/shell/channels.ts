// The main process's side of the bridge to pages: passes their messages to the handlers of channels.
import { messageOf, type Failure } from '../shared/error-mark.ts';
import { unpack, pack, type FromPage, type ToPage } from '../shared/wire.ts';
import { leaveBytes, takeBytes } from './browser/long-bytes.ts';
import type { Sender, ShellChannels } from './types.ts';

type Question = Extract<FromPage, { kind: 'ask' }>;
type Handler = (sender: Sender, ...values: unknown[]) => unknown;

export interface Exchange extends ShellChannels {
  /** Handles a message of one of the app's own pages. `reply` gets lost if that page has been reloaded meanwhile. */
  arrived(sender: Sender, message: FromPage, reply: (message: ToPage) => void): Promise<void>;
}

export function makeExchange(): Exchange {
  const handlers = new Map<string, Handler>();
  const listeners = new Map<string, Handler>();

  async function ask(sender: Sender, { channel, text, long, business, visit }: Question): Promise<unknown> {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler({ ...sender, business, visit }, ...open(text, long));
  }

  return {
    answer(channel, handler) {
      if (handlers.has(channel)) throw new Error(`Two handlers for '${channel}'`);
      handlers.set(channel, handler);
    },
    receive: (channel, listener) => void listeners.set(channel, listener),

    async arrived(sender, message, reply) {
      if (message.kind === 'say') {
        listeners.get(message.channel)?.(sender, ...open(message.text, message.long));
        return;
      }
      const { call } = message;
      try {
        reply({ kind: 'answer', call, ...close(await ask(sender, message)) });
      } catch (failure) {
        reply({
          kind: 'failure',
          call,
          message: messageOf(failure),
          refusal: (Object(failure) as Failure).refusal,
        });
      }
    },
  };
}

const open = (text: string, long: string[]) => unpack(text, long.map(takeBytes)) as unknown[];

export function close(value: unknown): { text: string; long: string[] } {
  const { text, long } = pack(value);
  return { text, long: long.map(leaveBytes) };
}
