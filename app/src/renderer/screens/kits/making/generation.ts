// Reads the answers and refusals of everything that costs credits.
import { asRecord, asText } from '../../host/index.ts';

interface Refused {
  /** The status of the platform's answer; 0 when no answer came. */
  status: number;
  data: Record<string, unknown>;
  /** `data.detail` if it is a record; empty if it is a text. */
  detail: Record<string, unknown>;
  code: string;
}

export function refusalOf(failure: unknown): Refused {
  const { status, data: answer } = Object(failure) as { status?: number; data?: unknown };
  const data = asRecord(answer);
  const detail = asRecord(data.detail);
  return {
    status: Number(status) || 0,
    data,
    detail,
    code: asText(detail.error) || asText(detail.code) || asText(data.error),
  };
}

/** The platform's own explanation of a refusal; empty if it gave none. */
export function detailText(failure: unknown): string {
  const { data } = refusalOf(failure);
  if (typeof data.detail === 'string' && data.detail) return data.detail;
  return asText(asRecord(data.detail).message) || asText(data.message);
}

/** The credits that are left; undefined when the answer doesn't name them. */
export function creditsLeft(answer: unknown): number | undefined {
  const { credits, detail } = asRecord(answer);
  const told = [credits, detail, answer]
    .map(asRecord)
    .find(({ credits_remaining: left }) => left !== undefined && left !== null);
  const left = told && Number(told.credits_remaining);
  return Number.isFinite(left) ? left : undefined;
}

/** A count from 1 to `most`; `fallback` if the value is no number. */
export function clampCount(value: unknown, most: number, fallback: number): number {
  const number = value === '' || value === null ? NaN : Number(value);
  return Number.isFinite(number) ? Math.min(most, Math.max(1, Math.round(number))) : fallback;
}

/** An id for something that is made on this computer and kept by the platform. */
export const newId = () =>
  `bi_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

/**
 * Disables controls while their screen is at work. The focused control stays enabled, to keep the focus: its handler
 * has to refuse by itself. Text boxes become read-only.
 */
export function rest(isResting: boolean, ...controls: (HTMLElement | undefined)[]) {
  for (const control of controls) {
    if (
      control instanceof HTMLTextAreaElement ||
      (control instanceof HTMLInputElement && control.type !== 'number')
    )
      control.readOnly = isResting;
    else if (control && 'disabled' in control) {
      control.disabled = isResting && control !== document.activeElement;
      control.ariaDisabled = isResting ? 'true' : null;
    }
  }
}
