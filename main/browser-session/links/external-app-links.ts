import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { z } from 'zod'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'

const LinkSchema = z.object({
  origin: z.string(),
  /** With its colon. */
  scheme: z.string(),
})
const ExternalAppLinksSchema = z.object({ allowed: z.array(LinkSchema).default([]) })
type ExternalAppLinks = z.infer<typeof ExternalAppLinksSchema>

/** Which sites may always hand links of a kind on to another app. */
export const getExternalAppLinksStore = (folder: string): SettingsStore<ExternalAppLinks> =>
  createSettingsStore({ folder, name: 'external-app-links', schema: ExternalAppLinksSchema, title: 'external app links' })

type AppQuestion = { message: string; detail: string; buttons: [cancel: string, open: string]; checkbox?: string }

/** What the person is asked before a page's link leaves the app; nothing where no app takes it. */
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
  /** The name of the app that the system opens such addresses with. */
  appFor: (scheme: string) => Promise<string | null>
  /** When the person last did something in the page, in milliseconds. */
  inputAt: (guest: Guest) => number | undefined
  /** Over the window that shows the page. */
  ask: (guest: Guest, question: AppQuestion) => Promise<{ button?: string; isChecked?: boolean }>
}

/**
 * Other programs act on what stands in an address. These schemes are the system's own ways to files, scripts and other computers, and no
 * site has a good reason to lead there.
 */
const NEVER =
  /^(?:afp|data|disks?|file|hcp|help|javascript|jar|ldap|mk|ms-(?:cxh|help|its|msdt|officecmd|search)|nfs|nntp|res|search-ms|shell|smb|ssh|telnet|vbscript|view-source|vnd\.ms\.radio|x-apple\.[\w.-]+):$/i

/** Has the person say whether a page may hand an address to another app: once a page, unless they said it of its site before. */
export function createAskToOpenInAnotherApp({ appFor, ask, inputAt, store }: AskToOpenServices) {
  /** A page with a question open gets no second one. */
  const asking = new Set<Guest>()
  /** Until the person does something in such a page, it could ask without end. */
  const refusedAt = new WeakMap<Guest, number>()

  return async function askToOpenInAnotherApp(guest: Guest, address: string, pageAddress: string): Promise<boolean> {
    const scheme = URL.parse(address)?.protocol
    if (!scheme || NEVER.test(scheme)) return false
    const { host, origin = 'null' } = URL.parse(pageAddress) ?? {}
    // A page of this computer has no name by which it could be known again.
    const page = host && origin !== 'null' ? { origin, scheme } : undefined
    const isAllowed = () =>
      store()
        .get('allowed')
        .some((link) => link.origin === page?.origin && link.scheme === scheme)
    if (page && isAllowed()) return true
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
