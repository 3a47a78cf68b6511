/** Sheets for translators: the texts as numbered lines, so that a translator doesn't have to write any keys. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRightToLeft } from '../../app/src/shared/languages.ts';
import {
  chosenFamilies,
  familiesOf,
  isOfWindow,
  markOf,
  originsOf,
  statesOf,
  textsOf,
  wordsOf,
  writeJson,
  writeWords,
  type Family,
} from './families.ts';
import { faultOf } from './word-check.ts';

/** The texts behind a sheet's numbered lines, from line 1. The next `words out` or `words read` replaces this list. */
type Sheet = { family: string; key: string; english: string }[];

const sheetFile = (root: string, selector: string, language: string) =>
  join(root, '.local', 'words', `${selector.replaceAll('/', '.')}-${language}.json`);

const onOneLine = (text: string) => text.replaceAll('\n', '\\n');

/** Texts about the owner's computer, money or data. Whoever reviews the translations gets these first. */
const ofConsequence =
  /\b(allow|approv|den(y|ied)|never|always|delet|remov|eras|undo|undone|restor|replac|overwrit|without asking|password|protect|permission|sign out|stop)/i;

/** `all` lists every text with its translation, for a review; otherwise only missing and stale ones. */
export function sheetFor(root: string, selector: string, language: string, all: boolean): string[] {
  const size = ({ english }: Family) => Object.keys(english).length;
  // the largest family comes first: its translations set the terms for the others
  const largestFirst = families(root, selector).sort((one, other) => size(other) - size(one));
  const rows = largestFirst.flatMap((family) => {
    const states = statesOf(root, family, language);
    const [words, hebrew, notes] = [language, 'he', 'notes'].map((file) => wordsOf(family, file));
    const texts = textsOf(family, language);
    return [...(family.said?.places.keys() ?? Object.keys(texts))]
      .filter((key) => all || states.get(key) !== 'fresh')
      .map((key) => {
        const [english = '', translation] = [texts[key], words?.[key]];
        const facts = [
          !family.said && key,
          english,
          all ? (translation ?? '(missing)') : hebrew?.[key],
          notes?.[key] && `note: ${notes[key]}`,
          !all && translation && `until now: ${translation}`,
        ];
        const line = onOneLine(facts.filter(Boolean).join(' | '));
        const place = family.said?.places.get(key) ?? '';
        const first = all && ofConsequence.test(english);
        return { family: family.name, key, english, line, place, first };
      });
  });
  if (all) rows.sort((one, other) => Number(other.first) - Number(one.first));
  const sheet: Sheet = rows.map(({ family, key, english }) => ({ family, key, english }));
  writeJson(sheetFile(root, selector, language), sheet);
  return rows.flatMap(({ family, place, line }, index) => {
    const before = rows[index - 1];
    const goesOn = before?.family === family && before.place === place;
    return [...(goesOn ? [] : [`# ${family} ${place}`.trim()]), `${index + 1} | ${line}`];
  });
}

/** Saves translations from lines such as "12 | the text". If a line is bad, saves nothing and returns all bad lines. */
export function takeBack(root: string, selector: string, language: string, given: string) {
  const path = sheetFile(root, selector, language);
  if (!existsSync(path)) throw new Error(`First run: npm run words out ${selector} ${language}`);
  const sheet = JSON.parse(readFileSync(path, 'utf8')) as Sheet;
  const known = new Map(families(root, selector).map((family) => [family.name, family]));
  const hebrew = new Map([...known].map(([name, family]) => [name, wordsOf(family, 'he')]));
  const taken = new Map<number, string>();
  const bad: string[] = [];
  for (const line of given.split('\n')) {
    if (!line.trim() || line.startsWith('#')) continue;
    const [, number, written] = /^\s*(\d+)\s*\|(.*)$/.exec(line) ?? [];
    const row = sheet[Number(number) - 1];
    if (!row || written === undefined)
      bad.push(`${line}\n  is not "number | text" with a number of the list`);
    else if (taken.has(Number(number))) bad.push(`${line}\n  has a number that was there before`);
    else {
      const text = inItsForm(language, row.english, written, isOfWindow(row.family));
      const fault = faultOf(language, row.english, hebrew.get(row.family)?.[row.key] ?? '', text);
      if (fault) bad.push(`${line}\n  ${fault}`);
      taken.set(Number(number), text);
    }
  }
  if (bad.length) return { bad, added: 0, changed: 0 };

  const origins = originsOf(root, language);
  let [added, changed] = [0, 0];
  for (const [name, family] of known) {
    const texts = textsOf(family, language);
    const own = [...taken].flatMap(([number, text]) => {
      const row = sheet[number - 1];
      return row?.family === name && Object.hasOwn(texts, row.key) ? [{ ...row, text }] : [];
    });
    if (!own.length) continue;
    const words = wordsOf(family, language);
    const before = origins.marks(family);
    for (const { key, text } of own) {
      if (!words[key]) added++;
      else if (words[key] !== text) changed++;
      words[key] = text;
    }
    writeWords(family, language, words);
    const made = new Set(own.map(({ key, english }) => markOf(key, english)));
    const current = Object.entries(texts).map(([key, english]) => markOf(key, english));
    origins.keep(family, new Set(current.filter((mark) => before.has(mark) || made.has(mark))));
  }
  origins.write();
  return { bad, added, changed };
}

/** Replaces escapes such as "\n" and, in the window's texts, adds typography such as curly apostrophes. */
function inItsForm(language: string, english: string, written: string, ofWindow: boolean): string {
  let text = written
    .trim()
    .replaceAll('\\n', '\n')
    .replace(/\\u([\da-f]{4})/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16)));
  if (ofWindow) text = text.replace(/(\p{L})'(?=\p{L})/gu, '$1’');
  if (ofWindow && language === 'fr') {
    text = text.replace(/[ \u202f\u00a0]+([:;?!»])/g, '\u00a0$1').replace(/«[ \u202f\u00a0]*/g, '«\u00a0');
  }
  if (isRightToLeft(language)) {
    text = text.replace(/\u2066?(Ctrl [+−]( (Shift|Space|[A-Z]\b|[/,+−]))*)\u2069?/g, '\u2066$1\u2069');
  }
  return `${/^\s*/.exec(english)?.[0]}${text}${/\s*$/.exec(english)?.[0]}`;
}

function families(root: string, selector: string): Family[] {
  const chosen = chosenFamilies(familiesOf(root), selector);
  if (!chosen.length) throw new Error(`No family is named like "${selector}". "npm run words" lists them.`);
  return chosen;
}
