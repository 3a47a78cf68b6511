// What was written and not sent, by its place. It is on the disk too, so that the next page has it; a sign-out empties that.
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';

export function keptTexts(key: string): Map<string, string> {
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
  });
}

function stored(key: string): [string, string][] {
  try {
    return JSON.parse(storedChoice(key) ?? '[]');
  } catch {
    return []; // of another version
  }
}
