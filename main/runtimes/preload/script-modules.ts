import { mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { writeWholeFile } from '../../base/write-whole-file.ts'
import { runtimeLayout } from '../runtime-layout.ts'
import { NODE_MODULE } from './node-module.ts'
import { PYTHON_MODULE } from './python-module.ts'

// Modules by which the agent's scripts reach the app. Programs read this folder, and none changes it.

export const preloadFolder = () => path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).preload, 'modules')

/** Puts `tesselwick.py` where Python finds it. */
export function preloadPython(): void {
  ensureText(path.join(preloadFolder(), 'tesselwick.py'), PYTHON_MODULE)
}

/** The module that Node.js loads before the agent's script. */
export function nodeStartModule(): string {
  const file = path.join(preloadFolder(), 'tesselwick.mjs')
  ensureText(file, NODE_MODULE)
  return file
}

const written = new Map<string, string>()

function ensureText(file: string, text: string) {
  if (written.get(file) === text) return
  mkdirSync(path.dirname(file), { recursive: true })
  if (textOf(file) !== text) writeWholeFile(file, text)
  written.set(file, text)
}

function textOf(file: string) {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    // Not written yet.
    return undefined
  }
}
