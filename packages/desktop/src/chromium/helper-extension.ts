import { createHash } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { extensionId } from '../extension-id.ts'
import { runExpression } from './app-window.ts'
import type { Pipe, Session } from './pipe.ts'

/** The app's own small extension, for what the browser only tells extensions. */
export type HelperExtension = {
  id(): Promise<string>
  /** Runs an expression in the extension's worker, where `chrome` is available. */
  run(expression: string): Promise<unknown>
  /** Listens to messages from other extensions. What the listener returns is sent back to them. */
  onMessage(listener: (message: unknown, from: string) => Promise<unknown>): void
}

const MANIFEST = {
  manifest_version: 3,
  name: 'Tesselwick',
  version: '1.0',
  permissions: ['downloads', 'downloads.ui', 'languageSettingsPrivate', 'management', 'settingsPrivate'],
  background: { service_worker: 'worker.js' },
}
const REPORT_NAME = 'tesselwickHeard'
/** The main process shows downloads, so the browser doesn't have to. */
const WORKER = `
chrome.downloads.setUiOptions({ enabled: false }).catch(() => {})
const waiting = new Map()
let last = 0
self.answer = (id, value) => { waiting.get(id)?.(value); waiting.delete(id) }
chrome.runtime.onMessageExternal.addListener((message, sender, answer) => {
  waiting.set(++last, answer)
  self.${REPORT_NAME}?.(JSON.stringify({ id: last, from: sender.id, message }))
  return true
})`
const WORKER_WITHIN_MS = 5000
const WORKER_LOOK_MS = 30

/**
 * Returns the key that gives the helper its id, and the browser's flag that lets this id do what is otherwise left to the browser's
 * settings, such as adding a word to the dictionary. In plain windows, that flag makes the browser warn the person. Only somebody who knows
 * the profile can make an extension of the same id.
 */
export function helperIdentity(appId: string): { key: string; flag: string } {
  const key = createHash('sha256').update(`helper of ${appId}`).digest('base64')
  return { key, flag: `--allowlisted-extension-id=${extensionId(key, '')}` }
}

/** Loads the extension when it is first needed. */
export function createHelperExtension({ browser, session: sessionOf }: Pipe, folder: string, key: string): HelperExtension {
  let loading: Promise<{ id: string; session: Session }> | undefined
  let hear: Parameters<HelperExtension['onMessage']>[0] = async () => undefined

  async function load() {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await writeFile(path.join(folder, 'manifest.json'), JSON.stringify({ ...MANIFEST, key }))
    await writeFile(path.join(folder, 'worker.js'), WORKER)
    const { id } = await browser.send('Extensions.loadUnpacked', { path: folder })
    const targetId = await workerOf(browser, id)
    // A worker with an attached session doesn't fall asleep.
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    const session = sessionOf(sessionId)
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const { id: ask, from, message } = JSON.parse(payload) as { id: number; from: string; message: unknown }
      const answer = (value: unknown) =>
        session.tell('Runtime.evaluate', { expression: `answer(${ask}, ${JSON.stringify(value ?? null)})` })
      hear(message, from).then(
        (value) => answer({ value }),
        (error: Error) => answer({ error: error.message }),
      )
    })
    session.tell('Runtime.runIfWaitingForDebugger')
    await session.send('Runtime.enable')
    await session.send('Runtime.addBinding', { name: REPORT_NAME })
    return { id, session }
  }
  const loaded = () =>
    (loading ??= load().catch((error) => {
      loading = undefined
      throw error
    }))

  return {
    id: async () => (await loaded()).id,
    run: async (expression) => runExpression((await loaded()).session, expression),
    onMessage(listener) {
      hear = listener
    },
  }
}

/** Returns the target of an extension's worker, which starts a moment after the extension has been loaded. */
export async function workerOf(browser: Session, id: string): Promise<string> {
  for (const latest = Date.now() + WORKER_WITHIN_MS; Date.now() < latest; await wait(WORKER_LOOK_MS)) {
    const { targetInfos } = await browser.send('Target.getTargets', { filter: [{ type: 'service_worker' }] })
    const worker = targetInfos.find(({ url }) => url.startsWith(`chrome-extension://${id}/`))
    if (worker) return worker.targetId
  }
  throw new Error('The worker of an extension did not start')
}
