// Keeps agents that control mouse and keyboard from using the app's tray menu, notifications, shortcuts and dialogs.
// These belong to the desktop's own windows, so the app can't protect them like its own.
//
// Agents' input is sent by `giveInput`, which names the target window. The input helper refuses each click and key that
// would reach a window of this app. Anything new that the desktop shows for the app must be added here.
import type { Desktop } from './types.ts';

/** The desktop may report an agent's click up to this long after the agent's input has ended. */
const TOLD_WITHIN_MS = 500;

export type AgentInputGuard = ReturnType<typeof makeAgentInputGuard>;

export function makeAgentInputGuard() {
  let lastAt = -Infinity;
  let dialogs = 0;
  /** For each input that is running, a function that stops it. */
  const stops = new Set<() => void>();

  /** Wraps a listener so that it ignores clicks that may come from an agent. */
  const byOwner = (run: () => void) => () => {
    if (!stops.size && performance.now() - lastAt > TOLD_WITHIN_MS) run();
  };

  return {
    async give<Result>(input: () => Promise<Result>, stop: () => void): Promise<Result> {
      if (dialogs)
        throw new Error(
          'Zevovozo shows a dialog that only the owner may answer: nothing was done. Wait until it is gone.',
        );
      stops.add(stop);
      try {
        return await input();
      } finally {
        stops.delete(stop);
        lastAt = performance.now();
      }
    },

    /** Stops and blocks agents' input while a dialog of the system is open, or they could answer it. */
    async duringDialog<Result>(answer: Promise<Result>): Promise<Result> {
      dialogs++;
      for (const stop of stops) stop();
      try {
        return await answer;
      } finally {
        dialogs--;
      }
    },

    hearOnlyOwner: ({ tray, notices, shortcuts }: Pick<Desktop, 'tray' | 'notices' | 'shortcuts'>) =>
      ({
        tray: {
          ...tray,
          show: (icon, onClick) => tray.show(icon, byOwner(onClick)),
          setMenu: (entries) =>
            tray.setMenu(
              entries.map((entry) => (entry === 'line' ? entry : { ...entry, run: byOwner(entry.run) })),
            ),
        },
        notices: {
          show: ({ onClick, ...notice }) =>
            notices.show({ ...notice, ...(onClick && { onClick: byOwner(onClick) }) }),
        },
        shortcuts: { ...shortcuts, register: (keys, run) => shortcuts.register(keys, byOwner(run)) },
      }) satisfies Pick<Desktop, 'tray' | 'notices' | 'shortcuts'>,
  };
}
