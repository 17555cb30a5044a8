import { outputNow } from './start-program.ts'

type Environment = Record<string, string | undefined>

const ASK_TIMEOUT_MS = 2000

/** Keyed by the variables that set the person's locale. */
const found = new Map<string, Record<string, string>>()

/**
 * Extra variables that a program needs to handle file names in any script. If the person's locale isn't installed or has only English
 * letters, LibreOffice silently drops a sheet named "Übersicht", and Chromium calls "Übersicht.pdf" "download".
 */
export function withAllLetters(env: Environment = {}, platform: NodeJS.Platform = process.platform): Record<string, string> {
  if (platform !== 'linux') return {}
  const locale = Object.fromEntries(['LC_ALL', 'LC_CTYPE', 'LANG'].map((name) => [name, env[name] ?? process.env[name]]))
  const key = JSON.stringify(locale)
  const known = found.get(key) ?? (hasAllLetters(locale) ? {} : { LC_ALL: 'C.UTF-8' })
  found.set(key, known)
  return known
}

function hasAllLetters(locale: Environment): boolean {
  try {
    return outputNow('locale', ['charmap'], { env: locale, timeout: ASK_TIMEOUT_MS }).trim() === 'UTF-8'
  } catch {
    // If the system can't say, its settings stay as they are.
    return true
  }
}
