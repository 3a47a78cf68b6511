// What was said in a call, as the service writes it down.

export interface TranscriptLine {
  role: 'user' | 'bot';
  text: string;
  /** The model's line stays open while its words come in. */
  isDone: boolean;
}

export function openTranscript(changed: () => void) {
  let lines: TranscriptLine[] = [];
  const openLine = () => {
    const last = lines.at(-1);
    return last?.role === 'bot' && !last.isDone ? last : undefined;
  };

  return {
    lines: () => lines,
    clear: () => void (lines = []),
    ownerSaid(words: string) {
      const text = words.trim();
      if (!text) return;
      lines.push({ role: 'user', text, isDone: true });
      changed();
    },
    modelSays(piece: string) {
      if (!piece) return;
      const line = openLine();
      if (line) line.text += piece;
      else lines.push({ role: 'bot', text: piece, isDone: false });
      changed();
    },
    modelSaid() {
      const line = openLine();
      if (!line) return;
      line.isDone = true;
      changed();
    },
  };
}
