/*
 * Puts a searchable menu into the debug page's header. Choosing an entry doesn't load anything
 * here: it closes the menu and changes the address, with either a scenario or a chat in the
 * search. The id passed in serves only to tick the current entry, and the name is what the button
 * shows.
 */
import { useQuery } from '@tanstack/react-query'
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../../kit/ui/button.tsx'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandList } from '../../../kit/ui/command.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/ui/popover.tsx'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { SCENARIOS } from '../-scenarios/scenarios.ts'
import { useDebugAddress, type DebugSearch } from '../debug-address.ts'
import { DebugHeaderTrail } from '../debug-header.tsx'
import { matchesWords } from '../matches-words.ts'
import { PickerItem } from './pieces.tsx'

/**
 * Chats after the first 200 aren't drawn, so typing in the search field doesn't find them either.
 */
const MOST_CHATS = 200

/** Shows the current scenario's name in the header, with a menu of the other scenarios and all chats. */
export function ReplayPicker({ id, name }: { id: string; name: string }) {
  // The open state is held here rather than left to the popover, because choosing an entry has to
  // close it from code.
  const [isOpen, setOpen] = useState(false)
  const { go, pathname } = useDebugAddress()
  // Scenarios and chats both go through this, each passing a search with just its own key. The
  // path stays as it is.
  const play = (search: DebugSearch) => {
    setOpen(false)
    go(pathname, search)
  }
  return (
    <DebugHeaderTrail>
      <Popover onOpenChange={setOpen} open={isOpen}>
        <PopoverTrigger asChild>
          <Button className="min-w-0 shrink" size="xs" type="button" variant="ghost">
            <span className="truncate">{name}</span>
            <ChevronDown size={12} />
          </Button>
        </PopoverTrigger>
        <PopoverContent align="start" className="w-88 p-0" maxHeight="30rem">
          <Command filter={matchesWords} label="Find a scenario or a chat">
            <CommandInput autoFocus placeholder="Find a scenario or a chat" />
            <CommandList className="max-h-100">
              <CommandEmpty>Nothing to play has these words.</CommandEmpty>
              <CommandGroup heading="Scenarios">
                {SCENARIOS.map((scenario) => (
                  <PickerItem
                    isCurrent={scenario.id === id}
                    key={scenario.id}
                    label={scenario.name}
                    onSelect={() => play({ scenario: scenario.id })}
                    value={`${scenario.name} ${scenario.id}`}
                  />
                ))}
              </CommandGroup>
              <Chats current={id} onPlay={(chat) => play({ chat })} />
            </CommandList>
          </Command>
        </PopoverContent>
      </Popover>
    </DebugHeaderTrail>
  )
}

/** Chats are only read while the list is open. */
function Chats({ current, onPlay }: { current: string; onPlay: (chat: string) => void }) {
  // While the chats are loading, or if they can't be read, the list is empty. The scenarios above
  // can still be chosen.
  const { data: chats = [] } = useQuery(chatListOptions)
  // Leaves out the whole group, so that no heading stands above an empty list.
  if (!chats.length) return null
  return (
    <CommandGroup heading="Chats">
      {chats.slice(0, MOST_CHATS).map(({ id, title }) => (
        <PickerItem isCurrent={id === current} key={id} label={title || id} onSelect={() => onPlay(id)} value={`${title} ${id}`} />
      ))}
    </CommandGroup>
  )
}
