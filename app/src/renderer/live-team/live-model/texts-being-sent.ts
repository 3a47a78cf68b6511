// Texts of forms that are being sent. If the page is closed or reloaded before the platform answers, the page asks the
// app at its next start whether the change was made, and if so removes the text from its form.
import { storeChoice, storedList } from '../../shared/stored-choices.ts';
import { desktop } from '../page/environment.ts';
import { HttpError } from '../page/platform-access.ts';
import { unsentTexts } from './unsent-texts.ts';

const KEY = 'agentsLive.taken';
const ASKS_EVERY = 3000;
const MOST_ASKS = 8;

interface Taken {
  /** Id of the change; the same for every retry with this text, until the platform refuses the text. */
  id: string;
  form: string;
  place: string;
  text: string;
}

const all = storedList<Taken>(KEY);

function forget(...gone: Taken[]) {
  for (const one of gone) if (all.includes(one)) all.splice(all.indexOf(one), 1);
  storeChoice(KEY, all.length ? JSON.stringify(all) : null);
}

/** Sends a form's text with `call`, which gets the change's id. `place` is the text's key in `unsentTexts(form)`. */
export async function sendingText<Answer>(
  { form, place, text }: Omit<Taken, 'id'>,
  call: (changeId?: string) => Promise<Answer>,
): Promise<Answer> {
  if (!desktop || !text) return call();
  const earlier = all.filter((one) => one.form === form && one.place === place);
  const own = earlier.find((one) => one.text === text) ?? { id: crypto.randomUUID(), form, place, text };
  forget(...earlier);
  all.push(own);
  forget();
  try {
    const answer = await call(own.id);
    forget(own);
    return answer;
  } catch (failure) {
    // the platform refused the text, so a retry is a new change
    if (failure instanceof HttpError && failure.status) forget(own);
    throw failure;
  }
}

/** Asks the app which texts of earlier pages have arrived on the platform, and removes these texts from their forms. */
export async function removeArrivedTexts() {
  for (let asked = 0; desktop && all.length && asked < MOST_ASKS; asked++) {
    if (asked) await new Promise((resolve) => setTimeout(resolve, ASKS_EVERY));
    const earlier = [...all];
    const ids = earlier.map(({ id }) => id).join();
    const answer = await fetch(`/agents-live/outcomes?ids=${ids}`).catch(() => undefined);
    const outcomes: Record<string, string> = answer?.ok ? await answer.json() : {};
    for (const { id, form, place, text } of earlier) {
      const texts = unsentTexts(form);
      if (outcomes[id] === 'done' && texts.get(place) === text) texts.delete(place);
    }
    forget(...earlier.filter(({ id }) => outcomes[id] === 'done'));
  }
}
