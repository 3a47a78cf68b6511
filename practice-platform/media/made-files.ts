// Pictures, clips and speech made by the platform. Areas get them by `shared(openMadeFiles)`. Their addresses can't be
// guessed and work without a session, because ads and posts use them.
import { randomUUID } from 'node:crypto';
import type { Reply } from '../server/routes.ts';

interface MadeFile {
  type: string;
  /** Called on first use. */
  make(): Promise<Uint8Array>;
}

export function openMadeFiles() {
  const files = new Map<string, MadeFile>();
  const made = new Map<string, Promise<Uint8Array>>();

  function bytesOf(name: string) {
    const file = files.get(name);
    if (!file) return undefined;
    const bytes = made.get(name) ?? file.make();
    made.set(name, bytes);
    return bytes;
  }

  return {
    /** Adds a file with this extension and returns its name. */
    add(ending: string, type: string, make: MadeFile['make']) {
      const name = `${randomUUID()}.${ending}`;
      files.set(name, { type, make });
      return name;
    },
    bytesOf,
    async reply(name = ''): Promise<Reply> {
      const bytes = await bytesOf(name);
      if (!bytes) return { status: 404 };
      return { headers: { 'content-type': files.get(name)!.type }, body: bytes };
    },
  };
}
