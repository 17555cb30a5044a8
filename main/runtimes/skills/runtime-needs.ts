import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

export type SkillRuntime = { node: boolean; python: boolean } | { error: string }

/** Which packages a skill's scripts need, or what is wrong with the files that say so, worded for the agent. */
export async function getSkillRuntime(skillDir: string, skillName: string): Promise<SkillRuntime> {
  const [manifest, project, lock] = await Promise.all(
    ['package.json', 'pyproject.toml', 'uv.lock'].map((name) => textAt(path.join(skillDir, name))),
  )
  const node = manifest === undefined ? false : needsPackages(manifest)
  if (typeof node === 'string') return { error: `Skill "${skillName}" has an invalid ${node}.` }
  const python = project !== undefined
  if (python && lock === undefined) return { error: `Skill "${skillName}" is missing uv.lock for its Python dependencies.` }
  return { node, python }
}

async function textAt(file: string): Promise<string | undefined> {
  try {
    return await readFile(file, 'utf8')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
}

const isMapping = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value)

/** Or the name of what is invalid. */
function needsPackages(manifest: string): boolean | string {
  let read: unknown
  try {
    read = JSON.parse(manifest)
  } catch {
    return 'package.json'
  }
  if (!isMapping(read)) return 'package.json'
  let needed = false
  for (const field of ['dependencies', 'optionalDependencies']) {
    const packages = read[field]
    if (packages === undefined) continue
    if (!isMapping(packages) || !Object.values(packages).every((version) => typeof version === 'string')) {
      return `${field} field in package.json`
    }
    needed ||= Object.keys(packages).length > 0
  }
  return needed
}
