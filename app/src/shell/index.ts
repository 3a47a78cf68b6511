// The one shell of this process. Everything below `main.ts` reads it here and nowhere else.
import type { Shell } from './types.ts';

export * from './types.ts';

export let shell: Shell;

/** Called once, before anything else runs; tests hand over the one in memory. */
export function useShell(chosen: Shell) {
  shell = chosen;
}
