/** One "@", and a dot within what follows it. Blanks around the address don't count. */
export const validEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());
