// While an agent has the owner's keyboard and mouse. What the desktop shows for us (the tray's menu, notices, its dialogs)
// lies in other programs' windows, so nobody can see beforehand that a click there would be for us.
//
// Input is given by `giveInput`, which names the window that it belongs to. The input helper spares every window of
// this app before each press and key. A new service that the desktop draws for us joins this module.
import type { Desktop } from './types.ts';

/** The desktop tells of a choice a moment after the click. */
const TOLD_WITHIN_MS = 500;

export type AgentsHand = ReturnType<typeof makeAgentsHand>;

export function makeAgentsHand() {
  let lastAt = -Infinity;
  let dialogs = 0;
  /** One for each input that is being given. */
  const stops = new Set<() => void>();

  /** What is chosen just then isn't taken for the owner's wish. */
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

    /** Of a dialog outside of the app's own windows. What an agent still types would answer it. */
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
