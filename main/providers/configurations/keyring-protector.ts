import { randomBytes } from 'node:crypto'
import { constants, copyFileSync, existsSync, linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { KEY_BYTES, lockText, unlockText } from '@tesselwick/desktop/system/locked-text.ts'
import { isNotCreated } from '@tesselwick/desktop/system/without-keyring.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import { withReserveSync } from '@tesselwick/workspace/lib/files/reserve.ts'
import { logger } from '../../base/logger.ts'
import type { KeyProtector } from '../../base/keys/key-protector.ts'

/** The functions of the system's keyring that are used. The desktop's system module provides them. */
export type Keyring = {
  seal(secret: string, options?: { createsKeyring?: boolean }): Promise<Result<string>>
  unseal(sealed: string): Promise<Result<string>>
  sealing(): Promise<Result<void>>
}

/** `isNotCreated`: this account has no keyring yet, and no key was ever saved. */
type Closed = { why: string; isNotCreated?: boolean }

/** In the user data folder, because this file opens the key files of all workspaces on the computer. */
const FILE_NAME = 'key-files.lock'
/** How long to wait before asking the keyring again. The person may have unlocked or installed one meanwhile. */
const ASK_AGAIN_MS = 3_000

/**
 * Protects key files with a keyring that may answer only after settings are read. The keyring encrypts one random key, which is stored in a
 * file, and that key encrypts the key files.
 */
export function createKeyringProtector({
  keyring,
  folder,
  onAvailable = () => {},
}: {
  keyring: Keyring
  folder: string
  /** Called when keys that couldn't be read before have become readable. */
  onAvailable?: () => void
}): Required<KeyProtector> {
  let state: { key: Buffer } | Closed = { why: 'The system’s keyring has not answered yet.' }
  let asking: Promise<void> | undefined
  let askedAt = 0
  let lastWhy: string | undefined

  function ask(options?: { createsKeyring: boolean }) {
    asking ??= openDataKey(keyring, path.join(folder, FILE_NAME), options)
      .catch((error: unknown) => {
        logger.error('The key of the key files could not be opened', error)
        return { why: messageOf(error) }
      })
      .then((answer) => {
        state = answer
        askedAt = Date.now()
        asking = undefined
        if ('key' in answer) onAvailable()
        else if (answer.why !== lastWhy && existsSync(path.join(folder, FILE_NAME)))
          logger.warn(`Saved keys can't be read for now: ${answer.why}`)
        lastWhy = 'why' in answer ? answer.why : undefined
      })
    return asking
  }

  function key() {
    if ('key' in state) return state.key
    throw new Error(state.why)
  }

  const askAgain = async () => {
    if (!('key' in state) && Date.now() - askedAt > ASK_AGAIN_MS) await ask()
  }
  void ask()

  return {
    async answered({ createsKeyring = true } = {}) {
      await askAgain()
      // Before there are keys, nothing that only reads them waits for this. It is for forms and sign-ins that may save the first.
      if (createsKeyring && 'why' in state && state.isNotCreated) await ask({ createsKeyring })
    },
    available() {
      void askAgain()
      return 'key' in state ? { ok: true } : { ok: false, ...state }
    },
    seal: (text) => lockText(text, key()),
    unseal: (sealed) => unlockText(sealed, key()),
  }
}

async function openDataKey(keyring: Keyring, file: string, options?: { createsKeyring: boolean }): Promise<{ key: Buffer } | Closed> {
  const working = await keyring.sealing()
  if (!working.ok) return { why: working.error.message }
  const kept = readKept(file)
  const opened = kept === undefined ? undefined : await keyring.unseal(kept)
  if (opened?.ok) return { key: Buffer.from(opened.value, 'base64') }

  const key = randomBytes(KEY_BYTES).toString('base64')
  const sealed = await keyring.seal(key, options)
  if (!sealed.ok) return { why: sealed.error.message, isNotCreated: kept === undefined && isNotCreated(sealed.error.cause) }
  if (kept !== undefined) {
    // The old key counts as lost only if the keyring can decrypt something new. Otherwise it may merely be locked.
    const proof = await keyring.unseal(sealed.value)
    if (!proof.ok) return { why: proof.error.message }
    // The keyring may have been locked or slow only during the first attempt.
    const again = await keyring.unseal(kept)
    if (again.ok) return { key: Buffer.from(again.value, 'base64') }
    logger.warn('This computer’s keyring was reset: keys saved before can’t be read here any more')
    if (readKept(file) === kept) renameSync(file, `${file}.unreadable-${Date.now()}`)
  }
  if (keep(file, sealed.value)) return { key: Buffer.from(key, 'base64') }
  // Another process of the app has created the key first.
  const theirs = await keyring.unseal(readKept(file) ?? '')
  return theirs.ok ? { key: Buffer.from(theirs.value, 'base64') } : { why: theirs.error.message }
}

function readKept(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** Creates the file in one step, unless it exists. Returns whether it was created. */
function keep(file: string, text: string): boolean {
  const temporary = `${file}.${process.pid}.tmp`
  mkdirSync(path.dirname(file), { recursive: true })
  try {
    withReserveSync(file, () => writeFileSync(temporary, text, { mode: 0o600, flush: true }))
    giveName(temporary, file)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  } finally {
    rmSync(temporary, { force: true })
  }
}

function giveName(temporary: string, file: string) {
  try {
    linkSync(temporary, file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error
    // Home folders on a server may have no hard links. This fails too if the file exists.
    copyFileSync(temporary, file, constants.COPYFILE_EXCL)
  }
}
