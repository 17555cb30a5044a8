/*
 * Draws the start page of the debug screens: a card for each page under the heading of its group,
 * and a search over the states of all pages. Both rest on the lists in pages.ts, so a page added
 * there under a listed group gets its card without a change here. The totals go to the end of the
 * frame's header through a slot. A card moves to its page through the debug address, a found state
 * through the picker's opener.
 */
import { useState } from 'react'
import { Command, CommandEmpty, CommandInput, CommandList } from '../../kit/ui/command.tsx'
import { counted } from '../../kit/tools/counted.ts'
import { useDebugAddress } from './debug-address.ts'
import { DebugHeaderEnd } from './debug-header.tsx'
import { DebugPageScroller } from './debug-state.tsx'
import { matchesWords } from './matches-words.ts'
import { debugGroups, debugPages, type DebugPage } from './pages.ts'
import { StateItems, useOpenDebugPage } from './picker.tsx'
import { PageSketch } from './page-sketch.tsx'

/**
 * Counted once, when the module loads. A page without states adds 0, so pages with 3, none and 2
 * states give 5.
 */
const stateCount = debugPages.reduce((sum, { states = [] }) => sum + states.length, 0)

/** All pages as cards, and a search for all their states. */
export const DebugIndex = () => (
  <DebugPageScroller className="@container">
    <DebugHeaderEnd>
      <span className="text-xs text-muted-foreground tabular-nums">
        {counted(debugPages.length, 'page')}, {counted(stateCount, 'state')}
      </span>
    </DebugHeaderEnd>
    <div className="mx-auto grid max-w-240 gap-8 px-6 py-7">
      <StateSearch />
      {debugGroups.map(({ id, label }) => {
        // The filter keeps the order of debugPages within a group.
        const pages = debugPages.filter(({ group }) => group === id)
        // A group without pages yields false, which React draws as nothing, so no heading stands
        // above an empty grid.
        return (
          pages.length > 0 && (
            <section aria-label={label} key={id}>
              <h2 className="mb-3 text-sm font-semibold">{label}</h2>
              <div className="grid gap-4 @lg:grid-cols-2 @3xl:grid-cols-3">
                {pages.map((page) => (
                  <PageCard key={page.id} page={page} />
                ))}
              </div>
            </section>
          )
        )
      })}
    </div>
  </DebugPageScroller>
)

/** Lists states only if there is something to search for. */
function StateSearch() {
  const [words, setWords] = useState('')
  const open = useOpenDebugPage()
  return (
    <Command className="h-auto bg-card shadow-sm" filter={matchesWords} label="Find a state">
      <CommandInput containerClassName={words ? '' : 'border-b-0'} onValueChange={setWords} placeholder="Find a state" value={words} />
      {words.trim() && (
        <CommandList>
          <CommandEmpty>No state has these words.</CommandEmpty>
          <StateItems onPick={open} />
        </CommandList>
      )}
    </Command>
  )
}

function PageCard({ page }: { page: DebugPage }) {
  const { go } = useDebugAddress()
  return (
    <a
      className="overflow-hidden rounded-xl bg-card shadow-sm hover:shadow-md"
      href={page.to}
      onClick={(event) => {
        // Without this, the browser would follow the href and load the whole document again.
        event.preventDefault()
        go(page.to)
      }}
    >
      <PageSketch picture={page.picture} />
      <span className="block px-3.5 pt-2.5 pb-3">
        <span className="block truncate text-sm font-medium">{page.label}</span>
        <span className="line-clamp-2 text-xs text-muted-foreground">{page.line}</span>
      </span>
    </a>
  )
}
