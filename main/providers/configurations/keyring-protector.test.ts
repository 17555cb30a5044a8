import fs, { mkdtempSync, readdirSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createKeyringProtector, type Keyring } from './keyring-protector.ts'

/** A system keyring that can be locked, and reset by changing `secret`. */
function createKeyring() {
  const keyring = {
    isLocked: false,
    secret: 'first',
    answer: <Value>(value: () => Value) => (keyring.isLocked ? fail(new Error('The keyring is locked.')) : ok(value())),
    sealing: async () => keyring.answer(() => {}),
    seal: async (text: string) => keyring.answer(() => `${keyring.secret}:${text}`),
    async unseal(sealed: string) {
      if (!sealed.startsWith(`${keyring.secret}:`)) return fail(new Error('Not sealed here.'))
      return keyring.answer(() => sealed.slice(keyring.secret.length + 1))
    },
  }
  return keyring satisfies Keyring
}
const newFolder = () => mkdtempSync(path.join(tmpdir(), 'keyring-'))

async function open(keyring: Keyring, folder: string, onAvailable?: () => void) {
  const protector = createKeyringProtector({ keyring, folder, onAvailable })
  await protector.answered()
  return protector
}

test('the next launch can decrypt what one launch encrypted, and notices changes', async () => {
  const [keyring, folder] = [createKeyring(), newFolder()]
  const sealed = (await open(keyring, folder)).seal('sk-größe')
  expect(Buffer.from(sealed, 'base64').toString()).not.toContain('sk-')
  const next = await open(keyring, folder)
  expect(next.unseal(sealed)).toBe('sk-größe')
  const changed = Buffer.from(sealed, 'base64')
  changed[changed.length - 1] ^= 1
  expect(() => next.unseal(changed.toString('base64'))).toThrow('unable to authenticate')
})

test('launches that start at once share one key', async () => {
  const [keyring, folder] = [createKeyring(), newFolder()]
  const [one, other] = await Promise.all([open(keyring, folder), open(keyring, folder)])
  expect(other.unseal(one.seal('key'))).toBe('key')
  expect(readdirSync(folder)).toEqual(['key-files.lock'])
})

test('keys can be saved in a home folder on a server without hard links', async () => {
  const link = vi.spyOn(fs, 'linkSync').mockImplementation(() => {
    throw Object.assign(new Error('EOPNOTSUPP'), { code: 'EOPNOTSUPP' })
  })
  syncBuiltinESMExports()
  onTestFinished(() => {
    link.mockRestore()
    syncBuiltinESMExports()
  })
  const [keyring, folder] = [createKeyring(), newFolder()]
  const sealed = (await open(keyring, folder)).seal('key')
  expect((await open(keyring, folder)).unseal(sealed)).toBe('key')
  keyring.secret = 'reset'
  expect((await open(keyring, folder)).available()).toEqual({ ok: true })
  expect(readdirSync(folder)).toEqual(['key-files.lock', expect.stringContaining('.unreadable-')])
})

test('a locked keyring loses no key, and is found again when it opens', async () => {
  const [keyring, folder] = [createKeyring(), newFolder()]
  const sealed = (await open(keyring, folder)).seal('key')
  keyring.isLocked = true
  const opened = vi.fn<() => void>()
  const protector = await open(keyring, folder, opened)
  expect(protector.available()).toEqual({ ok: false, why: 'The keyring is locked.' })
  expect(() => protector.seal('key')).toThrow('The keyring is locked.')
  keyring.isLocked = false
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  protector.available()
  later.mockRestore()
  await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce())
  expect(protector.unseal(sealed)).toBe('key')
})

test('a new account is asked to create its keyring when the first key is saved, not before', async () => {
  const keyring = createKeyring()
  const { seal } = keyring
  const missing = fail(new Error('No keyring yet.', { cause: new Error('Secret Service: no result found') }))
  const sealing = vi.fn<Keyring['seal']>(async (text, options) => (options?.createsKeyring ? seal(text) : missing))
  const protector = createKeyringProtector({ keyring: { ...keyring, seal: sealing }, folder: newFolder() })
  await vi.waitFor(() => expect(protector.available()).toEqual({ ok: false, why: 'No keyring yet.', isNotCreated: true }))
  await protector.answered({ createsKeyring: false })
  expect(sealing).toHaveBeenCalledOnce()
  await protector.answered()
  expect(protector.unseal(protector.seal('key'))).toBe('key')
})

test('a keyring that fails once does not count as reset', async () => {
  const [keyring, folder] = [createKeyring(), newFolder()]
  const sealed = (await open(keyring, folder)).seal('key')
  const unseal = vi.spyOn(keyring, 'unseal').mockResolvedValueOnce(fail(new Error('The keyring did not answer in time')))
  const protector = await open(keyring, folder)
  expect(unseal.mock.calls.length).toBeGreaterThan(1)
  expect(protector.unseal(sealed)).toBe('key')
  expect(readdirSync(folder)).toEqual(['key-files.lock'])
})

test('after a reset of the keyring new keys can be saved, and the old one is kept', async () => {
  const [keyring, folder] = [createKeyring(), newFolder()]
  const sealed = (await open(keyring, folder)).seal('key')
  keyring.secret = 'second'
  const protector = await open(keyring, folder)
  expect(() => protector.unseal(sealed)).toThrow('unable to authenticate')
  expect(protector.unseal(protector.seal('new'))).toBe('new')
  expect(readdirSync(folder)).toHaveLength(2)
})
