import { randomUUID } from 'node:crypto'
import { mkdirSync, openSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

/** A file whose name is gone, for the one program that gets it: read from its start, and by the name /dev/stdin again. */
export function unnamedFile(content: Uint8Array): number {
  // No program of the agent reaches this folder.
  const { sandbox } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  mkdirSync(sandbox, { recursive: true, mode: 0o700 })
  const file = path.join(sandbox, `input-${randomUUID()}`)
  try {
    writeFileSync(file, content, { flag: 'wx', mode: 0o600 })
    return openSync(file, 'r')
  } finally {
    rmSync(file, { force: true })
  }
}
