/** A question that the main window's page answers: it says "heard" at once, and later what the owner has decided. */
import { mainWindow } from './main-window.ts';

const HEARD_WITHIN_MS = 3000;

/** `otherwise` counts where the page says nothing, or goes. One such question is open at a time. */
export function windowQuestion<Answer extends string>(otherwise: Answer) {
  let hear: (answer: 'heard' | Answer) => void = () => {};
  return {
    hear: (answer: 'heard' | Answer) => hear(answer),
    ask(tell: () => void): Promise<Answer> {
      return new Promise((resolve) => {
        const silent = setTimeout(resolve, HEARD_WITHIN_MS, otherwise);
        // a page that is loaded anew knows nothing of the question
        const stops = (['gone', 'loaded'] as const).map((event) =>
          mainWindow()?.page.on(event, () => end(otherwise)),
        );
        const end = (answer: Answer) => {
          for (const stop of stops) stop?.();
          resolve(answer);
        };
        hear = (answer) => {
          clearTimeout(silent);
          if (answer !== 'heard') end(answer);
        };
        tell();
      });
    },
  };
}
