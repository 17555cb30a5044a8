import type { Manifest } from '../manifest.ts'

/** One version of an extension, unpacked and ready to load. */
export type ExtensionVersion = { manifest: Manifest; path: string; version: string }

/** Compares versions part by part as integers: 1.10 is newer than 1.9, and 2 equals 2.0.0. */
export function compareExtensionVersions(one: string, other: string): number {
  const [parts, others] = [one.split('.'), other.split('.')]
  for (let at = 0; at < Math.max(parts.length, others.length); at++) {
    const difference = Number(parts[at] ?? 0) - Number(others[at] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}
