// Hears one sentence of the owner with the web view's speech recognition, if there is one that works.

interface Recogniser {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  onstart: (() => void) | null;
  onend: (() => void) | null;
  onerror: ((event: { error: string }) => void) | null;
  onresult: ((event: { results: ArrayLike<ArrayLike<{ transcript: string }>> }) => void) | null;
  start(): void;
  abort(): void;
}

interface Events {
  listening(isOn: boolean): void;
  heard(words: string): void;
  /** Called when speech recognition is missing or doesn't work. */
  failed(): void;
}

/** These errors don't count as failures: nothing was said, or listening was stopped. */
const QUIET = ['no-speech', 'aborted'];

export function openListening(language: string, events: Events) {
  let running: Recogniser | undefined;

  function stop() {
    const ending = running;
    running = undefined;
    ending?.abort();
  }

  function listen() {
    const { SpeechRecognition, webkitSpeechRecognition } = window as unknown as Record<
      string,
      (new () => Recogniser) | undefined
    >;
    const Recognition = SpeechRecognition ?? webkitSpeechRecognition;
    if (!Recognition) return events.failed();
    stop();
    const own = (running = new Recognition());
    const isOwn = () => running === own;
    Object.assign(own, {
      lang: language === 'he' ? 'he-IL' : language,
      continuous: false,
      interimResults: false,
    });
    own.onstart = () => isOwn() && events.listening(true);
    own.onresult = ({ results }) => {
      const words = results[0]?.[0]?.transcript.trim();
      if (isOwn() && words) events.heard(words);
    };
    own.onerror = ({ error }) => isOwn() && !QUIET.includes(error) && events.failed();
    own.onend = () => {
      if (!isOwn()) return;
      running = undefined;
      events.listening(false);
    };
    try {
      own.start();
    } catch {
      running = undefined;
      events.failed();
    }
  }

  return {
    listen,
    stop() {
      stop();
      events.listening(false);
    },
  };
}
