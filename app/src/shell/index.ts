// The shell that the whole process uses: it provides windows, pages and the services of the desktop.
import type { Shell } from './types.ts';

export * from './types.ts';

export let shell: Shell;

/** Sets the shell, before anything else runs. Tests use the one in `in-memory.ts`. */
export function useShell(chosen: Shell) {
  shell = chosen;
}
