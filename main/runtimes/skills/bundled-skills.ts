import { existsSync } from 'node:fs'
import { cp, mkdir, readdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { logger } from '../../base/logger.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { SKILL_COPY_IGNORE } from './package/ignore-rules.ts'
import { BUNDLED_SOURCES } from '../../../src/shared/skill-sources.ts'
import { getSkillSources } from '../../base/skills/skill-sources.ts'

// The skills that come with the app are in a folder that can't be written to. They are used from a copy, beside which packages can be
// installed.

type Places = Pick<WorkspaceConfig, 'registryDir' | 'rootDir' | 'runtimeDir' | 'systemSkillsDir'>

const DEV_ONLY_NAMES: ReadonlySet<string> = new Set(SKILL_COPY_IGNORE)

let preparing: Promise<void> = Promise.resolve()

/**
 * Copies the app's skills. Calls run one after the other. If copying fails, this is logged, and the skills are read from where they are.
 */
export function prepareBundledSkills(config: Places): Promise<void> {
  preparing = preparing.then(() =>
    prepare(config).catch((error: unknown) => logger.warn('Couldn’t copy the skills that come with the app:', error)),
  )
  return preparing
}

/** The folder from which to use one of the app's skills; undefined if it couldn't be copied. */
export async function preparedBundledSkill(config: Places, name: string): Promise<string | undefined> {
  const folder = path.join(runtimeLayout(config.runtimeDir).skills, name)
  await preparing
  if (!existsSync(path.join(folder, 'SKILL.md'))) await prepareBundledSkills(config)
  return existsSync(folder) ? folder : undefined
}

async function prepare(config: Places): Promise<void> {
  const target = runtimeLayout(config.runtimeDir).skills
  const [staging, previous] = ['preparing', 'previous'].map((kind) => `${target}.${kind}-${process.pid}`)
  await removeAbandoned(target)
  await rm(staging, { recursive: true, force: true })
  await mkdir(staging, { recursive: true })
  try {
    for (const { dir } of getSkillSources(config).filter(({ source }) => BUNDLED_SOURCES.has(source))) {
      for (const entry of await foldersIn(dir)) {
        const copy = path.join(staging, entry)
        if (existsSync(copy)) continue
        const isShipped = (from: string) => !DEV_ONLY_NAMES.has(path.basename(from))
        await cp(path.join(dir, entry), copy, { dereference: true, filter: isShipped, recursive: true })
      }
    }
    await rm(previous, { recursive: true, force: true })
    await rename(target, previous).catch((error: unknown) => {
      if (codeOf(error) !== 'ENOENT') throw error
    })
    await rename(staging, target)
  } finally {
    await Promise.all([staging, previous].map((folder) => rm(folder, { recursive: true, force: true })))
  }
}

async function foldersIn(dir: string): Promise<string[]> {
  // The folder is missing in a build without skills of its own.
  const entries = await readdir(dir, { withFileTypes: true }).catch(() => [])
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
}

/** Removes what a killed process left beside the copy. */
async function removeAbandoned(target: string): Promise<void> {
  const beside = path.dirname(target)
  const mark = new RegExp(`^${path.basename(target)}\\.(?:preparing|previous)-(\\d+)$`)
  for (const name of await readdir(beside).catch(() => [])) {
    const owner = mark.exec(name)?.[1]
    if (owner && !isProcessAlive(Number(owner))) await rm(path.join(beside, name), { recursive: true, force: true })
  }
}
