// What a name, a label, a column, a class or an id calls a password, a key or a token, in the languages that we speak: the
// one judgement for fields, lists, markup, answers, scripts and pictures. It hides values, never the words that name them.

/** As names end: "smtp_pass" and "Mailpasswort" do, "bypass", "passenger" and "passwordPolicy" don't. */
const ENDINGS = [
  String.raw`pass(?:word|wd|phrase|code)s?|pswd|pwd|(?<![\p{L}\d])pw|(?<!by|com|over|under|sur|tres)pass`,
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
/** Written without blanks, so that a name goes on behind them. */
const INSIDE = [
  'パスワード(?!ポリシー)|パスフレーズ|暗証番号|秘密鍵|シークレット|トークン', // Japanese
  '비밀번호(?! ?정책)|암호(?!화)|패스워드|시크릿|토큰', // Korean
  '密[码碼钥鑰](?!策略|长度)|私[钥鑰]|口令|令牌', // Chinese
].join('|');

/** A plain "key" may also be the name of a record, or of a stored file. */
const KEY =
  'keys?|schl[uü]ssel|sleutel|clave|cl[eé]|chiave|chave|klucz|ключ|anahtar[ıi]?|מפתח|مفتاح|کلید|کنجی|कुंजी|キー|鍵|키';
const KINDS =
  'api|private|secret|licen[cs]e|consumer|auth(?:entication)?|encryption|signing|security|activation|master|webhook|ssh|' +
  'geheimer?|gizli|tajny|секретный|خفیہ|गुप्त|एपीआई|비밀';
const KINDS_BEHIND = "(?:d[eai'’] ?)?api|secr[eè]t[ae]|segreta|סודי|(?:ال)?سري|مخفی";
const SURE_KEY = `(?:${KINDS}|access(?=[ _-]))[ _-]?(?:${KEY})|(?:${KEY}) (?:${KINDS_BEHIND})`;

/** The end of a name before its value, in any text. */
export const SECRET_NAME = String.raw`(?:(?:${ENDINGS}|${SURE_KEY})(?!\p{L})(?:[ _-]?(?:\d{1,2}|text|value|hash|confirm\w*|repeat|again))?|${INSIDE})`;

export const KEY_NAME = `(?:${KEY})`;

/** What is said about a secret isn't one. */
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

/** Also "smtpPass" and "SMTPPass" are two words. */
const spaced = (name: string) =>
  name.replace(/([\p{Ll}\d])(?=\p{Lu})/gu, '$1_').replace(/(\p{Lu})(?=\p{Lu}\p{Ll})/gu, '$1_');

/** Whatever stands under such a name is hidden. */
export const isSecretName = (name: string) => CALLED.test(spaced(name));
/** Of a class or an id: each word of code that a page colours is a "token", and each test that went well a "pass". */
export const isSecretMark = (name: string) =>
  isSecretName(name) && !/^(?:(?!api|auth|access|csrf|refresh|session)[a-z]+-)?(?:token|pass)$/i.test(name);
/** What stands there is hidden when it looks made by a machine. */
export const isKeyName = (name: string) => CALLED_KEY.test(spaced(name)) || isSecretName(name);

/** Not for dots in the place of a secret, and not for a word that only says whether there is one. */
export const isValue = (text: string) =>
  text.trim().length > 3 && !/^[\s•●∙·*.…_–—-]+$/.test(text) && !isSecretName(text);

/** It is itself wherever it stands. Any other, such as "sunshine", may be a word that the page uses for something else. */
export const isTelling = (value: string) =>
  value.length > 5 &&
  !/\s|^\w+:\/\/|^\/|^[^@]+@[^@]+\.\p{L}+$/u.test(value) && // an address
  !/^[\d.,:/%-]*[.,:/%-][\d.,:/%-]*$/.test(value) && // a sum, a date, a time
  /\d|\p{L}[^\p{L}]+\p{L}|\p{Ll}\p{Lu}/u.test(value);
