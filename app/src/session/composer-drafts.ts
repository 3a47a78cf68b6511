// Unsent messages: one draft for each agent and conversation, with its files. Drafts are stored encrypted, in one file
// for each account. On a computer that can't encrypt, drafts are only kept in memory.
import { readFileSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { sha256 } from '../foundation/file-digest.ts';
import { replaceFile } from '../foundation/json-file.ts';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import { apiBase } from '../platform/address.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import { BEGUN, type LeavingMessage, type MessageFile, type StoredDraft } from '../shared/records/chat.ts';
import { shell } from '../shell/index.ts';
import type { SessionService } from './session-services.ts';

const LONGEST_DRAFT = 100_000;
const LONGEST_WITH_FILES = 1_000_000;
const MOST_DRAFTS = 50;
const MOST_CHARACTERS = 1_500_000;
const LARGEST_FILE = 8_000_000;
const LONGEST_ID = 200;

interface Draft extends StoredDraft {
  at: number;
}

/**
 * Maps agents and conversations to their drafts. Entries whose key has a third part, an id, are sent messages that an
 * older version of the app has stored here.
 */
type Drafts = Map<string, Draft>;

let store: ReturnType<typeof createDraftStore> | undefined;

/** The store of the drafts, created on first use, since the keyring isn't ready earlier. */
export function composerDrafts() {
  return (store ??= createDraftStore(join(shell.app.folder('profile'), 'drafts'), shell.secrets));
}

/** At the sign-out, forgets the drafts in memory. They stay when the session is only renewed. */
export const draftsService: SessionService = {
  start() {},
  stop(reason) {
    if (reason === 'signed_out') store?.forgetMemory();
  },
};

/** The owner of the drafts that a page asks for. Throws unless that account is signed in. */
export function draftOwner(account: string): string {
  const { owner_id } = loadConfig();
  if (!owner_id || account !== owner_id || !loadSessionSecret()) throw new Error('sign_in_required');
  return `${apiBase()}:${owner_id}`;
}

export function createDraftStore(folder: string, secrets: SecretStorage, clock = Date.now) {
  const owners = new Map<string, { file: string; drafts: Drafts; persistent: boolean }>();

  function load(owner: string) {
    if (!owner) throw new Error('sign_in_required');
    const file = join(folder, `${sha256(owner)}.bin`);
    const held = owners.get(file) ?? { file, drafts: new Map(), persistent: false };
    // if the keyring was unlocked later, the drafts in memory are added to the stored ones
    if (!held.persistent && secrets.available()) {
      held.drafts = new Map([...storedDrafts(file, secrets), ...held.drafts]);
      held.persistent = true;
    }
    owners.set(file, held);
    return held;
  }

  function change(owner: string, edit: (drafts: Drafts) => void) {
    const { file, drafts, persistent } = load(owner);
    edit(drafts);
    prune(drafts);
    if (persistent) replaceFile(file, secrets.encrypt(JSON.stringify(Object.fromEntries(drafts))));
    return { persistent };
  }

  /** The time for a new draft. Always later than the times of all other drafts, even if the clock was set back. */
  const now = (drafts: Drafts) => Math.max(clock(), ...[...drafts.values()].map((draft) => draft.at + 1));

  return {
    read(owner: string, agent: string, conversation = '') {
      const key = keyOf(agent, conversation);
      const { drafts, persistent } = load(owner);
      const { text, files = [], message } = drafts.get(key) ?? {};
      return { text: cut(text, LONGEST_DRAFT), files, message, persistent };
    },

    /** Stores the draft, or deletes it if it is empty. */
    write(owner: string, agent: string, conversation: string, { text, files, message }: StoredDraft) {
      const key = keyOf(agent, conversation);
      if (typeof text !== 'string' || text.length > LONGEST_DRAFT) throw new Error('draft_too_large');
      const fits = lengthOf({ text, files }) <= LONGEST_WITH_FILES;
      const { persistent } = change(owner, (drafts) => {
        if (text || files.length)
          drafts.set(key, { text, files: fits ? files : [], message, at: now(drafts) });
        else drafts.delete(key);
      });
      return { persistent: persistent && fits };
    },

    /** Unsent drafts of new conversations, which have only a temporary id (`BEGUN`). */
    unnamed: (owner: string): LeavingMessage[] =>
      messagesIn(load(owner).drafts).filter(({ id, conversation }) => !id && conversation.startsWith(BEGUN)),

    /** Removes and returns the sent messages that an older version has stored here. */
    takeMessages(owner: string): LeavingMessage[] {
      const messages = messagesIn(load(owner).drafts).filter(({ id }) => id);
      const keys = messages.map(({ agentId, conversation, id }) =>
        JSON.stringify([agentId, conversation, id]),
      );
      if (keys.length) change(owner, (drafts) => keys.forEach((key) => drafts.delete(key)));
      return messages;
    },

    forgetMemory: () => owners.clear(),
  };
}

function keyOf(agent: string, conversation: string): string {
  const ids = [agent, conversation];
  if (!agent || ids.some((id) => typeof id !== 'string' || id.length > LONGEST_ID)) {
    throw new Error('invalid_draft_context');
  }
  return JSON.stringify(ids);
}

const messagesIn = (drafts: Drafts): LeavingMessage[] =>
  [...drafts].map(([key, { text, files }]) => {
    const [agentId = '', conversation = '', id = ''] = JSON.parse(key) as string[];
    return { id, agentId, conversation, text, files };
  });

const lengthOf = ({ text, files }: Pick<StoredDraft, 'text' | 'files'>) =>
  files.reduce((length, file) => length + file.text.length, text.length);

function prune(drafts: Drafts) {
  const newestFirst = [...drafts].sort(([, one], [, other]) => other.at - one.at);
  let characters = 0;
  for (const [index, [key, draft]] of newestFirst.entries()) {
    characters += lengthOf(draft);
    if (index >= MOST_DRAFTS || characters > MOST_CHARACTERS) drafts.delete(key);
  }
}

/** The drafts in the file, if there is one. Renames a file with damaged content. Throws if the system can't read it. */
function storedDrafts(file: string, secrets: SecretStorage): Drafts {
  const size = statSync(file, { throwIfNoEntry: false })?.size;
  if (size === undefined) return new Map();
  const drafts = size <= LARGEST_FILE ? decode(readFileSync(file), secrets) : undefined;
  if (!drafts) renameSync(file, `${file}.broken-${Date.now()}`);
  return drafts ?? new Map();
}

function decode(bytes: Buffer, secrets: SecretStorage): Drafts | undefined {
  let stored: unknown;
  try {
    stored = JSON.parse(secrets.decrypt(bytes));
  } catch {
    return undefined;
  }
  if (!stored || typeof stored !== 'object' || Array.isArray(stored)) return undefined;
  const drafts: Drafts = new Map();
  for (const [key, draft] of Object.entries(stored)) {
    if (typeof draft?.text !== 'string') continue;
    const { text, message, at } = draft;
    const files = (Array.isArray(draft.files) ? draft.files : []) as MessageFile[];
    drafts.set(key, {
      ...{ text, files, at: Number(at) || 0 },
      ...(typeof message === 'string' && { message }),
    });
  }
  return drafts;
}
