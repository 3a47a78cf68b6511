// The agent manager as a light in the middle of the agents. It moves with the manager's work and the owner's voice.
import type { Mode } from '../news.ts';
import { openField, type Orbit } from './field.ts';
import { openSphere, type Sphere } from './sphere.ts';

interface LightOptions {
  stage: HTMLElement;
  orb: HTMLElement;
  /** The places of the agents' faces if `stage` has this size in pixels. */
  nodes(width: number, height: number): Orbit;
  /** `hidden` while something else covers the light. */
  state(): { mode: Mode; level: number; hidden: boolean };
}

const ENERGY: Partial<Record<Mode, number>> = {
  thinking: 1,
  delegating: 1,
  transcribing: 0.8,
  answering: 0.75,
  connecting: 0.7,
  hearing: 0.65,
  listening: 0.55,
  loading: 0.5,
};
const AT_REST = 0.38;
/** Longest step of the animation, so that nothing jumps after a pause. */
const LONGEST_STEP_S = 0.05;

export function coreOrb({ stage, orb, nodes, state }: LightOptions) {
  const calm = matchMedia('(prefers-reduced-motion: reduce)');
  const field = openField(stage);
  let sphere: Sphere | undefined;
  try {
    sphere = openSphere(orb);
  } catch (failure) {
    console.warn('core orb', failure); // the sphere drawn with CSS stays
  }
  let [clock, energy, level, failure] = [12, 0, 0, 0];
  let last = 0;
  let frame = 0;
  let isDead = false;

  function draw(now: number) {
    frame = 0;
    if (isDead) return;
    const { mode, level: loudness, hidden } = state();
    const step = Math.min(LONGEST_STEP_S, (now - last) / 1000);
    last = now;
    const nearer = (rate: number) => 1 - Math.exp(-rate * step);
    energy += ((ENERGY[mode] ?? AT_REST) - energy) * nearer(4);
    failure += ((mode === 'error' ? 1 : 0) - failure) * nearer(4);
    level += (Math.min(1, loudness) - level) * nearer(14);
    clock += step * (1 + 1.5 * energy + level);

    const { clientWidth, clientHeight } = stage;
    let isWaiting = false;
    if (!hidden && clientWidth) {
      const isDay = document.documentElement.dataset.theme === 'light';
      isWaiting = sphere?.draw({ clock, energy, level, failure, daylight: isDay ? 1 : 0 }) === false;
      field.draw(nodes(clientWidth, clientHeight), orb.clientWidth / 4, clock, isDay);
    }
    if (!calm.matches || isWaiting) ask();
  }

  const ask = () => void (frame ||= requestAnimationFrame(draw));
  const onPreference = () => calm.matches || isDead || ask();
  calm.addEventListener('change', onPreference);
  ask();

  return {
    /** If the system asks for reduced motion, there is no animation: then this draws one new frame. */
    still() {
      if (calm.matches && !isDead) ask();
    },
    destroy() {
      isDead = true;
      cancelAnimationFrame(frame);
      calm.removeEventListener('change', onPreference);
      sphere?.end();
    },
  };
}
