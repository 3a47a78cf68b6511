/** The value of a JSON text from outside. Returns `otherwise` if the text isn't JSON. */
export function parsed(text: string, otherwise?: unknown): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return otherwise;
  }
}
