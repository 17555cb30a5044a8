import { randomBytes } from 'node:crypto'
import { linkSync, readFileSync, rmSync, writeFileSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { KEY_BYTES, lockText, unlockText } from '@tesselwick/desktop/system/locked-text.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import { logger } from '../../base/logger.ts'
import type { KeyProtector } from '../../base/keys/key-protector.ts'

/** What is used of the system's keyring: the desktop's system module has these. */
export type Keyring = {
  seal(secret: string): Promise<Result<string>>
  unseal(sealed: string): Promise<Result<string>>
  sealing(): Promise<Result<void>>
}

/** In the user-data folder, since the key files of all workspaces of a computer can be read with it. */
const FILE_NAME = 'key-files.lock'
/** A keyring that the person unlocks or installs is found at the next use after this pause. */
const ASK_AGAIN_MS = 3_000

/**
 * A protector over a keyring that answers later than settings are read: the keyring locks one random
 * key, kept in a file, and that key locks the key files.
 */
export function createKeyringProtector({
  keyring,
  folder,
  onAvailable = () => {},
}: {
  keyring: Keyring
  folder: string
  /** Called when keys can be read that could not be before. */
  onAvailable?: () => void
}): Required<KeyProtector> {
  let state: { key: Buffer } | { why: string } = { why: 'The system’s keyring has not answered yet.' }
  let asking: Promise<void> | undefined
  let askedAt = 0

  function ask() {
    asking ??= openDataKey(keyring, path.join(folder, FILE_NAME))
      .catch((error: unknown) => {
        logger.error('The key of the key files could not be opened', error)
        return { why: messageOf(error) }
      })
      .then((answer) => {
        state = answer
        askedAt = Date.now()
        asking = undefined
        if ('key' in answer) onAvailable()
      })
    return asking
  }

  function key() {
    if ('key' in state) return state.key
    throw new Error(state.why)
  }

  const answered = async () => {
    if (!('key' in state) && Date.now() - askedAt > ASK_AGAIN_MS) await ask()
  }
  void ask()

  return {
    answered,
    available() {
      void answered()
      return 'key' in state ? { ok: true } : { ok: false, why: state.why }
    },
    seal: (text) => lockText(text, key()),
    unseal: (sealed) => unlockText(sealed, key()),
  }
}

async function openDataKey(keyring: Keyring, file: string): Promise<{ key: Buffer } | { why: string }> {
  const working = await keyring.sealing()
  if (!working.ok) return { why: working.error.message }
  const kept = readKept(file)
  const opened = kept === undefined ? undefined : await keyring.unseal(kept)
  if (opened?.ok) return { key: Buffer.from(opened.value, 'base64') }

  const key = randomBytes(KEY_BYTES).toString('base64')
  const sealed = await keyring.seal(key)
  if (!sealed.ok) return { why: sealed.error.message }
  if (kept !== undefined) {
    // Only a keyring that opens what it has just locked proves that the old key is lost, and not merely locked away.
    const proof = await keyring.unseal(sealed.value)
    if (!proof.ok) return { why: proof.error.message }
    // It may have been locked, or late, only for the moment of the first try.
    const again = await keyring.unseal(kept)
    if (again.ok) return { key: Buffer.from(again.value, 'base64') }
    logger.warn('This computer’s keyring was reset: keys saved before can’t be read here any more')
    if (readKept(file) === kept) setAside(file)
  }
  if (keep(file, sealed.value)) return { key: Buffer.from(key, 'base64') }
  // Another process of the app made the key first.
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

function setAside(file: string) {
  linkSync(file, `${file}.unreadable-${Date.now()}`)
  rmSync(file)
}

/** Puts the file there whole, unless there is one by now: answers whether it did. */
function keep(file: string, text: string): boolean {
  const temporary = `${file}.${process.pid}.tmp`
  mkdirSync(path.dirname(file), { recursive: true })
  try {
    writeFileSync(temporary, text, { mode: 0o600, flush: true })
    linkSync(temporary, file)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  } finally {
    rmSync(temporary, { force: true })
  }
}
