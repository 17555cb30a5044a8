const UNITS = ['KB', 'MB', 'GB', 'TB']

/** A size in short form, such as "2KB". */
export function formatBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes}B`
  const power = Math.min(Math.floor(Math.log2(bytes) / 10), UNITS.length)
  return `${Math.round(bytes / 1024 ** power)}${UNITS[power - 1]}`
}
