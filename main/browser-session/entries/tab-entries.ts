import type { EntriesNews, PageField } from '../../../page-editor/guest/entries.ts'

type PageEntries = {
  address: string
  fields: PageField[]
  /** The page isn't there as it was: it ended, what the person sent met no connection, or they left it and have come back. */
  gone?: 'ended' | 'unsent' | 'left' | undefined
}
/** Longer texts of a page after which the person had to sign in. */
type UnsentText = {
  address: string
  text: string
  /** The same with its formatting, if all of it is formatted. */
  markup?: string | undefined
  /** The site at which they had to sign in, and the name that was last used there, if that is known. */
  signIn: { site: string; name?: string | undefined }
  /** The page is there again, and nobody has to sign in first. */
  isOffered?: boolean | undefined
}
/** What was entered in a tab and isn't sent. */
export type TabEntries = {
  page?: PageEntries | undefined
  unsent?: UnsentText | undefined
  /** What the tab held when the site went on to the page that is there now. It is only of use if that asks the person to sign in. */
  left?: Pick<TabEntries, 'page' | 'unsent'> | undefined
  /** Pages that the person left without sending anything. They may go back to them. */
  behind?: PageEntries[] | undefined
}

const FROM_WORDS = 10
const HOLDS_LINES = /^(?:textarea |\S+ formatted )/
const words = new Intl.Segmenter(undefined, { granularity: 'word' })
const isLong = (text: string) => Array.from(words.segment(text)).filter(({ isWordLike }) => isWordLike).length >= FROM_WORDS
const asksPassword = ({ fields }: PageEntries) => fields.some(({ label }) => label.startsWith('input password'))
/** A form without fields leads to the same page, but with an empty query. */
const isSamePage = (one: string, other: string) => one.replace(/[#?]+$/, '') === other.replace(/[#?]+$/, '')
export const isAwaitedAt = ({ page, unsent }: TabEntries, address: string): boolean =>
  [page?.gone && page.address, unsent?.address].some((awaited) => awaited !== undefined && isSamePage(awaited, address))

/** `nameAt` is the name that was last entered to sign in at a site. */
type Told = { address: string; nameAt: (site: string) => string | undefined; news: EntriesNews }

/** A page has told what it holds. */
export function withNews(tab: TabEntries, { address, nameAt, news }: Told): TabEntries {
  const from = tab.left?.page ?? tab.page
  const isSignIn = news.asksSignIn && !(from && asksPassword(from))
  const page = news.fields.length ? { address, fields: news.fields } : tab.page?.gone && !isSignIn ? tab.page : undefined
  if (isSignIn) {
    const site = URL.parse(address)?.origin ?? address
    const signIn = { site, name: nameAt(site) }
    return { page, unsent: unsentText(from, news.fields, signIn) ?? hidden(tab.left?.unsent ?? tab.unsent) }
  }
  const { unsent } = tab
  if (!unsent || news.asksSignIn || !isSamePage(unsent.address, address)) return { ...tab, page, unsent: hidden(unsent) }
  const { name, site } = unsent.signIn
  const isOther = name !== undefined && nameAt(site) !== name
  return { ...tab, page, unsent: isOther ? undefined : { ...unsent, isOffered: true } }
}

const hidden = (unsent: UnsentText | undefined) => unsent && { ...unsent, isOffered: false }

function unsentText(from: PageEntries | undefined, stillThere: PageField[], signIn: UnsentText['signIn']): UnsentText | undefined {
  const texts = (from?.fields ?? []).filter(
    ({ label, value = '' }) => HOLDS_LINES.test(label) && isLong(value) && !stillThere.some((field) => field.value === value),
  )
  if (!from || !texts.length) return undefined
  return {
    address: from.address,
    text: texts.map(({ value }) => value).join('\n\n'),
    ...(texts.every(({ markup }) => markup) && { markup: texts.map(({ markup }) => markup).join('\n') }),
    signIn,
  }
}

type NextPage = {
  address: string
  /** The browser's word for what in the page led there. There is none if the person went there through the app. */
  way: string | undefined
  /** The person went back or forward to it. */
  isFromHistory: boolean
}
/** The tab has gone on to another document. */
export function withNextPage({ behind = [], page, unsent }: TabEntries, { address, isFromHistory, way }: NextPage): TabEntries {
  // If the page is loaded again, that sends the form once more.
  const isSentAgain = way === 'reload'
  const isPageAwaited = page?.gone === 'ended' || (page?.gone === 'unsent' && !isSentAgain && isSamePage(page.address, address))
  const isUnsentLeft = unsent?.isOffered && !((way === undefined || way === 'reload') && isSamePage(unsent.address, address))
  const again = isFromHistory && !isPageAwaited ? behind.find((each) => isSamePage(each.address, address)) : undefined
  const isLeftUnsent = page && !isPageAwaited && way !== 'reload' && !way?.startsWith('formSubmission')
  const others = behind.filter((each) => each !== again && !(page && isSamePage(each.address, page.address)))
  return {
    page: isPageAwaited ? page : again && { ...again, gone: 'left' },
    unsent: isUnsentLeft ? undefined : hidden(unsent),
    left:
      way === undefined || way === 'anchorClick'
        ? undefined
        : { page: isPageAwaited ? undefined : page, unsent: isUnsentLeft ? unsent : undefined },
    behind: isLeftUnsent ? [page, ...others] : others,
  }
}

/** The page has another address, though its document is the same. */
export const withAddress = ({ page, unsent, ...tab }: TabEntries, address: string): TabEntries => ({
  ...tab,
  page: page && !page.gone ? { ...page, address } : page,
  unsent: unsent && { ...unsent, isOffered: unsent.isOffered && isSamePage(unsent.address, address) },
})

export const withPageGone = (tab: TabEntries, gone: PageEntries['gone']): TabEntries =>
  tab.page?.gone === 'ended' ? tab : { ...tab, page: tab.page && { ...tab.page, gone } }
