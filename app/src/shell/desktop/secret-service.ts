// Reads and writes a secret in the keyring of Linux desktops, by D-Bus. A locked keyring asks the owner, so each call
// may take minutes. Libraries for the keyring would block this process meanwhile.
import { callBus, connectBus, hearBus, Variant, type Bus, type Place } from './bus.ts';

export interface Keyring {
  read(): Promise<Buffer | null>;
  write(key: Buffer): Promise<void>;
  close(): void;
}

const name = 'org.freedesktop.secrets';
const service: Place = [name, '/org/freedesktop/secrets', 'org.freedesktop.Secret.Service'];
const nothing = '/'; // the path that stands for no object

/** Connects to the keyring. `attributes` identify the secret. Rejects if there is no keyring. */
export async function openSecretService(label: string, attributes: Record<string, string>): Promise<Keyring> {
  const bus = await connectBus('session');
  if (!bus) throw new Error('There is no session bus');
  const [, session] = await callBus(bus, service, 'OpenSession', 'sv', 'plain', new Variant('s', ''));

  return {
    async read() {
      const [open, locked] = (await callBus(bus, service, 'SearchItems', 'a{ss}', attributes)) as [
        string[],
        string[],
      ];
      const item = open[0] ?? locked[0];
      if (!item) return null;
      if (!open[0]) await unlock(bus, item);
      const [secret] = await callBus(
        bus,
        [name, item, 'org.freedesktop.Secret.Item'],
        'GetSecret',
        'o',
        session,
      );
      return (secret as [session: string, parameters: Buffer, value: Buffer, type: string])[2];
    },
    async write(key) {
      const [collection] = (await callBus(bus, service, 'ReadAlias', 's', 'default')) as [string];
      if (collection === nothing) throw new Error('There is no keyring yet');
      await unlock(bus, collection);
      const properties = {
        'org.freedesktop.Secret.Item.Label': new Variant('s', label),
        'org.freedesktop.Secret.Item.Attributes': new Variant('a{ss}', attributes),
      };
      const secret = [session, Buffer.alloc(0), key, 'application/octet-stream'];
      const place: Place = [name, collection, 'org.freedesktop.Secret.Collection'];
      const [, prompt] = await callBus(bus, place, 'CreateItem', 'a{sv}(oayays)b', properties, secret, true);
      await answered(bus, prompt as string);
    },
    close: () => bus.disconnect(),
  };
}

async function unlock(bus: Bus, path: string) {
  const [, prompt] = await callBus(bus, service, 'Unlock', 'ao', [path]);
  await answered(bus, prompt as string);
}

/** Resolves when the owner has answered the keyring's question. */
async function answered(bus: Bus, prompt: string) {
  if (prompt === nothing) return;
  const face = 'org.freedesktop.Secret.Prompt';
  let settle: (isRefused: unknown) => void = () => {};
  const answer = new Promise((resolve) => (settle = resolve));
  await hearBus(bus, { member: 'Completed', interface: face, path: prompt }, ([isRefused]) =>
    settle(isRefused),
  );
  await callBus(bus, [name, prompt, face], 'Prompt', 's', '');
  if (await answer) throw new Error('The keyring stays locked');
}
