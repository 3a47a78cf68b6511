// Two guards keep test values in forms from being sent: one holds back the page's requests, the other submitted forms.
// The functions here switch the guards on and off, and return what was held back.
import { installedGuard, type FillGuard } from './fill-guard-hooks.ts';

export function swFillGuardState(setActive?: boolean) {
  const guard: FillGuard | undefined = installedGuard();
  if (!guard) return { present: false as const };
  if (typeof setActive === 'boolean') guard.active = setActive;
  const { active, sw, ws_seen = '' } = guard;
  return { present: true as const, active, sw, ws_seen, blocked: guard.blocked.splice(0) };
}

interface SuppressedSubmit {
  action: string;
  method: string;
  pairs: [name: string, value: string][];
  at: number;
}

/** The guard for submitted forms, in the crawler's JavaScript context, which the page can't reach. */
const world = globalThis as unknown as {
  __qve2SwSubmitGuard?: { suppressed: SuppressedSubmit[]; listening: boolean; armed: boolean };
};

function pairsOf(form: HTMLFormElement): SuppressedSubmit['pairs'] {
  try {
    return [...new FormData(form)]
      .slice(0, 60)
      .map(([name, value]) => [name.slice(0, 80), String(value as string).slice(0, 200)]);
  } catch {
    return [];
  }
}

/**
 * Stops the browser from sending submitted forms itself. The page's own handlers still run, but the requests that they
 * send are checked.
 */
export function swArmSubmitGuard(): true {
  const guard = (world.__qve2SwSubmitGuard ??= { suppressed: [], listening: false, armed: false });
  guard.armed = true;
  if (guard.listening) return true;
  guard.listening = true;
  document.addEventListener(
    'submit',
    (event) => {
      if (!guard.armed) return;
      const form = event.target as HTMLFormElement;
      guard.suppressed.push({
        action: form.getAttribute('action') || location.href,
        method: (form.getAttribute('method') || 'get').toLowerCase(),
        pairs: pairsOf(form),
        at: Date.now(),
      });
      event.preventDefault();
    },
    true,
  );
  return true;
}

export function swDisarmSubmitGuard(): true {
  if (world.__qve2SwSubmitGuard) world.__qve2SwSubmitGuard.armed = false;
  return true;
}

export function swDrainSubmitGuard() {
  const { suppressed = [], armed = false, listening = false } = world.__qve2SwSubmitGuard ?? {};
  return { suppressed: suppressed.splice(0), armed, listening };
}

/** Sends a request in the same way as the page's own scripts, to test that it is refused. Returns whether it failed. */
export async function swFillCanary(path: string) {
  try {
    await fetch(path, { method: 'GET', cache: 'no-store' });
    return { blocked: false, detail: 'the request completed — nothing is intercepting' };
  } catch (failure) {
    return { blocked: true, detail: String((failure as Error | undefined)?.message ?? failure).slice(0, 80) };
  }
}
