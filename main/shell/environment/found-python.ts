import { existsSync } from 'node:fs'
import path from 'node:path'
import { ownNamesIn } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { MANAGED_PYTHON_VERSION, uvProgram } from './python-tools-env.ts'

/** The interpreter of the managed Python if it is already installed. For callers that can't wait for an install. */
export function foundManagedPython(): string | undefined {
  if (!uvProgram()) return undefined
  const { python } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  const isManaged = (name: string) => name.startsWith(`cpython-${MANAGED_PYTHON_VERSION}`)
  const program = process.platform === 'win32' ? 'python.exe' : 'bin/python3'
  return ownNamesIn(python)
    .filter(isManaged)
    .map((name) => path.join(python, name, program))
    .find((file) => existsSync(file))
}
