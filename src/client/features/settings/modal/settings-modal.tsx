/*
 * Renders the Settings dialog, with search and page list beside the current page. A target from
 * outside goes through the deferred modal state to the frame, which turns it into a place: a tab
 * and perhaps a row to jump to. From then on the frame owns the place, and page buttons and chosen
 * results replace it. Typing changes only the query and the lit result, and while there is a query
 * the results stand where the page list was. The tab that is really shown is reported to an atom,
 * for use outside the dialog.
 */
import { useAtomValue, useSetAtom } from 'jotai'
import { Search } from 'lucide-react'
import { useContext, useEffect, useId, useRef, useState, type KeyboardEvent } from 'react'
import type { SettingsTab } from '../../../common/settings/settings-tabs.ts'
import type { SettingsMatch, SettingsTarget } from '../../../common/settings/settings-links.ts'
import { AppZoomContext } from '../../../kit/hooks/use-app-zoom-style.ts'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { openSettings, shownSettingsTabAtom } from '../../../common/modals/settings-modal.ts'
import { heldZoomAtom } from '../held-zoom.ts'
import { useSettingsTabs } from '../use-settings-tabs.ts'
import { Rehearsal } from '../../../kit/ui/rehearsal.tsx'
import { DialogCloseButton } from '../../../kit/ui/dialog-close-button.tsx'
import { Dialog, DialogContent, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { FuzzyHighlight } from '../../../kit/ui/fuzzy-highlight.tsx'
import { useWindowCommand } from '../../../common/base/rpc/command-stream.ts'
import { useSettingsSearch } from '../search/use-settings-search.ts'
import { useFlashSetting, type SettingJump } from '../../../common/settings/setting-anchor.ts'
import { SETTINGS_PAGES } from '../settings-pages.ts'
import { TAB_ICONS } from './tab-icons.ts'

/**
 * Gives the rehearsal something to render before there is a real target.
 */
const FIRST_PAGE: SettingsTarget = { kind: 'page', tab: 'General' }

type SettingsModalProps = { onClose: () => void; target: SettingsTarget | null }

/**
 * The Settings dialog, with the list of pages, the search and the current page. If it is opened again with another target, it moves there.
 */
export function SettingsModal({ onClose, target }: SettingsModalProps) {
  // Listens here and not in the frame, because the frame comes and goes with the dialog and the
  // command must also work while Settings is closed.
  useWindowCommand('about', () => openSettings({ kind: 'row', mark: 'version', tab: 'General' }))
  const { content, onExitComplete, openKey } = useDeferredModalState(target)
  // Created here and not in the frame because the dialog needs it too, to put the focus in the
  // search field when it opens.
  const field = useRef<HTMLInputElement>(null)
  // The fallback for the provider below. While `heldZoomAtom` has a value, the dialog uses that
  // one, even if the app's own zoom changes meanwhile.
  const zoom = useContext(AppZoomContext)
  return (
    <AppZoomContext value={useAtomValue(heldZoomAtom) ?? zoom}>
      <Dialog onOpenChange={(isOpen) => !isOpen && onClose()} open={target !== null}>
        {openKey === 0 && !content && (
          <Rehearsal>
            <SettingsFrame field={field} target={FIRST_PAGE} />
          </Rehearsal>
        )}
        {content && (
          <DialogContent
            aria-describedby={undefined}
            className="flex h-full flex-row gap-0 overflow-hidden p-0 @max-[44rem]:flex-col"
            initialFocus={field}
            maxHeight="40.5rem"
            maxWidth="54rem"
            onExitComplete={onExitComplete}
          >
            <SettingsFrame field={field} key={openKey} target={content} />
          </DialogContent>
        )}
      </Dialog>
    </AppZoomContext>
  )
}

/**
 * Without `jump` the page is shown and no row is highlighted.
 */
type Place = { tab: SettingsTab; jump?: SettingJump }
/**
 * Takes the first tab for a search, which names none, and for a tab that isn't available at the
 * moment.
 */
const placeOf = (target: SettingsTarget, tabs: readonly SettingsTab[]): Place => {
  const tab = target.kind === 'search' || !tabs.includes(target.tab) ? tabs[0] : target.tab
  // Builds a new `jump` object at every call, even for the same mark, so that following a link
  // twice highlights its row twice.
  return { tab, ...(target.kind === 'row' && { jump: { mark: target.mark } }) }
}

/**
 * Holds the place, the query and the lit result as its own state, because the person moves on from
 * the target by clicking and searching. The target counts when the frame is mounted and again when
 * another object is passed.
 */
function SettingsFrame({ field, target }: { field: React.RefObject<HTMLInputElement | null>; target: SettingsTarget }) {
  const tabs = useSettingsTabs()
  const listId = useId()
  const [opened, setOpened] = useState(target)
  const [place, setPlace] = useState(() => placeOf(target, tabs))
  const [query, setQuery] = useState(target.kind === 'search' ? target.search : '')
  // Can lie beyond the end once there are fewer matches, so read it through `litPlace`.
  const [lit, setLit] = useState(0)
  // The scrolling element of the current page, which is a new one for each tab because of its key.
  // It is state and not a ref, so that the flash hook runs again when the element arrives.
  const [page, setPage] = useState<HTMLElement | null>(null)
  // Set while rendering and not in an effect, so React starts over with the new place before the
  // old page is painted. `setOpened` makes the condition false the next time; without it, this
  // would loop. The comparison is by identity, so the same link opened again passes too.
  if (target !== opened) {
    setOpened(target)
    setPlace(placeOf(target, tabs))
    setQuery(target.kind === 'search' ? target.search : '')
  }
  const { isLooking, matches } = useSettingsSearch({ query, tabs })
  useFlashSetting(page, place.jump)
  const isSearching = query.trim() !== ''
  // If the fifth result was lit (4) and two matches are left, this gives 1. Without matches it is
  // -1, which lights nothing, so the code below checks for matches before using it.
  const litPlace = Math.min(lit, matches.length - 1)
  // The page may have disappeared, for example when developer mode was turned off. Show the first one then.
  const tab = tabs.includes(place.tab) ? place.tab : tabs[0]

  const tellTab = useSetAtom(shownSettingsTabAtom)
  // Reports the tab after the fallback above and not `place.tab`, which may name a page that is no
  // longer there.
  useEffect(() => tellTab(tab), [tab, tellTab])

  // A place in the old list means nothing in the new one, so the light goes back to the first
  // result.
  const search = (words: string) => {
    setQuery(words)
    setLit(0)
  }
  // An entry for a whole page gets no jump. Other entries jump to their `mark` if they have one,
  // and otherwise to the row with their own id. Only Enter passes `takesKeyboard`, so a click on a
  // result doesn't move the keyboard focus into the row. Clearing the search then brings back the
  // list of pages.
  const open = ({ entry }: SettingsMatch, takesKeyboard = false) => {
    setPlace({ tab: entry.tab, ...(!entry.page && { jump: { mark: entry.mark ?? entry.id, takesKeyboard } }) })
    search('')
  }
  // The arrows wrap around. With three matches, down from 2 gives (2 + 1) % 3 = 0, and up from 0
  // gives (0 + 3 - 1) % 3 = 2. Adding the length first keeps the number from becoming negative.
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter, Escape and the arrows belong to its own
    // suggestions.
    if (event.nativeEvent.isComposing) return
    // With an empty query, Escape isn't handled here and goes on to the dialog, which closes.
    if (event.key === 'Escape' && query) search('')
    else if (event.key === 'ArrowDown' && matches.length) setLit((litPlace + 1) % matches.length)
    else if (event.key === 'ArrowUp' && matches.length) setLit((litPlace + matches.length - 1) % matches.length)
    else if (event.key === 'Enter' && matches[litPlace]) open(matches[litPlace], true)
    else return
    // Reached only for handled keys. This keeps the arrows from moving the text cursor, and
    // stopping the event keeps the dialog from closing on the Escape that cleared the search.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      <div className="flex w-50 shrink-0 flex-col gap-3 border-r border-border bg-shell p-2 pt-3 @max-[44rem]:w-full @max-[44rem]:gap-2 @max-[44rem]:border-r-0 @max-[44rem]:border-b @max-[44rem]:pr-12">
        <div className="flex h-8 shrink-0 items-center gap-2 rounded-md bg-field px-2.5 inset-ring inset-ring-input has-[input:focus]:inset-ring-ring">
          <Search className="shrink-0 text-muted-foreground" size={14} />
          <input
            aria-activedescendant={isSearching && matches.length ? `${listId}-${litPlace}` : undefined}
            aria-controls={isSearching ? listId : undefined}
            aria-expanded={isSearching}
            aria-label="Search settings"
            className="h-full w-0 min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted-foreground"
            onChange={({ target: { value } }) => search(value)}
            onKeyDown={onKeyDown}
            placeholder="Search settings"
            ref={field}
            role="combobox"
            spellCheck={false}
            value={query}
          />
        </div>
        {isSearching ? (
          <Results
            id={listId}
            lit={litPlace}
            matches={matches}
            note={matches.length ? undefined : isLooking ? 'Searching…' : 'No setting matches'}
            onLight={setLit}
            onOpen={open}
          />
        ) : (
          <nav aria-label="Settings" className="flex flex-col gap-px overflow-auto @max-[44rem]:flex-row @max-[44rem]:flex-wrap">
            {tabs.map((name) => {
              const Icon = TAB_ICONS[name]
              return (
                <button
                  aria-current={name === tab ? 'page' : undefined}
                  className={cn(
                    'flex h-7 shrink-0 items-center gap-2 rounded-sm px-2 text-left text-soft-foreground -outline-offset-3 hover:text-foreground',
                    name === tab && 'bg-background font-medium text-foreground shadow-xs-soft',
                    name === 'Developer' && 'text-developer',
                  )}
                  key={name}
                  onClick={() => setPlace({ tab: name })}
                  type="button"
                >
                  <Icon className="shrink-0" size={16} />
                  {name}
                </button>
              )
            })}
          </nav>
        )}
      </div>
      <div className="relative min-h-0 min-w-0 flex-1">
        <div
          className="h-full scroll-fade overflow-y-auto [scrollbar-gutter:stable] overscroll-contain px-8 pt-5 pb-8 @max-[44rem]:px-5"
          key={tab}
          // Only set for links to a row, because setting the state renders Settings again.
          ref={place.jump && setPage}
        >
          <DialogTitle className="mb-4">{tab}</DialogTitle>
          <SettingsSectionBody mark={place.jump?.mark} tab={tab} />
        </div>
      </div>
      <DialogCloseButton />
    </>
  )
}

/**
 * A tab without an entry in `SETTINGS_PAGES` leaves the body empty below its title.
 */
function SettingsSectionBody({ mark, tab }: { mark?: string; tab: SettingsTab }) {
  const Page = SETTINGS_PAGES[tab]
  return (
    <div className="grid grid-cols-1 gap-6" data-slot="settings-page">
      {Page && <Page mark={mark} />}
    </div>
  )
}

type ResultsProps = {
  /**
   * Also the start of the row ids: with the id `x`, the third row is `x-2`. The search field
   * builds the same string for `aria-activedescendant`, so both have to change together.
   */
  id: string
  /**
   * -1 if there are no matches.
   */
  lit: number
  matches: readonly SettingsMatch[]
  /** Shown instead of results. */
  note?: string
  /**
   * Called when the mouse enters a row, so mouse and arrow keys move the same light.
   */
  onLight: (place: number) => void
  onOpen: (match: SettingsMatch) => void
}

/**
 * The keyboard focus stays in the search field, which is why the rows are left out of the tab
 * order and are only named to screen readers by id. The paragraph for the note is rendered even
 * without one, because a live region has to exist before its text changes to be announced
 * reliably.
 */
const Results = ({ id, lit, matches, note, onLight, onOpen }: ResultsProps) => (
  <div className="min-h-0 flex-1 overflow-y-auto @max-[44rem]:max-h-40">
    <div aria-label="Settings found" className="flex flex-col gap-px" id={id} role="listbox">
      {matches.map((match, place) => (
        <button
          aria-selected={place === lit}
          className={cn('block rounded-sm px-2 py-1.5 text-left', place === lit && 'bg-accent')}
          id={`${id}-${place}`}
          key={match.entry.id}
          onClick={() => onOpen(match)}
          onMouseEnter={() => onLight(place)}
          ref={(row) => {
            // This ref is a new function at every render, so React calls it again each time and
            // the lit row follows the arrow keys into view. It is also called with null when
            // detached. `nearest` doesn't scroll for a row that is already fully visible.
            if (place === lit) row?.scrollIntoView({ block: 'nearest' })
          }}
          role="option"
          tabIndex={-1}
          type="button"
        >
          <div className="text-soft-foreground">
            <FuzzyHighlight ranges={match.titleRanges} text={match.entry.title} />
          </div>
          {!match.entry.page && (
            <div className="text-xs text-muted-foreground">
              <FuzzyHighlight ranges={match.pageRanges} text={match.entry.tab} />
            </div>
          )}
        </button>
      ))}
    </div>
    <p aria-live="polite" className="px-2 text-muted-foreground">
      {note}
    </p>
  </div>
)
