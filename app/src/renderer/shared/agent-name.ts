/** The name without the platform's " - Team Lead": the pages show the role in the owner's language. */
export function plainAgentName(name: string): string {
  return name.replace(/\s+[-–—]\s+(team lead|(agent |team )?manager)$/i, '') || name;
}
