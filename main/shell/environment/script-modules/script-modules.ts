import path from 'node:path'
import { textNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { chmodSync, mkdirSync } from '../../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { NODE_MODULE } from './node-module.ts'
import { PYTHON_MODULE } from './python-module.ts'
import { PNPM_PROGRAM } from './pnpm-program.ts'
import { notedProgram } from './noted-program.ts'
import { BOOT_MODULE, BOOT_SOURCE, SITE_SOURCE } from './python-start.ts'

// Modules through which the agent's scripts reach the app. Programs can read this folder but not change it.

const preloadFolder = () => path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).preload, 'modules')

/**
 * Writes the app's modules to where Python finds them. What the app's Python runs at startup outside virtual environments goes into a
 * separate folder.
 */
export function ensurePythonRuntime(): { modules: string; site: string } {
  const [modules, site] = [preloadFolder(), path.join(path.dirname(preloadFolder()), 'site')]
  ensureText(path.join(modules, 'tesselwick.py'), PYTHON_MODULE)
  ensureText(path.join(modules, `${BOOT_MODULE}.py`), BOOT_SOURCE)
  ensureText(path.join(site, 'sitecustomize.py'), SITE_SOURCE)
  return { modules, site }
}

/** Makes Python look for modules in a folder first, unless the path already has it. */
export function addToPythonPath(folder: string, current: string | undefined): string {
  const folders = (current ?? '').split(path.delimiter).filter(Boolean)
  return (folders.includes(folder) ? folders : [folder, ...folders]).join(path.delimiter)
}

/** The path of the module that Node.js loads before the agent's script. */
export function nodeStartModule(): string {
  const file = path.join(preloadFolder(), 'tesselwick.mjs')
  ensureText(file, NODE_MODULE)
  return file
}

/**
 * The folders with the programs that replace the computer's for agents. Windows' shell runs them itself. `rm` and `mv` are among them only
 * where the system doesn't report what they do.
 */
export function agentPrograms(isReported: boolean): string[] {
  if (process.platform === 'win32') return []
  const noted = { mv: notedProgram('mv'), rm: notedProgram('rm') }
  return Object.entries({ programs: { pnpm: PNPM_PROGRAM }, ...(!isReported && { noted }) }).map(([folder, programs]) => {
    const at = path.join(path.dirname(preloadFolder()), folder)
    for (const [name, text] of Object.entries(programs)) {
      const program = path.join(at, name)
      if (ensureText(program, text)) chmodSync(program, 0o700)
    }
    return at
  })
}

const written = new Map<string, string>()

/** Returns whether this is the first time since the app has started. */
function ensureText(file: string, text: string): boolean {
  if (written.get(file) === text) return false
  mkdirSync(path.dirname(file), { recursive: true })
  if (textNow(file) !== text) writeWholeFile(file, text)
  written.set(file, text)
  return true
}
