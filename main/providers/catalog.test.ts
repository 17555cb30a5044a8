/*
 * Tests the live catalog with made-up Grok connections whose lists the tests control. `listen`
 * prepares a workspace, replaces the list reader and returns a function that waits for a catalog
 * in a given state. The tests then change connections or answers, publish the topic that the
 * catalog follows, and wait for the next state.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { AIProviderConfigIdSchema, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { expect, onTestFinished, test } from 'vitest'
import { publisher } from '../base/publisher.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { noteSignedOut } from '../platform/sign-in/signed-out.ts'
import { liveCatalog, type Catalog } from './catalog.ts'
import { accountConnections } from './configurations/account-configurations.ts'
import { setConnectionEnabled } from './configurations/provider-configs-store.ts'
import { giveKeyProtector } from '../base/keys/key-protector.fixture.ts'
import { modelListReaders, type ModelListReader } from './model-lists/list-readers.ts'

const idOf = (id: string) => AIProviderConfigIdSchema.parse(id)
/**
 * The cache identifier equals the id, so connections don't share remembered models.
 */
const account = (id: string): AIProviderConfig => ({
  id: idOf(id),
  type: 'grok-account',
  apiKey: 'k',
  cacheIdentifier: id,
  displayName: id,
})

/** Reads the lists of these connections with `read`. Returns the catalogs that a window receives. */
function listen(ids: string[], read: ModelListReader) {
  const folder = mkdtempSync(path.join(tmpdir(), 'catalog-'))
  setWorkspaceConfig({ userDataDir: folder, workspaceMachineDir: folder } as WorkspaceConfig)
  giveKeyProtector()
  modelListReaders.set('grok-account', read)
  // The connections are computed from `ids` on demand, so a test can add one later by pushing to
  // the same array.
  onTestFinished(accountConnections['grok-account'].from(() => ids.map(account)).give())
  const leaving = new AbortController()
  onTestFinished(() => leaving.abort())
  const catalogs = liveCatalog(leaving.signal)
  /** Returns the next catalog that meets the condition. */
  return async (holds: (catalog: Catalog) => boolean) => {
    // Catalogs that don't match are consumed. A later call therefore sees only newer ones, and
    // can't be satisfied by a state that has already passed.
    for (;;) {
      const { value } = await catalogs.next()
      if (!value) throw new Error('The catalog ended')
      if (holds(value)) return value
    }
  }
}
const listOf = (id: string) => ok([listedModel('m', { config: id, provider: 'grok-account' })])
const servedBy = ({ models }: Catalog) => models.map(({ params }) => params.providerConfigId)

test('a provider that never answers delays nothing, even if connections change in the meantime', async () => {
  const ids = ['silent', 'quick']
  const until = listen(ids, ({ id }) => (id === 'silent' ? new Promise(() => {}) : Promise.resolve(listOf(id))))
  expect(await until(({ models }) => models.length > 0)).toMatchObject({
    connections: [{ displayName: 'silent', isOff: false }, { id: 'quick' }],
    errors: [],
    models: [{ params: { providerConfigId: 'quick' } }],
    waiting: expect.arrayContaining(['silent']),
  })
  // The event starts a new round, in which all three connections are asked again. The earlier
  // answer of `quick` stays until its new one arrives, while `silent` is still pending.
  ids.push('another')
  publisher.publish('provider-config.updated', null)
  expect(servedBy(await until(({ models }) => models.length > 1))).toEqual(['quick', 'another'])
  setConnectionEnabled(idOf('quick'), false)
  // One model remains, that of `another`. The turned-off connection keeps its place among the
  // connections.
  const { connections } = await until(({ models }) => models.length === 1)
  expect(connections.map(({ isOff }) => isOff)).toEqual([false, true, false])
})

test('an unreadable list is shown as such until the next answer, and a lost sign-in is reported', async () => {
  // The reader returns whatever this variable holds when it is asked, so assigning a new promise
  // changes the next answer.
  let answer = Promise.resolve<Awaited<ReturnType<ModelListReader>>>(fail(new TypedError.Unknown('Not now')))
  const until = listen(['work'], () => answer)
  await until(({ errors }) => errors.length > 0)
  // A promise that the test settles itself holds the second answer back, so that the state in
  // between can be checked.
  const { promise, resolve } = Promise.withResolvers<Awaited<typeof answer>>()
  answer = promise
  publisher.publish('provider-config.updated', null)
  noteSignedOut('grok-account', [{ providerConfigId: 'gone' }])
  // The signed-out accounts are kept outside the catalog, so they must be cleared for later tests.
  onTestFinished(() => noteSignedOut('grok-account', []))
  publisher.publish('grok-account.updated', null)
  const between = await until(({ signedOut }) => signedOut.length > 0)
  expect(between).toMatchObject({ errors: [{ config: { id: 'work' } }], signedOut: [{ id: 'gone', type: 'grok-account' }] })
  // A failure is an answer too. It stays in place while the list is asked for again, so the
  // connection isn't waiting.
  expect(between.waiting).not.toContain('work')
  resolve(listOf('work'))
  expect(await until(({ models }) => models.length > 0)).toMatchObject({ errors: [] })
})
