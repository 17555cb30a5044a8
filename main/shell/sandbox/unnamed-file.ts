import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { mkdirSync, openSync, rmSync, writeFileSync } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

/** Creates a file without a name, for a single program. It can be read from the start, and again through /dev/stdin. */
export function unnamedFile(content: Uint8Array): number {
  // Agents' programs can't reach this folder.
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
