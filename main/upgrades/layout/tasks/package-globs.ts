import { statSync } from 'node:fs'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { readNow } from '../../read-now.ts'
import { TASK_WORK_DIR_NAME } from '../../old-names.ts'

const SKILLS_ITEM = /^(\s*-\s+)(skills\/\*(?:\/\*)?)\s*$/
const GUARD = 'ignoreWorkspaceRootCheck:'

/**
 * Adjusts a `pnpm-workspace.yaml` that was moved out of a task's `work` folder. It must refer to the skills that stayed there, and allow
 * packages to be added at its new place. The file is edited line by line, because the agent edits it too and its comments explain each
 * setting.
 */
export function foldWorkspacePackageGlobs(file: string): void {
  const text = textOf(file)
  if (text === undefined) return
  const ending = text.includes('\r\n') ? '\r\n' : '\n'
  const lines = text.split(/\r?\n/).map((line) => line.replace(SKILLS_ITEM, `$1${TASK_WORK_DIR_NAME}/$2`))
  if (!lines.some((line) => line.startsWith(GUARD))) {
    while (lines.length && !lines.at(-1)?.trim()) lines.pop()
    lines.push(`${GUARD} true`, '')
  }
  const folded = lines.join(ending)
  if (folded !== text) replaceOwnFileSync(file, folded, { mode: statSync(file).mode })
}

function textOf(file: string) {
  try {
    return readNow(file)
  } catch {
    return undefined
  }
}
