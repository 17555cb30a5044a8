/*
 * Injects a script into the pages of a session and answers the calls that it passes on from the
 * store's extension buttons. A message is first checked for its shape and for the origin of the
 * frame it came from, then dispatched by name to the extension services. The result goes back to
 * the same frame under the number of the ask, which the script uses to find the caller that waits.
 * An undefined result means that nothing is sent.
 */
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { GuestFrame, Partition } from '@tesselwick/desktop/types/partitions.ts'
import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { guests } from '../../../guests/registry.ts'
import type { ExtensionAsking } from '../asking/add-from-store.ts'
import { isExtensionId } from '../extension-id.ts'
import type { BrowserExtensions } from '../lifecycle/lifecycle.ts'
import { storePageScript, type StorePageAnswer } from './store-page-script.ts'

type StorePageServices = {
  extensions: () => Pick<BrowserExtensions, 'listBrowserExtensions' | 'removeBrowserExtension' | 'setBrowserExtensionEnabled'>
  asking: () => Pick<ExtensionAsking, 'confirmInstall'>
}

const STORE_ORIGINS = ['https://chromewebstore.google.com', 'https://chrome.google.com']
const AskSchema = z.object({ ask: z.number(), name: z.string(), given: z.array(z.unknown()) })
const InstallSchema = z.object({
  id: z.string().refine(isExtensionId),
  manifest: z.unknown(),
  localizedName: z.string().optional(),
  /** Pictures of other places are not fetched for a question. */
  iconUrl: z.string().optional(),
})

/** Has the store's own buttons do what the Extensions screen does. No other page is answered. */
export function answerStorePage(session: Pick<Partition, 'guestScript'>, { asking, extensions }: StorePageServices): void {
  // The script travels as text, so the origins are written into it as JSON. It runs in the page's
  // own world because the store's code must find the `chrome` objects that it defines.
  const script = session.guestScript({ source: `(${storePageScript.toString()})(${JSON.stringify(STORE_ORIGINS)})`, world: 'page' })
  script.onMessage(({ frame, guest, value }) => {
    const asked = AskSchema.safeParse(value).data
    if (!asked || !isOfStore(guest, frame)) return
    const say = (answer: StorePageAnswer) => script.send(guest, answer, frame)
    answer(asked.name, asked.given).then(
      (said) => {
        if (said === undefined) return
        say({ ask: asked.ask, answer: said })
        // Sent after the answer, so the caller hears of its success before the onUninstalled
        // listeners run. Success implies that the first value was a string.
        if (asked.name === 'chrome.management.uninstall' && said === 'success') say({ uninstalled: String(asked.given[0]) })
      },
      (error: unknown) => logger.error(`the store's page could not be answered: ${asked.name}`, error),
    )
  })

  /** Nothing for what no page of the store asks so. */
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
        // Anything but `true` turns the extension off, including a missing value.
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
  async function remove(id: string) {
    try {
      await extensions().removeBrowserExtension(id)
      return 'success'
    } catch (error) {
      // A failed removal still gets an answer. A failure in getAll or setEnabled is only logged,
      // and the caller keeps waiting.
      logger.error(`extension ${id} could not be removed`, error)
      return 'unknown_error'
    }
  }
  async function install(details: unknown) {
    const wanted = InstallSchema.safeParse(details).data
    if (!wanted) return 'invalid_id'
    const { iconUrl = '', id, localizedName = id, manifest } = wanted
    try {
      // Only a picture contained in the address itself is shown. For a web address the question
      // has no icon.
      const icon = /^data:image\//i.test(iconUrl) ? iconUrl : null
      const { action } = await asking().confirmInstall({ icon, id, manifest, name: localizedName })
      return action === 'allow' ? '' : 'user_cancelled'
    } catch (error) {
      logger.error(`extension ${id} could not be added`, error)
      return 'unknown_error'
    }
  }
}

/** By what the frame loaded: its scripts can't change that. */
function isOfStore(guest: Guest, frame: GuestFrame): boolean {
  const address = guests.documentOf(guest.targetId, frame.isMain ? undefined : frame.id)
  // Compares whole origins, so a longer host that starts with the store's name does not match. A
  // missing or unreadable address matches none.
  return STORE_ORIGINS.includes(URL.parse(address ?? '')?.origin ?? '')
}
