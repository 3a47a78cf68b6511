/** What a connection covers, in at most `most` parts: "all_drive · folders: 2". */
export function scopeSummary(scope: unknown, most: number): string {
  if (typeof scope !== 'object' || scope === null || Array.isArray(scope)) return '';
  return Object.entries(scope)
    .flatMap(([name, value]) => {
      if (value === true) return name;
      if (typeof value === 'string' && value) return `${name}: ${value}`;
      return Array.isArray(value) && value.length ? `${name}: ${value.length}` : [];
    })
    .slice(0, most)
    .join(' · ');
}
