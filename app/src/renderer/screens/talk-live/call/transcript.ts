// The transcript of a call, as the service sends it.

interface TranscriptLine {
  role: 'user' | 'bot';
  text: string;
  /** Whether the line is complete. False while words are still being added to the model's line. */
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
