// The shell that the whole process uses.
import type { Shell } from './types.ts';

export * from './types.ts';

export let shell: Shell;

/** Sets the shell, before anything else runs. Tests use the one in `in-memory.ts`. */
export function useShell(chosen: Shell) {
  shell = chosen;
}
