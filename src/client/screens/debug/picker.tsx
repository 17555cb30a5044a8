/*
 * Lets a developer jump to any debug page or straight to one of its states. The picker is a
 * popover with a searchable list: first the pages by group, then the states of all pages. Both
 * kinds of row end in the same `pick`, which closes the popover and changes the address through
 * `useOpenDebugPage`. The address is also where the current page is read from, so the picker
 * stores nothing but whether it is open.
 */
import { Check, ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../kit/ui/button.tsx'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../../kit/ui/command.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/ui/popover.tsx'
import { useDebugAddress } from './debug-address.ts'
import { matchesWords } from './matches-words.ts'
import { debugPageTitle } from '../../common/screen-names/page-labels.ts'
import { debugGroups, debugPageAt, debugPages, type DebugPage, type DebugPageState } from './pages.ts'

/**
 * Unlike in `useOpenDebugPage`, the state is required, since a state row always has one.
 */
type PickDebugState = (page: DebugPage, state: DebugPageState) => void

/** Opens a page, or scrolls to one of its states. */
export function useOpenDebugPage(): (page: DebugPage, state?: DebugPageState) => void {
  const { go } = useDebugAddress()
  // Without a state, the second argument is `undefined` and only the page is opened. A state `a`
  // on tab `b` gives `{ state: 'a', tab: 'b' }`, and one without a tab gives `{ state: 'a' }`,
  // with no `tab` key at all.
  return ({ to }, state) => go(to, state && { state: state.id, ...(state.tab && { tab: state.tab }) })
}

/** Every state of every page, as rows of a command list. */
export const StateItems = ({ onPick }: { onPick: PickDebugState }) => (
  <CommandGroup heading="States">
    {debugPages.flatMap((page) =>
      (page.states ?? []).map((state) => (
        <CommandItem
          key={`${page.id}:${state.id}`}
          onSelect={() => onPick(page, state)}
          value={`${state.label} ${page.label} ${page.id}:${state.id}`}
        >
          <span className="min-w-0 flex-1 truncate">{state.label}</span>
          <span className="shrink-0 text-xs text-muted-foreground">{page.label}</span>
        </CommandItem>
      )),
    )}
  </CommandGroup>
)

/** Shows the current page's name, with a menu of all pages and states. */
export function DebugPagePicker() {
  const { pathname } = useDebugAddress()
  const [isOpen, setOpen] = useState(false)
  const open = useOpenDebugPage()
  // Undefined on the index, so no row gets the check mark there. Otherwise this is the very object
  // from `debugPages`, which is why the rows can compare it with `===`.
  const current = debugPageAt(pathname)
  // Takes the type of `open`, so page rows can call it with a page alone and `StateItems` with a
  // page and a state.
  const pick: typeof open = (page, state) => {
    setOpen(false)
    open(page, state)
  }
  // The popover is controlled: its own requests to open or close arrive through `setOpen`, and
  // `pick` closes it through the same state.
  return (
    <Popover onOpenChange={setOpen} open={isOpen}>
      <PopoverTrigger asChild>
        <Button className="font-semibold" size="xs" type="button" variant="ghost">
          {debugPageTitle(pathname)}
          <ChevronDown size={12} />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-88 p-0" maxHeight="30rem">
        <Command filter={matchesWords} label="Find a page or a state">
          <CommandInput autoFocus placeholder="Find a page or a state" />
          <CommandList className="max-h-100">
            <CommandEmpty>No page or state has these words.</CommandEmpty>
            {debugGroups.map(({ id, label }) => (
              <CommandGroup heading={label} key={id}>
                {debugPages
                  .filter(({ group }) => group === id)
                  .map((page) => (
                    <CommandItem key={page.id} onSelect={() => pick(page)} value={`${page.label} ${page.id}`}>
                      <span className="min-w-0 flex-1 truncate">{page.label}</span>
                      {page === current && <Check size={14} />}
                    </CommandItem>
                  ))}
              </CommandGroup>
            ))}
            <StateItems onPick={pick} />
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  )
}
