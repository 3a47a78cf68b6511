// The results that the tools give the realtime model, which stay in Hebrew, because the owner never sees them.

const NO_SECOND_PERSON = 'אין לפנות בגוף שני.';

export const toolResults = {
  buildRefused: 'כבר רצה בנייה אחת. יש לבקש להמתין עד שתסתיים.',
  buildFinished: (fileCount: number, summary: string) =>
    `הבנייה הסתיימה בהצלחה. קבצים שנוצרו או עודכנו: ${fileCount}.${summary && ` סיכום: ${summary}`} יש לספר בקצרה בעברית מה נבנה ולהציע צעד אחד להמשך.`,
  buildFailed: (message: string) =>
    `הבנייה נכשלה: ${message || 'שגיאה'}. יש להתנצל בקצרה בעברית, במשפט צער קצר, ולהציע לנסות שוב.`,
  buildUnknown:
    'הקשר עם הבנייה נותק, ולא ידוע איך היא הסתיימה. ייתכן שהיא עדיין רצה. יש לומר זאת בקצרה בעברית, ולא לומר שהבנייה הצליחה או נכשלה.',
  buildRunning: (phase: string, fileCount: number, seconds: number) =>
    `הבנייה פעילה. השלב הנוכחי: ${phase || 'מעבד'}. קבצים שנכתבו עד כה: ${fileCount}. שניות שעברו: ${seconds}. כנראה נותרו עוד דקה או שתיים. יש לעדכן בקצרה ובכנות ולבקש להמתין.`,
  appExists: 'אין בנייה פעילה, והבנייה האחרונה הסתיימה. כדי לשנות משהו יש לברר את הפרטים ולקרוא ל-build_app.',
  nothingBuilt: 'עדיין לא התחילה שום בנייה. יש לבקש תיאור של מה שצריך לבנות.',

  noAgent: 'לא נבחר סוכן. יש לבקש לבחור סוכן במסך.',
  noReply: `לא התקבלה תשובה. יש לומר זאת בקצרה ולהציע לנסות שוב, למשל: "לא הגיעה תשובה, לנסות שוב?" ${NO_SECOND_PERSON}`,
  relayFault: `הייתה תקלה בדרך אל הסוכן. יש לומר זאת בקצרה ולהציע לנסות שוב, למשל: "הייתה תקלה בקשר, לנסות שוב?" ${NO_SECOND_PERSON}`,

  approved: (title: string) => `הפעולה אושרה ובוצעה. יש לומר בקצרה מה אושר: "${title}"`,
  rejected: (title: string) => `הפעולה נדחתה, כפי שהתבקש. יש לומר בקצרה מה נדחה: "${title}"`,
  /** The title comes last: a long result is cut off at its end, and the model must get the whole instruction. */
  askFirst: (title: string, isOnly: boolean) =>
    `עוד לא הוחלט דבר. יש לומר את שם הבקשה במלואו, לשאול אם לאשר או לדחות אותה, ולחכות לתשובה. רק אחרי תשובה ברורה יש לקרוא שוב ל-approve_action.${isOnly ? '' : ' ממתינות גם בקשות אחרות. אם הכוונה לאחת מהן, אין לקרוא ל-approve_action, ויש לומר שמחליטים עליה במסך, תחת "ממתין לך".'} ${NO_SECOND_PERSON} שם הבקשה: "${title}"`,
  decisionFailed: (message: string) =>
    `${message}. יש לומר בקצרה שהאישור לא עבר, למשל: "האישור לא עבר, אפשר לנסות שוב או ללחוץ על כפתור האישור." ${NO_SECOND_PERSON}`,
  onlyByClick: `לא הוחלט דבר: ההחלטה מתקבלת רק בלחיצה על אחד הכפתורים שבמסך, ולא בקול. יש לומר זאת בקצרה. ${NO_SECOND_PERSON}`,
};

export const decisionFailures = {
  nothingPending: 'אין בקשת אישור ממתינה',
  refused: 'האישור נכשל',
  lost: 'תקלה באישור',
  unclear: 'לא ברור אם לאשר או לדחות',
};

export const buildFailures = {
  signedOut: 'אין הרשאה (צריך להתחבר מחדש)',
  noCredits: 'אין מספיק קרדיטים בחשבון',
  notStarted: (reason: string) => `start-job נכשל (${reason})`,
  unexplained: 'שגיאת בנייה',
};
