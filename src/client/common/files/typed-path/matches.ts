import { foldText } from '@tesselwick/shared/folding.ts'
import { compareNames } from '../../../../shared/name-order.ts'
import { fuzzyMatch } from '../../../kit/find/fuzzy-match.ts'

// What a field suggests for the text typed so far, always in the same order of preference.

type Entry = { name: string; kind: 'folder' | 'file'; hidden?: boolean }
type Page = { url: string; title?: string }

const isHidden = ({ hidden, name }: Entry) => hidden === true || name.startsWith('.')

/** Returns the entries of a folder that match the beginning of a name, best first. */
export function matchEntries<Listed extends Entry>(prefix: string, entries: readonly Listed[]): Listed[] {
  const wanted = foldText(prefix)
  const shown = prefix.startsWith('.') ? entries : entries.filter((entry) => !isHidden(entry))
  const inOrder = (found: readonly Listed[]) =>
    found.toSorted((one, other) => (one.kind === other.kind ? compareNames(one.name, other.name) : one.kind === 'folder' ? -1 : 1))
  const rankOf = ({ name }: Listed) => {
    // What can be completed comes first.
    if (name.toLowerCase().startsWith(prefix.toLowerCase())) return 0
    const at = foldText(name).indexOf(wanted)
    return at < 0 ? undefined : at ? 2 : 1
  }
  const byRank = Map.groupBy(shown, rankOf)
  return ([0, 1, 2] as const).flatMap((rank) => inOrder(byRank.get(rank) ?? []))
}

/** Returns an address in the form in which rows show it. */
export const bareAddress = (url: string): string => url.replace(/^[a-z][a-z\d+.-]*:\/\/(?:www\.)?/i, '').replace(/\/$/, '')

/**
 * Returns the pages whose address begins with the text, followed by those that contain every word. Both keep their order, which is newest
 * first.
 */
export function matchPages<Visited extends Page>(typed: string, pages: readonly Visited[]): Visited[] {
  const words = foldText(typed.trim())
  if (!words) return []
  const begun: Visited[] = []
  const found: Visited[] = []
  const terms = words.split(/\s+/)
  for (const page of pages) {
    const address = foldText(bareAddress(page.url))
    const text = `${foldText(page.title ?? '')} ${address}`
    if (address.startsWith(words)) begun.push(page)
    else if (terms.every((term) => text.includes(term))) found.push(page)
  }
  return [...begun, ...found]
}

/** Returns the items whose names match: at the start, at the start of a word, anywhere, or letter by letter. */
export function matchNames<Item extends object>(typed: string, items: readonly Item[], nameOf: (item: Item) => string): Item[] {
  const words = foldText(typed.trim())
  if (!words) return []
  const near = new Set(fuzzyMatch(items, (item) => [nameOf(item)], words).map(({ item }) => item))
  const rankOf = (item: Item) => {
    const name = foldText(nameOf(item))
    if (name.startsWith(words)) return 0
    if (name.split(/[\s\-_./]+/).some((word) => word.startsWith(words))) return 1
    return name.includes(words) ? 2 : near.has(item) ? 3 : 4
  }
  const ranked = items.map((item) => ({ item, rank: rankOf(item) })).filter(({ rank }) => rank < 4)
  return ranked.toSorted((one, other) => one.rank - other.rank).map(({ item }) => item)
}

/** Returns what the field adds after the typed text. It completes the name of a site before that of a page on it, and no whole address. */
export function addressCompletion(typed: string, pages: readonly Page[]): string {
  const words = /\s/.test(typed) ? '' : typedAddress(typed)
  if (!words || isWholeAddress(typed, pages)) return ''
  const addresses = pages.map(({ url }) => bareAddress(url))
  const begins = (text: string) => text.toLowerCase().startsWith(words)
  const found = addresses.map((address) => address.split('/', 1)[0]).find(begins) ?? addresses.find(begins)
  return found?.slice(words.length) ?? ''
}

/** Whether the text is a whole address, and not the beginning of a name in one: that page was visited, or others below it. */
export function isWholeAddress(typed: string, pages: readonly Page[]): boolean {
  const words = typedAddress(typed).replace(/\/$/, '')
  return pages.some(({ url }) => {
    const address = bareAddress(url).toLowerCase()
    return address.startsWith(words) && /^(?:[/?#]|$)/.test(address.slice(words.length))
  })
}

const typedAddress = (typed: string) => typed.toLowerCase().replace(/^www\./, '')
