const UNITS = [
  { ms: 86_400_000, letter: 'd', word: 'day' },
  { ms: 3_600_000, letter: 'h', word: 'hour' },
  { ms: 60_000, letter: 'm', word: 'minute' },
  { ms: 1000, letter: 's', word: 'second' },
]

/** A duration in its largest unit: "5s", "2h", "250ms". */
export function shortDuration(ms: number): string {
  const unit = UNITS.find((one) => ms >= one.ms)
  return unit ? `${Math.round(ms / unit.ms)}${unit.letter}` : `${ms}ms`
}

/** A duration in words: "5 seconds", "1 hour", "250 ms". */
export function longDuration(ms: number): string {
  const unit = UNITS.find((one) => ms >= one.ms)
  if (!unit) return `${ms} ms`
  return `${Math.round(ms / unit.ms)} ${unit.word}${ms >= unit.ms * 1.5 ? 's' : ''}`
}
