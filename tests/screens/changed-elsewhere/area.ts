// Places where the owner may be changing something while somebody else changes it too. Each area of the app has a file
// here, with its places, and with the requests that do no harm even if somebody else makes a change meanwhile. The
// journey tries each place, and checks that these files list every change that the platform accepts.
import type { Method } from '../../../app/src/shared/records/screen.ts';
import type { Journey } from '../../support/journey.ts';

export interface Area {
  places: Place[];
  /**
   * The requests that do no harm even if somebody else makes a change meanwhile, listed under the reason for that.
   * A `*` stands for any ending of a path.
   */
  apart: Partial<Record<keyof typeof REASONS, string[]>>;
}

const REASONS = {
  new: 'it makes something new, of what the owner has entered',
  own: 'all that it says is what the owner has just pressed or entered',
  asks: 'it changes nothing',
  version: 'it names the version in sight, and the platform refuses any other',
  fresh:
    'it is read again just before: only the owner’s change is laid over it, or they are asked about it as it is by then',
  same: 'the same code sends it as another place of the table',
  otherwise: 'no screen sends it',
};

interface Place {
  /** What the owner has open and does there. */
  name: string;
  /** The request of the owner's change: "PATCH /api/time-clock/employees/{employee}". */
  sends: string;
  /** Does everything before the press. In an editor the owner changes another field than `change` does. */
  open(app: Journey): Promise<unknown>;
  /** The change that an agent, a colleague or a phone makes meanwhile. */
  change(app: Journey): Promise<unknown>;
  /** Presses the button that saves, sends, pays, approves or locks. Called again if the first press sent nothing. */
  press(app: Journey): Promise<unknown>;
  /**
   * For an editor: `read` gets the saved record, which has to contain `both` people's changes. If `holds` is missing,
   * the first press mustn't send anything: the view shows the new state and marks the difference, and the owner presses
   * again.
   */
  holds?: { read(app: Journey): Promise<unknown>; both: unknown };
  /**
   * Set if `change` settles or deletes the record. Then the press sends nothing, and the view says "already handled".
   */
  isGone?: true;
}

/** Makes a request as a colleague in the same business. */
export const elsewhere = ({ qv2 }: Journey, method: Method, path: string, body?: object) =>
  qv2.screen.api(method, path, body) as Promise<any>;

/** Changes the answer to `path`, for changes that nobody can make on the practice platform, such as a price. */
export async function nowAnswers(app: Journey, path: string, change: (answer: any) => unknown) {
  const body = await elsewhere(app, 'GET', path);
  change(body);
  app.platform.answer(`GET ${path}`, { body });
}
