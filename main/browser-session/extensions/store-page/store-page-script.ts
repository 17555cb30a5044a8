/** What a page of the store asks of the app, by the names that it knows, and what it is answered. */
export type StorePageAsk = { ask: number; name: string; given: unknown[] }
export type StorePageAnswer = { ask: number; answer: unknown } | { uninstalled: string }

type Channel = { send(value: StorePageAsk): void; onMessage(listener: (value: StorePageAnswer) => void): void }
type Call = (...given: unknown[]) => unknown

/**
 * Runs first in every frame and stands in for what the browser lets the store's pages do with extensions: it would add them by itself,
 * asking nobody. Handed over as text: it may use nothing from outside itself.
 */
export const storePageScript = (origins: readonly string[]) => (channel: Channel) => {
  if (!origins.includes(location.origin)) return
  const waiting = new Map<number, Call>()
  const uninstalled = new Set<Call>()
  let asks = 0
  channel.onMessage((message) => {
    if ('uninstalled' in message) return uninstalled.forEach((hear) => hear(message.uninstalled))
    waiting.get(message.ask)?.(message.answer)
    waiting.delete(message.ask)
  })
  const ask = (name: string, given: unknown[]) =>
    new Promise<unknown>((resolve) => {
      waiting.set(++asks, resolve)
      channel.send({ ask: asks, name, given })
    })
  /** The store calls with a last function, or waits for the promise. */
  const asking =
    (name: string): Call =>
    (...given) => {
      const done = typeof given.at(-1) === 'function' ? (given.pop() as Call) : undefined
      const answer = ask(name, given)
      if (!done) return answer
      void answer.then(done)
    }
  const event = (hearers: Set<Call>) => ({
    addListener: (hear: Call) => void hearers.add(hear),
    removeListener: (hear: Call) => void hearers.delete(hear),
    hasListener: (hear: Call) => hearers.has(hear),
  })
  const page = globalThis as unknown as { chrome?: object }
  const set = (target: object, name: string, value: object) =>
    Object.defineProperty(target, name, { configurable: true, enumerable: true, value, writable: true })
  const chrome = page.chrome ?? {}
  set(page, 'chrome', chrome)
  set(chrome, 'management', {
    getAll: asking('chrome.management.getAll'),
    setEnabled: asking('chrome.management.setEnabled'),
    uninstall: asking('chrome.management.uninstall'),
    onUninstalled: event(uninstalled),
    onInstalled: event(new Set()),
    onEnabled: event(new Set()),
    onDisabled: event(new Set()),
  })
  set(chrome, 'webstorePrivate', {
    beginInstallWithManifest3: asking('chrome.webstorePrivate.beginInstallWithManifest3'),
    // By then it runs.
    completeInstall: (_id: string, done?: Call) => (done ? done() : Promise.resolve()),
  })
}
