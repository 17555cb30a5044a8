/*
 * Runs the apps' config and its stores together on files in a test folder, with a keyring that a
 * test can lock. The main subject is disconnecting: the connection goes at once, while the key and
 * the sign-in may have to wait until the keyring is open. Other tests cover unreadable connections
 * and the addresses for sign-ins.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { logger } from '../../base/logger.ts'
import { givePlatform } from '../../platform/platform.fixture.ts'
import { setAuthServerPort } from '../../platform/sign-in/callbacks.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { createAppsConfig } from './apps-config.ts'
import { getAppOAuthStore, omitFlowKeys } from './apps-stores.ts'

let keys: ReturnType<typeof openKeysForTest>
/**
 * Can be created before any keys are open, because it touches no store until one of its functions
 * is called.
 */
const apps = createAppsConfig()
const file = (name: string) => path.join(keys.machineDir, 'keys', name)
beforeEach(() => {
  keys = openKeysForTest()
  mkdirSync(path.join(keys.machineDir, 'keys'))
})
afterEach(() => {
  vi.restoreAllMocks()
  // The port is shared by the whole module, and the last test needs it unset at first.
  setAuthServerPort(null)
})
const connected = { status: 'connected', manifestHash: 'a', updatedAt: 1 } as const
const tokens = { origin: 'https://mail.test', value: { access_token: 'secret', scope: 'all' } }

function connect(slug: string) {
  apps.connections.set(slug, connected)
  apps.setCredential(slug, { origin: 'https://mail.test', value: 'secret' })
  apps.oauth?.store.saveTokens(slug, tokens)
  apps.oauth?.store.saveState(slug, 'state')
  apps.oauth?.store.saveCodeVerifier(slug, 'verifier')
}

test('a disconnected app leaves nothing behind, and others do not change', () => {
  for (const slug of ['mail', 'calendar']) connect(slug)
  // Both files contain the word "secret" before sealing, as a key in one and as an access token in
  // the other.
  for (const name of ['app-credentials.enc', 'app-oauth.enc']) expect(readFileSync(file(name), 'utf8')).not.toContain('secret')
  apps.disconnect('mail')
  expect([apps.connections.get('mail'), apps.getCredential('mail'), apps.oauth?.store.getTokens('mail')]).toEqual([
    undefined,
    undefined,
    undefined,
  ])
  expect(apps.connections.list()).toEqual({ calendar: connected })
  // Every object inherits "constructor", so a plain lookup would return a function here.
  expect(apps.getCredential('constructor')).toBeUndefined()
  apps.oauth?.store.clearTransient('calendar')
  expect(getAppOAuthStore().get('flows')).toEqual({ calendar: { tokens } })
})

test('an app without a key can be disconnected even without a keyring', () => {
  apps.connections.set('mail', connected)
  // Neither a key nor a sign-in was saved, so there is no file to change and the lock doesn't
  // matter.
  keys.protector.isLocked = true
  apps.disconnect('mail')
  expect(apps.connections.get('mail')).toBeUndefined()
})

test('an app that is disconnected while the keyring is locked has no key or sign-in once that is open', () => {
  for (const slug of ['mail', 'calendar']) connect(slug)
  keys.protector.isLocked = true
  // Single fields have no list of pending removals, so this fails where disconnecting is merely
  // postponed.
  expect(() => omitFlowKeys('mail', ['state'])).toThrow('The keyring is locked.')
  apps.disconnect('mail')
  expect(apps.connections.list()).toEqual({ calendar: connected })
  keys.protector.isLocked = false
  // Asking for the store carries out the postponed removal in both files before anything is read.
  expect(apps.getCredential('mail')).toBeUndefined()
  expect(apps.oauth?.store.getTokens('mail')).toBeUndefined()
  // Unseals the files themselves, since a change can count in memory without having reached the
  // disk.
  for (const name of ['app-credentials.enc', 'app-oauth.enc'])
    expect(Object.keys(Object.values(JSON.parse(keys.protector.unseal(readFileSync(file(name), 'utf8'))) as object)[0] as object)).toEqual([
      'calendar',
    ])
  // Only the earlier key goes: one that is given afterwards stays.
  connect('mail')
  // This read looks for pending removals too. The key survives because "mail" left that list once
  // it was removed.
  expect(apps.getCredential('mail')?.value).toBe('secret')
})

test('invalid connections are ignored and reported, and kept when others are added', () => {
  const told = vi.spyOn(logger, 'error').mockReturnValue()
  const notes = { status: 'dreaming', updatedAt: 1 }
  writeFileSync(file('app-connections.json'), JSON.stringify({ connections: { mail: connected, notes } }))
  expect(apps.connections.list()).toEqual({ mail: connected })
  expect(told).toHaveBeenCalledWith('Failed to parse app connections', expect.anything())
  // The new value is built from the list, which lacks "notes", so the store itself has to carry
  // the invalid entry over.
  apps.connections.set('maps', connected)
  expect(JSON.parse(readFileSync(file('app-connections.json'), 'utf8'))).toMatchObject({
    connections: { mail: connected, maps: connected, notes },
  })
})

test('sign-ins return to this computer, or through the platform for services that know it', () => {
  givePlatform({ apiBaseUrl: () => 'https://api.test' })
  expect(() => apps.oauth?.redirectUrl()).toThrow('Auth server port is not set')
  setAuthServerPort(17_380)
  expect(apps.oauth?.redirectUrl()).toBe('http://127.0.0.1:17380/auth/app/callback')
  expect(apps.oauth?.relayTokenUrl('a b')).toBe('https://api.test/apps/sign-in/a%20b/token')
})
