/** The platform names a manager "<name> - Team Lead"; the pages say what it is in their own language. */
export function plainAgentName(name: string): string {
  return name.replace(/\s+[-–—]\s+(team lead|(agent |team )?manager)$/i, '') || name;
}
