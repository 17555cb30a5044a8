import { existsSync } from 'node:fs'
import path from 'node:path'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { startOfFile } from './package/start-of-file.ts'

type SkillRuntime = { node: boolean; python: boolean } | { error: string }

/** Which packages a skill's scripts need, or what is wrong with the files that list them, in words for the agent. */
export async function getSkillRuntime(skillDir: string, skillName: string): Promise<SkillRuntime> {
  const manifest = await manifestAt(path.join(skillDir, 'package.json'))
  const node = manifest === undefined ? false : needsPackages(manifest)
  if (typeof node === 'string') return { error: `Skill "${skillName}" has an invalid ${node}.` }
  const python = existsSync(path.join(skillDir, 'pyproject.toml'))
  if (python && !existsSync(path.join(skillDir, 'uv.lock')))
    return { error: `Skill "${skillName}" is missing uv.lock for its Python dependencies.` }
  return { node, python }
}

const MAX_MANIFEST_BYTES = 1024 * 1024

async function manifestAt(file: string): Promise<string | undefined> {
  try {
    return await startOfFile(file, MAX_MANIFEST_BYTES)
  } catch (error) {
    // A manifest that exists but can't be read is invalid.
    return codeOf(error) === 'ENOENT' ? undefined : ''
  }
}

/** Returns the name of an invalid field instead, if there is one. */
function needsPackages(manifest: string): boolean | string {
  let read: unknown
  try {
    read = JSON.parse(manifest)
  } catch {
    return 'package.json'
  }
  if (!isRecord(read)) return 'package.json'
  let needed = false
  for (const field of ['dependencies', 'optionalDependencies']) {
    const packages = read[field]
    if (packages === undefined) continue
    if (!isRecord(packages) || !Object.values(packages).every((version) => typeof version === 'string')) {
      return `${field} field in package.json`
    }
    needed ||= Object.keys(packages).length > 0
  }
  return needed
}
