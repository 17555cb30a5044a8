import { filePathOfTesselwickLink, NAME, SCHEMES, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import type { ShowRequest } from './window-requests.ts'

/** A page that the app's service hosts. Early published pages have no token. */
export type HostedPage = { id: string; token?: string }

/** The target of a link from outside the app. Anybody can write such a link. */
type OutsideLink =
  | { kind: 'screen'; href: string }
  | { kind: 'file'; path: string }
  | { kind: 'files'; paths: string[]; notOpened: number }
  | ({ kind: 'page' } & HostedPage)
  | { kind: 'new'; words: string; project?: string }

/** How many files can be opened at once, by a link or by anything else outside the app. Each gets a tab. */
export const MAX_PATHS = 20
const MAX_WORDS_LENGTH = 2000
/** Matches a label of a host name. */
const PAGE_ID = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/i
const LINK_TOKEN = /^[\w-]{1,128}$/
/**
 * Characters that are invisible to people in a draft, but that a model reads. Keeps line breaks and tabs, and the joiners that emoji and
 * several scripts need.
 */
const UNSEEN = /(?![\n\t\u200C\u200D])[\p{Cc}\p{Cf}\p{Co}\p{Cs}\u{E0100}-\u{E01EF}]/gu

export function outsideLinkOf(text: string): OutsideLink | undefined {
  const screen = tesselwickLinkOf(text)
  if (screen) return { kind: 'screen', href: screen.href }
  const file = filePathOfTesselwickLink(text)
  if (file !== undefined) return { kind: 'file', path: file }
  const url = URL.parse(text)
  if (!url || !SCHEMES.has(url.protocol)) return undefined
  const host = url.hostname.toLowerCase()
  if (host === 'page') {
    const page = pageOf(url)
    return page && { kind: 'page', ...page }
  }
  if (url.pathname !== '' && url.pathname !== '/') return undefined
  if (host === 'files') {
    const paths = url.searchParams.getAll('path')
    return { kind: 'files', paths: paths.slice(0, MAX_PATHS), notOpened: Math.max(0, paths.length - MAX_PATHS) }
  }
  if (host !== 'new') return undefined
  const words = (url.searchParams.get('text') ?? '').replace(UNSEEN, '').trim()
  if (words.length > MAX_WORDS_LENGTH) return undefined
  const project = url.searchParams.get('project')
  return { kind: 'new', words, ...(project && NAME.test(project) ? { project } : {}) }
}

/** Returns the page of a parsed `page` link. Such a link may only identify the page and contain nothing else. */
function pageOf(url: URL): HostedPage | undefined {
  const [id, token, ...more] = url.pathname.split('/').filter(Boolean)
  if (!id || more.length || /[?#]/.test(url.href) || !PAGE_ID.test(id)) return undefined
  if (token === undefined) return { id }
  return LINK_TOKEN.test(token) ? { id, token } : undefined
}

/** How the main process checks a link's target on this computer's disk and on the network. */
export type OutsideLinkChecks = {
  /** Returns undefined if the path isn't clearly on this computer, or if the app refuses it. */
  askOfPath: (path: string) => Promise<ShowRequest | undefined>
  askOfPage: (page: HostedPage) => Promise<ShowRequest>
}

/** Returns what a link asks the window to do, in order. If the link can't be read, none of its text is passed on. */
export async function asksOfOutsideLink(text: string, { askOfPath, askOfPage }: OutsideLinkChecks): Promise<ShowRequest[]> {
  const link = outsideLinkOf(text)
  switch (link?.kind) {
    case undefined:
      return [{ type: 'linkNotOpened' }]
    case 'screen':
      return [{ type: 'openScreen', href: link.href }]
    case 'new':
      return [{ type: 'newChat', words: link.words, ...(link.project === undefined ? {} : { project: link.project }) }]
    case 'file': {
      const ask = await askOfPath(link.path)
      return ask ? [ask] : []
    }
    case 'files': {
      const asks = (await Promise.all(link.paths.map(askOfPath))).filter((ask) => ask !== undefined)
      const distinct = new Map(asks.map((ask) => [JSON.stringify(ask, Object.keys(ask).toSorted()), ask]))
      return [...distinct.values(), ...(link.notOpened ? [{ type: 'notOpened' as const, count: link.notOpened }] : [])]
    }
    case 'page':
      return [await askOfPage({ id: link.id, ...(link.token === undefined ? {} : { token: link.token }) })]
  }
}
