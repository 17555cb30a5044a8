/*
 * Lets the store's web pages manage the app's extensions through the browser functions they
 * already call. A script put into each page replaces `chrome.management` and
 * `chrome.webstorePrivate` with functions that send numbered requests over a channel. The app side
 * checks the shape of a request and the site of its frame, calls the extension services, and sends
 * the result back under the same number. A successful removal also sends a second message without
 * a number, which reaches the page's uninstall listeners. The page half travels as text, so the
 * halves share nothing at run time but the messages and the list of origins.
 */
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { GuestFrame, Partition } from '@tesselwick/desktop/types/partitions.ts'
import { z } from 'zod'
import { logger } from '../../base/logger.ts'
import { guests } from '../../guests/registry.ts'
import type { ExtensionAsking } from './asking/add-from-store.ts'
import { isExtensionId } from './extension-id.ts'
import type { BrowserExtensions } from './lifecycle/lifecycle.ts'

/**
 * Both are functions that are called anew for each request, so the services needn't exist yet when
 * the script is registered.
 */
type StorePageServices = {
  extensions: () => Pick<BrowserExtensions, 'listBrowserExtensions' | 'removeBrowserExtension' | 'setBrowserExtensionEnabled'>
  asking: () => Pick<ExtensionAsking, 'confirmInstall'>
}

const STORE_ORIGINS = ['https://chromewebstore.google.com', 'https://chrome.google.com']
/**
 * `given` stays unchecked here because each case in `answer` expects different arguments and tests
 * its own.
 */
const AskSchema = z.object({ ask: z.number(), name: z.string(), given: z.array(z.unknown()) })
const InstallSchema = z.object({
  id: z.string().refine(isExtensionId),
  manifest: z.unknown(),
  localizedName: z.string().optional(),
  /** Data addresses only: no picture is fetched from elsewhere for a question. */
  iconUrl: z.string().optional(),
})

/** Makes the store's own buttons do what the Extensions screen does. Other pages get no answer. */
export function answerStorePage(session: Pick<Partition, 'guestScript'>, { asking, extensions }: StorePageServices): void {
  // The text is a call of the outer function with the origins filled in, so it evaluates to the
  // inner function that takes the channel. It has to run in the page's world, or the store's
  // scripts wouldn't see the replaced functions.
  const script = session.guestScript({ source: `(${storePageScript.toString()})(${JSON.stringify(STORE_ORIGINS)})`, world: 'page' })
  script.onMessage(({ frame, guest, value }) => {
    const asked = AskSchema.safeParse(value).data
    // The script tests the origin too, but inside the page. Here it is judged by what the app
    // knows about the frame.
    if (!asked || !isOfStore(guest, frame)) return
    const say = (answer: StorePageAnswer) => script.send(guest, answer, frame)
    answer(asked.name, asked.given).then(
      (said) => {
        // Without a reply, the promise in the page stays pending.
        if (said === undefined) return
        say({ ask: asked.ask, answer: said })
        // `said` is 'success' only if the first argument was a string and the removal went
        // through, so listeners aren't told of a failed one.
        if (asked.name === 'chrome.management.uninstall' && said === 'success') say({ uninstalled: String(asked.given[0]) })
      },
      (error: unknown) => logger.error(`the store's page could not be answered: ${asked.name}`, error),
    )
  })

  /** Returns undefined for requests that no real store page makes. */
  async function answer(name: string, [first, second]: unknown[]): Promise<unknown> {
    switch (name) {
      case 'chrome.management.getAll':
        return (await extensions().listBrowserExtensions()).map((one) => ({
          description: one.description,
          enabled: one.enabled,
          id: one.id,
          name: one.name,
          type: 'extension',
          version: one.version,
        }))
      case 'chrome.management.setEnabled':
        if (typeof first !== 'string') return undefined
        // Anything but `true` itself, such as 1 or a missing argument, turns the extension off.
        await extensions().setBrowserExtensionEnabled(first, second === true)
        return true
      case 'chrome.management.uninstall':
        return typeof first === 'string' ? remove(first) : undefined
      case 'chrome.webstorePrivate.beginInstallWithManifest3':
        return install(first)
      default:
        return undefined
    }
  }
  // Turns a failure into a result. If it rejected instead, the caller would only log the error and
  // the page would wait for an answer.
  async function remove(id: string) {
    try {
      await extensions().removeBrowserExtension(id)
      return 'success'
    } catch (error) {
      logger.error(`extension ${id} could not be removed`, error)
      return 'unknown_error'
    }
  }
  async function install(details: unknown) {
    const wanted = InstallSchema.safeParse(details).data
    // Any field that doesn't fit ends here, not just a wrong id.
    if (!wanted) return 'invalid_id'
    const { iconUrl = '', id, localizedName = id, manifest } = wanted
    try {
      // An https address fails this test and becomes null, so the question is shown without a
      // picture.
      const icon = /^data:image\//i.test(iconUrl) ? iconUrl : null
      // This resolves only after the extension has been downloaded and added, so errors from those
      // steps also end in the catch below.
      const { action } = await asking().confirmInstall({ icon, id, manifest, name: localizedName })
      return action === 'allow' ? '' : 'user_cancelled'
    } catch (error) {
      logger.error(`extension ${id} could not be added`, error)
      return 'unknown_error'
    }
  }
}

/** Judged by the address that the frame loaded, which its scripts can't change. */
function isOfStore(guest: Guest, frame: GuestFrame): boolean {
  // The main frame is looked up by leaving out the frame's id.
  const address = guests.documentOf(guest.targetId, frame.isMain ? undefined : frame.id)
  // An address that is missing or can't be parsed gives no store origin, so the request is
  // dropped.
  return STORE_ORIGINS.includes(URL.parse(address ?? '')?.origin ?? '')
}

/** A request from a store page, by the name that it uses. */
type StorePageAsk = { ask: number; name: string; given: unknown[] }
type StorePageAnswer = { ask: number; answer: unknown } | { uninstalled: string }

type Channel = { send(value: StorePageAsk): void; onMessage(listener: (value: StorePageAnswer) => void): void }
type Call = (...given: unknown[]) => unknown

/**
 * Runs before anything else in every frame and replaces the browser's functions for managing extensions from the store's pages, which would
 * install them without asking. Injected as text, so it can't use anything outside itself.
 */
const storePageScript = (origins: readonly string[]) => (channel: Channel) => {
  // Leaves before `chrome` is touched, so other sites keep the browser's own functions.
  if (!origins.includes(location.origin)) return
  // Requests without an answer so far, by number. Numbers are counted per document, starting at 1.
  const waiting = new Map<number, Call>()
  const uninstalled = new Set<Call>()
  let asks = 0
  channel.onMessage((message) => {
    if ('uninstalled' in message) return uninstalled.forEach((hear) => hear(message.uninstalled))
    waiting.get(message.ask)?.(message.answer)
    // Once removed, a second answer with the same number finds nothing to call.
    waiting.delete(message.ask)
  })
  const ask = (name: string, given: unknown[]) =>
    new Promise<unknown>((resolve) => {
      // The entry is made before sending, so that an answer always finds its resolver.
      waiting.set(++asks, resolve)
      channel.send({ ask: asks, name, given })
    })
  /** The store either passes a callback as the last argument or awaits the promise. */
  const asking =
    (name: string): Call =>
    (...given) => {
      // The callback is taken out of `given`, because the rest is sent over the channel as data.
      // For example, `setEnabled(id, true, done)` sends only the id and true, and returns
      // undefined.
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
  // Defining the property also replaces one that is read-only but configurable, where an
  // assignment would fail.
  const set = (target: object, name: string, value: object) =>
    Object.defineProperty(target, name, { configurable: true, enumerable: true, value, writable: true })
  // An existing object is kept, so its other members remain.
  const chrome = page.chrome ?? {}
  set(page, 'chrome', chrome)
  // Replaces the whole object: members that aren't listed are gone for the page. Of the four
  // events, only `onUninstalled` has its listeners called by the message handler above.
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
    // The extension is already running by then.
    completeInstall: (_id: string, done?: Call) => (done ? done() : Promise.resolve()),
  })
}
