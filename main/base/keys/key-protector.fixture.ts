import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setWorkspaceConfig, type WorkspaceConfig } from '../workspace-config.ts'
import { systemKeys, type KeyProtector } from './key-protector.ts'

/** A keyring for tests that can be locked and reset. What it encrypts doesn't contain the readable text. */
export function createMemoryProtector(): KeyProtector & { isLocked: boolean; secret: string } {
  const mustBeOpen = () => {
    if (protector.isLocked) throw new Error('locked')
  }
  const protector = {
    isLocked: false,
    secret: 'first',
    available: () => (protector.isLocked ? ({ ok: false, why: 'The keyring is locked.' } as const) : ({ ok: true } as const)),
    seal(text: string) {
      mustBeOpen()
      return `${protector.secret}:${Buffer.from(text).toString('base64')}`
    },
    unseal(sealed: string) {
      mustBeOpen()
      if (!sealed.startsWith(`${protector.secret}:`)) throw new Error('Sealed by another keyring')
      return Buffer.from(sealed.slice(protector.secret.length + 1), 'base64').toString()
    },
  }
  return protector
}

/** Makes this keyring protect secrets. Returns a function that undoes it. */
export const giveKeyProtector = (protector: KeyProtector = createMemoryProtector()): (() => void) => systemKeys.from(() => protector).give()

/** Opens an empty workspace whose keys can be saved. Returns its machine folder and the keyring. */
export function openKeysForTest() {
  const machineDir = mkdtempSync(path.join(tmpdir(), 'keys-'))
  const protector = createMemoryProtector()
  giveKeyProtector(protector)
  setWorkspaceConfig({ workspaceMachineDir: machineDir } as WorkspaceConfig)
  return { machineDir, protector }
}
