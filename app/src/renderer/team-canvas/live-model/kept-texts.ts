// What was written and not sent, by its place. It is on the disk too, so that the next page has it; a sign-out empties that.
import { choicesWith, storeChoice, storedChoice } from '../../shared/stored-choices.ts';

const PREFIX = 'agentsLive.drafts';

/** True while something waits, also what an earlier page has left. */
export const holdsTexts = () => choicesWith(PREFIX).length > 0;

/** `form` is the form that they stand in; without it they are messages. */
export function keptTexts(form = ''): Map<string, string> {
  const key = form ? `${PREFIX}.${form}` : PREFIX;
  const texts = new Map<string, string>(stored(key));
  const store = () => storeChoice(key, texts.size ? JSON.stringify([...texts]) : null);
  return Object.assign(texts, {
    set(place: string, text: string) {
      Map.prototype.set.call(texts, place, text);
      store();
      return texts;
    },
    delete(place: string) {
      const wasThere = Map.prototype.delete.call(texts, place);
      if (wasThere) store();
      return wasThere;
    },
    clear() {
      Map.prototype.clear.call(texts);
      store();
    },
  });
}

function stored(key: string): [string, string][] {
  try {
    return JSON.parse(storedChoice(key) ?? '[]');
  } catch {
    return []; // of another version
  }
}
