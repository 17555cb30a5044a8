import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Logger } from '@tesselwick/shared/logger.ts'

/** Those that the browser fetches, by its own names for them. Of a language's regions the one first that most people mean. */
const DICTIONARIES = `af bg ca cs cy da de el en-US en-AU en-CA en-GB en-GB-oxendict es es-419 es-AR es-ES es-MX es-US et fa fo fr he hi
  hr hu hy id it ko lt lv nb nl pl pt-BR pt-PT ro ru sh sk sl sq sr sv ta tg tr uk vi`.split(/\s+/)

type Spelling = {
  /** The person's, the preferred one first. */
  languages: readonly string[]
  logger: Pick<Logger, 'warn'>
  platform?: NodeJS.Platform
  /** The browser's profile, before the browser starts on it: a running one does not look there again. */
  profile: string
}

/**
 * The browser would check in the one language that it speaks itself, and underline every word of the person's others. Answers those
 * that it checks in.
 */
export async function applySpellCheckerLanguages({ languages, logger, platform = process.platform, profile }: Spelling): Promise<string[]> {
  const dictionaries = spellCheckerLanguagesFor(languages, DICTIONARIES)
  // macOS finds out by itself which language is written.
  if (platform === 'darwin' || !dictionaries.length) return []
  const file = path.join(profile, 'Default', 'Preferences')
  try {
    const held = JSON.parse(await readFile(file, 'utf8').catch(ofNewProfile)) as { spellcheck?: { dictionaries?: string[] } }
    if (isDeepStrictEqual(held.spellcheck?.dictionaries, dictionaries)) return dictionaries
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
    await writeFile(`${file}.new`, JSON.stringify({ ...held, spellcheck: { ...held.spellcheck, dictionaries } }), { mode: 0o600 })
    await rename(`${file}.new`, file)
  } catch (error) {
    logger.warn("Could not set the spellchecker's languages", error, languages)
  }
  return dictionaries
}

function ofNewProfile(error: NodeJS.ErrnoException): string {
  if (error.code === 'ENOENT') return '{}'
  throw error
}

/** For each language its own dictionary, else that of the language as such, else the first of another region. */
export function spellCheckerLanguagesFor(preferred: readonly string[], available: readonly string[]): string[] {
  const found = preferred.flatMap((given) => {
    const tag = given.replaceAll('_', '-').toLowerCase()
    const [bare] = tag.split('-', 1)
    const named = (fits: (name: string) => boolean) => available.find((name) => fits(name.toLowerCase()))
    return named((name) => name === tag) ?? named((name) => name === bare) ?? named((name) => name.startsWith(`${bare}-`)) ?? []
  })
  return [...new Set(found)]
}
