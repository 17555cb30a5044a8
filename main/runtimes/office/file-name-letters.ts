import { runProgram } from '../../base/run-program.ts'

type Environment = Record<string, string | undefined>

const UTF_8_LOCALE = { LC_ALL: 'C.UTF-8' }
const ASK_TIMEOUT_MS = 10_000

/** By the variables that name the person's locale. */
const found = new Map<string, Promise<Environment>>()

/**
 * What LibreOffice needs besides, so that it opens and writes files of any name. Where the person's locale is not installed, or has
 * English letters alone, it leaves out a sheet named "Übersicht" and says that all went well.
 */
export function withAllLetters(env: Environment, platform: NodeJS.Platform = process.platform): Promise<Environment> {
  if (platform !== 'linux') return Promise.resolve({})
  const locale = Object.fromEntries(['LC_ALL', 'LC_CTYPE', 'LANG'].map((name) => [name, env[name] ?? process.env[name]]))
  const key = JSON.stringify(locale)
  const known = found.get(key) ?? missingLetters({ PATH: process.env['PATH'], ...locale })
  found.set(key, known)
  return known
}

async function missingLetters(env: Environment): Promise<Environment> {
  const { code, stdout } = await runProgram('locale', ['charmap'], { env, timeoutMs: ASK_TIMEOUT_MS })
  return code !== 0 || stdout.trim() === 'UTF-8' ? {} : UTF_8_LOCALE
}
