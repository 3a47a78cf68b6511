/**
 * The name without a suffix such as " - Team Lead", which the platform adds to managers: the pages show the role in the
 * owner's language.
 */
export function plainAgentName(name: string): string {
  return name.replace(/\s+[-–—]\s+(team lead|(agent |team )?manager)$/i, '') || name;
}
