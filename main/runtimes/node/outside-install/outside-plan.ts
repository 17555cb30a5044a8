import { existsSync } from 'node:fs'
import path from 'node:path'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import type { Layout } from '../../../shell/contracts.ts'
import { classifyHostPath } from '../../../shell/paths/layout.ts'
import { outsideArgs } from './outside-args.ts'
import { projectReason, workspaceAbove } from './project-reason.ts'
import { realPathOf } from '../../../base/files/real-path.ts'

/** An install that may run outside the sandbox. */
export type OutsidePlan = { args: string[]; /** The project's real path. */ project: string }

type Wanted = { args: readonly string[]; cwd: string; layout: Layout; sandboxMakesLinks?: boolean | undefined }

/**
 * The install to run outside the sandbox for a pnpm command line; undefined if it has to stay inside.
 *
 * If the sandbox lets pnpm create links, as on Linux and macOS, every install stays inside. Otherwise a program of the chat could change
 * the project between this check and the install. Where the sandbox forbids links, the chat's programs have to be stopped from doing so
 * meanwhile.
 */
export function outsidePlan({ args, cwd, layout, sandboxMakesLinks = true }: Wanted): OutsidePlan | undefined {
  if (sandboxMakesLinks || !outsideArgs(args, '')) return undefined
  const project = realPathOf(projectFolder(cwd))
  if (project === undefined || !chatMayWrite(layout, project) || !pnpmOutOfReach(layout) || projectReason(project)) return undefined
  const outside = outsideArgs(args, project)
  return outside && { args: outside, project }
}

/** The folder that pnpm takes as the project when run in a working folder. */
function projectFolder(cwd: string): string {
  for (let folder = cwd; folder !== path.dirname(folder); folder = path.dirname(folder))
    if (['package.json', 'node_modules', 'pnpm-workspace.yaml'].some((name) => existsSync(path.join(folder, name)))) return folder
  return cwd
}

/** The folder with the lockfile and the record of the modules: the project's own, or that of its workspace. */
export function installFolder(cwd: string): string {
  const project = realPathOf(projectFolder(cwd)) ?? cwd
  const above = workspaceAbove(project)
  return above === undefined ? project : path.dirname(above)
}

/** Whether the chat may change a project's packages. */
export function chatMayWrite(layout: Layout, project: string): boolean {
  const held = classifyHostPath(layout, project)
  if (!held || held.escapes || held.mount.readOnly) return false
  const written = ['', 'node_modules', 'package.json', 'pnpm-lock.yaml'].map((name) => path.join(project, name))
  return written.every((place) => reachOf(layout.rules, place, 'write').level === 'allow')
}

/**
 * Whether no agent can change the app's pnpm. Outside the sandbox nothing would restrict it. In a checkout of the app that the agent may
 * change, it could be the agent's own program.
 */
function pnpmOutOfReach(layout: Layout): boolean {
  const [pnpm, program] = [realPathOf(getWorkspaceConfig().pnpmBinPath), realPathOf(process.execPath)]
  if (pnpm === undefined || program === undefined) return false
  const folders = [path.dirname(path.dirname(pnpm)), path.dirname(program)]
  return folders.every((folder) => reachOf(layout.rules, folder, 'write').level !== 'allow')
}
