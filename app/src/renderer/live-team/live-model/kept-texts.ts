// What was written and not sent, by its place. It is on the disk too, so that the next page has it; a sign-out empties that.
import { choicesWith, storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { paragraphs } from '../page/text.ts';

const PREFIX = 'agentsLive.drafts';

/** True while something waits, also what an earlier page has left. */
export const holdsTexts = () => choicesWith(PREFIX).length > 0;

interface KeptTexts extends Map<string, string> {
  /** For a text that is on its way: only the next page finds it, until the answer lets it go. */
  lend(place: string, text: string): () => void;
}

/** `form` is the form that they stand in; without it they are messages. */
export function keptTexts(form = ''): KeptTexts {
  const key = form ? `${PREFIX}.${form}` : PREFIX;
  const texts = new Map<string, string>(stored(key));
  const lent = new Set<[string, string]>();
  function store() {
    const all = new Map<string, string>();
    for (const [place, text] of [...lent, ...texts]) all.set(place, paragraphs(all.get(place) ?? '', text));
    storeChoice(key, all.size ? JSON.stringify([...all]) : null);
  }
  return Object.assign(texts, {
    lend(place: string, text: string) {
      if (!text.trim()) return () => {};
      const entry: [string, string] = [place, text];
      lent.add(entry);
      store();
      return () => {
        lent.delete(entry);
        store();
      };
    },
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
