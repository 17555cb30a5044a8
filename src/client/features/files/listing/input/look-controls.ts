import type { ListingColumn, ListingEntry, ListingView } from '../contracts.ts'
import type { Listing, ListingLook } from '../listing.ts'
import type { KindGroup } from '../../../../common/files/listing/kinds.ts'
import { pathParent } from '../../../../common/files/listing/listing-index.ts'
import { sortChosen, type FileSystemGrouping, type SortKey } from '../../../../common/files/listing/sorting.ts'

/** Changes how folders are shown and searched. The host is told of each change, and may then control the value itself. */
export function createLookControls(listing: Listing) {
  const change = (changed: Partial<ListingLook>) => listing.changeLook(changed)
  const setSearchText = (text: string) => {
    // Without its last letter, the field stays.
    listing.update({ isSearchOpen: true, search: { ...listing.getState().search, text } })
    listing.drawn.props.onSearchChange?.(text)
  }
  const clearSearch = () => {
    listing.update({ isSearchOpen: false, search: { text: '', kinds: [] } })
    listing.drawn.props.onSearchChange?.('')
    // The focused field or button is about to disappear.
    listing.focus()
  }
  return {
    setView: (view: ListingView): void => {
      const { folder, props } = listing.drawn
      // A search may show another view for as long as it lasts.
      const before = props.view ?? listing.getState().look.view
      if (view === before) return
      const { lead, several } = listing.getState().selection
      change({ view })
      props.onViewChange?.(view)
      if (view === 'columns' && folder) {
        listing.update({ columnsFrom: pathParent(folder) })
        if (!lead?.startsWith(folder) || lead === folder) listing.selectAlone(folder)
      }
      if (before !== 'columns' || lead === null || props.path !== undefined) return
      // When leaving the column view, keep the folder that the person was in.
      if (lead.endsWith('/') && !several) listing.walk(lead, null)
      else listing.update({ folder: pathParent(lead) })
    },
    sortBy: (key: SortKey): void => {
      const sort = sortChosen(key, listing.drawn.sort)
      change({ sort })
      listing.drawn.props.onSortChange?.(sort)
    },
    setGroup: (group: FileSystemGrouping | null): void => {
      change({ group })
      listing.drawn.props.onGroupChange?.(group)
    },
    setShowsHidden: (showsHidden: boolean): void => {
      change({ showsHidden })
      listing.drawn.props.onShowHiddenFilesChange?.(showsHidden)
    },
    setListColumns: (listColumns: readonly ListingColumn[]): void => {
      change({ listColumns })
      listing.drawn.props.onListColumnsChange?.(listColumns)
    },
    setListColumnWidths: (listColumnWidths: ListingLook['listColumnWidths']): void => {
      change({ listColumnWidths })
      listing.drawn.props.onListColumnWidthsChange?.(listColumnWidths)
    },
    setColumnWidth: (columnWidth: number): void => {
      change({ columnWidth })
      listing.drawn.props.onColumnWidthChange?.(columnWidth)
    },
    setSearchText,
    clearSearch,
    /** Moves the focus from the search field to the rows. */
    goToFound: (): boolean => {
      const { rows } = listing.nav
      const { leadRow } = listing
      const isFound = ({ path }: ListingEntry) => !listing.isHeading(path)
      const row = leadRow && isFound(leadRow) ? leadRow : (rows.find(isFound) ?? rows[0])
      if (!row) return false
      listing.selectAndPrefetchEntry(row)
      listing.standOn(row.path)
      return true
    },
    setKinds: (kinds: readonly KindGroup[]): void => {
      listing.update({ search: { ...listing.getState().search, kinds } })
    },
    setSearchOpen: (isOpen: boolean): void => {
      if (isOpen) listing.update({ isSearchOpen: true })
      else clearSearch()
    },
  }
}
export type LookControls = ReturnType<typeof createLookControls>
