/**
 * Import this first, for tests in which no other programs use the owner's files: looking for such programs takes most
 * of the time. Here, files also have no access lists (rights of single accounts) and no tags (extended attributes).
 */
import { vi } from 'vitest';

/** Exceptions: folders in which the app finds the owner's programs at work all the same. */
export const ownersPlaces = new Set<string>();

vi.mock('../../app/src/foundation/programs-using-files.ts', async (original) => ({
  ...(await original<object>()),
  agentsOpenFiles: async () => ({ files: new Set(), logs: [] }),
  haveAnyEnded: () => false,
  agentsStillUse: async () => false,
  holdersOf: async () => new Map(),
  othersAreIn: async (folder: string) => ownersPlaces.has(folder),
  openWork: async () => [],
  ownersWriters: async () => new Map(),
  writersOf: async () => new Map(),
  writersOfDeleted: async () => new Map(),
  refuseIfOpen: async () => {},
  savedBeside: async () => 0,
  savedByEditors: () => [],
  seePrograms: async () => new Map(),
  serversHaveWritten: async () => false,
  writtenSoFar: async () => new Map(),
}));
vi.mock('../../app/src/foundation/open-elsewhere.ts', () => ({ openForWriting: async () => new Set() }));
vi.mock('../../app/src/foundation/other-accounts.ts', async (original) => ({
  ...(await original<object>()),
  openToOthers: async () => [],
  writtenByOthers: async () => new Set(),
}));
vi.mock('../../app/src/foundation/file-attributes.ts', async (original) => ({
  ...(await original<object>()),
  attributesOf: async () => new Map(),
  giveAttributes: async () => {},
  systemsPerl: () => undefined,
}));
