// The table of what the owner may have open while somebody else changes it. An area has a file here; the journey walks its
// places and holds that every change which the platform takes is here.
import type { Method } from '../../../app/src/shared/records/screen.ts';
import type { Journey } from '../../support/journey.ts';

export interface Area {
  places: Place[];
  /** Changes that nothing in sight can make wrong, by the reason. A `*` stands for any end. */
  apart: Partial<Record<keyof typeof REASONS, string[]>>;
}

export const REASONS = {
  new: 'it makes something new, of what the owner has entered',
  own: 'all that it says is what the owner has just pressed or entered',
  asks: 'it changes nothing',
  version: 'it names the version in sight, and the platform refuses any other',
  fresh:
    'it is read again just before: only the owner’s change is laid over it, or they are asked about it as it is by then',
  same: 'the same code sends it as another place of the table',
  otherwise: 'no screen sends it',
};

export interface Place {
  /** What the owner has open, and does there. */
  name: string;
  /** The change that it sends, as the practice platform calls it: "PATCH /api/time-clock/employees/{employee}". */
  sends: string;
  /** Up to the press. In an editor the owner has changed another field by then than somebody else will. */
  open(app: Journey): Promise<unknown>;
  /** By an agent, a colleague or a phone, meanwhile. */
  change(app: Journey): Promise<unknown>;
  /** "Save", or what sends, pays, approves or locks. It is pressed a second time when it has sent nothing. */
  press(app: Journey): Promise<unknown>;
  /**
   * Of an editor: what the platform has after the save, the change of either side. Without it nothing may leave before
   * what is in sight was drawn anew, the difference marked, and the owner has pressed again.
   */
  holds?: { read(app: Journey): Promise<unknown>; both: unknown };
  /** The change has dealt with it: the press sends nothing, and says so. */
  isGone?: true;
}

/** Asks the platform as somebody else who works for the same business. */
export const elsewhere = ({ qv2 }: Journey, method: Method, path: string, body?: object) =>
  qv2.screen.api(method, path, body) as Promise<any>;

/** What `path` answers from now on, where no change on the platform brings it about, such as a price. */
export async function nowAnswers(app: Journey, path: string, change: (answer: any) => unknown) {
  const body = await elsewhere(app, 'GET', path);
  change(body);
  app.platform.answer(`GET ${path}`, { body });
}
