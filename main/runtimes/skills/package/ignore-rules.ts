import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import ignore, { type Ignore } from 'ignore'
import { startOfFile } from './start-of-file.ts'

/** What running or testing a skill leaves behind. */
export const SKILL_ARTIFACT_IGNORE = [
  '.coverage',
  '.mypy_cache',
  '.pytest_cache',
  '.ruff_cache',
  '.turbo',
  '.venv',
  '__pycache__',
  'node_modules',
  'venv',
]

/** With what only a skill's development needs: neither a built copy nor the fingerprint that names it has any of it. */
export const SKILL_COPY_IGNORE = ['SKILL.template.md', ...SKILL_ARTIFACT_IGNORE, 'tests', 'vitest.config.ts']

const NOTHING_TO_READ = new Set(['ENOENT', 'EISDIR', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP', 'ENXIO'])
const MAX_RULES_BYTES = 16 * 1024

/** Reads at once: in a live folder the file can go between a look at it and the read. */
async function readGitignore(file: string, signal?: AbortSignal): Promise<string | undefined> {
  try {
    const text = await startOfFile(file, MAX_RULES_BYTES)
    signal?.throwIfAborted()
    return text
  } catch (error) {
    if (NOTHING_TO_READ.has(codeOf(error) ?? '')) return undefined
    throw error
  }
}

/** What a folder's own rules leave out. Callers add their lists to it. A folder is asked about with a slash at its end. */
export async function getIgnore(
  folder: string,
  { includeGit = false, signal }: { includeGit?: boolean; signal?: AbortSignal } = {},
): Promise<Ignore> {
  const rules = ignore().add(quickRules((await readGitignore(path.join(folder, '.gitignore'), signal)) ?? ''))
  return includeGit ? rules : rules.add('.git')
}

/** As long as a name can be: each star of a rule is tried at every place in it, for every place of the stars before. */
const PLACES_IN_NAME = 255
const MOST_TRIES = 5_000_000

/** The rules that are told apart in no time. A few stars more, and one name would hold the app up for years. */
function quickRules(text: string): string[] {
  let left = MOST_TRIES
  return text.split(/\r?\n/).filter((rule) => {
    const tries = PLACES_IN_NAME ** (rule.match(/\*+/g)?.length ?? 0)
    if (tries > left) return false
    left -= tries
    return true
  })
}
