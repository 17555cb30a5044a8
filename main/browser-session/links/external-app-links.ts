import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { z } from 'zod'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'

const LinkSchema = z.object({
  origin: z.string(),
  /** Including the colon. */
  scheme: z.string(),
})
const ExternalAppLinksSchema = z.object({ allowed: z.array(LinkSchema).default([]) })
type ExternalAppLinks = z.infer<typeof ExternalAppLinksSchema>

/** Stores which sites may always open links of a kind in another app. */
export const getExternalAppLinksStore = (folder: string): SettingsStore<ExternalAppLinks> =>
  createSettingsStore({ folder, name: 'external-app-links', schema: ExternalAppLinksSchema, title: 'external app links' })

type AppQuestion = { message: string; detail: string; buttons: [cancel: string, open: string]; checkbox?: string }

/** What the person is asked before a page's link opens another app. Undefined if no app handles the link. */
export function questionOf(appName: string | null | undefined, site: string | undefined): AppQuestion | undefined {
  const name = appName?.replace(/\.app$/, '')
  if (!name) return undefined
  return {
    message: `Open ${name}?`,
    detail: `${site ?? 'This page'} wants to open this link in ${name}.`,
    buttons: ['Cancel', `Open ${name}`],
    ...(site !== undefined && { checkbox: `Always let ${site} open links in ${name}` }),
  }
}

export type AskToOpenServices = {
  store: () => SettingsStore<ExternalAppLinks>
  /** The name of the app with which the system opens such addresses. */
  appFor: (scheme: string) => Promise<string | null>
  /** When the person last gave the page input, in milliseconds. */
  inputAt: (guest: Guest) => number | undefined
  isShown: (guest: Guest) => boolean
  /** Whether the link is the first that answers a press of the person's, in the page or in the one that led to it. */
  takePress: (guest: Guest) => boolean
  /** Shows the question over the window that has the page. */
  ask: (guest: Guest, question: AppQuestion) => Promise<{ button?: string; isChecked?: boolean }>
}

/**
 * Other programs act on the content of an address. These schemes are the system's own ways to files, scripts and other computers, and no
 * site has a good reason to link to them.
 */
const NEVER =
  /^(?:afp|data|disks?|file|hcp|help|javascript|jar|ldap|mk|ms-(?:cxh|help|its|msdt|officecmd|search)|nfs|nntp|res|search-ms|shell|smb|ssh|telnet|vbscript|view-source|vnd\.ms\.radio|x-apple\.[\w.-]+):$/i

/**
 * Asks the person whether a page may open an address in another app. If they always let the site do that, each press of theirs opens one
 * link without a question. Asks only one question per page at a time, and none for a page that they don't see.
 */
export function createAskToOpenInAnotherApp({ appFor, ask, inputAt, isShown, store, takePress }: AskToOpenServices) {
  /** Pages with an open question don't get a second one. */
  const asking = new Set<Guest>()
  /** After a refusal, a page may ask again only once the person has used it. Otherwise it could ask endlessly. */
  const refusedAt = new WeakMap<Guest, number>()

  return async function askToOpenInAnotherApp(guest: Guest, address: string, pageAddress: string): Promise<boolean> {
    const scheme = URL.parse(address)?.protocol
    if (!scheme || NEVER.test(scheme) || !isShown(guest)) return false
    const { host, origin = 'null' } = URL.parse(pageAddress) ?? {}
    // Local pages have no name by which they could be recognized later.
    const page = host && origin !== 'null' ? { origin, scheme } : undefined
    const isAllowed = () =>
      store()
        .get('allowed')
        .some((link) => link.origin === page?.origin && link.scheme === scheme)
    const isPressed = takePress(guest)
    if (page && isAllowed() && isPressed) return true
    if (asking.has(guest) || (refusedAt.get(guest) ?? 0) > (inputAt(guest) ?? 0)) return false
    asking.add(guest)
    try {
      const question = questionOf(await appFor(scheme.slice(0, -1)), page && host)
      if (!question) return false
      const { button, isChecked } = await ask(guest, question)
      if (button !== question.buttons[1]) {
        refusedAt.set(guest, Date.now())
        return false
      }
      if (isChecked && page && !isAllowed()) store().set('allowed', [...store().get('allowed'), page])
      return true
    } finally {
      asking.delete(guest)
    }
  }
}
