// Unsent texts of a form, by field. They are stored on disk, so that they survive a reload, and deleted at sign-out.
import { choicesWith, storeChoice, storedList } from '../../shared/stored-choices.ts';
import { paragraphs } from '../page/text.ts';

const PREFIX = 'agentsLive.drafts';

/** True while any form has unsent texts, including those typed before this page was loaded. */
export const hasUnsentTexts = () => choicesWith(PREFIX).length > 0;

interface UnsentTexts extends Map<string, string> {
  /** Stores a text while it is being sent, in case this page is closed. The returned function removes it. */
  keepWhileSending(place: string, text: string): () => void;
}

/** The unsent texts of a form; without `form`, the unsent messages to agents. */
export function unsentTexts(form = ''): UnsentTexts {
  const key = form ? `${PREFIX}.${form}` : PREFIX;
  const texts = new Map(storedList<[string, string]>(key));
  const sending = new Set<[string, string]>();
  function store() {
    const all = new Map<string, string>();
    for (const [place, text] of [...sending, ...texts])
      all.set(place, paragraphs(all.get(place) ?? '', text));
    storeChoice(key, all.size ? JSON.stringify([...all]) : null);
  }
  return Object.assign(texts, {
    keepWhileSending(place: string, text: string) {
      if (!text.trim()) return () => {};
      const entry: [string, string] = [place, text];
      sending.add(entry);
      store();
      return () => {
        sending.delete(entry);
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
