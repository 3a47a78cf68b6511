// Decides which names of fields, labels, columns, classes and ids stand for a password, key or token, in all languages
// of the app (`page-words.ts`). Fields, lists, markup, answers, scripts and pictures are all checked here. Only the
// values are hidden, never the names.
import { joinedWords, spacedWords, wordsOnPages } from './page-words.ts';

/** Beginnings of words that end in "pass" but don't mean a password: "bypass", "Reisepass", "boarding pass". */
const OTHER_PASS =
  'by|[ck]om|over|under|sur|tres|reise|eng|impf|' +
  '(?:ski|day|week|month|season|year|annual|bus|train|rail|travel|city|museum|boarding|parking|gate|vip|festival|event|mountain|yoga|gym|class)[ _-]?|' +
  '(?:first|second|low|high|band)[ _-]';

/** Words for a secret that must end a name: in "smtp_pass" and "Mailpasswort", not "bypass" or "passwordPolicy". */
const ENDINGS = [
  String.raw`pass[ _-]?(?:word|phrase|code)s?|pass?w(?:o?r?d)?s?|pswd?|pwd|pass(?<!(?:${OTHER_PASS})pass)`,
  String.raw`(?:pw|psk)(?<=(?<![\p{L}\d])(?:bind|root|user|admin|login|mail|smtp|ftp|db|wpa)?p(?:w|sk))`,
  String.raw`secrets?|token|(?<!an)nonces?|[cx]srf`,
  spacedWords('secret'),
].join('|');
/** Words for a secret after which the name may continue, in languages that are written without spaces. */
const INSIDE = joinedWords('secret');

/**
 * Words for "key". A field of a record or a stored file may be called a key too, so its value is hidden only if it
 * looks random.
 */
const KEY = `keys?|${wordsOnPages('key')}`;
const KINDS =
  'api|private|secret|licen[cs]e|consumer|auth(?:entication)?|encryption|signing|security|activation|master|webhook|ssh|' +
  `pre[ _-]?shared|wi[ _-]?fi|wlan|wpa2?|wep|${wordsOnPages('secretBeforeKey')}`;
const KINDS_BEHIND = `(?:d(?:[ai'’]|el?) ?)?(?:api|wi[ _-]?fi|wlan|wpa2?|wep)|${wordsOnPages('secretBehindKey')}`;
const SURE_KEY = `(?:${KINDS}|access(?=[ _-]))[ _-]?(?:${KEY})|(?:${KEY}) (?:${KINDS_BEHIND})`;

const WHICH = String.raw`\d{1,2}|text|value|hash|md5|salt|plain|clear|old|new|current|admin|confirm\w*|repeat|again`;
/** Matches the name of a secret right before its value in a text. */
export const SECRET_NAME = String.raw`(?:(?:${ENDINGS}|${SURE_KEY})(?:[ _-]?(?:${WHICH}))?(?!\p{L})|${INSIDE})`;

/** What is between the name of a secret and its value in a sentence, as in "The password is 5ecre7". */
export const SAYS = String.raw`(?:(?<!\p{L})(?:is|${spacedWords('is')})(?!\p{L})|[:：](?!\d\d\b)|[–—]|${joinedWords('is')})`;

/** The word for "is" in languages that put it behind the value, as in "The password 5ecre7 is". */
export const SAYS_BEHIND = String.raw`(?:${spacedWords('isBehind')})(?!\p{L})`;

export const KEY_NAME = `(?:${KEY})`;

/** Words behind a secret's name that make it the name of another thing: "token ring", "Secret Garden". */
export const NO_SECRET = 'ring|santa|garden|recipe|ingredient';
/** Words that may follow the name of a secret if the whole name only describes one, such as "password length". */
const ABOUT =
  'polic(?:y|ies)|length|size|count|qty|quantity|last|age|expir|valid|strength|reset|recovery|setting|option|rule|requir|protect|hint|' +
  'question|ur[il]|link|page|path|type|label|title|name|ids?|date|time|at|on|by|ttl|status|state|level|score|enabled|' +
  'disabled|min|max|no|nr|num|number|limit|holder|manager|attempt|chang|updated|created|used|format|pattern|algorithm|provider|issuer|' +
  'endpoint|generat|visib|toggle|show|hide|meter|wrap|button|btn|icon|menu|nav|section|tab|list|through|fail|rate|yield|' +
  NO_SECRET;
const STEMS =
  'expir|valid|reset|setting|option|rule|requir|protect|attempt|chang|generat|visib|wrap|min|max|limit';

const CALLED = new RegExp(
  String.raw`(?:${INSIDE}|(?:${ENDINGS}|${SURE_KEY})(?!\p{L}|\s*[?؟？])(?![\s_.[\]\d-]*(?:(?:${ABOUT})(?!\p{L})|${STEMS})))`,
  'iu',
);
const CALLED_KEY = new RegExp(String.raw`(?<![\p{L}\d])(?:ה|ال)?(?:${KEY}|tokens)(?!\p{L})`, 'iu');

/** Separates words that are joined by capitals: "smtpPass" becomes "smtp_Pass", and "SMTPPass" becomes "SMTP_Pass". */
export const splitJoined = (name: string) =>
  name.replace(/([\p{Ll}\d])(?=\p{Lu})/gu, '$1_').replace(/(\p{Lu})(?=\p{Lu}\p{Ll})/gu, '$1_');

/** Whether a name stands for a secret. All values with such a name are hidden. */
export const isSecretName = (name: string) => CALLED.test(splitJoined(name));
const SIGNS_IN = /^(?:(?:proxy-)?authorization|(?:set-)?cookie)$/i;
/** Whether a key in data stands for a secret. Also true for the headers that contain a sign-in. */
export const isSecretKey = (key: string) => SIGNS_IN.test(key) || isSecretName(key);
/**
 * Classes and ids with a word for a secret that mean something else: "token" marks coloured code or a chosen tag,
 * "pass" a passed test.
 */
const OTHER_MARK =
  /^(?:(?!.*(?:api|auth|access|csrf|refresh|session))(?:[a-z]+-)*token|(?:(?:tests?|status|state|result|check|badge|label|icon|text|is|has)-)?pass)$/i;
export const isSecretMark = (name: string) => isSecretName(name) && !OTHER_MARK.test(name);
/** Whether a name stands for a key or a secret, so that a value beside it is hidden if the value looks random. */
export const isKeyName = (name: string) => CALLED_KEY.test(splitJoined(name)) || isSecretName(name);

/** A name that consists of joined words, as in programs: "ordersList2Title". */
const JOINED_WORDS = /^(?:(?:^|[A-Z]|[\W_])[a-z]{2,}|V?\d|[\W_])+$/;

/** Whether a text looks random: digits, small letters and capitals alternate more than in words, names and dates. */
export const isRandom = (text: string) =>
  /\d/.test(text) &&
  !JOINED_WORDS.test(text) &&
  (text.match(/[a-z](?=[A-Z])|[a-zA-Z](?=\d)|\d(?=[a-zA-Z])/g) ?? []).length > 3;

/**
 * Names of pictures, documents and recordings, which may look random but aren't secrets. The endings of calendars and
 * feeds are missing: anybody who knows such an address can read what it contains.
 */
const FILE_NAME =
  /\.(?:jpe?g|png|gif|webp|avif|heic|svg|ico|pdf|docx?|xlsx?|pptx?|zip|mp[34]|m4[av]|mov|webm|wav|ogg)$/i;

/** Whether a value looks like a random key. */
export const isKey = (value: string) =>
  /^[\w+/=.~-]{16,}$/.test(value) && isRandom(value) && !FILE_NAME.test(value);

/** Among texts with a word such as "password", matches a password itself: "Password2024!", not "SMTP password". */
const CONTAINS_NAME = /^\S*(?:\p{L}\d{2}|[\p{L}\d][!@#$%^&+])\S*$/u;
/** Whether a value isn't a secret but the name of one, as in { label: "SMTP password" }. */
export const isNameAlone = (text: string) =>
  isSecretKey(text) && !CONTAINS_NAME.test(text) && !isRandom(text);

/** Whether a text may be a secret's value, not just a few letters, dots, a secret's name or a word such as "none". */
export const isValue = (text: string) =>
  text.trim().length > 3 &&
  !/^(?:[\s•●∙·*.…_–—-]+|none|null|true|false|empty|unset|not set)$/i.test(text.trim()) &&
  (!isNameAlone(text) || /^[^\s#]*\d[^\s#]*\d\S*$/.test(text));

/** Whether a secret is unusual enough to be hidden in every text. "sunshine" isn't: the word may appear elsewhere. */
export const isDistinctive = (value: string) =>
  value.length > 5 &&
  !/\s|^\w+:\/\/|^\/|^[^@]+@[^@]+\.\p{L}+$/u.test(value) && // one word, and not a path or an address
  !/^[\d.,:/%-]*[.,:/%-][\d.,:/%-]*$/.test(value) && // not a sum, a date or a time
  /\d|\p{L}[^\p{L}]+\p{L}|\p{Ll}\p{Lu}/u.test(value);
