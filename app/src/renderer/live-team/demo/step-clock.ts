// Runs the steps of a scene at their times. The clock pauses while the page is hidden.

export interface Step {
  /** When the step runs, in milliseconds from the start of the scene. */
  at: number;
  run(): void;
}

const TICK = 40;
const LONGEST_STEP = 250;

const SCHEDS = new Set<Sched>();
export const stopAllScenes = () => SCHEDS.forEach((scene) => scene.stop());

export class Sched {
  private readonly steps: Step[];
  private next = 0;
  private clock = 0;
  private last = 0;
  private timer?: ReturnType<typeof setInterval>;

  constructor(steps: Step[]) {
    this.steps = [...steps].sort((one, other) => one.at - other.at);
  }

  start() {
    this.last = Date.now();
    this.timer = setInterval(() => this.tick(), TICK);
    SCHEDS.add(this);
    return this;
  }

  tick() {
    const now = Date.now();
    const passed = Math.min(LONGEST_STEP, now - this.last);
    this.last = now;
    if (document.hidden) return;
    this.clock += passed;
    for (let step; (step = this.steps[this.next]) && step.at <= this.clock;) {
      this.next++;
      try {
        step.run();
      } catch (failure) {
        console.error(failure); // a failed step doesn't stop the scene
      }
    }
    if (this.next >= this.steps.length) this.stop();
  }

  stop() {
    clearInterval(this.timer);
    SCHEDS.delete(this);
  }
}
