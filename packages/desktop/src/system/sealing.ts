import { randomBytes, randomUUID } from 'node:crypto'
import { createRequire } from 'node:module'
import type { AsyncEntry } from '@napi-rs/keyring'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { System } from '../types/system.ts'
import { KEY_BYTES, lockText, unlockText } from './locked-text.ts'
import { TOOL_MS } from './platform.ts'
import { isNotCreated, withoutKeyring } from './without-keyring.ts'

/** The parts of the system's keyring that are used: texts by name. */
export type Keyring = {
  read(service: string, name: string): Promise<string | null>
  write(service: string, name: string, text: string): Promise<void>
  /** Writes the first text of an account that has no keyring yet, which creates it. The system asks the person for its password. */
  create?(service: string, name: string, text: string): Promise<void>
}

/** Which of the keys in the keyring locks new secrets. */
const CURRENT = 'current key'
/** The keyring may first ask the person to unlock it. */
const ANSWER_WITHIN_MS = 120_000
/**
 * The person sees this name when they choose the password. As a single word, it is also the end of the collection's address. "Default" would
 * mean the missing one.
 */
const NEW_KEYRING = 'Passwords'
const SEALED = /^1\.([\w-]+)\.([\w+/=]+)$/

/**
 * Locks secrets with a key from the system's keyring, since keyrings hold little. A sealed text names its key. So nothing is lost if two
 * processes both create the first key.
 */
export function createSealing({
  appName,
  platform,
  keyring,
}: {
  appName: string
  platform: NodeJS.Platform
  keyring: () => Keyring
}): Pick<System, 'seal' | 'unseal' | 'sealing'> {
  const keys = new Map<string, Buffer>()

  async function keyOf(id: string): Promise<Buffer | undefined> {
    const kept = keys.get(id)
    if (kept) return kept
    const text = await inTime(keyring().read(appName, `key ${id}`))
    if (text === null) return undefined
    const key = Buffer.from(text, 'base64')
    // If something else has overwritten an entry, its key is lost.
    if (key.length !== KEY_BYTES) return undefined
    keys.set(id, key)
    return key
  }

  async function write(name: string, text: string, createsKeyring: boolean) {
    const texts = keyring()
    try {
      await inTime(texts.write(appName, name, text))
    } catch (error) {
      if (!createsKeyring || !texts.create || !isNotCreated(error)) throw error
      await inTime(texts.create(appName, name, text))
    }
  }

  async function currentKey(createsKeyring: boolean): Promise<{ id: string; key: Buffer }> {
    const current = await inTime(keyring().read(appName, CURRENT))
    const known = current === null ? undefined : await keyOf(current)
    if (current !== null && known) return { id: current, key: known }
    const id = randomUUID()
    const key = randomBytes(KEY_BYTES)
    await write(`key ${id}`, key.toString('base64'), createsKeyring)
    await write(CURRENT, id, createsKeyring)
    keys.set(id, key)
    return { id, key }
  }

  const asking = async <Value>(work: () => Promise<Result<Value>>): Promise<Result<Value>> => {
    try {
      return await work()
    } catch (error) {
      return fail(new Error(withoutKeyring({ error, platform }), { cause: error }))
    }
  }

  return {
    sealing: () =>
      asking(async () => {
        await inTime(keyring().read(appName, CURRENT))
        return ok()
      }),
    seal: (secret, { createsKeyring = false } = {}) =>
      asking(async () => {
        const { id, key } = await currentKey(createsKeyring)
        return ok(`1.${id}.${lockText(secret, key)}`)
      }),
    unseal: (sealed) =>
      asking(async () => {
        const [, id, text] = SEALED.exec(sealed) ?? []
        const key = id === undefined ? undefined : await keyOf(id)
        const value = key && open(text, key)
        return value === undefined ? fail(new Error('This was not locked by this computer’s keyring.')) : ok(value)
      }),
  }
}

/** Returns undefined if the text was changed or locked with another key. */
function open(text: string, key: Buffer): string | undefined {
  try {
    return unlockText(text, key)
  } catch {
    return undefined
  }
}

const inTime = <Value>(answer: Promise<Value>): Promise<Value> =>
  withinTimeout(answer, ANSWER_WITHIN_MS, () => new Error('The keyring did not answer in time'))

/** The package finds its machine code beside itself, so it is loaded from `node_modules` in the bundled app, too. */
export function systemKeyring(run: RunProgram): Keyring {
  const { AsyncEntry: Entry } = createRequire(import.meta.url)('@napi-rs/keyring') as { AsyncEntry: typeof AsyncEntry }
  // Without a keyring service, the package would use the kernel's keyring, which forgets everything when the computer restarts.
  const options = { linux: { store: 'secret-service' } } as const
  const entry = (service: string, name: string) => new Entry(service, name, options)
  return {
    read: async (service, name) => (await entry(service, name).getPassword()) ?? null,
    write: (service, name, text) => entry(service, name).setPassword(text),
    async create(service, name, text) {
      // With a target, the package creates the collection of this name if there is none.
      await Entry.withTarget(NEW_KEYRING, service, name, options).setPassword(text)
      // Other programs look for the default one. Should this fail, they create their own, and ours is still found by its name.
      const [bus, root] = ['org.freedesktop.secrets', '/org/freedesktop/secrets']
      const values = ['org.freedesktop.Secret.Service.SetAlias', 'default', `${root}/collection/${NEW_KEYRING}`]
      await run('gdbus', ['call', '--session', '--dest', bus, '--object-path', root, '--method', ...values], { timeoutMs: TOOL_MS })
    },
  }
}
