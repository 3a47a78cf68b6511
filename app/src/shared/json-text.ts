/** The value of a JSON text from outside; `otherwise` if it can't be read. */
export function parsed(text: string, otherwise?: unknown): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return otherwise;
  }
}
