import { setTimeout as wait } from 'node:timers/promises'
import type { Guest, GuestEvents } from '@tesselwick/desktop/types/guests.ts'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { StoreId, type TabId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import type { BrowserViewManager } from '../../base/browser-view-manager.ts'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import { outsideLinkOf } from '../../../src/shared/outside-links.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { ruleOfShown } from '../../files/loaded-pages.ts'
import type { BoundGuest } from '../../guests/guest-binders.ts'
import type { GuestEntry } from '../../guests/guest-entry.ts'
import { pageOnItsWay } from '../../guests/loads.ts'
import { newWindowTaker } from '../../guests/new-windows.ts'
import { pageRules } from '../../guests/page-rules.ts'
import { personsPages } from '../../guests/persons-pages.ts'
import { presses, type Press } from '../../guests/presses.ts'
import { guests } from '../../guests/registry.ts'
import { newTabOpenOf } from './new-tab-open.ts'
import { pageAddressOfLink } from './page-address-of-link.ts'

const capture = captureFor('page-links')

/** Addresses that the browser handles itself. */
const OF_THE_BROWSER = /^(?:https?|file|about|blob|data|javascript|filesystem|view-source|chrome|chrome-[a-z]+|devtools|wss?):/i

type LinkServices = {
  browser: () => Pick<BrowserViewManager, 'createTarget' | 'loadPage'>
  askToOpenInAnotherApp: (guest: Guest, address: string, pageAddress: string) => Promise<boolean>
  openInAnotherApp: (address: string) => Promise<unknown>
}

/** How many tabs a page may open after one press. Tabs that it opened share its limit. */
const OPENED_AT_ONCE = 10
/** How soon after a press a page must open them. */
const OPENED_WITHIN_MS = 5000
/** A press may be reported just after the window that it opens. */
const PRESS_TOLD_WITHIN_MS = 250
/** What the browser calls a page's load if another page has asked for it by the window's name: by a script, a link or a form. */
const BY_NAME = new Set(['other', 'anchorClick', 'formSubmissionGet', 'formSubmissionPost'])

type LoadAsked = { frameId: string; reason: string }

/** Only the first tab that a press of the person opens comes to the front, and only if they haven't gone on to something else. */
const isWanted = ({ shown }: GuestEntry, { at, by }: Press, count: number) =>
  by === 'person' && count === 1 && shown && !presses.hasWrittenSince(at)

/** Decides where pages' links lead if they don't stay in their tab. */
export function createLinkFollowing({ askToOpenInAnotherApp, browser, openInAnotherApp }: LinkServices) {
  /** The pages that pages have opened, each with its opener. */
  const openers = new Map<BrowserTargetId, GuestEntry>()

  /** The press for which the page opens a window, unless nobody asked for that. */
  async function pressBehind(targetId: BrowserTargetId): Promise<Press | undefined> {
    const find = () => {
      const press = presses.latest(targetId)
      return press && !press.isOpening && Date.now() - press.at < OPENED_WITHIN_MS ? press : undefined
    }
    for (const latest = Date.now() + PRESS_TOLD_WITHIN_MS; !find() && Date.now() < latest;) await wait(10)
    return find()
  }

  /** Follows an address that isn't a web page, such as a meeting's or an email's. */
  async function leadOutside(guest: Guest, address: string, pageAddress: string): Promise<void> {
    // A page must not write the person's messages.
    if (outsideLinkOf(address)?.kind === 'new') return
    const page = pageAddressOfLink(address)
    if (page !== address) {
      // This is one of the app's own links to a file. Only local files may link to files.
      if (/^file:/i.test(pageAddress)) await guest.load(page).catch(() => {}) // The tab itself shows the error.
    } else if (await askToOpenInAnotherApp(guest, address, pageAddress)) await openInAnotherApp(address)
  }

  /** For a page that must not know which page opened it. */
  async function openApart(tabId: TabId, windowId: string, url: string): Promise<void> {
    await browser().createTarget(tabId, { windowId })
    if (url)
      browser()
        .loadPage(tabId, url)
        .catch(() => {}) // The tab itself shows the error.
  }

  /** Shows a tab again whose opener opens it once more under the same name. The browser loads it, but leaves it in the background. */
  async function bringForward({ entry, guest }: BoundGuest, { frameId, reason }: LoadAsked): Promise<void> {
    const { shown, targetId } = entry
    const opener = openers.get(targetId)
    if (!opener || shown || frameId !== guest.targetId || !BY_NAME.has(reason)) return
    const press = await pressBehind(opener.targetId)
    // An agent may be using the page itself.
    if (!press || (presses.latest(targetId)?.at ?? 0) > press.at) return
    if (isWanted(opener, press, presses.countAnswer(opener.targetId, 'tab'))) publisher.publish('browser.page-came-forward', { targetId })
  }

  /** Handles a link into a new tab, or a script that opens a window. */
  async function open({ entry, guest }: BoundGuest, { address, isApart, placement, request }: GuestEvents['opens']): Promise<void> {
    const here = guest.state().address
    const { targetId } = entry
    const url = pageAddressOfLink(address)
    const refuse = () => guest.refuseWindow(request)
    if (!OF_THE_BROWSER.test(url)) {
      await refuse()
      return leadOutside(guest, url, here)
    }
    const asked = newTabOpenOf({ address: url, placement }, here)
    // The page may leave while its press is looked for.
    const mayRead = ruleOfShown(guest)
    const press = await pressBehind(targetId)
    const count = presses.countAnswer(targetId, 'tab')
    if (!press || count > OPENED_AT_ONCE) return refuse()
    const isBehind = !isWanted(entry, press, count)
    if (asked?.url.startsWith('file:')) {
      // A page that another one opened may not show a file, but the person may open that file.
      await refuse()
      if (mayRead) pageRules.announce(hostPathOfFileUrl(asked.url) ?? '', mayRead)
      return publisher.publish('browser.open-in-new-tab', { ...asked, background: asked.background || isBehind, targetId })
    }
    // A window without an address gets its content from the page that opens it.
    const isBlank = url === '' || /^about:blank/i.test(url)
    if (asked === undefined && !isBlank && !/^(?:https?|blob):/i.test(url)) return refuse()
    const { hostId: windowId } = entry
    if (entry.closing || windowId === null) return
    const tabId = StoreId.newTabId()
    if (mayRead) pageRules.hold(tabId, mayRead, { isWorkedIn: false })
    // The tab exists before its page does, and would otherwise load its address itself.
    const arrived = pageOnItsWay(tabId)
    presses.passOn(targetId, tabId)
    personsPages.noteOpened(tabId, targetId, { isApart })
    if (!isApart) openers.set(tabId, entry)
    const isThere = isApart ? openApart(tabId, windowId, url) : browser().createTarget(tabId, { windowId, opened: request })
    if (isApart) void refuse()
    const first = url || 'about:blank'
    const isOfAgent = newWindowTaker()({ tabId, url: first, from: targetId, isThere })
    const background = isOfAgent || placement === 'background' || isBehind
    // Until a document arrives, the opener can write into its window, so that must not show the address.
    const shown = isApart ? first : 'about:blank'
    publisher.publish('browser.open-in-new-tab', { tabId, url: shown, background, isOpen: true, targetId })
    await isThere.finally(() => setTimeout(arrived, ARRIVES_WITHIN_MS).unref())
  }

  return {
    /** Catches links that lead out of the browser, before the browser asks about them in its own way. */
    watchSession(session: Pick<Partition, 'guestScript'>): void {
      const script = session.guestScript({ source: `(${tellOutsideLinks.toString()})(${OF_THE_BROWSER.toString()})` })
      script.onMessage(({ frame, guest, value }) => {
        const address = z.string().safeParse(value).data
        const pageAddress = guests.documentOf(guest.targetId, frame.isMain ? undefined : frame.id) ?? guest.state().address
        if (address !== undefined) leadOutside(guest, address, pageAddress).catch(capture)
      })
    },
    watchGuest(bound: BoundGuest): void {
      const { entry, guest } = bound
      guest.on('opens', (asked) => void open(bound, asked).catch(capture))
      guest.onCommandEvent((method, params) => {
        if (method === 'Page.frameRequestedNavigation') bringForward(bound, params as LoadAsked).catch(capture)
      })
      guest.on('gone', () => openers.delete(entry.targetId))
      guest.on('closes', () => publisher.publish('browser.page-closed-itself', { targetId: entry.targetId }))
    },
  }
}

/** Long enough for a new window's script or link to load its first page. */
const ARRIVES_WITHIN_MS = 10_000

type NavigateEvent = Event & { destination: { url: string } }
/** Runs in every frame, isolated from its scripts. Injected as text, so it can't use anything outside itself. */
const tellOutsideLinks = (isOfBrowser: RegExp) => (channel: { send: (address: string) => void }) => {
  const { navigation } = globalThis as unknown as { navigation?: EventTarget }
  navigation?.addEventListener('navigate', (event) => {
    const { url } = (event as NavigateEvent).destination
    if (isOfBrowser.test(url)) return
    event.preventDefault()
    channel.send(url)
  })
}
