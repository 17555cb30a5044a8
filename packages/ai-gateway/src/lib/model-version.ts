/** The two numbers of a model's version. They count apart: 5.10 comes after 5.9. */
export type ModelVersion = { major: number; minor: number }

/** Reads "5", "5.4" and the like; only the first part after the point counts. */
export function readVersion(text: string): ModelVersion | undefined {
  const numbers = /^(\d+)(?:\.(\d+))?/.exec(text)
  return numbers ? { major: Number(numbers[1]), minor: Number(numbers[2] ?? 0) } : undefined
}

/** Above 0 when `one` is the later version. */
export function compareVersions(one: ModelVersion, other: ModelVersion): number {
  return one.major - other.major || one.minor - other.minor
}

/** Whether the id is the line that `prefix` begins, at the floor's version or later. */
export function matchesVersionFloor(id: string, prefix: string, floor: string): boolean {
  if (!id.startsWith(prefix)) return false
  const written = /^(\d+(?:\.\d+)?)(?![a-z\d])/i.exec(id.slice(prefix.length))
  const [version, least] = [written && readVersion(written[1]), readVersion(floor)]
  return !!version && !!least && compareVersions(version, least) >= 0
}
