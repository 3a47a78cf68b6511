/**
 * Where the app's words lie: a family is a folder with an `en.json` and a file for each other language. The screens in
 * `web-screens/` write most texts in English in their code: these are one family, whose keys are the texts.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { LANGUAGES } from '../../app/src/shared/languages.ts';
import { textsOfFolders } from '../web-screen-texts.mjs';

export type Words = Record<string, string>;

export interface Family {
  name: string;
  folder: string;
  english: Words;
  /**
   * Only for texts written in the code: their Hebrew translations, and the file that uses each text, in the order of
   * the code.
   */
  said?: { hebrew: Words; places: Map<string, string> };
  /** From `languages.json`: maps the beginning of some keys to the only languages that translate these texts. */
  only?: Record<string, string[]>;
}

export const languages = LANGUAGES.map(({ code }) => code).filter((code) => code !== 'en');

/** Families of the screens that open inside the window; all others are the window's own. */
const businessScreens = /^(screens|web-screens|live-team)(\/|$)/;
export const isOfWindow = (family: string) => !businessScreens.test(family);

export function familiesOf(root: string): Family[] {
  const app = join(root, 'app');
  const withKeys = readdirSync(app, { recursive: true, encoding: 'utf8' })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => file.endsWith('/en.json'))
    .map((file) => {
      const folder = join(app, dirname(file));
      const name = dirname(file).replace(/^src\/(renderer\/)?|\/words$/g, '');
      const only = readJson<Family['only']>(join(folder, 'languages.json'), undefined);
      return { name, folder, english: readWords(join(folder, 'en.json')), only };
    });
  return [...withKeys, ...textsInCode(app)].sort((one, other) => (one.name < other.name ? -1 : 1));
}

function textsInCode(app: string): Family[] {
  const screens = join(app, 'src/renderer/web-screens');
  if (!existsSync(screens)) return [];
  const folders = textsOfFolders(screens);
  const places = new Map<string, string>();
  for (const [text, place] of folders.flatMap((folder) => [...folder.places]))
    if (!places.has(text)) places.set(text, place);
  const english = Object.fromEntries([...places.keys()].sort().map((text) => [text, text]));
  const hebrew: Words = Object.assign({}, ...folders.map((folder) => folder.hebrew));
  const folder = join(screens, 'copy');
  return [{ name: 'web-screens/copy', folder, english, said: { hebrew, places } }];
}

/** `selector` is a family's name or some of its folders, or one of the groups "window" and "all". */
export function chosenFamilies(families: Family[], selector: string): Family[] {
  if (selector === 'all') return families;
  if (selector === 'window') return families.filter(({ name }) => isOfWindow(name));
  return families.filter(({ name }) => `/${name}/`.includes(`/${selector}/`));
}

/**
 * The texts that a language needs. The team canvas has each language's own plural forms: where English has "agents" and
 * "agents_one", Russian also has "agents_few" and "agents_many", and Japanese one form for all.
 */
export function textsOf({ name, english, only }: Family, language: string): Words {
  if (only) {
    const others = Object.keys(only).filter((beginning) => !only[beginning]!.includes(language));
    const isSaid = ([key]: [string, string]) => !others.some((beginning) => key.startsWith(beginning));
    return Object.fromEntries(Object.entries(english).filter(isSaid));
  }
  if (name !== 'live-team' || language === 'he') return english;
  const entries = Object.entries(english).flatMap(([key, text]) => {
    const counted = /^(.+)_one$/.exec(key)?.[1];
    if (!counted) return [[key, text]];
    return numberForms(language).map(([form, only]) => {
      const many = english[counted] ?? '';
      const said = only === undefined ? many : only === 1 ? text : many.replace('{n}', String(only));
      return [`${counted}_${form}`, said];
    });
  });
  return Object.fromEntries(entries) as Words;
}

/** A language's plural forms besides the general one. `only` is set for a form of one number, such as 2 in Arabic. */
function numberForms(language: string): [form: string, only?: number][] {
  const rules = new Intl.PluralRules(language);
  const numbers = Array.from({ length: 200 }, (_, n) => n);
  return ['zero', 'one', 'two', 'few', 'many'].flatMap((form) => {
    const [first, second] = numbers.filter((n) => rules.select(n) === form);
    return first === undefined ? [] : [second === undefined ? [form, first] : [form]];
  });
}

const fileOf = (family: Family, language: string) => join(family.folder, `${language}.json`);

export const wordsOf = (family: Family, language: string) =>
  (language === 'he' && family.said?.hebrew) || readWords(fileOf(family, language));

/** Saves a language's texts in the order of the English file. */
export function writeWords(family: Family, language: string, words: Words) {
  const entries = Object.keys(textsOf(family, language)).flatMap((key) =>
    words[key] === undefined ? [] : [[key, words[key]]],
  );
  writeJson(fileOf(family, language), Object.fromEntries(entries));
}

const readJson = <Value>(path: string, otherwise: Value) =>
  existsSync(path) ? (JSON.parse(readFileSync(path, 'utf8')) as Value) : otherwise;

const readWords = (path: string) => readJson<Words>(path, {});

export function writeJson(path: string, value: unknown) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `${JSON.stringify(value, null, 2)}\n`);
}

/**
 * The length of a mark: the start of a hash of an English text, stored when the text is translated, to notice if the
 * English changes later. Each language has a file of marks, which the app doesn't load, with a string for each family.
 */
const markLength = 4;
const originsFile = (root: string, language: string) =>
  join(root, 'tools', 'words', 'translated-from', `${language}.json`);

export const markOf = (key: string, english: string) =>
  createHash('sha1').update(`${key}\0${english}`).digest('base64url').slice(0, markLength);

export function originsOf(root: string, language: string) {
  const stored = readWords(originsFile(root, language));
  return {
    marks: (family: Family) => new Set(stored[family.name]?.match(/.{4}/g)),
    keep(family: Family, marks: Set<string>) {
      if (!family.said) stored[family.name] = [...marks].join('');
    },
    write() {
      const sorted = Object.entries(stored).sort(([one], [other]) => (one < other ? -1 : 1));
      writeJson(originsFile(root, language), Object.fromEntries(sorted));
    },
  };
}

type State = 'missing' | 'stale' | 'fresh';

/**
 * Whether each text's translation is missing, fresh, or stale because the English has changed. Hebrew is written by
 * hand with the English, so it is never stale. If a text is its own key and changes, its translation is missing.
 */
export function statesOf(root: string, family: Family, language: string): Map<string, State> {
  const words = wordsOf(family, language);
  const marks = originsOf(root, language).marks(family);
  const staysFresh = language === 'he' || family.said;
  return new Map(
    Object.entries(textsOf(family, language)).map(([key, english]) => {
      if (!words[key]) return [key, 'missing'];
      return [key, staysFresh || marks.has(markOf(key, english)) ? 'fresh' : 'stale'];
    }),
  );
}
