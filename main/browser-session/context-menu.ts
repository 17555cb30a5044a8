import type { Guest, GuestMenu } from '@tesselwick/desktop/types/guests.ts'
import { mayLeadTo } from './links/new-tab-open.ts'
import { pageAddressOfLink } from './links/page-address-of-link.ts'

/** A row of the menu, in the format of the window's menus. */
export type PageMenuRow = { type: 'separator' } | { label: string; isDisabled?: boolean; isVerbatim?: boolean; click: () => unknown }

type GuestPlaces = {
  /** Moves through the tab's history. */
  step: (direction: 'back' | 'forward') => unknown
  openInNewTab?: (address: string) => unknown
  openInNewWindow?: (address: string) => unknown
}
export type PageMenuActs = {
  copyText: (text: string) => unknown
  /** Copies the picture itself. Takes its address in the page. */
  copyImage: (address: string) => unknown
  /** Asks the person where to save. */
  saveAs: (address: string) => unknown
  /** Applies an editing command to the focused element in the page. */
  edit: (act: 'cut' | 'copy' | 'paste' | 'selectAll') => unknown
}

/** Corrections for the misspelled word that was clicked. */
export type PageMenuSpelling = { corrections: readonly string[]; correct: (by: string) => unknown; addWord: () => unknown }

const NOUNS = { image: 'Image', video: 'Video', audio: 'Audio' } as const

/** The context menu of a page: items for the page first, then for what is under the pointer. */
export function contextMenuTemplate(
  guest: Pick<Guest, 'command' | 'load' | 'openDeveloperTools' | 'state'>,
  menu: GuestMenu,
  services: { acts: PageMenuActs; isDeveloperMode: boolean; places: GuestPlaces; spelling?: PageMenuSpelling },
): PageMenuRow[] {
  const { acts, isDeveloperMode, places, spelling } = services
  const { canCopy, canCut, canPaste, isEditable, link, media, selection } = menu
  const { address: here, canGoBack, canGoForward } = guest.state()
  const { openInNewTab, openInNewWindow } = places
  const canOpen = (address: string) => mayLeadTo(address, here)
  const row = (label: string, click: () => unknown, isEnabled = true): PageMenuRow => ({
    label,
    click,
    ...(!isEnabled && { isDisabled: true }),
  })

  const groups: PageMenuRow[][] = []
  if (spelling) {
    const { addWord, correct, corrections } = spelling
    const rows = corrections.map((by) => ({ ...row(by, () => correct(by)), isVerbatim: true }))
    groups.push(rows.length ? rows : [row('No Guesses Found', () => {}, false)], [row('Add to Dictionary', addWord)])
  }
  groups.push([
    row('Back', () => places.step('back'), canGoBack),
    row('Forward', () => places.step('forward'), canGoForward),
    row('Reload', () => guest.command('Page.reload')),
  ])
  if (link) {
    const address = pageAddressOfLink(link.address)
    const isOpenable = canOpen(address)
    groups.push([
      // If loading fails, the tab shows why.
      ...(isOpenable ? [row('Open Link', () => guest.load(address).catch(() => {}))] : []),
      ...(isOpenable && openInNewTab ? [row('Open Link in New Tab', () => openInNewTab(address))] : []),
      ...(isOpenable && openInNewWindow ? [row('Open Link in New Window', () => openInNewWindow(address))] : []),
      row('Copy Link', () => acts.copyText(link.address)),
    ])
  }
  if (media?.address) {
    const { address, isLoaded, kind } = media
    const noun = NOUNS[kind]
    groups.push([
      ...(openInNewTab && canOpen(address) ? [row(`Open ${noun} in New Tab`, () => openInNewTab(address))] : []),
      row(`Save ${noun} As…`, () => acts.saveAs(address)),
      ...(kind === 'image' ? [row('Copy Image', () => acts.copyImage(address), isLoaded)] : []),
      row(`Copy ${noun} Address`, () => acts.copyText(address)),
    ])
  }
  const copy = row('Copy', () => acts.edit('copy'), canCopy)
  if (isEditable || selection) {
    groups.push([row('Cut', () => acts.edit('cut'), canCut), copy, row('Paste', () => acts.edit('paste'), canPaste)])
    groups.push([row('Select All', () => acts.edit('selectAll'))])
  } else groups.push([copy])
  if (isDeveloperMode) groups.push([row('Inspect Element', () => guest.openDeveloperTools({ x: menu.x, y: menu.y }))])
  return groups.flatMap((group, index) => (index ? [{ type: 'separator' } as const, ...group] : group))
}
