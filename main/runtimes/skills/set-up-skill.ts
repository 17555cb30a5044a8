/*
 * Picks the folder from which a skill is used and has the packages that it needs installed. The
 * folder starts as the prepared copy of a bundled skill, or else as the skill's own one; the
 * Node.js step may replace it, and the Python step works with whatever came out of that. An error
 * that an installer returns doesn't end the setup but becomes an entry in the results. The
 * installers are reached through a joint, whose defaults install nothing.
 */
import { joint } from '@tesselwick/shared/joint.ts'
import type { LoadSkillOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/load-skill.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { z } from 'zod'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { getSkillProvenance, getWritableSkillsRoot, type SkillOrigin } from './provenance.ts'
import type { SkillRecord } from '../../base/skills/skill-record.ts'
import { BUNDLED_SOURCES } from '../../../src/shared/skill-sources.ts'
import { preparedBundledSkill } from './bundled-skills.ts'

type Loaded = Extract<z.infer<typeof LoadSkillOutputSchema>, { state: 'success' }>
export type InstallResult = NonNullable<Loaded['installResults']>[number]

type Failure = { exitCode: number; output: string }
type OfSkill = { chatId: ChatId; signal: AbortSignal; skillDir: string }
/** Installs the packages that skills need. */
type SkillEnvironments = {
  /** Returns the copy of the skill that is next to its packages. */
  node: (skill: OfSkill) => Promise<{ dir: string } | { error: Failure }>
  /** Returns no folder, since the shell's `python` finds the environment by itself. */
  python: (skill: OfSkill) => Promise<{ error?: Failure }>
}

const notHere = (what: string): { error: Failure } => ({
  error: { exitCode: 1, output: `This version of the app does not set up the ${what} packages of skills.` },
})
/**
 * Both defaults answer with an error instead of throwing, so a skill that needs packages gets a
 * `failure` entry with exit code 1 and can still be loaded.
 */
export const skillEnvironments = joint<SkillEnvironments>('skillEnvironments', {
  node: async () => notHere('Node.js'),
  python: async () => notHere('Python'),
})

type ToSetUp = { chatId: ChatId; needs: { node: boolean; python: boolean }; signal: AbortSignal; skill: SkillRecord }

/**
 * Returns the folder from which to read and run a skill, and whether its packages could be installed. If they couldn't, the skill can still
 * be used.
 */
export async function setUpSkill({
  chatId,
  needs,
  signal,
  skill,
}: ToSetUp): Promise<{ folder: string; installResults: InstallResult[]; origin: SkillOrigin }> {
  const config = getWorkspaceConfig()
  const { installDependencies, origin } = getSkillProvenance(skill, await getWritableSkillsRoot(config.rootDir))
  // Stays undefined for a skill from any other source, and then the skill's own folder is used.
  const copy = BUNDLED_SOURCES.has(skill.source) ? await preparedBundledSkill(config, skill.name) : undefined
  let folder = copy ?? skill.skillDir
  const installResults: InstallResult[] = []
  const settle = (runtime: InstallResult['runtime'], error: Failure | undefined) =>
    installResults.push(error ? { ...error, runtime, state: 'failure' } : { runtime, state: 'success' })

  if (needs.node && installDependencies) {
    const built = await skillEnvironments().node({ chatId, signal, skillDir: folder })
    // After a failure the folder stays what it was, so that Python still gets its turn with a
    // usable one.
    if ('dir' in built) folder = built.dir
    settle('node', 'error' in built ? built.error : undefined)
  } else if (needs.node) installResults.push({ runtime: 'node', state: 'skipped' })

  // `skipped` means that the skill's provenance rules out installing. A runtime that isn't needed
  // gets no entry at all, so the results hold between none and two, with Node.js first.
  if (needs.python && installDependencies) {
    const { error } = await skillEnvironments().python({ chatId, signal, skillDir: folder })
    settle('python', error)
  } else if (needs.python) installResults.push({ runtime: 'python', state: 'skipped' })
  return { folder, installResults, origin }
}
