interface Direction {
  rtl?: boolean;
  vertical?: boolean;
}

/**
 * How many days or months a drag moves the calendar, positive into the future, and the pixels left for the next call.
 * `size` is one step in pixels.
 */
export function panSteps(rest: number, delta: number, size: number, { rtl, vertical }: Direction = {}) {
  const unit = Math.max(1, size || 1);
  const total = (rest || 0) + (delta || 0);
  const whole = Math.trunc(total / unit);
  const steps = rtl && !vertical ? whole : -whole;
  return { steps: steps || 0, rest: total - whole * unit };
}
