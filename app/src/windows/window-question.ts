/** Asks the owner something in the main window, whose page answers "heard", and later the decision. */
import { mainWindow } from './main-window.ts';

const HEARD_WITHIN_MS = 3000;

/**
 * A question to the owner. Only the latest `ask` hears the answer. `otherwise` is the result if the page doesn't react,
 * ends or is reloaded.
 */
export function windowQuestion<Answer extends string>(otherwise: Answer) {
  let hear: (answer: 'heard' | Answer) => void = () => {};
  let silent: NodeJS.Timeout | undefined;
  return {
    hear: (answer: 'heard' | Answer) => hear(answer),
    ask(tell: () => void): Promise<Answer> {
      return new Promise((resolve) => {
        clearTimeout(silent); // the page answers an earlier question to this one
        silent = setTimeout(resolve, HEARD_WITHIN_MS, otherwise);
        // the question ends when the page's process ends or the page is reloaded, since a new page doesn't show it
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
