import { filePathOfTesselwickLink, NAME, SCHEMES, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import type { WindowAsk } from './window-asks.ts'

/** A page that the app's service hosts. Pages published before there were tokens have none. */
export type HostedPage = { id: string; token?: string }

/** What a link that comes from outside the app names. Anybody can write one. */
type OutsideLink =
  | { kind: 'screen'; href: string }
  | { kind: 'file'; path: string }
  | { kind: 'files'; paths: string[]; notOpened: number }
  | ({ kind: 'page' } & HostedPage)
  | { kind: 'new'; words: string; project?: string }

const MAX_PATHS = 20
const MAX_WORDS_LENGTH = 2000
/** A label of a host name. */
const PAGE_ID = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/i
const LINK_TOKEN = /^[\w-]{1,128}$/
/**
 * Characters that nobody sees in a draft but a model reads. Line breaks and tabs stay, and so do the
 * joiners that emoji and several scripts are written with.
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

/** The page of a parsed `page` link, which says which page and nothing about it. */
function pageOf(url: URL): HostedPage | undefined {
  const [id, token, ...more] = url.pathname.split('/').filter(Boolean)
  if (!id || more.length || /[?#]/.test(url.href) || !PAGE_ID.test(id)) return undefined
  if (token === undefined) return { id }
  return LINK_TOKEN.test(token) ? { id, token } : undefined
}

/** How the main process judges what a link names, on this computer's disk and network. */
export type OutsideLinkChecks = {
  /** None for a path that is not plainly this computer's or that the app refuses. */
  askOfPath: (path: string) => Promise<WindowAsk | undefined>
  askOfPage: (page: HostedPage) => Promise<WindowAsk>
}

/** What a link asks of the window, in order. Nothing of a link that cannot be read is repeated. */
export async function asksOfOutsideLink(text: string, { askOfPath, askOfPage }: OutsideLinkChecks): Promise<WindowAsk[]> {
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
