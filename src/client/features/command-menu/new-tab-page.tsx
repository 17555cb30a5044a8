import { useEffect, useId, useRef, useState } from 'react'
import { holdUntilFocused, letGoOnceReady } from '../../kit/keyboard-focus/keyboard-hold.ts'
import { focusScreenHome } from '../../kit/keyboard-focus/screen-home.ts'
import { cn } from '../../kit/tools/cn.ts'
import { COMMAND_MENU_PLACEHOLDER, CommandMenuField } from './command-menu-field.tsx'
import { CommandMenuList } from './command-menu-list.tsx'
import { registerInPageCommandMenu } from './command-menu-open.ts'
import { useMenuSelection } from './menu-selection.ts'
import { useInbox } from '../chat/inbox.ts'
import { useCommandMenuRows } from './use-command-menu-rows.tsx'

/** The command menu, as part of a new tab. Whatever is chosen replaces the tab. */
export function NewTabPage({ className }: { className?: string }) {
  const listId = useId()
  const [words, setWords] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const hasChatsBeside = useInbox().isOpen
  const { isSearching, rows } = useCommandMenuRows(words, replaceTab, { hasChatsBeside })
  const selection = useMenuSelection(rows, words, ({ run }) => run())
  // Don't highlight a row while the person is writing to a chat.
  const [isUsed, setUsed] = useState(false)
  const shown = isUsed ? selection : { ...selection, id: undefined }
  const section = useRef<HTMLElement>(null)
  const showWhole = () => section.current?.scrollIntoView({ block: 'nearest' })
  useEffect(
    () =>
      registerInPageCommandMenu({
        element: () => field.current,
        focus() {
          field.current?.select()
          showWhole()
        },
      }),
    [],
  )
  const isAsked = words !== ''
  useEffect(() => {
    if (isAsked) showWhole()
  }, [isAsked])
  return (
    <section
      aria-label={COMMAND_MENU_PLACEHOLDER}
      className={cn('scroll-mb-3 overflow-clip rounded-xl bg-card text-sm shadow-sm', className)}
      data-slot="new-tab-page"
      onBlur={() => setUsed(false)}
      onFocus={() => setUsed(true)}
      onPointerEnter={() => setUsed(true)}
      onPointerLeave={({ currentTarget }) => setUsed(currentTarget.contains(document.activeElement))}
      ref={section}
    >
      <CommandMenuField
        containerClassName="border-b border-border"
        listId={listId}
        onValueChange={setWords}
        placeholder={COMMAND_MENU_PLACEHOLDER}
        ref={field}
        rows={rows}
        selection={shown}
        value={words}
      />
      <CommandMenuList
        // While searching, the height is fixed, so that the field stays in place.
        className={words ? 'h-50' : 'h-auto max-h-50'}
        emptyLine={hasChatsBeside ? 'Files and pages you open will show up here' : undefined}
        isSearching={isSearching}
        listId={listId}
        rows={rows}
        selection={shown}
        words={words}
      />
    </section>
  )
}

/** What the person types until the tab shows what was found goes there. */
function replaceTab(open: () => void): void {
  const letGoOfLetters = holdUntilFocused()
  open()
  focusScreenHome({ leaving: true, onSettled: () => letGoOnceReady(letGoOfLetters) })
}
