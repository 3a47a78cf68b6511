import { useContext, useEffect, useInsertionEffect, useRef, useState, type RefObject } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { rowNameAt } from '../../controls/named-rows.ts';
import { reportLateFailure } from '../../controls/late-failures.ts';
import { untilSignedIn } from '../../shared/signed-out.ts';
import { markUnderWay, isUnderWay } from '../../shared/under-way.ts';
import { withOrWithout } from '../../shared/with-or-without.ts';
import { ScreenStage } from '../runtime/screen.ts';
import { useFocusBack } from './focus-back.ts';

/** Runs an action unless another is running, and shows its error or the text that it returns. True if it succeeded. */
export type RunAction = (action: Action, name?: string) => Promise<boolean>;
type Action = () => Promise<string | void>;

interface Shown {
  setRunning(name: string): void;
  setNotice(sentence: string): void;
  setError(sentence: string): void;
  errorText(failure: unknown, name: string): string;
}

export function oneAtATime({ setRunning, setNotice, setError, errorText }: Shown) {
  const actions = {};
  async function isDone(action: Action, name: string) {
    try {
      const answer = await action();
      if (answer) setNotice(answer);
      return true;
    } catch (failure) {
      setError(errorText(failure, name));
      return false;
    }
  }
  return async (action: Action, name = 'action', after?: () => Promise<unknown>) => {
    if (isUnderWay(actions)) return false;
    const end = markUnderWay(actions);
    setRunning(name);
    setNotice('');
    setError('');
    try {
      const wasDone = await isDone(action, name);
      await after?.();
      return wasDone;
    } finally {
      end();
      setRunning('');
    }
  };
}

/**
 * Runs one action at a time, also on a double click. Disable the controls while `busy`, or only the one whose name is
 * `running`; it gets the focus back (see `useFocusBack`). `notice` is the text that the last action returned, `error`
 * says why it failed; the next action clears both. `after`, the third argument of `run`, reads again what the action
 * may have changed: its result is already shown meanwhile, but no other action can begin. If an action fails after the
 * owner has left its view, the window tells them, with the name of the dialog, row or screen.
 */
export function useOneAction(
  errorText: (failure: unknown, name: string) => string = messageOf,
  box?: RefObject<HTMLElement | null>,
) {
  const [running, setRunning] = useState('');
  const [stopping, setStopping] = useState<readonly string[]>([]);
  const [notice, setNotice] = useState('');
  const [error, setError] = useState('');
  const latest = useRef(errorText);
  useEffect(() => void (latest.current = errorText));
  const isGone = useRef(false);
  // an insertion effect, since other effects also end when the owner goes to another screen
  useInsertionEffect(() => () => void (isGone.current = true), []);
  const isInSight = useInSight();
  const title = useRef('');
  title.current = useContext(ScreenStage)?.ctx.title() ?? '';
  const [{ run, stop }] = useState(() => {
    function runner(setRunning: (name: string) => void) {
      let place = '';
      return oneAtATime({
        setRunning(name) {
          if (name) place = placeOfPress() || title.current;
          setRunning(name);
        },
        setNotice,
        setError,
        errorText(...about) {
          const why = latest.current(...about);
          if (!isInSight() && place && why) reportLateFailure(place, why, about[0]);
          untilSignedIn(about[0], () => setError((now) => (now === why ? '' : now)));
          return why;
        },
      });
    }
    const stops = new Map<string, ReturnType<typeof runner>>();
    /** Like `run`, but for actions such as stopping, which may start while others run, but one at a time per name. */
    const stop: ReturnType<typeof runner> = (action, name = 'stop', after) => {
      const known = stops.get(name);
      const own = known ?? runner((now) => setStopping((all) => withOrWithout(all, name, !!now)));
      if (!known) stops.set(name, own);
      return own(action, name, after);
    };
    return { run: runner(setRunning), stop };
  });
  useFocusBack(!!running, box);
  useFocusBack(stopping.length > 0, box);
  /** Whether the `stop` action with this name is running; without a name, whether any is. */
  const isStopping = (name?: string) => (name ? stopping.includes(name) : stopping.length > 0);
  function forget() {
    setNotice('');
    setError('');
  }
  /** Whether the view that began the action has gone. Don't navigate then: the owner may be doing something else. */
  const isViewGone = () => isGone.current;
  const shown = { running, busy: !!running, notice, setNotice, error, setError };
  return { ...shown, forget, run, stop, isStopping, isViewGone };
}

function placeOfPress(): string {
  const pressed = document.activeElement;
  const dialog = pressed?.closest('dialog')?.querySelector('h2')?.textContent;
  return dialog || rowNameAt(pressed);
}

/** Whether the owner can see this view: not while they are on another screen, nor once the view has gone. */
export function useInSight() {
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  return useState(() => () => isShown.current)[0];
}
