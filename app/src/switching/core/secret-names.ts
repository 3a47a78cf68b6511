// Decides which names of fields, labels, columns, classes and ids stand for a password, key or token, in all languages
// of the app. Fields, lists, markup, answers, scripts and pictures are all judged by this. Only values are hidden,
// never the names themselves.

/** Endings of names: "smtp_pass" and "Mailpasswort" match; "bypass", "passenger" and "passwordPolicy" don't. */
const ENDINGS = [
  String.raw`pass(?:word|wd|phrase|code)s?|pswd?|pwd|(?<![\p{L}\d])pw|(?<!by|com|over|under|sur|tres)pass`,
  String.raw`secrets?|token|(?<!an)nonce|[cx]srf`,
  'passwort|passwörter|kennwort|geheimnis', // German
  'wachtwoord(?:en)?|geheim', // Dutch
  String.raw`contrase[nñ]as?|clave[ _](?:secreta|de[ _]acceso)|secreto`, // Spanish
  String.raw`mots?[ _-]?de[ _-]?passe|(?<!\p{L})mdp|jeton`, // French
  'senhas?|palavra[ _-]passe|segredo', // Portuguese
  'parola(?! chiave)(?:s[ıi]|n[ıi]z)?|segreto|[sş]ifre(?:si|niz)?|belirte(?:[cç]|ci)', // Italian, Turkish
  'has[lł][oa]|sekret', // Polish
  String.raw`парол\p{L}*|секрет|токен`, // Russian
  String.raw`סיסמ\p{L}*|טוקן|אסימון|(?<![ימ])סוד`, // Hebrew
  String.raw`كلم(?:ة|ه|ات) ?(?:ال)?(?:مرور|سر)|رمز ?(?:ال)?(?:مرور|مميز|سري|دخول|وصول)|توكن`, // Arabic
  'رمز ?(?:عبور|ورود)|گذرواژه|کلمه ?عبور|توکن|پاس ?ورڈ|ٹوکن', // Persian, Urdu
  'पासवर्ड|कूटशब्द|टोकन', // Hindi
].join('|');
/** For languages written without spaces, where a name may continue after these. */
const INSIDE = [
  'パスワード(?!ポリシー)|パスフレーズ|暗証番号|秘密鍵|シークレット|トークン', // Japanese
  '비밀번호(?! ?정책)|암호(?!화)|패스워드|시크릿|토큰', // Korean
  '密[码碼钥鑰](?!策略|长度)|私[钥鑰]|口令|令牌', // Chinese
].join('|');

/** A plain "key" may also be the name of a record or a stored file, so its value must look random. */
const KEY =
  'keys?|schl[uü]ssel|sleutel|clave|cl[eé]|chiave|chave|klucz|ключ|anahtar[ıi]?|מפתח|مفتاح|کلید|کنجی|कुंजी|キー|鍵|키';
const KINDS =
  'api|private|secret|licen[cs]e|consumer|auth(?:entication)?|encryption|signing|security|activation|master|webhook|ssh|' +
  'geheimer?|gizli|tajny|секретный|خفیہ|गुप्त|एपीआई|비밀';
const KINDS_BEHIND = "(?:d[eai'’] ?)?api|secr[eè]t[ae]|segreta|סודי|(?:ال)?سري|مخفی";
const SURE_KEY = `(?:${KINDS}|access(?=[ _-]))[ _-]?(?:${KEY})|(?:${KEY}) (?:${KINDS_BEHIND})`;

/** Matches a secret's name directly before its value in a text. */
export const SECRET_NAME = String.raw`(?:(?:${ENDINGS}|${SURE_KEY})(?!\p{L})(?:[ _-]?(?:\d{1,2}|text|value|hash|confirm\w*|repeat|again))?|${INSIDE})`;

export const KEY_NAME = `(?:${KEY})`;

/** Words after which a name only describes a secret, such as "password length". */
const ABOUT =
  'polic(?:y|ies)|length|size|count|age|expir|valid|strength|reset|recovery|setting|option|rule|requir|protect|hint|' +
  'question|ur[il]|link|page|path|type|label|title|name|ids?|date|time|at|on|by|ttl|status|state|level|score|enabled|' +
  'disabled|min|max|limit|holder|manager|attempt|chang|updated|created|used|format|pattern|algorithm|provider|issuer|' +
  'endpoint|generat|visib|toggle|show|hide|meter|wrap|button|btn|icon|menu|nav|section|tab|list|santa|ingredient';
const STEMS =
  'expir|valid|reset|setting|option|rule|requir|protect|attempt|chang|generat|visib|wrap|min|max|limit';

const CALLED = new RegExp(
  String.raw`(?:${INSIDE}|(?:${ENDINGS}|${SURE_KEY})(?!\p{L})(?![\s_.[\]\d-]*(?:(?:${ABOUT})(?!\p{L})|${STEMS})))`,
  'iu',
);
const CALLED_KEY = new RegExp(String.raw`(?<![\p{L}\d])(?:ה|ال)?(?:${KEY}|tokens)(?!\p{L})`, 'iu');

/** Separates words that are joined by capitals, such as "smtpPass" and "SMTPPass". */
export const splitJoined = (name: string) =>
  name.replace(/([\p{Ll}\d])(?=\p{Lu})/gu, '$1_').replace(/(\p{Lu})(?=\p{Lu}\p{Ll})/gu, '$1_');

/** All values with such a name are hidden. */
export const isSecretName = (name: string) => CALLED.test(splitJoined(name));
const SIGNS_IN = /^(?:(?:proxy-)?authorization|(?:set-)?cookie)$/i;
/** In a name with brackets, such as `settings[api_key][]`, the last part names the value. */
export const isSecretKey = (key: string) => SIGNS_IN.test(key) || isSecretName(key);
/** For classes and ids, where "token" also marks coloured code and "pass" a passed test. */
export const isSecretMark = (name: string) =>
  isSecretName(name) && !/^(?:(?!api|auth|access|csrf|refresh|session)[a-z]+-)?(?:token|pass)$/i.test(name);
/** Values with such a name are hidden if they look random. */
export const isKeyName = (name: string) => CALLED_KEY.test(splitJoined(name)) || isSecretName(name);

/** A password that contains the word for one, such as "Password2024!". */
const CONTAINS_NAME = /^\S*(?:\p{L}\d{2}|[\p{L}\d][!@#$%^&+])\S*$/u;
/** Whether a value is the name of a secret, as in { label: "SMTP password" }. */
export const isNameAlone = (text: string) => isSecretKey(text) && !CONTAINS_NAME.test(text);

/** False for dots that stand for a secret, and for words that only say whether there is one. */
export const isValue = (text: string) =>
  text.trim().length > 3 &&
  !/^(?:[\s•●∙·*.…_–—-]+|none|null|true|false|empty|unset|not set)$/i.test(text.trim()) &&
  (!isNameAlone(text) || /^[^\s#]*\d[^\s#]*\d\S*$/.test(text));

/**
 * Whether a secret is so unusual that it can be hidden everywhere. Others, such as "sunshine", may be ordinary words
 * elsewhere on the page.
 */
export const isDistinctive = (value: string) =>
  value.length > 5 &&
  !/\s|^\w+:\/\/|^\/|^[^@]+@[^@]+\.\p{L}+$/u.test(value) && // an address
  !/^[\d.,:/%-]*[.,:/%-][\d.,:/%-]*$/.test(value) && // a sum, a date, a time
  /\d|\p{L}[^\p{L}]+\p{L}|\p{Ll}\p{Lu}/u.test(value);
