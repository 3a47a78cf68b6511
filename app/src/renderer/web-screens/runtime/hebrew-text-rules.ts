// Translates English sentences that contain a number, a name or a reason into Hebrew.

/** `found` are the groups of the pattern, from 1 on. `known` translates a text, or returns it unchanged. */
type Build = (found: string[], known: (text: string) => string) => string;

const counted = (count = '', one: string, many: string) => (count === '1' ? one : `${count} ${many}`);
const creditsLeft = (text = '') => {
  const [, count] = /^(\d+) credits? remaining\.?$/i.exec(text) ?? [];
  return count ? ` ${counted(count, 'נותר קרדיט אחד', 'קרדיטים נותרו')}.` : '';
};

/** The rules for sentences. The first pattern that matches the whole text is used. */
const HEBREW_TEXT_RULES: [RegExp, Build][] = [
  [/^Prompt (\d+)$/i, ([, n]) => `הנחיה ${n}`],
  [
    /^([A-Za-z][A-Za-z ]{0,36}) \/ ([A-Za-z][A-Za-z ]{0,36}) \/ ([A-Za-z][A-Za-z ]{0,36})$/i,
    ([, ...parts], known) => parts.map(known).join(' / '),
  ],
  [
    /^([A-Za-z][A-Za-z ]{0,36}) \/ ([\d:.]+|[A-Za-z][A-Za-z ]{0,36})$/i,
    ([, ...parts], known) => parts.map(known).join(' / '),
  ],
  [/^Upload a (.+) reference$/i, ([, what = ''], known) => `העלאת דוגמה: ${known(what)}`],
  [/^Prompt set: (\d+) credit$/i, ([, n]) => `סט הנחיות: ${counted(n, 'קרדיט אחד', 'קרדיטים')}`],
  [/^Each image: (\d+) credit$/i, ([, n]) => `כל תמונה: ${counted(n, 'קרדיט אחד', 'קרדיטים')}`],
  [/^Generate prompts \((\d+) credit\)$/i, ([, n]) => `יצירת הנחיות (${counted(n, 'קרדיט אחד', 'קרדיטים')})`],
  [/^(\d+) images?$/i, ([, n]) => counted(n, 'תמונה אחת', 'תמונות')],
  [/^(\d+) prompts ready$/i, ([, n]) => counted(n, 'הנחיה אחת מוכנה', 'הנחיות מוכנות')],
  [
    /^(.+) \/ (.+) \/ (\d+) images?$/i,
    ([, one = '', other = '', n], known) =>
      `${known(one)} / ${known(other)} / ${counted(n, 'תמונה אחת', 'תמונות')}`,
  ],
  [
    /^Generate all images one by one \((\d+) credits?\)$/i,
    ([, n]) => `יצירת כל התמונות אחת אחרי השנייה (${counted(n, 'קרדיט אחד', 'קרדיטים')})`,
  ],
  [/^Generate image \((\d+) credit\)$/i, ([, n]) => `יצירת תמונה (${counted(n, 'קרדיט אחד', 'קרדיטים')})`],
  [
    /^Regenerate image \((\d+) credit\)$/i,
    ([, n]) => `יצירת התמונה מחדש (${counted(n, 'קרדיט אחד', 'קרדיטים')})`,
  ],
  [/^(\d+) credits? remaining\.?$/i, ([, n]) => counted(n, 'נותר קרדיט אחד', 'קרדיטים נותרו')],
  [
    /^The AI did not return (\d+) usable prompts\.$/i,
    ([, n]) => `לא התקבלו ${counted(n, 'הנחיה אחת שאפשר להשתמש בה', 'הנחיות שאפשר להשתמש בהן')}.`,
  ],
  [
    /^Generated (\d+) final prompts?\. (\d+) credit was used\.(?: (.+))?$/i,
    ([, n, used, rest]) =>
      `${counted(n, 'נוצרה הנחיה סופית אחת', 'הנחיות סופיות נוצרו')}. ` +
      `${counted(used, 'נוצל קרדיט אחד', 'קרדיטים נוצלו')}.${creditsLeft(rest)}`,
  ],
  [
    /^Generated (\d+) images? one by one\. (\d+) credits? used\.$/i,
    ([, n, used]) =>
      `${counted(n, 'נוצרה תמונה אחת', 'תמונות נוצרו אחת אחרי השנייה')}. ` +
      `${counted(used, 'נוצל קרדיט אחד', 'קרדיטים נוצלו')}.`,
  ],
  [
    /^Image generated\. (\d+) credit was used\.(?: (.+))?$/i,
    ([, used, rest]) =>
      `התמונה נוצרה. ${counted(used, 'נוצל קרדיט אחד', 'קרדיטים נוצלו')}.${creditsLeft(rest)}`,
  ],
  [/^Instance: (.+)$/i, ([, what]) => `מופע: ${what}`],
  [/^Target: (.+)$/i, ([, what]) => `יעד: ${what}`],
  [/^Updated (.+)$/i, ([, when]) => `עודכן ${when}`],
  [/^(\d[\d,]*) contacts$/i, ([, n]) => `${n} אנשי קשר`],
  [/^(\d[\d,]*) flows$/i, ([, n]) => `${n} תהליכים`],
  [/^(\d[\d,]*) remaining$/i, ([, n]) => `נותרו ${n}`],
  [/^(.+): (\d[\d,]*) contacts ready$/i, ([, name, n]) => `${name}: ${n} אנשי קשר מוכנים`],
  [/^(\d[\d,]*) contacts in this list$/i, ([, n]) => `${n} אנשי קשר ברשימה הזו`],
  [
    /^Imported (\d[\d,]*) contacts\. Skipped (\d[\d,]*)\.$/i,
    ([, n, skipped]) => `יובאו ${n} אנשי קשר. דילגנו על ${skipped}.`,
  ],
  [
    /^Flow: (.+) · Sent (.+) \/ (.+) · Failed (.+)$/i,
    ([, flow, sent, all, failed]) => `תהליך: ${flow} · נשלחו ${sent} / ${all} · נכשלו ${failed}`,
  ],
  [/^(.+) in \/ (.+) out$/i, ([, taken, given]) => `${taken} נכנסו / ${given} יצאו`],
  [/^Goal: (.+)$/i, ([, what]) => `יעד: ${what}`],
  [/^Page: (.+)$/i, ([, what]) => `דף: ${what}`],
  [/^Event: (.+)$/i, ([, what]) => `אירוע: ${what}`],
  [/^Delete "(.+)"\?$/i, ([, name]) => `למחוק את ״${name}״?`],
  [/^(.+) WhatsApp trigger$/i, ([, name]) => `טריגר WhatsApp: ${name}`],
  [/^Triggers failed \((.+)\)$/i, ([, why]) => `הטריגרים נכשלו (${why})`],
  [/^Discovery failed \((.+)\)$/i, ([, why]) => `האיתור נכשל (${why})`],
  [/^Save failed \((.+)\)$/i, ([, why]) => `השמירה נכשלה (${why})`],
  [/^Delete failed \((.+)\)$/i, ([, why]) => `המחיקה נכשלה (${why})`],
  [/^Update failed \((.+)\)$/i, ([, why]) => `העדכון נכשל (${why})`],
  [/^Test failed \((.+)\)$/i, ([, why]) => `הבדיקה נכשלה (${why})`],
  [/^Generation failed \((.+)\)$/i, ([, why]) => `היצירה נכשלה (${why})`],
  [/^Last sent: (.+)$/i, ([, when]) => `נשלח לאחרונה: ${when}`],
  [/^(.+) - overrides bot$/i, ([, name]) => `${name} - במקום הגדרות הבוט`],
  [/^(.+) - inherits empty fields$/i, ([, name]) => `${name} - שדות ריקים יילקחו מהבוט`],
  [/^(.+) - no prior history$/i, ([, name]) => `${name} - אין היסטוריה קודמת`],
  [/^(.+) - likely phone$/i, ([, name]) => `${name} - כנראה טלפון`],
  [
    /^⚠️ Model (.+?) isn't responding, switching to backup model (.+)$/i,
    ([, model, other]) => `⚠️ המודל ${model} לא מגיב, עוברים למודל הגיבוי ${other}`,
  ],
  [
    /^🎨 Generating design (\d+)\/(\d+) \+ theme…$/i,
    ([, n, all]) => `🎨 יוצרים עיצוב ${n}/${all} וערכת נושא…`,
  ],
  [
    /^🎨 Generating design (\d+)\/(\d+) \+ theme… \(working\)$/i,
    ([, n, all]) => `🎨 יוצרים עיצוב ${n}/${all} וערכת נושא… (בעבודה)`,
  ],
  [/^✅ Design (\d+)\/(\d+) ready$/i, ([, n, all]) => `✅ עיצוב ${n}/${all} מוכן`],
  [
    /^⚠️ Design (\d+)\/(\d+) didn't generate correctly, trying an alternate route$/i,
    ([, n, all]) => `⚠️ עיצוב ${n}/${all} לא נוצר כמו שצריך, מנסים דרך אחרת`,
  ],
  [
    /^🎨 Generating designs in parallel… \((\d+)\/(\d+) ready\)$/i,
    ([, n, all]) => `🎨 יוצרים עיצובים במקביל… (${n}/${all} מוכנים)`,
  ],
  [
    /^🎨 Generating (\d+) designs in parallel\. Each appears the moment it's ready…$/i,
    ([, n]) => `🎨 יוצרים ${n} עיצובים במקביל. כל אחד יופיע ברגע שיהיה מוכן…`,
  ],
  [/^⏩ Auto-continue x(\d+)$/i, ([, n]) => `⏩ המשך אוטומטי ×${n}`],
];

/** Translates a text by the first rule that matches. Like `lookup`, returns an empty text if it can't translate. */
export function hebrewByRule(text: string, lookup: (text: string) => string): string {
  for (const [pattern, build] of HEBREW_TEXT_RULES) {
    const found = pattern.exec(text);
    if (found) return build([...found], (part) => lookup(part) || part);
  }
  return '';
}
