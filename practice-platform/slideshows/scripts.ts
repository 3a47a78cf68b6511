// Slides and captions. They replace those of an AI model.

export interface Slide {
  index: number;
  role: string;
  text: string;
  subtext: string;
  visual: string;
  url?: string;
  source_image?: string;
}

const lines = {
  en: [
    ['hook', '5 ways to keep bread fresh.', 'The last one surprises everyone'],
    ['way', 'Never in the fridge: it dries out twice as fast.', ''],
    ['way', 'Cut from the middle. Then close the halves.', 'The crust protects both sides'],
    ['way', 'Linen, not plastic.', 'It breathes, so the crust stays crisp'],
    ['way', 'Slice and freeze what you won’t eat today.', ''],
    ['twist', 'Or bake with sourdough: it keeps for five days.', ''],
    ['solution', 'Ours rests for 24 hours before it’s baked.', ''],
    ['cta', 'Order by Thursday. Pick up warm.', 'Olive Street Bakery'],
  ],
  he: [
    ['hook', '5 דרכים לשמור על לחם טרי.', 'האחרונה מפתיעה את כולם'],
    ['way', 'אף פעם לא במקרר: שם הוא מתייבש מהר פי שניים.', ''],
    ['way', 'חותכים מהאמצע. ואז סוגרים את החצאים.', ''],
    ['way', 'פשתן, לא ניילון.', 'הוא נושם, והקרום נשאר פריך'],
    ['way', 'פורסים ומקפיאים את מה שלא ייאכל היום.', ''],
    ['twist', 'או אופים עם מחמצת: היא שומרת חמישה ימים.', ''],
    ['solution', 'אצלנו הבצק נח 24 שעות לפני האפייה.', ''],
    ['cta', 'מזמינים עד חמישי. אוספים חם.', 'מאפיית רחוב הזית'],
  ],
} as const;

export const numbered = (slides: Slide[]) => slides.map((slide, at) => ({ ...slide, index: at + 1 }));

/** Writes the slides of a slideshow. The last one is always the call to action. */
export function scriptFor(count: number, language: string): Slide[] {
  const written = lines[language === 'he' ? 'he' : 'en'];
  const picked = [...written.slice(0, Math.min(count, written.length) - 1), written.at(-1)!];
  return numbered(
    picked.map(([role, text, subtext]) => ({
      index: 0,
      role,
      text,
      subtext,
      visual: 'A loaf on a linen cloth, morning light',
    })),
  );
}

export const captionFor = (goal: string) =>
  `${goal.trim()}\n\nSave this for your next loaf. #sourdough #bakery #olivestreet`;
